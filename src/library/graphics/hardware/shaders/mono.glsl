#define added constants1[1].rgb  // in units of 1/4096, like luma

void main() {
    vec4 pixel = toStraight(texelAt(pixelPosition()));
    result = fromStraight(vec4(clamp(floor((luma(pixel.rgb) + added) / 4096.0), 0.0, 255.0), pixel.a)) / 255.0;
}
