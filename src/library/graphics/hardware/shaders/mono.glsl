#define tint constants1[1].rgb

void main() {
    vec4 pixel = toStraight(texelAt(pixelPosition()));
    result = fromStraight(vec4(clamp(floor((luma(pixel.rgb) + tint) / 4096.0), 0.0, 255.0), pixel.a)) / 255.0;
}
