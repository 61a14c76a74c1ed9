// Scales and offsets the channels of a floating-point image, without rounding them to integers.
void main() {
    vec4 pixel = pixel0(pixelPosition() + source);
#ifdef PREMULTIPLIED
    pixel.rgb /= max(pixel.a, 1e-6);
#endif
    pixel = pixel * constants1[1] + constants1[2];
#ifdef PREMULTIPLIED
    pixel.rgb *= pixel.a;
#endif
    result = pixel;
}
