// Computes ambient occlusion: the fraction of 64 sample points above the surface that are hidden by other geometry. The
// samples are rotated per pixel in a 4 x 4 pattern, which ssao.glsl averages out.
// texture1 is the depth buffer. texture2 holds the rows of the camera-to-clip-space matrix, then its inverse.
#define radius constants1[1].x
#define bias constants1[1].y
#define strength constants1[1].z
#define farthest constants1[1].w
#define corner constants1[2].xy      // position of the image in the depth buffer
#define viewOrigin constants1[2].zw  // area of the depth buffer that the camera covers
#define viewSize constants1[3].xy
#define viewEnd (viewOrigin + viewSize - 1.0)  // position of its last pixel
mat4 matrix(float first) {
    return mat4(pixel2(vec2(first, 0.0)), pixel2(vec2(first + 1.0, 0.0)), pixel2(vec2(first + 2.0, 0.0)),
                pixel2(vec2(first + 3.0, 0.0)));
}
vec3 positionAt(vec2 pixel, mat4 toCamera) {  // returns the pixel's position in camera space
    vec2 at = (pixel - viewOrigin + 0.5) / viewSize * vec2(2.0, -2.0) + vec2(-1.0, 1.0);
    vec4 p = toCamera * vec4(at, pixel1(pixel).r, 1.0);
    return p.xyz / p.w;
}
// Returns a surface tangent. Uses whichever neighbour is closer in depth, to avoid crossing an edge.
vec3 tangentAt(vec2 pixel, vec2 direction, vec3 here, mat4 toCamera) {
    vec3 after = positionAt(min(pixel + direction, viewEnd), toCamera) - here,
         before = here - positionAt(max(pixel - direction, viewOrigin), toCamera);
    bool isFirst = dot(before, before) == 0.0, isLast = dot(after, after) == 0.0;
    return isFirst || (!isLast && abs(after.z) < abs(before.z)) ? after : before;
}

void main() {
    vec2 pixel = pixelPosition() + corner;
    mat4 toClipSpace = matrix(0.0), toCamera = matrix(4.0);
    vec3 here = positionAt(pixel, toCamera);
    result = vec4(0.0, 0.0, 0.0, 1.0);
    if (pixel1(pixel).r >= 1.0 || here.z > farthest) return;
    vec3 x = tangentAt(pixel, vec2(1.0, 0.0), here, toCamera);
    vec3 normal = normalize(cross(x, tangentAt(pixel, vec2(0.0, 1.0), here, toCamera)));
    if (dot(normal, here) > 0.0) normal = -normal;
    x = normalize(x);
    vec3 y = cross(normal, x);

    vec2 cell = mod(pixel - viewOrigin, 4.0);
    float turn = (cell.x * 4.0 + cell.y) / 16.0, hidden = 0.0;
    for (int i = 0; i < 64; ++i) {
        float part = (float(i) + 0.5) / 64.0, up = 1.0 - part, aside = sqrt(1.0 - up * up);
        float angle = 6.2831853 * (float(i) * 0.618034 + turn), far = mix(0.1, 1.0, fract(float(i) * 0.381966));
        vec3 point = here + (x * (cos(angle) * aside) + y * (sin(angle) * aside) + normal * up) * (far * radius);
        vec4 onTarget = toClipSpace * vec4(point, 1.0);
        vec2 at = floor((onTarget.xy / onTarget.w * vec2(0.5, -0.5) + 0.5) * viewSize) + viewOrigin;
        vec3 nearest = positionAt(clamp(at, viewOrigin, viewEnd), toCamera);
        // Ignore occlusion by the surface itself, and fade out occlusion by geometry far in front of it.
        if (nearest.z < point.z - bias && dot(nearest - here, normal) > bias)
            hidden += smoothstep(0.0, 1.0, radius / max(abs(here.z - nearest.z), 1e-6));
    }
    result.r = min(hidden / 64.0 * strength, 1.0);
}
