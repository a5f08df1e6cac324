// Trees. All corners of a leaf have the same position in the mesh, its centre. The vertex shader moves them apart, so
// that the leaf faces the camera.
order 2000
fixed _Cull 0
texture _MainTex
global _KqEnvWeather
vertex
void Vertex() { FromEye += Uv1.x * CameraRight.xyz + Uv1.y * CameraUp.xyz; }
pixel
vec4 Pixel() {
    vec4 leaf = Texel() * Tint;
    if (leaf.a < 0.5) discard;
    return Fogged(vec4(leaf.rgb * _KqEnvWeather.rgb, 1.0));
}
