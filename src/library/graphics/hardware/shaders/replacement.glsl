#define wanted constants1[1]
#define replacement constants1[2]

void main() {
    vec4 pixel = texelAt(pixelPosition());
    result = (toStraight(pixel) == wanted ? replacement : pixel) / 255.0;
}
