#include "library/graphics/hardware/vertex_light.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace library::hardware {
namespace {

Vector ColorOf(const ColorF& c) { return {c.red, c.green, c.blue}; }
Vector ColorOf(uint32_t argb) {
    const Color c = FromARGB(argb);
    return Vector{float(c.red), float(c.green), float(c.blue)} * (1 / 255.f);
}
Vector Times(const Vector& a, const Vector& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
float MaxChannel(const Vector& c) { return std::max({c.x, c.y, c.z}); }
Vector AtFullValue(const Vector& c) {  // keeps the hue
    const float high = MaxChannel(c);
    return high - std::min({c.x, c.y, c.z}) < 1e-5f ? Vector{1, 1, 1} : c * (1 / high);
}
float Quantize(float value) { return std::min(std::floor(value * 4), 3.f) / 3; }
uint32_t Pack(const Vector& color, float alpha) {
    const auto byte = [](float value) { return uint8_t(std::lround(std::clamp(value, 0.f, 1.f) * 255)); };
    return ToARGB({byte(color.x), byte(color.y), byte(color.z), byte(alpha)});
}

// A light in camera space.
struct CameraSpaceLight {
    const Light& light;
    Vector position, direction;
    float outer = std::cos(light.outerCone / 2), fading = std::cos(light.innerCone / 2) - outer;

    // Returns the fraction of the light that reaches `vertex`, and sets `toSurface` to the light's direction there.
    float AttenuationAt(const Vector& vertex, Vector& toSurface) const {
        toSurface = direction;
        if (light.kind == Light::Directional) return 1;
        toSurface = vertex - position;
        const float distance = std::sqrt(Dot(toSurface, toSurface));
        toSurface = toSurface * (1 / std::max(distance, 1e-6f));
        if (distance > light.range) return 0;
        const auto [constant, linear, square] = light.attenuation;
        const float attenuation = 1 / (constant + linear * distance + square * distance * distance);
        if (light.kind == Light::Point) return attenuation;
        const float inside = (Dot(direction, toSurface) - outer) / (std::abs(fading) < 1e-7f ? 1e-5f : fading);
        return inside > 0 ? attenuation * std::pow(std::min(inside, 1.f), std::max(light.falloff, 1e-6f)) : 0;
    }
};

struct Sums {
    Vector ambientLight, diffuseLight, specularLight, lightSum;
    float intensity = 0;
};
Sums SumLights(const std::vector<CameraSpaceLight>& lights, const Material& material, const Vertex3D& vertex) {
    Sums sums = {.ambientLight = ColorOf(material.emissive)};
    const Vector toViewer = Normalize(vertex.position * -1);
    for (const CameraSpaceLight& cameraLight : lights) {
        Vector toSurface;
        const float attenuation = cameraLight.AttenuationAt(vertex.position, toSurface);
        const float facing = std::max(-Dot(toSurface, vertex.normal), 0.f) * attenuation;
        sums.ambientLight =
            sums.ambientLight + Times(ColorOf(material.ambient), ColorOf(cameraLight.light.ambient)) * attenuation;
        sums.diffuseLight = sums.diffuseLight + ColorOf(cameraLight.light.diffuse) * facing;
        sums.lightSum = sums.lightSum + ColorOf(cameraLight.light.diffuse);
        sums.intensity += facing;
        const float normalDotHalf = std::max(Dot(Normalize(toViewer - toSurface), vertex.normal), 0.f);
        sums.specularLight =
            sums.specularLight + ColorOf(cameraLight.light.specular) *
                                     (std::pow(normalDotHalf, std::max(material.power, 1e-11f)) * attenuation);
    }
    return sums;
}

void LightVertex(Vertex3D& vertex, const std::vector<CameraSpaceLight>& lights, const Material& material) {
    const Sums sums = SumLights(lights, material, vertex);
    const float alpha = material.diffuse.alpha * float(vertex.diffuse >> 24) / 255;
    const Vector diffuseColor = Times(ColorOf(material.diffuse), ColorOf(vertex.diffuse));
    Vector color = Times(diffuseColor, sums.diffuseLight) + sums.ambientLight;
    Vector highlightColor = Times(ColorOf(material.specular), ColorOf(vertex.specular));
    if (material.kind == Material::Toon) {
        const float brightness = MaxChannel(sums.diffuseLight + sums.ambientLight);
        color =
            Times(diffuseColor, AtFullValue(sums.diffuseLight)) * (material.toonRamp.handle ? 1 : Quantize(brightness));
        highlightColor =
            Times(highlightColor, AtFullValue(sums.specularLight)) * Quantize(MaxChannel(sums.specularLight));
        vertex.layerUv = {brightness, brightness};
    } else {
        highlightColor = Times(highlightColor, sums.specularLight);
    }
    if (material.kind == Material::ToonSphere) {
        color = Times(diffuseColor, sums.lightSum) + sums.ambientLight;
        vertex.layerUv = material.toonRamp.handle ? PointF{sums.intensity, sums.intensity}
                                                  : PointF{.5f + vertex.normal.x / 2, .5f - vertex.normal.y / 2};
    }
    vertex.diffuse = Pack(color, alpha), vertex.specular = Pack(highlightColor, 1);
}

}  // namespace

std::vector<Vertex3D> LightVertices(const MeshDraw& mesh, int instance, const Material& material,
                                    const SceneView& view) {
    std::vector<CameraSpaceLight> lights;
    const auto toCamera = [&view](const VectorD& v, double w) -> Vector {
        const auto [x, y, z, unused] = TransformVector(v, view.view, w);
        return {float(x), float(y), float(z)};
    };
    for (const Light& light : view.lights)
        lights.push_back({light, toCamera(light.position, 1), toCamera(Normalize(light.direction), 0)});

    const size_t stride = sizeof(Vertex3D) + size_t(mesh.weights) * 5, count = mesh.vertices->bytes.size() / stride;
    const auto matrices = mesh.matrices.subspan(mesh.matrices.size() / size_t(mesh.instances) * size_t(instance));
    std::vector<Vertex3D> vertices(count);
    for (size_t i = 0; i < count; ++i) {
        Vertex3D& vertex = vertices[i];
        const std::byte* from = &mesh.vertices->bytes[i * stride];
        std::memcpy(static_cast<void*>(&vertex), from, sizeof vertex);
        Matrix4D matrix = matrices[0];
        if (mesh.weights) matrix.rows = {};
        for (int first = 0; first < mesh.weights; first += 4) {  // four bone indices, then their four weights
            const std::byte* group = from + sizeof vertex + first * 5;
            for (int bone = 0; bone < 4; ++bone) {
                float weight;
                std::memcpy(&weight, group + 4 + bone * 4, 4);
                for (size_t r = 0; r < 4; ++r)
                    for (size_t c = 0; c < 3; ++c)
                        matrix.rows[r][c] += double(weight) * matrices[size_t(group[bone])].rows[r][c];
            }
        }
        const auto transform = [&matrix](const Vector& v, double w) -> Vector {
            const auto [x, y, z, unused] = TransformVector(VectorD(v), matrix, w);
            return {float(x), float(y), float(z)};
        };
        vertex.position = transform(vertex.position, 1), vertex.normal = Normalize(transform(vertex.normal, 0));
        LightVertex(vertex, lights, material);
    }
    return vertices;
}

}  // namespace library::hardware
