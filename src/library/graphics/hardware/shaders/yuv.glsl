// Converts YUV to RGB. texture0 is the luma plane, and texture1 is the chroma plane (u, v).
#define subsampling constants1[1].xy  // number of pixels per chroma sample, along each axis
#define alphaAt constants1[1].zw      // x offset in each plane of the image whose red is the alpha; 0 means opaque
#define one constants1[2].x           // the weight that represents 1
#define black constants1[2].y
#define lumaWeight constants1[2].z
#define vToRed constants1[2].w
#define uToGreen constants1[3].x
#define vToGreen constants1[3].y
#define uToBlue constants1[3].z
#define corner constants1[4].xy        // position of the area in its image
#define secondOrigin constants1[4].zw  // position of the chroma plane in its texture
vec3 convert(vec2 p, vec2 chroma) {
    float bright = lumaWeight * (texelAt(p).r - black);
    vec2 uv = toBytes(pixel1(chroma)).ra - 128.0;
    vec3 change = vec3(vToRed * uv.y, uToGreen * uv.x + vToGreen * uv.y, uToBlue * uv.x);
    return clamp(floor((bright + change) / one), 0.0, 255.0);
}

void main() {
    vec2 p = pixelPosition(), chroma = floor((p + corner + 0.5) / subsampling) + secondOrigin;
    float alpha = 255.0;
    if (alphaAt.x > 0.0) alpha = convert(p + vec2(alphaAt.x, 0.0), chroma + vec2(alphaAt.y, 0.0)).r;
    result = vec4(convert(p, chroma), alpha) / 255.0;
}
