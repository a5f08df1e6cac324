// Bodies, parts, wheels and lamps of cars. The alpha channel of the texture is the gloss.
order 1000
texture _MainTex
cube _EnvCube
cube _SunCube
float _EnvFactor 0
vector _SunColor 0 0 0 0
vector _SunDiffuse 0 0 0 0
vector _Ambient 0 0 0 0
vector _SunDir 0 0 0 0
matrix _SunRot
float _Cutoff 0
global _KqEnvWeather
include Shaders/Cars
pixel
vec4 Pixel() {
    vec4 paint = Texel();
    if (paint.a < _Cutoff) discard;
    return Fogged(vec4(paint.rgb * CarLight() + paint.a * CarReflection(), 1.0));
}
