// Windows of cars: lit and reflecting like the paint. The alpha channel of the texture is the opacity.
order 3000
fixed _Src 1
fixed _Dst 10
texture _MainTex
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
    vec4 glass = Texel();
    return Window(glass.rgb * CarLight(), glass.a);
}
