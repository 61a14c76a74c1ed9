// The vertex shader for all 2D draws and filters. Positions are in target pixels.
attribute vec2 input0;  // position
attribute vec2 input1;  // coordinates in texture0; a negative u marks an additive quad in an alpha-blended batch
attribute vec4 input2;  // opacity, red, green, blue
CONSTANTS0(4);          // as in common.glsl
#define targetPixel constants0[0].xy  // size of a pixel in clip space
#define opacityScale constants0[2].z
#define depth constants0[2].w
#define nudge constants0[3].xy  // for nearest-neighbour sampling; see TargetValues
LINEAR varying vec2 uv;
#ifdef INTERPOLATED
LINEAR varying vec4 color;
#else
FLAT varying vec4 color;  // alpha is the opacity, in the units that draw.glsl uses
#endif
FLAT varying float additive;

void main() {
    gl_Position = vec4(input0 * targetPixel + vec2(-1.0, 1.0), depth, 1.0);
    color = vec4(input2.yzw, input2.x < 1.0 ? input2.x * opacityScale : 1.0);
#ifdef INTERPOLATED  // triangles, whose texture coordinates can be negative
    uv = input1 + nudge;
    additive = 0.0;
#else
    uv = vec2(abs(input1.x), input1.y) + nudge;
    additive = input1.x < 0.0 ? 1.0 : 0.0;
#endif
}
