// Every quad. Corners are pixels of the target.
attribute vec2 input0;  // corner
attribute vec2 input1;  // its place in texture0; below 0: the quad is added to the target, where others are mixed
attribute vec4 input2;  // strength, red, green, blue
CONSTANTS0(4);          // as in common.glsl
#define targetPixel constants0[0].xy  // in clip space
#define unit constants0[2].z
#define depth constants0[2].w
#define nudge constants0[3].xy  // of sharp pictures: see TargetValues
LINEAR varying vec2 place;
#ifdef RUNNING
LINEAR varying vec4 color;
#else
FLAT varying vec4 color;  // opacity as draw.glsl counts it
#endif
FLAT varying float added;

void main() {
    gl_Position = vec4(input0 * targetPixel + vec2(-1.0, 1.0), depth, 1.0);
    color = vec4(input2.yzw, input2.x < 1.0 ? input2.x * unit : 1.0);
#ifdef RUNNING  // triangles: their coordinates may really be negative
    place = input1 + nudge;
    added = 0.0;
#else
    place = vec2(abs(input1.x), input1.y) + nudge;
    added = input1.x < 0.0 ? 1.0 : 0.0;
#endif
}
