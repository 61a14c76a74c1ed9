// Applies ambient occlusion to the image. texture1 is the output of occlusion.glsl.
#define shade constants1[1].rgb
#define amount constants1[1].a
#define last constants1[2].xy  // position of the last pixel of texture1

void main() {
    vec2 p = pixelPosition();
    float hidden = 0.0;
    for (int y = -2; y < 2; ++y)
        for (int x = -2; x < 2; ++x) hidden += pixel1(clamp(p + vec2(float(x), float(y)), vec2(0.0), last)).r;
    vec4 pixel = pixel0(p + source);
    result = vec4(mix(pixel.rgb, shade, hidden / 16.0 * amount), pixel.a);
}
