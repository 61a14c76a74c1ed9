// Filters on the GPU, each drawn as a quad over the image. The rules, and the parameters passed to the shaders, come
// from image/filter_rules.h.
#include <algorithm>
#include <bit>
#include <string>

#include "library/graphics/hardware/batch.h"
#include "library/graphics/hardware/operations.h"
#include "library/graphics/mesh.h"
#include "library/image/filter_rules.h"

namespace library::hardware {

// ---- Cached textures ----

// The format between scaling passes. It holds values below 0 and above 1, and stays precise where alpha is very small.
constexpr gpu::Format Fine = gpu::Format::RGBA32F;

// Intermediate images between two passes. They only grow, and are cached because filters often run every frame.
enum Between : uint8_t { Changed, Halfway, Sums, Cover, BetweenCount };
// Lookup tables computed on the CPU.
enum Table : uint8_t { Channels, SoftLights, Across, Down, Cameras, TableCount };

static struct {
    std::array<std::shared_ptr<gpu::Texture>, BetweenCount> between;
    struct {
        std::shared_ptr<gpu::Texture> texture;
        std::vector<uint8_t> bytes;
    } tables[TableCount];
} kept;
void ReleaseFilterTextures() { kept = {}; }

static gpu::Texture* GetBetween(Between which, Size size, gpu::Format format = gpu::Format::BGRA8) {
    auto& texture = kept.between[which];
    const gpu::TextureDesc old = texture && texture->desc.format == format ? texture->desc : gpu::TextureDesc{};
    if (old.width >= size.width && old.height >= size.height) return texture.get();
    if (texture) KeepUntilDrawn(std::exchange(texture, nullptr), {old.width, old.height});
    texture = MakeDeviceTexture({std::max(size.width, old.width), std::max(size.height, old.height)}, format);
    return texture.get();
}

static gpu::Texture* UploadTable(Table which, Size size, gpu::Format format, std::vector<uint8_t> bytes) {
    auto& [texture, sent] = kept.tables[which];
    if (texture && Size{texture->desc.width, texture->desc.height} != size)
        KeepUntilDrawn(std::exchange(texture, nullptr), size);
    if (texture && sent == bytes) return texture.get();
    if (!texture) texture = MakeDeviceTexture(size, format);
    if (!texture) return nullptr;
    BeforeTextureChange(texture.get());
    sent = std::move(bytes);
    GetDevice()->Update({texture.get()}, {0, 0, size.width, size.height}, sent.data(),
                        size.width * gpu::BytesPerPixel(format));
    return texture.get();
}

// ---- One pass ----

// The position of an image within a texture.
struct Place {
    gpu::Texture* texture = nullptr;  // null if the image is in pieces or a cube map, or the GPU is out of memory
    int left = 0, top = 0;
};
static Place PlaceOf(Texture* texture, const Rect& area) {
    if (!texture) return {GetScreenTexture(), area.left, area.top};
    const DeviceImage* image = IsInPieces(*texture->image) ? nullptr : ImageToDraw(*texture->image);
    if (!image || texture->image->cube) return {};
    const Rect pixels = texture->Pixels();
    return {image->texture.get(), int(image->left) + pixels.left + area.left, int(image->top) + pixels.top + area.top};
}

struct Pass {
    std::string file, keys;
    std::vector<float> values;  // the shader's constants, after the source and destination positions
    gpu::Texture *second = nullptr, *third = nullptr;
};

static bool RunPass(const Pass& pass, const Place& source, const Place& goal, const Rect& seen, bool overwrites) {
    gpu::Program* program = FindProgram(pass.file, pass.keys);
    if (!program) return false;
    std::array<float, 24> values = {float(source.left), float(source.top), float(goal.left), float(goal.top)};
    std::ranges::copy(pass.values, values.begin() + 4);
    BeginQuads(
        {goal.texture},
        {.program = program, .texture = source.texture, .second = pass.second, .mask = pass.third, .values = values},
        overwrites);
    AddUpright(Moved(seen, goal.left, goal.top), {}, 0);
    return true;
}

// ---- The filters ----

struct Work {
    const FilterJob& job;
    Place second;  // position of the second texture
};

// Returns the macro for premultiplied alpha if the job uses it. Shaders that don't depend on it ignore it.
static std::string AlphaKey(const Work& work) { return work.job.premultiplied ? "MULTIPLIED" : ""; }

static void Add(std::vector<float>& values, const FilterPixel& p) {
    for (const int channel : {p.red, p.green, p.blue, p.alpha}) values.push_back(float(channel));
}

static Pass MakePass(const Mono& filter, const Work& work) {
    const MonoRule rule(filter);
    return {"mono", AlphaKey(work), {float(rule.red), float(rule.green), float(rule.blue)}};
}

static Pass MakePass(const DownScale& filter, const Work&) {
    const int divisor = GetDivisor(filter);
    return {"down_scale", divisor == 2 ? "" : divisor == 4 ? "FOUR" : "EIGHT", {}};
}

static Pass MakePass(const BrightClip& filter, const Work& work) {
    const ClipRule rule(filter, work.job.premultiplied);
    Pass pass = {"bright_clip", AlphaKey(work), {float(rule.least), float(rule.most), float(rule.fills), 0}};
    Add(pass.values, rule.fill);
    return pass;
}

static Pass MakePass(const BrightnessScale& filter, const Work& work) {
    const BrightnessScaleRule rule(filter);
    return {"hsb", "STRETCHED " + AlphaKey(work), {float(rule.low), float(rule.scale)}};
}

static Pass MakePass(const Hsb& filter, const Work& work) {
    const HsbRule rule(filter);
    return {
        "hsb", AlphaKey(work), {float(rule.ownHue), float(rule.hue), float(rule.saturation), float(rule.brightness)}};
}

static Pass MakePass(const Invert&, const Work& work) { return {"invert", AlphaKey(work), {}}; }

static Pass MakeTablePass(const TableRule& rule, std::string keys) {
    std::vector<uint8_t> bytes;
    for (size_t i = 0; i < 256; ++i)
        for (const auto& table : rule.tables) bytes.push_back(table[i]);
    return {"table", std::move(keys), {}, UploadTable(Channels, {256, 1}, gpu::Format::BGRA8, std::move(bytes))};
}
static Pass MakePass(const Level& filter, const Work& work) { return MakeTablePass(TableRule(filter), AlphaKey(work)); }

static bool HasFloats(const FilterJob& job) {
    const auto has = [](const Texture* texture) { return texture && library::HasFloats(texture->image->format); };
    return has(job.source) || has(job.target);
}
static Pass MakePass(const FloatColorScale& filter, const Work& work) {
    if (!HasFloats(work.job)) return MakeTablePass(TableRule(filter), AlphaKey(work));
    const auto& [scale, offset] = filter;
    return {"float_scale",
            AlphaKey(work),
            {scale.red, scale.green, scale.blue, scale.alpha, offset.red, offset.green, offset.blue, offset.alpha}};
}

static Pass MakePass(const TwoColor& filter, const Work& work) {
    const TwoColorRule rule(filter);
    Pass pass = {"two_color", AlphaKey(work), {float(rule.threshold), 0, 0, 0}};
    Add(pass.values, rule.dark);
    Add(pass.values, rule.bright);
    return pass;
}

static Pass MakePass(const GradientMap& filter, const Work& work) {
    const auto& [texture, left, top] = work.second;
    return {"gradient",
            AlphaKey(work),
            {float(left), float(top), float(work.job.secondArea.Width()), float(filter.reverse)},
            texture};
}

static Pass MakePass(const Replacement& filter, const Work& work) {
    const ReplacementRule rule(filter, work.job.premultiplied);
    Pass pass = {"replacement", AlphaKey(work), {}};
    Add(pass.values, rule.find);
    Add(pass.values, rule.replacement);
    return pass;
}

static Pass MakePass(const PremultipliedAlpha&, const Work&) { return {"alpha", "", {}}; }
static Pass MakePass(const InterpolatedAlpha&, const Work&) { return {"alpha", "BACK", {}}; }

static Pass MakePass(const YuvToRgb& filter, const Work& work) {
    const auto& [job, second] = work;
    // The shader reads single channels; planes in other formats are converted on the CPU.
    if (job.source->image->format != TextureFormat::R8 || !job.second ||
        job.second->image->format != TextureFormat::RG8)
        return {};
    const Size luma = job.source->size, chroma = job.second->size;
    const YuvWeights& w = WeightsOf(filter);
    const int across = 1 << CountHalvings(luma.width, chroma.width),
              down = 1 << CountHalvings(luma.height, chroma.height);
    // A chroma plane that doesn't cover the last column or row is extended on the CPU.
    if (chroma.width * across < luma.width || chroma.height * down < luma.height) return {};
    const int half = filter.rightAlpha ? luma.width / 2 : 0;
    return {"yuv",
            "",
            {float(across), float(down), float(half), float(half ? chroma.width / 2 : 0), float(1 << w.shift),
             float(w.black), float(w.luma), float(w.vToRed), float(w.uToGreen), float(w.vToGreen), float(w.uToBlue), 0,
             float(job.area.left), float(job.area.top), float(second.left), float(second.top)},
            second.texture};
}

static Pass MakePass(const BlendOver& filter, const Work& work) {
    constexpr const char* names[] = {
        "NORMAL",     "",          "MULTIPLE",     "DIFFERENCE", "ADD",           "SCREEN",
        "OVERLAY",    "DODGE",     "BURN",         "DARKEN",     "LIGHTEN",       "SOFT_LIGHT",
        "HARD_LIGHT", "EXCLUSION", "NORMAL_ALPHA", "ADD_ALPHA",  "MULTIPLE_ALPHA"};
    gpu::Texture* softLight = nullptr;
    if (filter.type == BlendType::SoftLight) {
        const auto& table = GetSoftLightTable();
        softLight = UploadTable(SoftLights, {256, 256}, gpu::Format::R8, {table.begin(), table.end()});
    }
    return {"blend",
            names[size_t(filter.type)] + (" " + AlphaKey(work)),
            {float(work.second.left), float(work.second.top), float(BlendWeight(filter.ratio))},
            work.second.texture,
            softLight};
}

static Pass MakePass(const MixChannels& filter, const Work& work) {
    const auto& [texture, left, top] = work.second;
    Pass pass = {"mix", "", {float(left), float(top), 0, 0}, texture};
    for (const int channel : filter.from) pass.values.push_back(float(channel));
    return pass;
}

// Runs a first pass that computes the occlusion, and returns the pass that applies it to the image.
static Pass MakePass(const SSAO& filter, const Work& work) {
    const FilterJob& job = work.job;
    gpu::Texture* depth = FindDepth(job.second ? job.second : job.source);
    const Size size = SizeOf(job.area);
    const Place hidden = {GetBetween(Halfway, size)};
    const Matrix4D toTarget = GetCameraToTarget();
    const auto back = InvertMatrix(toTarget);
    if (!depth || !hidden.texture || !back) return {};
    const std::array matrices = {Matrix4(toTarget), Matrix4(*back)};
    const auto* bytes = reinterpret_cast<const uint8_t*>(matrices.data());
    gpu::Texture* cameras = UploadTable(Cameras, {8, 1}, gpu::Format::RGBA32F, {bytes, bytes + sizeof matrices});
    const Rect pixels = job.source ? job.source->Pixels() : Rect{};
    const Pass first = {
        "occlusion",
        "",
        {filter.radius, filter.bias, filter.strength, filter.farthest, float(depth->desc.width),
         float(depth->desc.height), float(pixels.left + job.area.left), float(pixels.top + job.area.top)},
        depth,
        cameras};
    if (!cameras || !RunPass(first, {depth}, hidden, AreaAt({}, size), true)) return {};
    const auto part = [](uint8_t value) { return float(value) / 255; };
    return {"ssao",
            "",
            {part(filter.color.red), part(filter.color.green), part(filter.color.blue), filter.amount,
             float(size.width - 1), float(size.height - 1)},
            hidden.texture};
}

// ---- Separable filters: a horizontal pass, then a vertical pass ----

static bool Blur(GaussWeights gauss, const Place& source, const Place& goal, Size size, gpu::Format format,
                 bool overwrites) {
    const Place halfway = {GetBetween(Halfway, size, format)};
    if (!halfway.texture) return false;
    const Rect all = AreaAt({}, size);
    if (!gauss.count) gauss.weights[0] = 65536;  // just copies the image
    Pass pass = {"gauss", gauss.count == 16 ? "SIXTEEN" : gauss.count == 8 ? "EIGHT" : "", {1, 0}};
    pass.values.insert(pass.values.end(), {float(size.width - 1), float(size.height - 1)});
    pass.values.insert(pass.values.end(), gauss.weights.begin(), gauss.weights.end());
    if (!RunPass(pass, source, halfway, all, true)) return false;
    pass.values[0] = 0, pass.values[1] = 1;
    return RunPass(pass, halfway, goal, all, overwrites);
}

// Uploads scaling weights. The first row holds the index of each output pixel's first source pixel, and the other rows
// hold four weights per texel. Returns null if the table is too wide for a texture.
static gpu::Texture* UploadWeights(Table which, const ScaleWeights& scale, int taps) {
    const int count = int(scale.first.size()), rows = taps / 4 + 1;
    if (count > GetDevice()->MaxTextureSize()) return nullptr;
    std::vector<float> numbers(size_t(count) * size_t(rows) * 4);
    const auto at = [&](int x, int row, int i) -> float& {
        return numbers[(size_t(row) * size_t(count) + size_t(x)) * 4 + size_t(i)];
    };
    for (int x = 0; x < count; ++x) {
        at(x, 0, 0) = float(scale.first[size_t(x)]);
        for (int i = 0; i < scale.taps; ++i)
            at(x, 1 + i / 4, i % 4) = scale.weights[size_t(x) * size_t(scale.taps) + size_t(i)];
    }
    const auto* bytes = reinterpret_cast<const uint8_t*>(numbers.data());
    return UploadTable(which, {count, rows}, Fine, {bytes, bytes + numbers.size() * sizeof(float)});
}

// Scales an image to the size `full` and draws the area `seen` of the result.
static bool Scale(const FilterJob& job, Kernel kernel, Size full, const Rect& seen, const Place& source,
                  Size sourceSize, const Place& goal, bool overwrites) {
    const auto across = MakeScaleWeights(kernel, sourceSize.width, full.width, seen.left, seen.Width());
    const auto down = MakeScaleWeights(kernel, sourceSize.height, full.height, seen.top, seen.Height());
    const auto takes = [](const ScaleWeights& scale) { return std::max(4, int(std::bit_ceil(unsigned(scale.taps)))); };
    if (std::max(takes(across), takes(down)) > 128) return false;  // the shader supports at most 128 taps
    if (!(GetDevice()->FormatSupport(Fine) & gpu::Target)) return false;
    const Size between = {seen.Width(), sourceSize.height};
    const Place halfway = {GetBetween(Sums, between, Fine)};
    gpu::Texture *acrossTable = UploadWeights(Across, across, takes(across)),
                 *downTable = UploadWeights(Down, down, takes(down));
    if (!halfway.texture || !acrossTable || !downTable) return false;
    const auto keys = [&](const ScaleWeights& scale, const char* direction) {
        return "TAPS" + std::to_string(takes(scale)) + direction + (job.premultiplied ? " MULTIPLIED" : "") +
               (HasFloats(job) ? " FLOATS" : "");
    };
    const Place origin = {goal.texture, goal.left + seen.left, goal.top + seen.top};
    return RunPass({"scale", keys(across, ""), {}, acrossTable}, source, halfway, AreaAt({}, between), true) &&
           RunPass({"scale", keys(down, " DOWN"), {}, downTable}, halfway, origin, AreaAt({}, SizeOf(seen)),
                   overwrites);
}

// ---- Dispatch ----

// Locates the second texture, scaling it to the area if it must cover it. On failure the result's texture is null.
static Place FindSecond(const FilterJob& job) {
    if (!job.second) return {};
    const Place place = PlaceOf(job.second, job.secondArea);
    const Size size = SizeOf(job.area), own = SizeOf(job.secondArea);
    if (!TraitsOf(job.filter).covers || own == size || !place.texture) return place;
    const Place scaled = {GetBetween(Cover, size)};
    const bool done = scaled.texture && Scale(job, Kernel::Linear, size, AreaAt({}, size), place, own, scaled, true);
    return done ? scaled : Place{};
}

bool FilterTexture(const FilterJob& job) {
    gpu::Texture* own = job.target ? GetDedicatedTexture(*job.target->image) : GetScreenTexture();
    const Place source = PlaceOf(job.source, job.area);
    if (!own || !CanBeDrawnOn(*own) || !source.texture) return false;
    const Work work = {job, FindSecond(job)};
    if (job.second && !work.second.texture) return false;

    const Rect target = job.target ? job.target->Pixels() : AreaAt({}, GetScreenSize());
    const auto [x, y] = job.position;
    const Place to = {own, target.left + x, target.top + y};
    const FilterTraits traits = TraitsOf(job.filter);
    const Size full = job.SizeOfResult();
    Rect seen = AreaAt({}, full);  // clipped to the target
    ClipRectToRect(seen, Moved(AreaAt({}, SizeOf(target)), -x, -y));
    const bool overwrites = !traits.keepsPixels && SizeOf(seen) == Size{own->desc.width, own->desc.height};

    // Float images may be brighter than white, which the intermediate image must preserve.
    const gpu::Format between = HasFloats(job) ? Fine : gpu::Format::BGRA8;
    if (const auto* blur = std::get_if<Gauss>(&job.filter))
        return Blur(MakeGaussWeights(*blur), source, to, full, between, overwrites);
    if (traits.resizes) {
        const Kernel kernel = std::holds_alternative<Bicubic>(job.filter) ? Kernel::Cubic : Kernel::Lanczos;
        return Scale(job, kernel, full, seen, source, SizeOf(job.area), to, overwrites);
    }

    const Pass pass = std::visit(
        [&](const auto& filter) -> Pass {
            if constexpr (requires { MakePass(filter, work); }) return MakePass(filter, work);
            return {};
        },
        job.filter);
    if (pass.file.empty()) return false;
    // A texture can't be read and rendered to in the same pass.
    if (source.texture != own && work.second.texture != own) return RunPass(pass, source, to, seen, overwrites);
    if (traits.keepsPixels) return source.left == to.left && source.top == to.top;  // in place, no pixel would change
    const Place aside = {GetBetween(Changed, full, between)};
    if (!aside.texture || !RunPass(pass, source, aside, seen, true)) return false;
    CopyArea(*aside.texture, seen, {own}, Moved(seen, to.left, to.top));
    return true;
}

}  // namespace library::hardware
