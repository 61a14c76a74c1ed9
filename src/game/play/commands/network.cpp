// Commands that reach outside the game: downloading, and opening URLs and files in desktop applications.
#include <algorithm>

#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/play/commands/files.h"
#include "game/play/download.h"
#include "game/play/scripts/command_run.h"
#include "platform/files.h"
#include "platform/system.h"

namespace varn {

// Resolves "this common event" now, because it has no meaning when the response is delivered, outside any script.
static VariableId ResolveOwnVariable(const CommandRun& run, VariableId id) {
    const VariableAddress address = DecodeVariableId(id);
    const int event = run.Call().script->commonEvent;
    return address.kind == VariableAddress::OwnCommonText && event >= 0 ? CommonSelfId(event, address.index) : id;
}

static void Download(CommandRun& run) {
    enum Mode { IntoFile, IntoVariable, Unzipped };
    enum Flag { Wait = 1, Post = 2, GameCharacterSet = 4 };
    const auto [mode, to, flags] = run.Ints<3>();
    const std::string address = run.Text(0), target = run.Text(1), post = run.Text(2);
    DownloadRequest request{.url = address,
                            .target = target,
                            .keepsFile = mode != IntoVariable,
                            .unzips = mode == Unzipped,
                            .textVariable = mode == IntoVariable ? ResolveOwnVariable(run, to) : 0,
                            .usesGameCharacterSet = (flags & GameCharacterSet) != 0};
    if (flags & Post) request.postData = post;
    if (!StartDownload(run.game, std::move(request))) {
        ReportLines(run.game,
                    Localize("The previous internet connection is still open. Could not connect to the following URL"),
                    address);
        return;
    }
    if (flags & Wait) run.WaitUntil(WaitFor::Download);
}

static void StopDownload(CommandRun& run) { AbortDownload(run.game); }

// Opens a web page, or a document or image in the game folder.
static void OpenOutside(CommandRun& run) {
    constexpr std::string_view safeExtensions[] = {".txt", ".html", ".pdf", ".png", ".jpg", ".jpeg", ".bmp", ".gif"};
    const std::string address = run.Text(0);
    if (MatchesPattern(address, "http://*") || MatchesPattern(address, "https://*")) {
        platform::OpenWithDesktop(address);
    } else if (MayUseFile(run.game, address, false)) {
        const auto hasExtension = [&](std::string_view extension) {
            return MatchesPattern(address, "*" + std::string(extension));
        };
        // Reject symbolic links: the desktop would open the link's target, whatever its extension.
        if (std::ranges::any_of(safeExtensions, hasExtension) && GameFolder().OpenFile(address))
            platform::OpenWithDesktop(platform::ResolvePath(GameFile(address)));
    }
}

constinit const CommandInfo NetworkRows[] = {
    {Code::Download, "Download", "n form=0, d to=0, n flags=1", "P address, P target, P post data", 'W', Download},
    {Code::StopDownload, "StopDownload", "", "", '-', StopDownload},
    {Code::OpenOutside, "OpenOutside", "", "P address", '-', OpenOutside},
};
constinit const std::span<const CommandInfo> NetworkCommands = NetworkRows;

}  // namespace varn
