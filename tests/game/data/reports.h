// Collects error reports during a test instead of showing them, and makes a temporary folder the game folder.
#pragma once
#include <string>
#include <vector>

#include "game/data/error_report.h"
#include "game/messages/messages.h"
#include "library/files/write_behind.h"
#include "platform/system.h"
#include "tests/support/support.h"

namespace varn {

// Test play reports any frame that takes over half a second. That depends on the machine, so tests ignore it.
inline bool IsAboutSlowFrame(const ErrorReport& report) {
    return report.text.find("1フレームの処理時間が") != std::string::npos ||
           report.text.find("The processing time of one frame") != std::string::npos;
}

struct Reports {
    const support::TemporaryFolder gameFolder;
    const std::string programPath = platform::ProgramPath();
    std::vector<ErrorReport> all;

    Reports() {
        support::WriteText(gameFolder / "varn", "");
        platform::SetProgramPath(gameFolder / "varn");
        SetLanguage(Language::Japanese);
        SetErrorPresenter([this](const ErrorReport& report) {
            if (!IsAboutSlowFrame(report)) all.push_back(report);
        });
    }
    ~Reports() {
        library::AwaitWrites();
        platform::SetProgramPath(programPath);
        SetErrorPresenter({});
        SetLanguage(Language::English);
    }
    std::string Take() {  // returns the reports so far, joined by "|", and clears them
        std::string texts;
        for (const auto& report : all) texts += (texts.empty() ? "" : "|") + report.text;
        all.clear();
        return texts;
    }
};

}  // namespace varn
