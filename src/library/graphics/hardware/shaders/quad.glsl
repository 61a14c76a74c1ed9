// Every quad. Corners are pixels of the target.
layout(std140) uniform Constants0 {
    vec2 targetPixel;
    vec2 targetCorner;
    float unit;
};
layout(location = 0) in vec2 corner;
layout(location = 1) in vec2 cornerPlace;  // its first sign: the quad is added to the target, where others are mixed
layout(location = 2) in vec4 ink;          // strength, red, green, blue
noperspective out vec2 place;
flat out vec4 color;  // opacity as draw.glsl counts it
flat out float added;

void main() {
    gl_Position = vec4(corner * targetPixel + vec2(-1, 1), 0, 1);
    place = vec2(abs(cornerPlace.x), cornerPlace.y);
    color = vec4(ink.yzw, ink.x < 1.0 ? ink.x * unit : 1.0);
    added = floatBitsToInt(cornerPlace.x) < 0 ? 1.0 : 0.0;
}
