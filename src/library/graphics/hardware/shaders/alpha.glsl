// Premultiplies the colour by alpha / 256. With TO_STRAIGHT, converts premultiplied alpha to straight alpha.
void main() {
    vec4 pixel = texelAt(pixelPosition());
#ifdef TO_STRAIGHT
    result = straight(pixel) / 255.0;
#else
    result = vec4(floor(pixel.rgb * pixel.a / 256.0), pixel.a) / 255.0;
#endif
}
