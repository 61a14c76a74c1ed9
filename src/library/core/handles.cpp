#include "library/core/handles.h"

#include <algorithm>
#include <bit>
#include <string>
#include <utility>
#include <vector>

#include "library/core/loads.h"
#include "library/core/log.h"

namespace library {
namespace detail {

HandleTable handleTables[32];

}  // namespace detail

namespace {

using detail::HandleSlot, detail::TypeShift;

struct TypeState {
    std::vector<HandleSlot> slots;
    std::vector<int*> handleVariables;  // indexed by slot
    uint32_t maximum = 0;               // 0 means the type isn't initialised
    uint32_t firstFree = 0;             // all slots below this one are in use
    int serial = 0;                     // 0 to 254
    std::string name;
    void* (*make)() = nullptr;
    void (*destroy)(void*) = nullptr;
};
TypeState types [[gnu::init_priority(101)]][32];

constexpr int SerialShift = 18;
constexpr uint32_t SlotMask = (1u << SerialShift) - 1;
constexpr int SerialCount = 255;

void UpdateHandleTable(int type) {
    auto& slots = types[type].slots;
    detail::handleTables[type] =
        slots.empty() ? detail::HandleTable() : detail::HandleTable{slots.data(), uint32_t(slots.size()) - 1};
}

// Returns null for a stale handle.
HandleSlot* FindSlot(int handle) {
    if (handle < 0) return nullptr;
    TypeState& state = types[handle >> TypeShift];
    const uint32_t slot = uint32_t(handle) & SlotMask;
    return slot < state.slots.size() && (state.slots[slot].handle & ~detail::LoadingBit) == handle ? &state.slots[slot]
                                                                                                   : nullptr;
}

}  // namespace

void* detail::FindRecord(int handle) {
    const HandleSlot* slot = FindSlot(handle);
    return slot ? slot->record : nullptr;
}

void* detail::AwaitRecord(int handle) {
    const HandleSlot* slot = FindSlot(handle);
    if (!slot) return nullptr;
    if (slot->handle != handle) AwaitLoad(handle);
    return FindRecord(handle);
}

void detail::MarkLoading(int handle, bool on) { FindSlot(handle)->handle = on ? handle | LoadingBit : handle; }

void detail::StartHandles(HandleType type, int maximum, std::string_view name, void* (*make)(),
                          void (*destroy)(void*)) {
    TypeState& state = types[int(type)];
    if (state.maximum) return;
    state.maximum = uint32_t(std::clamp(maximum, 1, int(SlotMask) + 1));
    state.name = name;
    state.make = make;
    state.destroy = destroy;
}

void EndHandles(HandleType type) {
    TypeState& state = types[int(type)];
    if (!state.maximum) return;
    DeleteHandlesOfType(type);
    state = {.serial = state.serial};
    UpdateHandleTable(int(type));
}

Error GetHandleError(HandleType type) {
    const TypeState& state = types[int(type)];
    if (!state.maximum) return {"The library is not running: call StartLibrary first"};
    return {FormatText("Cannot create another %s handle: the limit of %d has been reached", state.name, state.maximum)};
}

int AllocateHandle(HandleType type, int wanted) {
    TypeState& state = types[int(type)];
    if (!state.maximum) {
        (void)Report(GetHandleError(type));
        return -1;
    }
    void* record = state.make();  // before choosing a slot, since the constructor may allocate handles of this type
    uint32_t slot = uint32_t(wanted) & SlotMask;
    const bool wantedIsFree = wanted >= 0 && wanted >> TypeShift == int(type) && slot < state.maximum &&
                              (slot >= state.slots.size() || state.slots[slot].handle == -1);
    int handle = wanted;
    if (!wantedIsFree) {
        slot = state.firstFree;
        while (slot < state.slots.size() && state.slots[slot].handle != -1) ++slot;
        state.firstFree = slot;
        if (slot >= state.maximum) {
            (void)Report(GetHandleError(type));
            state.destroy(record);
            return -1;
        }
        handle = int(type) << TypeShift | state.serial << SerialShift | int(slot);
        state.serial = (state.serial + 1) % SerialCount;
    }
    if (slot >= state.slots.size()) {
        state.slots.resize(std::bit_ceil(slot + 1));
        state.handleVariables.resize(state.slots.size());
        UpdateHandleTable(int(type));
    }
    state.slots[slot] = {handle, record};
    return handle;
}

bool DeleteHandle(int handle) {
    const HandleSlot* found = FindSlot(handle);
    if (!found) return false;
    if (found->handle != handle) detail::CancelLoad(handle);
    TypeState& state = types[handle >> TypeShift];
    const uint32_t slot = uint32_t(handle) & SlotMask;
    // Clear the slot first, so that a destructor that looks up its own handle finds nothing.
    void* record = std::exchange(state.slots[slot], {}).record;
    int* handleVariable = std::exchange(state.handleVariables[slot], nullptr);
    state.destroy(record);
    state.firstFree = std::min(state.firstFree, slot);
    if (handleVariable) *handleVariable = -1;
    return true;
}

void DeleteHandlesOfType(HandleType type, bool (*keep)(int handle)) {
    TypeState& state = types[int(type)];
    for (uint32_t slot = 0; slot < state.slots.size(); ++slot)
        if (int handle = state.slots[slot].handle; handle != -1) {
            handle &= ~detail::LoadingBit;
            if (!keep || !keep(handle)) DeleteHandle(handle);
        }
}

void SetHandleDeleteNotify(int handle, int* handleVariable) {
    if (FindSlot(handle)) types[handle >> TypeShift].handleVariables[uint32_t(handle) & SlotMask] = handleVariable;
}

}  // namespace library
