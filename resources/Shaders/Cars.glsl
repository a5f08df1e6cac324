// Functions of all car materials: the light on the surface, and the reflections of the sky and the sun. Both depend on
// the time of day (_KqEnvWeather).

vec3 CarLight() {
    vec3 sun = _SunDiffuse.rgb * max(0.0, -dot(UnitNormal(), _SunDir.xyz)) * Shadow();
    return (_Ambient.rgb + sun) * _KqEnvWeather.rgb;
}

// Reflections are strongest at flat angles.
vec3 CarReflection() {
    vec3 view = normalize(FromEye), normal = UnitNormal(), mirrored = reflect(view, normal);
    vec3 sky = texture(_EnvCube, mirrored).rgb * _EnvFactor;
    vec3 sun = texture(_SunCube, mat3(_SunRot) * mirrored.xzy).rgb * _SunColor.rgb * _SunColor.a;
    return (sky + sun) * _KqEnvWeather.rgb * mix(0.25, 1.0, pow(max(0.0, 1.0 - abs(dot(view, normal))), 3.0));
}

// Returns the colour of a window, already multiplied by its opacity. So the material must add it unchanged ("_Src 1").
// If blending did the multiplication, it would first limit the reflected sun, which is brighter than 1.
vec4 Window(vec3 colour, float opacity) {
    return vec4(Fogged(vec4(colour + CarReflection(), 1.0)).rgb * opacity, opacity);
}
