// 3D meshes at 1280 x 720, each with its own transform and colour, lit by one light with specular highlights. Compared
// with plain OpenGL using the same lighting formula. Measures the CPU time of whole frames; a software OpenGL driver is
// limited to one thread.
#include "clock.h"
#include "common.h"
#include "gpu.h"

#define GL_GLEXT_PROTOTYPES
#include <SDL.h>
#include <SDL_opengl.h>

#include <cmath>
#include <cstdlib>
#include <memory>
#include <numbers>
#include <vector>

#include "library/graphics/hardware/command_queue.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/model/models.h"
#include "library/window/window.h"

namespace {

constexpr int W = 1280, H = 720;
constexpr double Distance = H / 2 / 0.57735026;
constexpr float SpecularPower = 20;
const library::VectorD LightDirection = library::Normalize(library::VectorD{1, -1, 1});

struct Sphere {
    std::vector<library::Vertex3D> vertices;
    std::vector<uint32_t> indices;
};
Sphere MakeSphere(int rings) {
    Sphere sphere;
    const int segments = rings * 2;
    for (int ring = 0; ring <= rings; ++ring)
        for (int i = 0; i <= segments; ++i) {
            const double polarAngle = std::numbers::pi * ring / rings, azimuth = 2 * std::numbers::pi * i / segments;
            const library::Vector normal = {float(std::sin(polarAngle) * std::cos(azimuth)),
                                            float(std::cos(polarAngle)),
                                            float(std::sin(polarAngle) * std::sin(azimuth))};
            sphere.vertices.push_back({.position = normal, .normal = normal});
            if (ring == rings || i == segments) continue;
            const uint32_t a = uint32_t(ring * (segments + 1) + i), b = a + uint32_t(segments) + 1;
            for (const uint32_t corner : {a, a + 1, b, b, a + 1, b + 1}) sphere.indices.push_back(corner);
        }
    return sphere;
}

struct Thing {
    library::VectorD at;
    double size;
    library::ColorF color;
};
std::vector<Thing> MakeThings(int count, double size) {
    bench::Random random;
    const auto fraction = [&random] { return double(random() % 1000) / 1000; };
    std::vector<Thing> things;
    for (int i = 0; i < count; ++i) {
        const double x = fraction(), y = fraction(), z = fraction();
        things.push_back({{x * W, y * H, z * 200}, size, {float(fraction()), float(fraction()), float(fraction()), 1}});
    }
    return things;
}

struct Painter {
    virtual ~Painter() = default;
    virtual void DrawFrame() = 0;
};

struct PlainGl : Painter {
    SDL_Window* window = SDL_CreateWindow("gl", 0, 0, W, H, SDL_WINDOW_OPENGL);
    SDL_GLContext context;
    std::vector<Thing> things;
    GLsizei indexCount;
    GLint transformUniform, colorUniform;
    bool instanced;
    PlainGl(int rings, std::vector<Thing> list, bool instanced) : things(std::move(list)), instanced(instanced) {
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
        SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 24);
        context = SDL_GL_CreateContext(window);
        SDL_GL_ResetAttributes();
        SDL_GL_SetSwapInterval(0);
        GLuint id, program = glCreateProgram();
        const auto attach = [&](GLenum kind, const std::string& text) {
            const GLuint shader = glCreateShader(kind);
            const char* source = text.c_str();
            glShaderSource(shader, 1, &source, nullptr), glCompileShader(shader), glAttachShader(program, shader);
        };
        const std::string transformInput =
            instanced ? "layout(location=2) in mat3x4 transform;" : "uniform mat3x4 transform;";
        attach(GL_VERTEX_SHADER, "#version 330\nlayout(location=0) in vec3 p; layout(location=1) in vec3 n;" +
                                     transformInput +
                                     "uniform mat4 view; out vec3 at, normal;"
                                     "void main() { at = vec4(p, 1) * transform; normal = vec4(n, 0) * transform;"
                                     "gl_Position = view * vec4(at, 1); }");
        attach(GL_FRAGMENT_SHADER,
               "#version 330\nuniform vec3 light; uniform vec4 color; in vec3 at, normal; out vec4 c; void main() {"
               "vec3 n = normalize(normal), v = normalize(-at); float diffuse = max(-dot(light, n), 0);"
               "c = vec4(min(color.rgb * diffuse, 1) + pow(max(dot(normalize(v - light), n), 0), 20.0) * 0.5, 1); }");
        glLinkProgram(program), glUseProgram(program);
        const float y = float(1 / std::tan(std::numbers::pi / 6)), x = y * H / W, near = float(Distance * .1),
                    far = float(Distance + 20000);
        const float view[] = {
            x, 0, 0, 0, 0, y, 0, 0, 0, 0, (far + near) / (far - near), 1, 0, 0, -2 * far * near / (far - near), 0};
        glUniformMatrix4fv(glGetUniformLocation(program, "view"), 1, GL_FALSE, view);
        glUniform3f(glGetUniformLocation(program, "light"), float(LightDirection.x), float(LightDirection.y),
                    float(LightDirection.z));
        transformUniform = glGetUniformLocation(program, "transform"),
        colorUniform = glGetUniformLocation(program, "color");

        const Sphere sphere = MakeSphere(rings);
        std::vector<library::Vector> vertexData;
        for (const auto& vertex : sphere.vertices)
            vertexData.insert(vertexData.end(), {vertex.position, vertex.normal});
        indexCount = GLsizei(sphere.indices.size());
        glGenVertexArrays(1, &id), glBindVertexArray(id);
        glGenBuffers(1, &id), glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, id);
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(sphere.indices.size() * 4), sphere.indices.data(),
                     GL_STATIC_DRAW);
        glGenBuffers(1, &id), glBindBuffer(GL_ARRAY_BUFFER, id);
        glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(vertexData.size() * 12), vertexData.data(), GL_STATIC_DRAW);
        glVertexAttribPointer(0, 3, GL_FLOAT, false, 24, nullptr);
        glVertexAttribPointer(1, 3, GL_FLOAT, false, 24, reinterpret_cast<void*>(12));
        glEnableVertexAttribArray(0), glEnableVertexAttribArray(1);
        if (instanced) {
            glGenBuffers(1, &id), glBindBuffer(GL_ARRAY_BUFFER, id);
            for (GLuint row = 0; row < 3; ++row) {
                glVertexAttribPointer(2 + row, 4, GL_FLOAT, false, 48, reinterpret_cast<void*>(size_t(row) * 16));
                glVertexAttribDivisor(2 + row, 1), glEnableVertexAttribArray(2 + row);
            }
        }
        glEnable(GL_DEPTH_TEST), glEnable(GL_CULL_FACE), glFrontFace(GL_CW);
    }
    ~PlainGl() override { SDL_GL_DeleteContext(context), SDL_DestroyWindow(window); }
    void DrawFrame() override {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        const auto transformOf = [](const Thing& t) {
            const float size = float(t.size);
            return std::array<float, 12>{size, 0, 0,    float(t.at.x - W / 2),   0, size, 0, float(t.at.y - H / 2),
                                         0,    0, size, float(t.at.z + Distance)};
        };
        if (instanced) {
            std::vector<std::array<float, 12>> transforms;
            for (const Thing& thing : things) transforms.push_back(transformOf(thing));
            glUniform4f(colorUniform, .5f, .7f, .9f, 1);
            glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(transforms.size() * 48), transforms.data(), GL_STREAM_DRAW);
            glDrawElementsInstanced(GL_TRIANGLES, indexCount, GL_UNSIGNED_INT, nullptr, GLsizei(transforms.size()));
        } else {
            for (const Thing& thing : things) {
                glUniformMatrix3x4fv(transformUniform, 1, GL_FALSE, transformOf(thing).data());
                glUniform4f(colorUniform, thing.color.red, thing.color.green, thing.color.blue, 1);
                glDrawElements(GL_TRIANGLES, indexCount, GL_UNSIGNED_INT, nullptr);
            }
        }
        glFinish();
    }
};

struct Own : Painter {
    const RenderWindow window{{W, H}};
    std::vector<int> models;
    std::vector<library::Matrix4D> instances;
    Own(int rings, const std::vector<Thing>& things, bool instanced) {
        library::StartModels();
        Sphere sphere = MakeSphere(rings);
        const library::Material material = {.specular = {.5f, .5f, .5f, 1}, .power = SpecularPower};
        const int base = *library::MakeModelBase(
            {.frames = {{}},
             .materials = {material},
             .meshes = {{.vertices = std::move(sphere.vertices), .indices = std::move(sphere.indices)}}});
        for (const Thing& thing : things) {
            const double s = thing.size;
            const library::Matrix4D transform = {
                {{{s, 0, 0, 0}, {0, s, 0, 0}, {0, 0, s, 0}, {thing.at.x, thing.at.y, thing.at.z, 1}}}};
            if (instanced) instances.push_back(transform);
            if (instanced && !models.empty()) continue;
            models.push_back(*library::MakeModel(base));
            library::Model& model = *library::LookupHandle<library::Model>(models.back());
            model.transform = transform,
            model.appearance.diffuse = instanced ? library::ColorF{.5f, .7f, .9f, 1} : thing.color;
        }
    }
    ~Own() override { library::EndModels(); }
    void DrawFrame() override {
        library::ClearScreen();
        if (!instances.empty()) library::LookupHandle<library::Model>(models[0])->instances = instances;
        for (const int model : models) library::DrawModel(model);
        library::hardware::Flush();
        glFinish();
    }
};

template <class P>
void Measure(benchmark::State& state, int rings, int count, double size, bool instanced) {
    P painter(rings, MakeThings(count, size), instanced);
    for (int i = 0; i < 3; ++i) painter.DrawFrame();
    for (auto _ : state) {
        const double start = bench::ProcessCpuTime();
        painter.DrawFrame();
        state.SetIterationTime(bench::ProcessCpuTime() - start);
    }
    bench::SetRate(state, "frames/s", 1);
}

void Add(const std::string& workload, int rings, int count, double size, bool instanced = false) {
    benchmark::RegisterBenchmark((workload + "/plain GL").c_str(), Measure<PlainGl>, rings, count, size, instanced)
        ->UseManualTime();
    benchmark::RegisterBenchmark((workload + "/own").c_str(), Measure<Own>, rings, count, size, instanced)
        ->UseManualTime();
}

// Measures recomputing a model's frame transforms and materials. Nothing is visible.
void Pose(benchmark::State& state) {
    Own painter(4, {}, false);
    library::ModelBase base = {.materials = {{}}};
    for (int i = 0; i < 1000; ++i) base.frames.push_back({.parent = i % 10 - 1 < 0 ? -1 : i - 1});
    for (int i = 0; i < 200; ++i) base.meshes.push_back({.frame = i * 5});
    const int model = *library::MakeModel(*library::MakeModelBase(std::move(base)));
    for (auto _ : state) library::DrawModel(model);
    bench::SetRate(state, "poses/s", 1);
}

}  // namespace

int main(int argc, char** argv) {
    setenv("LP_NUM_THREADS", "0", 1);
    KeepFreedMemory();
    if (SDL_Init(SDL_INIT_VIDEO)) return std::fprintf(stderr, "%s\n", SDL_GetError()), 1;
    Add("2000 small meshes", 4, 2000, 10);
    Add("200 large meshes", 32, 200, 40);
    Add("10000 copies of a small mesh", 4, 10000, 4, true);
    benchmark::RegisterBenchmark("pose 1000 frames and 200 meshes/own", Pose);
    return bench::RunBenchmarks(argc, argv);
}
