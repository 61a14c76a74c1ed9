#include "game/play/preloader.h"

#include <algorithm>
#include <chrono>
#include <string_view>
#include <utility>

#include "game/data/files.h"
#include "game/data/paths.h"
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/presentation/images.h"
#include "game/presentation/sound.h"
#include "game/state/game.h"

namespace varn {

// Returns whether the text is free of substitution codes such as "\s[3]".
static bool IsConstant(std::string_view text) { return text.find('[', text.find('\\')) == text.npos; }

// Returns a picture's file name without any "<CUT/...>" prefix, or "" if the picture isn't loaded from a file.
static std::string_view FileOfPicture(std::string_view name) {
    if (name.starts_with("<CUT/")) name.remove_prefix(std::min(name.find('>'), name.size() - 1) + 1);
    return name.starts_with('<') ? std::string_view() : name;
}

void Preloader::Add(Source source) {
    if (known.insert(source).second) waiting.push_back(source);
}

void Preloader::ReadScript(Game& game, const CommandList& commands, bool followTransfers) {
    if (!commands) return;
    for (const EventCommand& command : *commands) {
        const std::string_view text = command.Text(0);
        const int number = command.Arg(1);
        switch (command.Code()) {
            case Code::Picture:
            case Code::PictureQuad:
            case Code::Graphic:
                if (IsConstant(text)) images.emplace_back(FileOfPicture(text));
                break;
            case Code::Sound:
                if (IsConstant(text)) game.sound->QueuePreload(game, number, command.Arg(2), text);
                break;
            case Code::Call:
            case Code::Reserve:
                if (IsConstant(text))
                    Add({Source::CommonEvent, text.empty() ? number : FindCommonEvent(game.data, text)});
                break;
            case Code::Transfer:
                if (followTransfers) Add({Source::Map, number});
                break;
            default: break;
        }
    }
}

void Preloader::ReadEvents(Game& game, const std::vector<const MapEvent*>& events, bool followTransfers) {
    const auto startsByItself = [](const EventPage& page) {
        return page.start.trigger == StartCondition::Auto || page.start.trigger == StartCondition::Parallel;
    };
    for (const MapEvent* event : events)
        for (const EventPage& page : event->pages) images.push_back(page.graphic);
    for (const bool selfStarting : {true, false})
        for (const MapEvent* event : events)
            for (const EventPage& page : event->pages)
                if (startsByItself(page) == selfStarting) ReadScript(game, page.commands, followTransfers);
}

void Preloader::Begin(Game& game) {
    map = game.state.map.id;
    known = {{Source::Map, map}};
    waiting.clear();
    pendingMap = {};
    game.images->files.ClearPreloadQueue();
    game.sound->ClearPreloadQueue();
    images.assign(game.state.map.tileImages.begin(), game.state.map.tileImages.end());
    std::vector<const MapEvent*> events;
    for (const Event& event : game.state.people->events)
        if (event.source) events.push_back(event.source.get());
    ReadEvents(game, events, true);
    for (size_t id = 0; id < game.data.commonEvents.size(); ++id)
        if (game.data.commonEvents[id].start.GetCommonEventTrigger() != StartCondition::OnlyCalled)
            Add({Source::CommonEvent, int(id)});
}

void Preloader::Scan(Game& game, const Source& source) {
    if (source.kind == Source::CommonEvent) {
        if (source.id >= 0 && size_t(source.id) < game.data.commonEvents.size())
            ReadScript(game, game.data.commonEvents[size_t(source.id)].commands, false);
    } else if (const std::string_view name = TextOr(game.now.system, sys::MapFile.Of(source.id)); !name.empty()) {
        PreloadMapSound(game, source.id);
        pendingMap = std::async(std::launch::async, [path = DataPath(game.run.start.dataFolder, name),
                                                     characterSet = game.data.basic.settings[BasicInfo::CharacterSet]] {
            return PeekRecord<MapData>(path, 'M', characterSet);
        });
    }
}

void Preloader::Continue(Game& game) {
    game.sound->Preload(game);
    ImageFiles& files = game.images->files;
    if (map != game.state.map.id) {
        Begin(game);
    } else if (files.IsPreloading()) {
        return files.Preload(game.run.start.dataFolder);
    } else if (pendingMap.valid()) {
        if (pendingMap.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
        const std::optional<MapData> next = pendingMap.get();
        if (!next) return;
        if (next->tileset >= 0 && size_t(next->tileset) < game.data.tileSets.size()) {
            const auto& tiles = game.data.tileSets[size_t(next->tileset)]->images;
            images.assign(tiles.begin(), tiles.end());
        }
        std::vector<const MapEvent*> events;
        for (const auto& event : next->events) events.push_back(event.get());
        ReadEvents(game, events, false);
    } else if (!waiting.empty()) {
        const Source next = waiting.front();
        waiting.pop_front();
        Scan(game, next);
    }
    std::erase(images, "");
    files.QueuePreload(images);
    images.clear();
    files.Preload(game.run.start.dataFolder);
}

}  // namespace varn
