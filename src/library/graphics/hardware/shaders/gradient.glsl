// Gradient map. texture1 holds a row of colours, starting with the one for the darkest pixels.
#define begin constants1[1].xy
#define width constants1[1].z
#define reversed constants1[1].w

void main() {
    float light = floor(luma(taken(texelAt(pixelPosition())).rgb) / 4096.0);
    if (reversed > 0.0) light = 255.0 - light;
    result = given(whole(pixel1(begin + vec2(floor(light * width / 256.0), 0.0)))) / 255.0;
}
