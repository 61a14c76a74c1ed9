#define threshold constants1[1].x
#define dark constants1[2]
#define bright constants1[3]

void main() {
    result = fromStraight(luma(toStraight(texelAt(pixelPosition())).rgb) < threshold ? dark : bright) / 255.0;
}
