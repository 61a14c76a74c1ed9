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
#include "tests/game/sweep/odd_commands.h"
#include "tests/support/media.h"
#include "tests/support/ogg.h"
#include "tests/support/png.h"
#include "tests/support/server.h"
#include "tests/support/support.h"
#include "tests/support/zip.h"

using namespace varn;
namespace fs = std::filesystem;

static constexpr int Frames = 1500;
static constexpr int64_t MostPages = int64_t{3} << 30 >> 12;  // 3 GiB, including the sanitizers' overhead
// In seconds of CPU time, so that a busy machine causes no findings. After Patience the game is asked to quit, and must
// do so within Grace.
static constexpr double Patience = 15, Grace = 10;
static constexpr auto LongestWait = std::chrono::minutes(10);  // wall-clock limit, for a game that hangs while idle

class Damage {
public:
    explicit Damage(std::mt19937& random) : random(random) {}
    int UpTo(int most) { return std::uniform_int_distribution(0, std::max(most, 0))(random); }

    void Bytes(std::vector<uint8_t>& bytes) {
        for (int times = UpTo(4); times >= 0 && !bytes.empty(); --times) {
            const size_t at = size_t(UpTo(int(bytes.size()) - 1));
            const int numbers[] = {0, -1, 1, 0x7FFFFFFF, int(0x80000000), 0x7FFF, 100000, int(random())};
            switch (UpTo(5)) {
                case 0: bytes[at] = uint8_t(random()); break;
                case 1: bytes.erase(bytes.begin() + int(at)); break;
                case 2: bytes.insert(bytes.begin() + int(at), uint8_t(random())); break;
                default:
                    const int number = numbers[UpTo(7)];
                    if (at + 4 <= bytes.size()) std::memcpy(&bytes[at], &number, 4);
            }
        }
    }
    void File(const std::string& path) {
        if (path.ends_with(".dat") || path.ends_with(".map") || path.ends_with(".project")) return DataFile(path);
        const std::string text = support::ReadText(path);
        std::vector<uint8_t> bytes(text.begin(), text.end());
        Bytes(bytes);
        const auto file = std::as_writable_bytes(std::span(bytes));
        support::SealPngChunks(file);
        support::SealOggPages(file);
        support::WriteText(path, std::string(bytes.begin(), bytes.end()));
    }
    void DataFile(const std::string& path) {
        std::ifstream head(path);
        char start[5] = {};
        head.read(start, 5);
        const auto body = ReadFileBody(path, start[4], {});
        if (!body) return;
        std::vector<uint8_t> bytes(body->bytes.begin(), body->bytes.end());
        Bytes(bytes);
        WriteFileBody(path, start[4], bytes);
    }
    // A save's header has the seeds at offsets 0, 3 and 9, and the checksum of the unscrambled body at offset 2.
    void Save(const std::string& path) {
        constexpr size_t header = 20;
        const std::string text = support::ReadText(path);
        if (text.size() <= header) return;
        const std::array<uint8_t, 3> seeds = {uint8_t(text[0]), uint8_t(text[3]), uint8_t(text[9])};
        std::vector<uint8_t> body(text.begin() + header, text.end());
        ScrambleFileBuffer(std::as_writable_bytes(std::span(body)), seeds);
        Bytes(body);
        uint8_t sum = 0;
        for (const uint8_t byte : body) sum = uint8_t(sum + byte);
        ScrambleFileBuffer(std::as_writable_bytes(std::span(body)), seeds);
        std::string corrupt = text.substr(0, header) + std::string(body.begin(), body.end());
        corrupt[2] = char(sum);
        support::WriteText(path, corrupt);
    }

    CommandList Script() { return std::make_shared<const std::vector<EventCommand>>(RandomScript(random, UpTo(20))); }
    // Gives some events random commands and triggers.
    void Scripts(const std::string& data) {
        const std::string common = data + "/BasicData/CommonEvent.dat", map = data + "/Maps/Village.map";
        if (auto events = LoadRecord<CommonEventList>(common, 'C', 0))
            for (int times = UpTo(3); times > 0; --times) {
                CommonEvent& event = (*events)[size_t(UpTo(int(events->size()) - 1))];
                event.start.kind = uint8_t(UpTo(StartCondition::ParallelAlways));
                event.commands = Script();
                SaveRecord(common, 'C', *events);
            }
        if (auto village = LoadRecord<MapData>(map, 'M', 0))
            for (int times = UpTo(3); times > 0; --times) {
                auto& event = village->events[size_t(UpTo(int(village->events.size()) - 1))];
                auto changed = std::make_shared<MapEvent>(*event);
                for (EventPage& page : changed->pages) {
                    page.start.kind = uint8_t(UpTo(StartCondition::EventTouch));
                    page.commands = Script();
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
    const std::string notes = "\x00\xC0\x05\x00\x90\x3C\x40\x60\x80\x3C\x40\x00\xFF\x2F\x00"s;
    support::WriteText(unfinished / "Song.mid", "MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\x0F"s + notes);
    support::WriteText(unfinished / "Song.mp3",
                       support::EncodeSound(44100, 2, support::MakeMusic(44100, 2, 1), ".mp3"));
    support::RunFfmpeg("-f lavfi -i testsrc=s=64x48:r=10:d=2 -f lavfi -i sine=d=2 -pix_fmt yuv420p -shortest " +
                       (unfinished / "Film.mp4").string());
    fs::rename(unfinished, folder);
    return folder;
}

// Returns an HTTP response with a text file or a zip file. Some of the zip files are corrupt.
static std::string Answer(const std::string& request, Damage& damage) {
    std::string body = "text";
    if (request.find(".zip") != request.npos) {
        body = support::MakeZip({{"notes.txt", body}, {"Save/Odd03.sav", body}, {"folder/", ""}});
        std::vector<uint8_t> bytes(body.begin(), body.end());
        if (damage.UpTo(1)) damage.Bytes(bytes);
        body.assign(bytes.begin(), bytes.end());
    }
    return "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

static int Play(unsigned seed, const std::string& home) {
    signal(SIGPIPE, SIG_IGN);  // the game may disconnect from the server early
    std::mt19937 random(seed), serverRandom(seed);
    Damage damage(random), serverDamage(serverRandom);
    const support::Server server([&](const std::string& request) { return Answer(request, serverDamage); });
    fs::copy(SAMPLE_GAME, home, fs::copy_options::recursive);
    fs::copy(MediaFolder(), home + "/Data");
    SaveRecord(home + "/Gift.common", 'E', CommonEvent{"Gift", {}, damage.Script()});
    support::WriteText(home + "/Game.ini", "SoftModeFlag=1\r\n");
    support::WriteText(home + "/tiles.txt", "1,2\n3,4");
    platform::SetProgramPath(home + "/varn");
    SetErrorPresenter([](const ErrorReport&) {});
    const std::string basics = home + "/Data/BasicData/Game.dat";
    if (auto basic = LoadRecord<BasicInfo>(basics, 'G', 0)) {
        basic->screenWidth = 160, basic->screenHeight = 120;  // tiny, so that little time is spent drawing
        SaveRecord(basics, 'G', *basic);
    }
    if (damage.UpTo(1)) damage.Scripts(home + "/Data");
    std::vector<std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(home + "/Data"))
        if (entry.is_regular_file()) files.push_back(entry.path());
    std::ranges::sort(files);
    for (int times = damage.UpTo(3); times > 0; --times) damage.File(files[size_t(damage.UpTo(int(files.size()) - 1))]);

    platform::UseHiddenDisplay();
    platform::SkipWaits();
    int frame = 0;
    const auto play = [&](Game& game) {
        InputDevices devices;
        devices.active = true;
        const Key keys[] = {Key::Enter, Key::Escape, Key::Left, Key::Right, Key::Up, Key::Down, Key(damage.UpTo(255))};
        if (++frame % 2) devices.keys[keys[damage.UpTo(6)]] = true;
        devices.mouse = {damage.UpTo(700), damage.UpTo(500)};
        if (frame > Frames) game.now.outcome = Outcome::Quit;
        if (game.now.outcome != Outcome::Continue || game.state.map.id < 0) return devices;
        SetErrorPresenter([](const ErrorReport&) {});
        const auto& mainScript = game.now.scripts->main;
        Variables(game).Put(HoldsMost, std::numeric_limits<int>::max());
        Variables(game).Put(ServerName, server.Address());
        if (frame % 20 == 0 && &mainScript != game.now.scripts->running)
            game.now.scripts->main.Start(game, damage.Script(), game.state.map.id, damage.UpTo(5));
        if (frame % 500 == 200) WriteSaveFile(game, 0, "Save/Fuzz");
        if (frame % 500 == 300 || frame % 500 == 400) {
            FinishSaves(game);
            damage.Save(home + "/Save/Fuzz");
            game.now.loads = {{0, "Save/Fuzz", false}};
        }
        return devices;
    };
    std::vector<std::string> arguments = {home + "/varn"};
    if (damage.UpTo(1)) arguments.push_back("Test_Of_Main");
    RunGame(arguments, play);
    return 0;
}

static int PlayHere(unsigned seed) {
    const support::TemporaryFolder folder;
    return Play(seed, folder / "game");
}

struct Running {
    unsigned seed;
    std::string folder;
    std::chrono::steady_clock::time_point start;
    bool asked = false;  // SIGTERM has been sent
};

static double CpuSeconds(pid_t process) {
    clockid_t clock;
    timespec time{};
    if (clock_getcpuclockid(process, &clock) == 0) clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

static int64_t PagesOf(pid_t process) {
    int64_t all = 0, resident = 0;
    std::ifstream("/proc/" + std::to_string(process) + "/statm") >> all >> resident;
    return resident;
}

int main(int count, char** words) {
    const auto number = [&](int i, unsigned otherwise) {
        unsigned value = otherwise;
        if (i < count) std::from_chars(words[i], words[i] + std::strlen(words[i]), value);
        return value;
    };
    if (count > 2 && std::string_view(words[1]) == "seed") return PlayHere(number(2, 0));
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(number(1, 60));
    const unsigned processes = number(2, 2), first = number(3, std::random_device()());
    unsigned seed = first, findings = 0;
    std::map<pid_t, Running> running;
    MediaFolder();
    const fs::path kept = fs::temp_directory_path() / "varn-findings";
    fs::create_directories(kept);
    while (!running.empty() || std::chrono::steady_clock::now() < end) {
        while (running.size() < processes && std::chrono::steady_clock::now() < end) {
            std::string folder = fs::temp_directory_path() / "varn-fuzz-XXXXXX";
            if (!mkdtemp(folder.data())) return 1;
            const pid_t child = fork();
            if (child == 0) {
                const std::string said = folder + "/said", own = std::to_string(seed);
                if (!std::freopen(said.c_str(), "w", stderr) || !std::freopen("/dev/null", "w", stdout)) _exit(1);
                setenv("TMPDIR", folder.c_str(), 1);
                // Graphics drivers leak, and a large quarantine of freed memory is slow.
                setenv("ASAN_OPTIONS", "detect_leaks=0:quarantine_size_mb=32:malloc_context_size=12", 1);
                execl("/proc/self/exe", "fuzz_game", "seed", own.c_str(), nullptr);
                _exit(1);
            }
            running[child] = {seed++, folder, std::chrono::steady_clock::now()};
        }
        const char* error = nullptr;
        for (auto& [child, game] : running) {
            const double worked = CpuSeconds(child);
            if (worked > Patience && !std::exchange(game.asked, true)) kill(child, SIGTERM);
            const bool stands =
                worked > Patience + Grace || std::chrono::steady_clock::now() - game.start > LongestWait;
            if (!stands && PagesOf(child) < MostPages) continue;
            std::ofstream(game.folder + "/said", std::ios::app)
                << (stands ? "The game hung.\n" : "The game exceeded the memory limit.\n");
            kill(child, SIGABRT);
        }
        int status = 0;
        const pid_t ended = waitpid(-1, &status, WNOHANG);
        if (ended <= 0) {
            usleep(50000);
            continue;
        }
        const Running game = running[ended];
        running.erase(ended);
        // A game that gets SIGTERM while already exiting has removed its signal handler, so this is not a finding.
        const bool obeyed = game.asked && WIFSIGNALED(status) && WTERMSIG(status) == SIGTERM;
        if (WIFSIGNALED(status) && !obeyed) error = strsignal(WTERMSIG(status));
        if (WIFEXITED(status) && WEXITSTATUS(status)) error = "non-zero exit status";
        if (error) {
            const fs::path said = kept / std::to_string(game.seed);
            fs::copy_file(game.folder + "/said", said, fs::copy_options::overwrite_existing);
            std::printf("Seed %u: %s, see %s\n", game.seed, error, said.c_str());
            std::fflush(stdout);
            ++findings;
        }
        fs::remove_all(game.folder);
    }
    std::printf("%u games of %d frames, starting at seed %u: %u findings\n", seed - first, Frames, first, findings);
    return findings != 0;
}
