// The sky dome around the camera. It is drawn behind everything else, without fog or light.
order 500
fixed _Src 5
fixed _Dst 10
fixed _Cull 0
fixed _ZW 0
texture _MainTex
pixel
vec4 Pixel() { return Texel() * Tint; }
