// Traffic cars whose body is a single mesh.
order 1000
array _AtlasArr
array _PartArr
vector _AiPivot 0 0 0 0
cube _EnvCube
cube _SunCube
float _EnvFactor 0
vector _SunColor 0 0 0 0
vector _SunDiffuse 0 0 0 0
vector _Ambient 0 0 0 0
vector _SunDir 0 0 0 0
matrix _SunRot
global _KqEnvWeather
include Shaders/Cars
pixel
vec4 Pixel() {
    vec4 paint = texture(_AtlasArr, vec3(Uv0.xy, 0.0));
    return Fogged(vec4(paint.rgb * CarLight() + paint.a * CarReflection(), 1.0));
}
