// Variable ids: the range an id is in determines what it refers to. docs/variables.md has the same table for authors.
#pragma once
#include <algorithm>
#include <cstdint>
#include <utility>

namespace varn {

// A command operand. Values below 1000000 are literal numbers; all others identify where a value is stored.
using VariableId = int;

// Self variables, which each event has for its own use.
constexpr int EventSelfNumbers = 10;                 // count per map event
constexpr int CommonSelfNumbers = 100;               // count per common event
constexpr int FirstCommonText = 5, CommonTexts = 5;  // the common event self variables that hold strings

struct VariableAddress {
    enum Kind : uint8_t {
        Nothing,        // the id refers to nothing
        Literal,        // the id itself is the number
        Obsolete,       // a former kind of common event self variable, which is rejected
        Random,         // a new random number from 0 to `index` on every read
        Variable,       // variable in set `owner`
        Text,           // string variable
        EventSelf,      // self variable of event `owner` on `map`
        OwnEventSelf,   // self variable of the running map event
        CommonSelf,     // numeric self variable of common event `owner`
        CommonText,     // string self variable of common event `owner`
        OwnCommonSelf,  // self variable of the running common event
        OwnCommonText,
        SystemVariable,
        SystemText,
        Field,  // field of character `owner`: -1 this event, -2 the hero, -3 to -7 the followers
        Image,  // a character's only string field
        Cell,   // cell in database `owner`: 0 user, 1 changeable, 2 system
        KindCount
    };
    Kind kind = Nothing;
    int owner = 0;
    int index = 0;           // variable number, or field number of a character or cell
    int type = 0, data = 0;  // a cell's type (table) and entry
    int map = -1;            // -1 means the current map

    bool operator==(const VariableAddress&) const = default;
};

constexpr int FirstId = 1000000;  // smaller values are literal numbers

// The first id of each range for which other code builds ids.
constexpr int EventSelfIds = 1000000, OwnEventSelfIds = 1100000, OwnCommonSelfIds = 1600000, VariableIds = 2000000,
              TextIds = 3000000, RandomIds = 4000000, SystemVariableIds = 9000000, FieldIds = 9100000,
              OwnFieldIds = 9190000, SystemTextIds = 9900000, CommonSelfIds = 15000000;

constexpr int IdsPerSet = 100000;  // a set is the normal variables, or one of the spare sets

// The system variables and system strings listed in docs/variables.md.
namespace system_id {
enum Number : VariableId {
    FaceNumber = SystemVariableIds,
    MessageX,
    MessageY,
    ChoicesX,
    ChoicesY,
    WaitCursorX,
    WaitCursorY,
    FirstChoice,
    FontSize,
    MessageSpeed,
    MessageDelay,
    PictureTextSpeed,
    MessageOpen,
    ScriptRunning,
    ChoiceFrame,
    KeyRepeatDelay,
    KeyRepeatInterval,
    ConfirmSound,
    MoveSound,
    CancelSound,
    ChoiceCursorLine,
    TextShadow,
    ChoiceCursorBlend,
    RubySize,
    IsSavedGame,
    SaveSlot,
    ChoiceMarginX,
    ChoiceMarginY,
    PlayFrames,
    PlaySeconds,
    PlayMilliseconds,
    UpdatesPerSecond,
    DrawnPerSecond,
    FrameSkip,
    HeroMoves,
    HeroShadow = SystemVariableIds + 36,
    FollowerSpacing,
    TextInput,
    TextInputX = SystemVariableIds + 40,
    TextInputY,
    TextInputSmoothing,
    DownloadBytes,
    DownloadSize,
    DownloadSpeed,
    DownloadSeconds,
    DownloadSecondsLeft,
    DownloadState,
    CharacterShiftY,
    ImmediateRoutes,
    ConfirmKeyCode = SystemVariableIds + 52,
    CancelKeyCode,
    SubKeyCode,
    ConfirmButtonCode,
    CancelButtonCode,
    SubButtonCode,
    ConfirmRepeats = SystemVariableIds + 59,
    CancelRepeats,
    FogNumber,
    FogDriftX,
    FogDriftY,
    FogBlend,
    FogOpacity,
    PanoramaNumber,
    PanoramaDriftX,
    PanoramaDriftY,
    PanoramaFollow,
    FogFollow,
    MouseX,
    MouseY,
    MouseInMessages,
    MouseShown,
    Year,
    Month,
    Day,
    Hour,
    Minute,
    Second,
    BaseSize,
    DrawnInSoftware,
    Follower1Shadow,
    Follower2Shadow,
    Follower3Shadow,
    Follower4Shadow,
    Follower5Shadow,
    MusicVolume = SystemVariableIds + 95,
    MusicTempo,
    AmbienceVolume,
    AmbienceTempo,
    MasterMusic = SystemVariableIds + 100,
    MasterAmbience,
    MasterEffects,
    MapScrollX,
    MapScrollY,
    CommandsRun,
    RandomState,
    WindowActive,
    TestPlay,
    RuntimeVersion,
    ScreenWidth,
    ScreenHeight,
    TileSize,
    LastReset,
    MapFromImages = SystemVariableIds + 121,
    SmoothMap,
    SharpPictures,
    FontThickness = SystemVariableIds + 125,
    SavesWithoutTiles = SystemVariableIds + 127,
    DiagonalSpeedX = SystemVariableIds + 129,
    DiagonalSpeedY,
    CameraOffsetX,
    CameraOffsetY,
    HatDirections = SystemVariableIds + 134,
    StickDirections,
    FreeMemory,
    WindowScale,
    WindowModeNumber,
    DrawsWiderWhenZoomedOut,
    HttpStatus,
    ShownLanguage,
    ScreenScale,
    MouseLockable,
};
enum Text : VariableId {
    ConfirmKeyName = SystemTextIds,
    CancelKeyName,
    SubKeyName,
    ConfirmButtonName,
    CancelButtonName,
    SubButtonName,
    HeroImage,
    Follower1Image,
    Follower2Image,
    Follower3Image,
    Follower4Image,
    Follower5Image,
    GameTitle,
    MapName,
    EventName,
    TypedText,
    DateText,
    ProxyAddress = SystemTextIds + 23,
    ProxyPort,
    LastMessage,
    MessagePrefix,
    MessageSuffix,
    PanoramaImage,
    FogImage,
    MusicFile,
    AmbienceFile,
    FirstChoiceText,
    DataFolder = SystemTextIds + 42,
    LastError,
    ScriptChain,
    Clipboard,
    TitleAddition,
    FontFace0,
    FontFace1,
    FontFace2,
    FontFace3,
    TextInputFace = SystemTextIds + 52,
};
}  // namespace system_id

constexpr bool IsCommonText(int index) {  // `index` is a self variable of a common event
    return index >= FirstCommonText && index < FirstCommonText + CommonTexts;
}
constexpr int CharacterImageField = 7;  // a string; the other nine fields are numbers

constexpr VariableAddress DecodeVariableId(VariableId id) {
    const VariableAddress::Kind field =
        id % 10 == CharacterImageField ? VariableAddress::Image : VariableAddress::Field;
    const auto in = [id](int first, int end) { return id >= first && id < end; };
    if (id < FirstId) return {VariableAddress::Literal, 0, id};
    if (in(VariableIds, 3000000)) return {VariableAddress::Variable, (id - VariableIds) / IdsPerSet, id % IdsPerSet};
    if (in(TextIds, 4000000)) return {VariableAddress::Text, 0, id - TextIds};
    if (in(OwnCommonSelfIds, 1700000))
        return {IsCommonText(id % 100) ? VariableAddress::OwnCommonText : VariableAddress::OwnCommonSelf, 0, id % 100};
    if (in(OwnEventSelfIds, 1200000)) return {VariableAddress::OwnEventSelf, 0, id % 10};
    if (in(EventSelfIds, 1100000)) return {VariableAddress::EventSelf, (id - EventSelfIds) / 10, id % 10};
    if (in(1500000, 1600000)) return {VariableAddress::Obsolete};
    if (in(RandomIds, 5000000)) return {VariableAddress::Random, 0, id - RandomIds};
    if (in(SystemVariableIds, 9099920)) return {VariableAddress::SystemVariable, 0, id - SystemVariableIds};
    if (in(9099930, OwnFieldIds)) return {field, (id - 9099000) / 10 - 100, id % 10};
    if (in(OwnFieldIds, 9200000)) return {field, -1, id % 10};
    if (in(SystemTextIds, 10000000)) return {VariableAddress::SystemText, 0, id - SystemTextIds};
    if (in(CommonSelfIds, 16000000))
        return {IsCommonText(id % 100) ? VariableAddress::CommonText : VariableAddress::CommonSelf,
                (id - CommonSelfIds) / 100, id % 100};
    for (const auto& [first, database] : {std::pair(1000000000, 0), {1100000000, 1}, {1300000000, 2}})
        if (in(first, first + 100000000))
            return {VariableAddress::Cell, database, id % 100, (id - first) / 1000000, id / 100 % 10000};
    return {};
}

// Returns whether the id is a self variable of the running script. A saved game has no such variables.
constexpr bool IsOwnVariable(VariableId id) {
    const auto kind = DecodeVariableId(id).kind;
    return kind == VariableAddress::OwnEventSelf || kind == VariableAddress::OwnCommonSelf ||
           kind == VariableAddress::OwnCommonText;
}

// Returns the id of a map event's self variable n. If `event` is negative, returns variable 0 of the running event.
constexpr VariableId EventSelfId(int event, int n) {
    if (event < 0) return OwnEventSelfIds;
    return int(std::min<int64_t>(EventSelfIds + int64_t{event} * EventSelfNumbers + n, INT32_MAX));
}

// Returns the id of a common event's self variable n.
constexpr VariableId CommonSelfId(int event, int n) {
    return int(std::clamp<int64_t>(CommonSelfIds + int64_t{event} * CommonSelfNumbers + n, INT32_MIN, INT32_MAX));
}

constexpr VariableId CellId(int database, int type, int data, int field) {
    constexpr int first[] = {1000000000, 1100000000, 1300000000};
    return first[database] + type * 1000000 + data * 100 + field;
}

}  // namespace varn
