// The windows of traffic cars whose body is a single mesh: dark, half transparent, and with reflections.
order 3000
fixed _Src 1
fixed _Dst 10
fixed _EnvFactor 0.5
fixed _SunColor 1 1 1 1
fixed _SunDiffuse 0 0 0 0
fixed _Ambient 0 0 0 0
array _AtlasArr
cube _EnvCube
cube _SunCube
vector _SunDir 0 0 0 0
matrix _SunRot
global _KqEnvWeather
include Shaders/Cars
pixel
vec4 Pixel() { return Window(vec3(0.02), 0.5); }
