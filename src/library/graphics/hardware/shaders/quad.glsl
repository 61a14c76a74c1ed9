// Every quad. Corners are pixels of the target.
layout(std140) uniform Constants0 {
    vec4 target;  // scale and offset from its pixels to clip space
    vec4 value[6];
};
layout(location = 0) in vec2 corner;
layout(location = 1) in vec2 cornerPlace;
layout(location = 2) in vec4 cornerColor;
noperspective out vec2 place;
flat out vec4 color;  // opacity as draw.glsl counts it

void main() {
    gl_Position = vec4(corner * target.xy + target.zw, 0, 1);
    place = cornerPlace;
    color = vec4(cornerColor.rgb, cornerColor.a < 1.0 ? cornerColor.a * value[5].w : 1.0);
}
