void main() {
    vec4 pixel = toStraight(texelAt(pixelPosition()));
    result = fromStraight(vec4(255.0 - pixel.rgb, pixel.a)) / 255.0;
}
