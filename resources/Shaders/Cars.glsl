// What all car materials share: light of their own, and the mirrored sky and sun; all as bright as the time of
// day is.

vec3 CarLight() {
    vec3 sun = _SunDiffuse.rgb * max(0.0, -dot(UnitNormal(), _SunDir.xyz)) * Shadow();
    return (_Ambient.rgb + sun) * _KqEnvWeather.rgb;
}

// Strongest at flat angles.
vec3 CarReflection() {
    vec3 view = normalize(World - Eye.xyz), normal = UnitNormal(), mirrored = reflect(view, normal);
    vec3 sky = texture(_EnvCube, mirrored).rgb * _EnvFactor;
    vec3 sun = texture(_SunCube, mat3(_SunRot) * mirrored.xzy).rgb * _SunColor.rgb * _SunColor.a;
    return (sky + sun) * _KqEnvWeather.rgb * mix(0.25, 1.0, pow(1.0 - abs(dot(view, normal)), 3.0));
}
