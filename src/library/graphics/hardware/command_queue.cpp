#include "library/graphics/hardware/command_queue.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "library/graphics/hardware/batch.h"

namespace library::hardware {

struct Command {
    enum Kind : uint8_t { Draw, Clear, Copy } kind = Draw;
    bool overwrites = false;              // doesn't depend on the target's previous contents
    size_t first = 0, firstTriangle = 0;  // the ranges end where the next command's begin
    gpu::Surface target;
    Paint paint;  // for Copy, `texture` is the source
    gpu::Program* generalProgram = nullptr;
    Rect from, to;
    std::array<float, 4> color = {};
    bool operator==(const Command&) const = default;
};

struct Frame {
    std::vector<Command> commands;
    std::vector<Quad> quads;
    std::vector<Triangle> triangles;
    size_t entries = 0, quadCount = 0;  // an Arbitrary quad has two `entries` in `quads`, but counts as one quad
    Appearance appearance;
    bool interrupted = false;  // part of the frame was drawn early, or a texture changed
};

static struct {
    Frame queued, last;
    bool isNew = false;  // the last frame has been submitted but not yet presented
    std::vector<std::shared_ptr<const void>> kept;
    int64_t keptPixels = 0;
    std::vector<const gpu::Texture*> outdated;  // textures whose mipmaps are out of date
} state;
constexpr int64_t MaxKeptPixels = 32 << 20;  // equivalent to eight screens of 2048 x 2048
QuadSpace quadSpace;

static size_t CountEntries() { return size_t(quadSpace.next - state.queued.quads.data()); }
static size_t CountQuads() { return CountEntries() - quadSpace.extra; }

void GrowQuadSpace() {
    std::vector<Quad>& quads = state.queued.quads;
    const size_t count = CountEntries();
    quads.resize(std::max<size_t>(1024, count * 2));
    quadSpace.next = quads.data() + count, quadSpace.end = quads.data() + quads.size();
}

std::vector<Triangle>& QueuedTriangles() { return state.queued.triangles; }

static void Restart(Frame& frame) {
    frame.commands.clear();
    frame.triangles.clear();
    frame.interrupted = false;
    quadSpace = {frame.quads.data(), frame.quads.data() + frame.quads.size()};
    batch.End();
    state.kept.clear();
    state.keptPixels = 0;
}

static void Add(Command command) {
    command.first = CountQuads(), command.firstTriangle = state.queued.triangles.size();
    batch.End();
    state.queued.commands.push_back(command);
}

void BeginQuads(const gpu::Surface& target, const Paint& paint, bool overwrites, gpu::Program* generalProgram) {
    // Bound the memory used by a loop that keeps drawing but never presents a frame.
    if (CountEntries() + state.queued.triangles.size() > MaxBatchQuads * 8) Flush();
    auto& commands = state.queued.commands;
    const bool continues = !commands.empty() && commands.back().kind == Command::Draw &&
                           commands.back().target == target && commands.back().paint == paint;
    if (!continues) Add({.overwrites = overwrites, .target = target, .paint = paint});
    if (generalProgram) commands.back().generalProgram = generalProgram;
}

void ClearTarget(const gpu::Surface& target, const std::array<float, 4>& rgba, const Rect* area) {
    Add({.kind = Command::Clear, .overwrites = !area, .target = target, .to = area ? *area : Rect{}, .color = rgba});
}

void CopyArea(gpu::Texture& source, const Rect& from, const gpu::Surface& target, const Rect& to) {
    const gpu::TextureDesc& desc = target.texture->desc;
    const bool whole = to == Rect{0, 0, desc.width >> target.level, desc.height >> target.level};
    Add({.kind = Command::Copy,
         .overwrites = whole,
         .target = target,
         .paint = {.texture = &source},
         .from = from,
         .to = to});
}

void InvalidateMipmaps(const gpu::Texture* texture) {
    if (texture->desc.levels > 1 && std::ranges::find(state.outdated, texture) == state.outdated.end())
        state.outdated.push_back(texture);
}
void MarkMipmapsValid(const gpu::Texture* texture) { std::erase(state.outdated, texture); }
void UpdateMipmaps(gpu::Texture* texture) {
    if (texture && !state.outdated.empty() && std::erase(state.outdated, texture))
        GetDevice()->GenerateMipmaps(*texture);
}

void MarkDrawn(const gpu::Surface& target) {
    if (target.level)  // don't regenerate mipmaps that the caller renders to
        MarkMipmapsValid(target.texture);
    else
        InvalidateMipmaps(target.texture);
}

static void RunCommands(const Frame& frame) {
    gpu::Device& device = *GetDevice();
    const size_t capacity = GetBatchCapacity();
    const Quad* next = frame.quads.data();
    size_t sentFrom = 0, sentTo = 0;  // the range of quads currently in the vertex buffer
    for (size_t i = 0; i < frame.commands.size(); ++i) {
        const Command& command = frame.commands[i];
        if (command.kind == Command::Clear)
            device.Clear(command.target, command.color, command.overwrites ? nullptr : &command.to);
        if (command.kind == Command::Copy)
            device.Copy({command.paint.texture}, command.from, command.target, command.to);
        if (command.kind == Command::Draw && command.paint.smooth) UpdateMipmaps(command.paint.texture);
        MarkDrawn(command.target);
        Paint paint = command.paint;
        if (command.generalProgram) paint.program = command.generalProgram;
        const bool isLast = i + 1 == frame.commands.size();
        const size_t end = isLast ? frame.quadCount : frame.commands[i + 1].first;
        const size_t endTriangle = isLast ? frame.triangles.size() : frame.commands[i + 1].firstTriangle;
        for (size_t first = command.first; first < end;) {
            if (first >= sentTo) {
                sentFrom = first, sentTo = std::min(first + capacity, frame.quadCount);
                next = UploadQuads(next, int(sentTo - sentFrom));
            }
            const size_t count = std::min(end, sentTo) - first;
            DrawQuads(command.target, paint, int(first - sentFrom), int(count));
            first += count;
        }
        DrawTriangles(command.target, paint,
                      std::span(frame.triangles).subspan(command.firstTriangle, endTriangle - command.firstTriangle));
    }
}

void Flush() {
    Frame& frame = state.queued;
    if (frame.commands.empty()) return;
    frame.quadCount = CountQuads();
    RunCommands(frame);
    Restart(frame);
    frame.interrupted = true;
}

gpu::Device& BeginDirect() {
    Flush();
    state.queued.interrupted = true;
    return *GetDevice();
}

void BeforeTextureChange(const gpu::Texture* inUse) {
    const auto uses = [inUse](const Command& c) {
        return c.target.texture == inUse || c.paint.texture == inUse || c.paint.second == inUse ||
               c.paint.mask == inUse;
    };
    if (inUse && std::ranges::any_of(state.queued.commands, uses)) Flush();
    state.queued.interrupted = true;
}

void KeepUntilDrawn(std::shared_ptr<const void> image, Size size) {
    if (state.queued.commands.empty()) return;
    state.kept.push_back(std::move(image));
    state.keptPixels += int64_t{size.width} * size.height;
    if (state.keptPixels > MaxKeptPixels) Flush();
}

static bool AreEqual(const Frame& a, const Frame& b) {
    const auto same = [](const auto& a, const auto& b, size_t count) {
        return !count || !std::memcmp(a.data(), b.data(), count * sizeof a[0]);
    };
    return a.entries == b.entries && a.triangles.size() == b.triangles.size() && a.appearance == b.appearance &&
           a.commands == b.commands && same(a.quads, b.quads, a.entries) &&
           same(a.triangles, b.triangles, a.triangles.size());
}

// Returns whether running the commands a second time would give the same result. That requires every texture they
// modify to be completely overwritten before it is read.
static bool IsRepeatable(const Frame& frame) {
    std::vector<const gpu::Texture*> overwritten, readBefore;
    const auto markRead = [&](const gpu::Texture* texture) {
        if (texture && std::ranges::find(overwritten, texture) == overwritten.end() &&
            std::ranges::find(readBefore, texture) == readBefore.end())
            readBefore.push_back(texture);
    };
    for (const Command& command : frame.commands) {
        markRead(command.paint.texture), markRead(command.paint.second);
        const gpu::Texture* target = command.target.texture;
        if (command.paint.depth) return false;
        const bool hasOtherSurfaces = target->desc.levels > 1 || target->desc.cube || target->desc.depth > 1;
        if (!command.overwrites || hasOtherSurfaces) markRead(target);
        if (std::ranges::find(readBefore, target) != readBefore.end()) return false;
        if (std::ranges::find(overwritten, target) == overwritten.end()) overwritten.push_back(target);
    }
    return true;
}

static void Present(gpu::Texture& image, const Appearance& appearance) {
    if (appearance.hidden) return;
    const gpu::Filter filter = appearance.smooth ? gpu::Filter::Linear : gpu::Filter::Point;
    GetDevice()->Present(image, appearance.area, filter, GetWaitForVSync());
}

void DrawOutsideFrame(const std::function<void()>& draw) {
    Flush();
    const bool interrupted = state.queued.interrupted;
    draw();
    Flush();
    GetDevice()->Flush();
    state.queued.interrupted = interrupted;
}

bool SubmitFrame(const Appearance& appearance) {
    Frame& frame = state.queued;
    frame.entries = CountEntries();
    frame.quadCount = CountQuads();
    frame.appearance = appearance;
    const bool untouched = frame.commands.empty() && !frame.interrupted && appearance == state.last.appearance;
    if (untouched || (!frame.interrupted && AreEqual(frame, state.last) && IsRepeatable(frame))) {
        Restart(frame);
        return false;
    }
    RunCommands(frame);
    GetDevice()->Flush();
    std::swap(state.queued, state.last);
    Restart(state.queued);
    return state.isNew = true;
}

void ShowFrame(gpu::Texture& image, const Appearance& appearance) {
    SubmitFrame(appearance);
    if (std::exchange(state.isNew, false)) Present(image, appearance);
}

void ShowAgain(gpu::Texture& image, const Appearance& appearance) {
    Present(image, appearance);
    state.last.appearance = appearance;
}

void ReleaseFrames() {
    state = {};
    quadSpace = {};
    batch.End();
}

}  // namespace library::hardware
