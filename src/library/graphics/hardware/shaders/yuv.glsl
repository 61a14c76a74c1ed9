// texture0: brightness, texture1: colour as u, v.
layout(std140) uniform Constants1 {
    FILTER;
    vec2 cells;  // so many pixels have one colour
    vec2 alphaAt;  // where the alpha lies, as red of a second picture, in both textures; 0: opaque
    float shift, black, light, vToRed, uToGreen, vToGreen, uToBlue;
};
ivec3 convert(ivec2 p, ivec2 chroma) {
    int bright = int(light) * (texelAt(p).r - int(black));
    ivec2 uv = ivec2(texelFetch(texture1, chroma, 0).rg * 255.0 + 0.5) - 128;
    ivec3 change = ivec3(int(vToRed) * uv.y, int(uToGreen) * uv.x + int(vToGreen) * uv.y, int(uToBlue) * uv.x);
    return clamp((bright + change) >> int(shift), 0, 255);
}

void main() {
    ivec2 p = pixelPlace(), chroma = p / ivec2(cells);
    int alpha = 255;
    if (alphaAt.x > 0.0)
        alpha = convert(p + ivec2(alphaAt.x, 0), chroma + ivec2(alphaAt.y, 0)).r;
    result = vec4(convert(p, chroma), alpha) / 255.0;
}
