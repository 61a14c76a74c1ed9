// Fuzzes whole games, each in its own process. Data files, images, sounds and saves are corrupted and their checksums
// repaired. Scripts of random commands with random arguments run in common events, in map events and one after another.
// A crash, a hang or unbounded memory growth is a finding.
//
//   fuzz_game SECONDS [PROCESSES [FIRST SEED]]   prints the seed of each finding and saves that game's standard error
//   fuzz_game seed SEED                          runs the game with that seed again, in this process
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include "game/app/run_game.h"
#include "game/data/basic_info.h"
#include "game/data/error_report.h"
#include "game/data/files.h"
#include "game/data/mix.h"
#include "game/data/records.h"
#include "game/play/saves.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/variables.h"
#include "game/state/game.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "platform/window.h"
#include "tests/game/sweep/extreme_commands.h"
#include "tests/support/media.h"
#include "tests/support/ogg.h"
#include "tests/support/png.h"
#include "tests/support/server.h"
#include "tests/support/support.h"
#include "tests/support/zip.h"

using namespace varn;
namespace fs = std::filesystem;

static constexpr int Frames = 1500;
static constexpr int64_t MaxPages = int64_t{3} << 30 >> 12;  // 3 GiB, including the sanitizers' overhead
// In seconds of CPU time, so that a busy machine causes no findings. After CpuTimeLimit the game is asked to quit, and
// must do so within GracePeriod.
static constexpr double CpuTimeLimit = 15, GracePeriod = 10;
static constexpr auto WallTimeLimit = std::chrono::minutes(10);  // for a game that hangs while idle

class Corrupter {
public:
    explicit Corrupter(std::mt19937& random) : random(random) {}
    int RandomUpTo(int maximum) { return std::uniform_int_distribution(0, std::max(maximum, 0))(random); }

    void CorruptBytes(std::vector<uint8_t>& bytes) {
        for (int times = RandomUpTo(4); times >= 0 && !bytes.empty(); --times) {
            const size_t at = size_t(RandomUpTo(int(bytes.size()) - 1));
            const int extremes[] = {0, -1, 1, 0x7FFFFFFF, int(0x80000000), 0x7FFF, 100000, int(random())};
            switch (RandomUpTo(5)) {
                case 0: bytes[at] = uint8_t(random()); break;
                case 1: bytes.erase(bytes.begin() + int(at)); break;
                case 2: bytes.insert(bytes.begin() + int(at), uint8_t(random())); break;
                default:
                    const int number = extremes[RandomUpTo(7)];
                    if (at + 4 <= bytes.size()) std::memcpy(&bytes[at], &number, 4);
            }
        }
    }
    void CorruptFile(const std::string& path) {
        if (path.ends_with(".dat") || path.ends_with(".map") || path.ends_with(".project"))
            return CorruptDataFile(path);
        const std::string text = support::ReadText(path);
        std::vector<uint8_t> bytes(text.begin(), text.end());
        CorruptBytes(bytes);
        const auto file = std::as_writable_bytes(std::span(bytes));
        support::FixPngChecksums(file);
        support::FixOggChecksums(file);
        support::WriteText(path, std::string(bytes.begin(), bytes.end()));
    }
    void CorruptDataFile(const std::string& path) {
        std::ifstream file(path);
        char header[5] = {};
        file.read(header, 5);
        const auto body = ReadFileBody(path, header[4], {});
        if (!body) return;
        std::vector<uint8_t> bytes(body->bytes.begin(), body->bytes.end());
        CorruptBytes(bytes);
        WriteFileBody(path, header[4], bytes);
    }
    // A save's header has the seeds at offsets 0, 3 and 9, and the checksum of the unscrambled body at offset 2.
    void CorruptSave(const std::string& path) {
        constexpr size_t header = 20;
        const std::string text = support::ReadText(path);
        if (text.size() <= header) return;
        const std::array<uint8_t, 3> seeds = {uint8_t(text[0]), uint8_t(text[3]), uint8_t(text[9])};
        std::vector<uint8_t> body(text.begin() + header, text.end());
        ScrambleFileBuffer(std::as_writable_bytes(std::span(body)), seeds);
        CorruptBytes(body);
        uint8_t sum = 0;
        for (const uint8_t byte : body) sum = uint8_t(sum + byte);
        ScrambleFileBuffer(std::as_writable_bytes(std::span(body)), seeds);
        std::string corrupt = text.substr(0, header) + std::string(body.begin(), body.end());
        corrupt[2] = char(sum);
        support::WriteText(path, corrupt);
    }

    CommandList MakeScript() {
        return std::make_shared<const std::vector<EventCommand>>(RandomScript(random, RandomUpTo(20)));
    }
    // Gives some events random commands and triggers.
    void AddRandomScripts(const std::string& data) {
        const std::string common = data + "/BasicData/CommonEvent.dat", map = data + "/Maps/Village.map";
        if (auto events = LoadRecord<CommonEventList>(common, 'C', 0))
            for (int times = RandomUpTo(3); times > 0; --times) {
                CommonEvent& event = (*events)[size_t(RandomUpTo(int(events->size()) - 1))];
                event.start.trigger = uint8_t(RandomUpTo(StartCondition::ParallelAlways));
                event.commands = MakeScript();
                SaveRecord(common, 'C', *events);
            }
        if (auto village = LoadRecord<MapData>(map, 'M', 0))
            for (int times = RandomUpTo(3); times > 0; --times) {
                auto& event = village->events[size_t(RandomUpTo(int(village->events.size()) - 1))];
                auto changed = std::make_shared<MapEvent>(*event);
                for (EventPage& page : changed->pages) {
                    page.start.trigger = uint8_t(RandomUpTo(StartCondition::EventTouch));
                    page.commands = MakeScript();
                }
                event = changed;
                SaveRecord(map, 'M', *village);
            }
    }

private:
    std::mt19937& random;
};

// Returns a folder with the kinds of media that the sample game lacks. It is created once, next to this executable.
static std::string MediaFolder() {
    const fs::path folder = fs::read_symlink("/proc/self/exe").parent_path() / "fuzz-media";
    if (fs::exists(folder)) return folder;
    const fs::path unfinished = fs::path(folder) += ".new";
    using namespace std::string_literals;
    const std::string midiEvents = "\x00\xC0\x05\x00\x90\x3C\x40\x60\x80\x3C\x40\x00\xFF\x2F\x00"s;
    support::WriteText(unfinished / "Song.mid", "MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\x0F"s + midiEvents);
    support::WriteText(unfinished / "Song.mp3",
                       support::EncodeSound(44100, 2, support::MakeMusic(44100, 2, 1), ".mp3"));
    support::RunFfmpeg("-f lavfi -i testsrc=s=64x48:r=10:d=2 -f lavfi -i sine=d=2 -pix_fmt yuv420p -shortest " +
                       (unfinished / "Film.mp4").string());
    fs::rename(unfinished, folder);
    return folder;
}

// Returns an HTTP response with a text file or a zip file. Some of the zip files are corrupt.
static std::string MakeResponse(const std::string& request, Corrupter& corrupter) {
    std::string body = "text";
    if (request.find(".zip") != request.npos) {
        body = support::MakeZip({{"notes.txt", body}, {"Save/Odd03.sav", body}, {"folder/", ""}});
        std::vector<uint8_t> bytes(body.begin(), body.end());
        if (corrupter.RandomUpTo(1)) corrupter.CorruptBytes(bytes);
        body.assign(bytes.begin(), bytes.end());
    }
    return "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

static int Play(unsigned seed, const std::string& gameFolder) {
    signal(SIGPIPE, SIG_IGN);  // the game may disconnect from the server early
    std::mt19937 random(seed), serverRandom(seed);
    Corrupter corrupter(random), serverCorrupter(serverRandom);
    const support::Server server([&](const std::string& request) { return MakeResponse(request, serverCorrupter); });
    fs::copy(SAMPLE_GAME, gameFolder, fs::copy_options::recursive);
    fs::copy(MediaFolder(), gameFolder + "/Data");
    SaveRecord(gameFolder + "/Gift.common", 'E', CommonEvent{"Gift", {}, corrupter.MakeScript()});
    support::WriteText(gameFolder + "/Game.ini", "SoftModeFlag=1\r\n");
    support::WriteText(gameFolder + "/tiles.txt", "1,2\n3,4");
    platform::SetProgramPath(gameFolder + "/varn");
    SetErrorPresenter([](const ErrorReport&) {});
    const std::string basicInfoPath = gameFolder + "/Data/BasicData/Game.dat";
    if (auto basicInfo = LoadRecord<BasicInfo>(basicInfoPath, 'G', 0)) {
        basicInfo->screenWidth = 160, basicInfo->screenHeight = 120;  // tiny, so that little time is spent drawing
        SaveRecord(basicInfoPath, 'G', *basicInfo);
    }
    if (corrupter.RandomUpTo(1)) corrupter.AddRandomScripts(gameFolder + "/Data");
    std::vector<std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(gameFolder + "/Data"))
        if (entry.is_regular_file()) files.push_back(entry.path());
    std::ranges::sort(files);
    for (int times = corrupter.RandomUpTo(3); times > 0; --times)
        corrupter.CorruptFile(files[size_t(corrupter.RandomUpTo(int(files.size()) - 1))]);

    platform::UseHiddenDisplay();
    platform::SkipWaits();
    int frame = 0;
    const auto player = [&](Game& game) {
        InputDevices devices;
        devices.active = true;
        const Key keys[] = {
            Key::Enter, Key::Escape, Key::Left, Key::Right, Key::Up, Key::Down, Key(corrupter.RandomUpTo(255))};
        if (++frame % 2) devices.keys[keys[corrupter.RandomUpTo(6)]] = true;
        devices.mouse = {corrupter.RandomUpTo(700), corrupter.RandomUpTo(500)};
        if (frame > Frames) game.now.outcome = Outcome::Quit;
        if (game.now.outcome != Outcome::Continue || game.state.map.id < 0) return devices;
        SetErrorPresenter([](const ErrorReport&) {});
        const auto& mainScript = game.now.scripts->main;
        Variables(game).Put(MaxIntVariable, std::numeric_limits<int>::max());
        Variables(game).Put(ServerAddressVariable, server.Address());
        if (frame % 20 == 0 && &mainScript != game.now.scripts->running)
            game.now.scripts->main.Start(game, corrupter.MakeScript(), game.state.map.id, corrupter.RandomUpTo(5));
        if (frame % 500 == 200) WriteSaveFile(game, 0, "Save/Fuzz");
        if (frame % 500 == 300 || frame % 500 == 400) {
            FinishSaves(game);
            corrupter.CorruptSave(gameFolder + "/Save/Fuzz");
            game.now.loadRequests = {{0, "Save/Fuzz", false}};
        }
        return devices;
    };
    std::vector<std::string> arguments = {gameFolder + "/varn"};
    if (corrupter.RandomUpTo(1)) arguments.push_back("Test_Of_Main");
    RunGame(arguments, player);
    return 0;
}

// AddressSanitizer reads its options from here. Graphics drivers leak, and a large quarantine of freed memory is slow.
extern "C" const char* __asan_default_options() {
    return "detect_leaks=0:quarantine_size_mb=32:malloc_context_size=12";
}

static int PlayInThisProcess(unsigned seed) {
    const support::TemporaryFolder folder;
    return Play(seed, folder / "game");
}

struct RunningGame {
    unsigned seed;
    std::string folder;
    std::chrono::steady_clock::time_point start;
    bool askedToQuit = false;  // SIGTERM has been sent
};

static double CpuSeconds(pid_t process) {
    clockid_t clock;
    timespec time{};
    if (clock_getcpuclockid(process, &clock) == 0) clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

static int64_t CountResidentPages(pid_t process) {
    int64_t all = 0, resident = 0;
    std::ifstream("/proc/" + std::to_string(process) + "/statm") >> all >> resident;
    return resident;
}

int main(int count, char** arguments) {
    const auto numberAt = [&](int i, unsigned fallback) {
        unsigned value = fallback;
        if (i < count) std::from_chars(arguments[i], arguments[i] + std::strlen(arguments[i]), value);
        return value;
    };
    if (count > 2 && std::string_view(arguments[1]) == "seed") return PlayInThisProcess(numberAt(2, 0));
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(numberAt(1, 60));
    const unsigned processes = numberAt(2, 2), firstSeed = numberAt(3, std::random_device()());
    unsigned seed = firstSeed, findings = 0;
    std::map<pid_t, RunningGame> running;
    MediaFolder();
    const fs::path findingsFolder = fs::temp_directory_path() / "varn-findings";
    fs::create_directories(findingsFolder);
    while (!running.empty() || std::chrono::steady_clock::now() < end) {
        while (running.size() < processes && std::chrono::steady_clock::now() < end) {
            std::string folder = fs::temp_directory_path() / "varn-fuzz-XXXXXX";
            if (!mkdtemp(folder.data())) return 1;
            const pid_t child = fork();
            if (child == 0) {
                const std::string errorLog = folder + "/stderr", seedText = std::to_string(seed);
                if (!std::freopen(errorLog.c_str(), "w", stderr) || !std::freopen("/dev/null", "w", stdout)) _exit(1);
                setenv("TMPDIR", folder.c_str(), 1);
                execl("/proc/self/exe", "fuzz_game", "seed", seedText.c_str(), nullptr);
                _exit(1);
            }
            running[child] = {seed++, folder, std::chrono::steady_clock::now()};
        }
        const char* error = nullptr;
        for (auto& [child, game] : running) {
            const double cpuTime = CpuSeconds(child);
            if (cpuTime > CpuTimeLimit && !std::exchange(game.askedToQuit, true)) kill(child, SIGTERM);
            const bool isHung =
                cpuTime > CpuTimeLimit + GracePeriod || std::chrono::steady_clock::now() - game.start > WallTimeLimit;
            if (!isHung && CountResidentPages(child) < MaxPages) continue;
            std::ofstream(game.folder + "/stderr", std::ios::app)
                << (isHung ? "The game hung.\n" : "The game exceeded the memory limit.\n");
            kill(child, SIGABRT);
        }
        int status = 0;
        const pid_t finished = waitpid(-1, &status, WNOHANG);
        if (finished <= 0) {
            usleep(50000);
            continue;
        }
        const RunningGame game = running[finished];
        running.erase(finished);
        // A game that gets SIGTERM while already exiting has removed its signal handler, so this is not a finding.
        const bool quitOnRequest = game.askedToQuit && WIFSIGNALED(status) && WTERMSIG(status) == SIGTERM;
        if (WIFSIGNALED(status) && !quitOnRequest) error = strsignal(WTERMSIG(status));
        if (WIFEXITED(status) && WEXITSTATUS(status)) error = "non-zero exit status";
        if (error) {
            const fs::path errorLog = findingsFolder / std::to_string(game.seed);
            fs::copy_file(game.folder + "/stderr", errorLog, fs::copy_options::overwrite_existing);
            std::printf("Seed %u: %s, see %s\n", game.seed, error, errorLog.c_str());
            std::fflush(stdout);
            ++findings;
        }
        fs::remove_all(game.folder);
    }
    std::printf("%u games of %d frames, starting at seed %u: %u findings\n", seed - firstSeed, Frames, firstSeed,
                findings);
    return findings != 0;
}
