#define minLuma constants1[1].x  // range of luma values that are replaced
#define maxLuma constants1[1].y
#define fills constants1[1].z  // 0 leaves the target unchanged at those pixels
#define fill constants1[2]

void main() {
    vec4 pixel = texelAt(pixelPosition());
    float light = luma(toStraight(pixel).rgb);
    if (light < minLuma || light > maxLuma) {
        result = pixel / 255.0;
    } else {
        if (fills == 0.0) discard;
        result = fill / 255.0;
    }
}
