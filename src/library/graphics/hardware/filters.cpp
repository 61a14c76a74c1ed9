// Filters on the GPU, each drawn as a quad over the image. The rules, and the parameters passed to the shaders, come
// from image/filter_rules.h.
#include <algorithm>
#include <bit>
#include <string>

#include "library/graphics/hardware/batch.h"
#include "library/graphics/hardware/operations.h"
#include "library/graphics/state.h"
#include "library/image/filter_rules.h"

namespace library::hardware {

// ---- Cached textures ----

// The format between scaling passes. It holds values below 0 and above 1, and stays precise where alpha is very small.
constexpr gpu::Format PreciseFormat = gpu::Format::RGBA32F;

// Intermediate images between two passes. They only grow, and are cached because filters often run every frame.
enum Intermediate : uint8_t { InPlaceResult, FirstPass, ScaleFirstPass, ScaledSecond, IntermediateCount };
// Lookup tables computed on the CPU.
enum Table : uint8_t { Channels, SoftLights, HorizontalWeights, VerticalWeights, CameraMatrices, TableCount };

static struct {
    std::array<std::shared_ptr<gpu::Texture>, IntermediateCount> intermediates;
    struct {
        std::shared_ptr<gpu::Texture> texture;
        std::vector<uint8_t> bytes;
    } tables[TableCount];
} cache;
void ReleaseFilterTextures() { cache = {}; }

static gpu::Texture* GetIntermediate(Intermediate which, Size size, gpu::Format format = gpu::Format::BGRA8) {
    auto& texture = cache.intermediates[which];
    const gpu::TextureDesc old = texture && texture->desc.format == format ? texture->desc : gpu::TextureDesc{};
    if (old.width >= size.width && old.height >= size.height) return texture.get();
    if (texture) KeepUntilDrawn(std::exchange(texture, nullptr), {old.width, old.height});
    texture = MakeDeviceTexture({std::max(size.width, old.width), std::max(size.height, old.height)}, format);
    return texture.get();
}

static gpu::Texture* UploadTable(Table which, Size size, gpu::Format format, std::vector<uint8_t> bytes) {
    auto& [texture, sent] = cache.tables[which];
    if (texture && Size{texture->desc.width, texture->desc.height} != size)
        KeepUntilDrawn(std::exchange(texture, nullptr), size);
    if (texture && sent == bytes) return texture.get();
    if (!texture) texture = MakeDeviceTexture(size, format);
    if (!texture) return nullptr;
    BeforeTextureChange(texture.get());
    sent = std::move(bytes);
    GetDevice()->Upload({texture.get()}, {0, 0, size.width, size.height}, sent.data(),
                        size.width * gpu::BytesPerPixel(format));
    return texture.get();
}

// ---- One pass ----

// The position of an image within a texture.
struct Location {
    gpu::Texture* texture = nullptr;  // null if the image is in pieces or a cube map, or the GPU is out of memory
    int left = 0, top = 0;
};
static Location LocationOf(Texture* texture, const Rect& area) {
    if (!texture) return {GetScreenTexture(), area.left, area.top};
    const DeviceImage* image = IsInPieces(*texture->image) ? nullptr : ImageToDraw(*texture->image);
    if (!image || texture->image->cube) return {};
    const Rect imageArea = texture->AreaInImage();
    return {image->texture.get(), int(image->left) + imageArea.left + area.left,
            int(image->top) + imageArea.top + area.top};
}

struct Pass {
    std::string file, defines;
    std::vector<float> values;  // the shader's constants, after the source and destination positions
    gpu::Texture *second = nullptr, *third = nullptr;
};

static bool RunPass(const Pass& pass, const Location& source, const Location& destination, const Rect& area,
                    bool overwrites) {
    gpu::Program* program = FindProgram(pass.file, pass.defines);
    if (!program) return false;
    std::array<float, 24> values = {float(source.left), float(source.top), float(destination.left),
                                    float(destination.top)};
    std::ranges::copy(pass.values, values.begin() + 4);
    BeginQuads(
        {destination.texture},
        {.program = program, .texture = source.texture, .second = pass.second, .mask = pass.third, .values = values},
        overwrites);
    AddAxisAligned(Moved(area, destination.left, destination.top), {}, 0);
    return true;
}

// ---- The filters ----

struct FilterContext {
    const FilterJob& job;
    Location second;  // position of the second texture
};

// Returns the macro for premultiplied alpha if the job uses it. Shaders that don't depend on it ignore it.
static std::string AlphaDefine(const FilterContext& context) {
    return context.job.premultiplied ? "PREMULTIPLIED" : "";
}

static void Add(std::vector<float>& values, const FilterPixel& p) {
    for (const int channel : {p.red, p.green, p.blue, p.alpha}) values.push_back(float(channel));
}

static Pass MakePass(const Mono& filter, const FilterContext& context) {
    const MonoRule rule(filter);
    return {"mono", AlphaDefine(context), {float(rule.red), float(rule.green), float(rule.blue)}};
}

static Pass MakePass(const DownScale& filter, const FilterContext&) {
    const int divisor = GetDivisor(filter);
    return {"down_scale", divisor == 2 ? "" : divisor == 4 ? "FOUR" : "EIGHT", {}};
}

static Pass MakePass(const BrightClip& filter, const FilterContext& context) {
    const ClipRule rule(filter, context.job.premultiplied);
    Pass pass = {"bright_clip", AlphaDefine(context), {float(rule.minLuma), float(rule.maxLuma), float(rule.fills), 0}};
    Add(pass.values, rule.fill);
    return pass;
}

static Pass MakePass(const BrightnessScale& filter, const FilterContext& context) {
    const BrightnessScaleRule rule(filter);
    return {"hsb", "STRETCHED " + AlphaDefine(context), {float(rule.low), float(rule.scale)}};
}

static Pass MakePass(const Hsb& filter, const FilterContext& context) {
    const HsbRule rule(filter);
    return {"hsb",
            AlphaDefine(context),
            {float(rule.hueWeight), float(rule.hue), float(rule.saturation), float(rule.brightness)}};
}

static Pass MakePass(const Invert&, const FilterContext& context) { return {"invert", AlphaDefine(context), {}}; }

static Pass MakeTablePass(const TableRule& rule, std::string defines) {
    std::vector<uint8_t> bytes;
    for (size_t i = 0; i < 256; ++i)
        for (const auto& table : rule.tables) bytes.push_back(table[i]);
    return {"table", std::move(defines), {}, UploadTable(Channels, {256, 1}, gpu::Format::BGRA8, std::move(bytes))};
}
static Pass MakePass(const Level& filter, const FilterContext& context) {
    return MakeTablePass(TableRule(filter), AlphaDefine(context));
}

static bool HasFloats(const FilterJob& job) {
    const auto has = [](const Texture* texture) { return texture && library::HasFloats(texture->image->format); };
    return has(job.source) || has(job.target);
}
static Pass MakePass(const FloatColorScale& filter, const FilterContext& context) {
    if (!HasFloats(context.job)) return MakeTablePass(TableRule(filter), AlphaDefine(context));
    const auto& [scale, offset] = filter;
    return {"float_scale",
            AlphaDefine(context),
            {scale.red, scale.green, scale.blue, scale.alpha, offset.red, offset.green, offset.blue, offset.alpha}};
}

static Pass MakePass(const TwoColor& filter, const FilterContext& context) {
    const TwoColorRule rule(filter);
    Pass pass = {"two_color", AlphaDefine(context), {float(rule.threshold), 0, 0, 0}};
    Add(pass.values, rule.dark);
    Add(pass.values, rule.bright);
    return pass;
}

static Pass MakePass(const GradientMap& filter, const FilterContext& context) {
    const auto& [texture, left, top] = context.second;
    return {"gradient",
            AlphaDefine(context),
            {float(left), float(top), float(context.job.secondArea.Width()), float(filter.reverse)},
            texture};
}

static Pass MakePass(const Replacement& filter, const FilterContext& context) {
    const ReplacementRule rule(filter, context.job.premultiplied);
    Pass pass = {"replacement", AlphaDefine(context), {}};
    Add(pass.values, rule.find);
    Add(pass.values, rule.replacement);
    return pass;
}

static Pass MakePass(const PremultipliedAlpha&, const FilterContext&) { return {"alpha", "", {}}; }
static Pass MakePass(const InterpolatedAlpha&, const FilterContext&) { return {"alpha", "TO_STRAIGHT", {}}; }

static Pass MakePass(const YuvToRgb& filter, const FilterContext& context) {
    const auto& [job, second] = context;
    // The shader reads single channels; planes in other formats are converted on the CPU.
    if (job.source->image->format != TextureFormat::R8 || !job.second ||
        job.second->image->format != TextureFormat::RG8)
        return {};
    const Size luma = job.source->size, chroma = job.second->size;
    const YuvWeights& w = WeightsOf(filter);
    const int subsamplingX = 1 << CountHalvings(luma.width, chroma.width),
              subsamplingY = 1 << CountHalvings(luma.height, chroma.height);
    // A chroma plane that doesn't cover the last column or row is extended on the CPU.
    if (chroma.width * subsamplingX < luma.width || chroma.height * subsamplingY < luma.height) return {};
    const int half = filter.rightAlpha ? luma.width / 2 : 0;
    return {"yuv",
            "",
            {float(subsamplingX), float(subsamplingY), float(half), float(half ? chroma.width / 2 : 0),
             float(1 << w.shift), float(w.black), float(w.luma), float(w.vToRed), float(w.uToGreen), float(w.vToGreen),
             float(w.uToBlue), 0, float(job.area.left), float(job.area.top), float(second.left), float(second.top)},
            second.texture};
}

static Pass MakePass(const BlendOver& filter, const FilterContext& context) {
    constexpr const char* names[] = {
        "NORMAL",     "",          "MULTIPLY",     "DIFFERENCE", "ADD",           "SCREEN",
        "OVERLAY",    "DODGE",     "BURN",         "DARKEN",     "LIGHTEN",       "SOFT_LIGHT",
        "HARD_LIGHT", "EXCLUSION", "NORMAL_ALPHA", "ADD_ALPHA",  "MULTIPLY_ALPHA"};
    gpu::Texture* softLight = nullptr;
    if (filter.type == BlendType::SoftLight) {
        const auto& table = GetSoftLightTable();
        softLight = UploadTable(SoftLights, {256, 256}, gpu::Format::R8, {table.begin(), table.end()});
    }
    return {"blend",
            names[size_t(filter.type)] + (" " + AlphaDefine(context)),
            {float(context.second.left), float(context.second.top), float(BlendWeight(filter.ratio))},
            context.second.texture,
            softLight};
}

static Pass MakePass(const MixChannels& filter, const FilterContext& context) {
    const auto& [texture, left, top] = context.second;
    Pass pass = {"mix", "", {float(left), float(top), 0, 0}, texture};
    for (const int channel : filter.from) pass.values.push_back(float(channel));
    return pass;
}

// Runs a first pass that computes the occlusion, and returns the pass that applies it to the image.
static Pass MakePass(const SSAO& filter, const FilterContext& context) {
    const FilterJob& job = context.job;
    gpu::Texture* depth = FindDepth(job.second ? job.second : job.source);
    const Size size = SizeOf(job.area);
    const Location occlusion = {GetIntermediate(FirstPass, size)};
    const auto inverse = InvertMatrix(job.toClipSpace);
    if (!depth || !occlusion.texture || !inverse) return {};
    const std::array matrices = {Matrix4(job.toClipSpace), Matrix4(*inverse)};
    const auto* bytes = reinterpret_cast<const uint8_t*>(matrices.data());
    gpu::Texture* cameras = UploadTable(CameraMatrices, {8, 1}, gpu::Format::RGBA32F, {bytes, bytes + sizeof matrices});
    const Rect imageArea = job.source ? job.source->AreaInImage() : Rect{};
    // The camera belongs to the current render target, which can be a part of the image that has the depth buffer.
    const Rect view = depth == FindDepth(graphics.target) ? AreaAt(GetDrawOrigin(), graphics.targetSize)
                                                          : Rect{0, 0, depth->desc.width, depth->desc.height};
    const Pass first = {"occlusion",
                        "",
                        {filter.radius, filter.bias, filter.strength, filter.farthest,
                         float(imageArea.left + job.area.left), float(imageArea.top + job.area.top), float(view.left),
                         float(view.top), float(view.Width()), float(view.Height())},
                        depth,
                        cameras};
    if (!cameras || !RunPass(first, {depth}, occlusion, AreaAt({}, size), true)) return {};
    const auto normalized = [](uint8_t value) { return float(value) / 255; };
    return {"ssao",
            "",
            {normalized(filter.color.red), normalized(filter.color.green), normalized(filter.color.blue), filter.amount,
             float(size.width - 1), float(size.height - 1)},
            occlusion.texture};
}

// ---- Separable filters: a horizontal pass, then a vertical pass ----

static bool Blur(GaussWeights gauss, const Location& source, const Location& destination, Size size, gpu::Format format,
                 bool overwrites) {
    const Location intermediate = {GetIntermediate(FirstPass, size, format)};
    if (!intermediate.texture) return false;
    const Rect all = AreaAt({}, size);
    if (!gauss.count) gauss.weights[0] = 65536;  // just copies the image
    Pass pass = {"gauss", gauss.count == 16 ? "SIXTEEN" : gauss.count == 8 ? "EIGHT" : "", {1, 0}};
    pass.values.insert(pass.values.end(), {float(size.width - 1), float(size.height - 1)});
    pass.values.insert(pass.values.end(), gauss.weights.begin(), gauss.weights.end());
    if (!RunPass(pass, source, intermediate, all, true)) return false;
    pass.values[0] = 0, pass.values[1] = 1;
    return RunPass(pass, intermediate, destination, all, overwrites);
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
    return UploadTable(which, {count, rows}, PreciseFormat, {bytes, bytes + numbers.size() * sizeof(float)});
}

// Scales an image to the size `full` and draws the area `visible` of the result.
static bool Scale(const FilterJob& job, Kernel kernel, Size full, const Rect& visible, const Location& source,
                  Size sourceSize, const Location& destination, bool overwrites) {
    const auto horizontal = MakeScaleWeights(kernel, sourceSize.width, full.width, visible.left, visible.Width());
    const auto vertical = MakeScaleWeights(kernel, sourceSize.height, full.height, visible.top, visible.Height());
    const auto roundedTaps = [](const ScaleWeights& scale) {
        return std::max(4, int(std::bit_ceil(unsigned(scale.taps))));
    };
    if (std::max(roundedTaps(horizontal), roundedTaps(vertical)) > 128)
        return false;  // the shader supports at most 128 taps
    if (!(GetDevice()->FormatSupport(PreciseFormat) & gpu::Target)) return false;
    const Size intermediateSize = {visible.Width(), sourceSize.height};
    const Location intermediate = {GetIntermediate(ScaleFirstPass, intermediateSize, PreciseFormat)};
    gpu::Texture *horizontalTable = UploadWeights(HorizontalWeights, horizontal, roundedTaps(horizontal)),
                 *verticalTable = UploadWeights(VerticalWeights, vertical, roundedTaps(vertical));
    if (!intermediate.texture || !horizontalTable || !verticalTable) return false;
    const auto defines = [&](const ScaleWeights& scale, const char* direction) {
        return "TAPS" + std::to_string(roundedTaps(scale)) + direction + (job.premultiplied ? " PREMULTIPLIED" : "") +
               (HasFloats(job) ? " FLOATS" : "");
    };
    const Location origin = {destination.texture, destination.left + visible.left, destination.top + visible.top};
    return RunPass({"scale", defines(horizontal, ""), {}, horizontalTable}, source, intermediate,
                   AreaAt({}, intermediateSize), true) &&
           RunPass({"scale", defines(vertical, " DOWN"), {}, verticalTable}, intermediate, origin,
                   AreaAt({}, SizeOf(visible)), overwrites);
}

// ---- Dispatch ----

// Locates the second texture, scaling it to the area if it must cover it. On failure the result's texture is null.
static Location FindSecond(const FilterJob& job) {
    if (!job.second) return {};
    const Location location = LocationOf(job.second, job.secondArea);
    const Size size = SizeOf(job.area), secondSize = SizeOf(job.secondArea);
    if (!TraitsOf(job.filter).scalesSecond || secondSize == size || !location.texture) return location;
    const Location scaled = {GetIntermediate(ScaledSecond, size)};
    const bool done =
        scaled.texture && Scale(job, Kernel::Linear, size, AreaAt({}, size), location, secondSize, scaled, true);
    return done ? scaled : Location{};
}

bool FilterTexture(const FilterJob& job) {
    gpu::Texture* targetTexture = job.target ? GetDedicatedTexture(*job.target->image) : GetScreenTexture();
    const Location source = LocationOf(job.source, job.area);
    if (!targetTexture || !CanBeDrawnOn(*targetTexture) || !source.texture) return false;
    const FilterContext context = {job, FindSecond(job)};
    if (job.second && !context.second.texture) return false;

    const Rect target = job.target ? job.target->AreaInImage() : AreaAt({}, GetScreenSize());
    const auto [x, y] = job.position;
    const Location to = {targetTexture, target.left + x, target.top + y};
    const FilterTraits traits = TraitsOf(job.filter);
    const Size full = job.SizeOfResult();
    Rect visible = AreaAt({}, full);  // clipped to the target
    ClipRectToRect(visible, Moved(AreaAt({}, SizeOf(target)), -x, -y));
    const bool overwrites =
        !traits.keepsPixels && SizeOf(visible) == Size{targetTexture->desc.width, targetTexture->desc.height};

    // Float images may be brighter than white, which the intermediate image must preserve.
    const gpu::Format intermediateFormat = HasFloats(job) ? PreciseFormat : gpu::Format::BGRA8;
    if (const auto* blur = std::get_if<Gauss>(&job.filter))
        return Blur(MakeGaussWeights(*blur), source, to, full, intermediateFormat, overwrites);
    if (traits.resizes) {
        const Kernel kernel = std::holds_alternative<Bicubic>(job.filter) ? Kernel::Cubic : Kernel::Lanczos;
        return Scale(job, kernel, full, visible, source, SizeOf(job.area), to, overwrites);
    }

    const Pass pass = std::visit(
        [&](const auto& filter) -> Pass {
            if constexpr (requires { MakePass(filter, context); }) return MakePass(filter, context);
            return {};
        },
        job.filter);
    if (pass.file.empty()) return false;
    // A texture can't be read and rendered to in the same pass.
    if (source.texture != targetTexture && context.second.texture != targetTexture)
        return RunPass(pass, source, to, visible, overwrites);
    if (traits.keepsPixels) return source.left == to.left && source.top == to.top;  // in place, no pixel would change
    const Location temporary = {GetIntermediate(InPlaceResult, full, intermediateFormat)};
    if (!temporary.texture || !RunPass(pass, source, temporary, visible, true)) return false;
    CopyArea(*temporary.texture, visible, {targetTexture}, Moved(visible, to.left, to.top));
    return true;
}

}  // namespace library::hardware
