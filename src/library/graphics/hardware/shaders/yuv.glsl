// texture0: brightness, texture1: colour as u, v. value[1].xy: how many pixels share a colour; .zw: where the alpha
// lies, as red of a second picture, in both textures; 0: opaque. value[2], value[3]: the weights.
ivec3 convert(ivec2 pixel, ivec2 chroma) {
    ivec4 scale = ivec4(value[2]), weight = ivec4(value[3]);  // shift, black, brightness, v to red
    int light = scale.z * (texelAt(pixel).r - scale.y);
    ivec2 uv = ivec2(texelFetch(texture1, chroma, 0).rg * 255.0 + 0.5) - 128;
    ivec3 change = ivec3(scale.w * uv.y, weight.x * uv.x + weight.y * uv.y, weight.z * uv.x);
    return clamp((light + change) >> scale.x, 0, 255);
}

void main() {
    ivec2 pixel = pixelPlace(), chroma = pixel / ivec2(value[1].xy);
    int alpha = 255;
    if (value[1].z > 0.0)
        alpha = convert(pixel + ivec2(value[1].z, 0), chroma + ivec2(value[1].w, 0)).r;
    result = vec4(convert(pixel, chroma), alpha) / 255.0;
}
