// What all car materials share: light of their own, and the mirrored sky and sun.

// How bright the time of day is; full where nobody has said so.
vec3 Daylight() { return mix(vec3(1.0), _KqEnvWeather.rgb, _KqEnvWeather.a); }

vec3 CarLight() {
    vec3 sun = _SunDiffuse.rgb * max(0.0, -dot(UnitNormal(), _SunDir.xyz)) * Shadow();
    return (_Ambient.rgb + sun) * Daylight();
}

// Strongest at flat angles.
vec3 CarReflection() {
    vec3 view = normalize(World - Eye.xyz), normal = UnitNormal(), mirrored = reflect(view, normal);
    vec3 sky = texture(_EnvCube, mirrored).rgb * _EnvFactor;
    vec3 sun = texture(_SunCube, mat3(_SunRot) * mirrored.xzy).rgb * _SunColor.rgb * _SunColor.a;
    return (sky + sun) * Daylight() * mix(0.25, 1.0, pow(1.0 - abs(dot(view, normal)), 3.0));
}
