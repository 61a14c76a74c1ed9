// Gradient map. texture1 holds a row of colours, starting with the one for the darkest pixels.
#define secondOrigin constants1[1].xy
#define width constants1[1].z
#define reversed constants1[1].w

void main() {
    float light = floor(luma(toStraight(texelAt(pixelPosition())).rgb) / 4096.0);
    if (reversed > 0.0) light = 255.0 - light;
    result = fromStraight(toBytes(pixel1(secondOrigin + vec2(floor(light * width / 256.0), 0.0)))) / 255.0;
}
