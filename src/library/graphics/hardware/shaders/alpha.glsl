// Colours times alpha / 256; with BACK, the way back.
void main() {
    vec4 pixel = texelAt(pixelPlace());
#ifdef BACK
    result = straight(pixel) / 255.0;
#else
    result = vec4(floor(pixel.rgb * pixel.a / 256.0), pixel.a) / 255.0;
#endif
}
