// Handles: ints that identify the library's resources. Deleting a resource makes its handle stale. Looking up a stale
// handle is always safe, and doesn't return the next resource that reuses its slot. However, serial numbers repeat
// after 255 handles of a type, so a handle value can eventually recur.
//
// Bits 0 to 17 hold the slot in the type's table, bits 18 to 25 a serial number that changes with every new handle, and
// bits 26 to 30 the type. Bit 31 is clear.
//
// Use handles only on the game thread. If a resource is still loading (background.h), a lookup blocks until it is done.
#pragma once
#include <cstdint>
#include <limits>
#include <memory>
#include <string_view>

#include "library/core/result.h"

namespace library {

enum class HandleType : int {
    Texture = 1,
    Image,
    Sound,
    MemorySound,
    Movie = 6,
    Mask,
    Font,
    TextInput,
    Light = 11,
    Shader,
    ModelBase,
    Model,
    VertexBuffer,
    IndexBuffer,
    ShadowMap = 18,
    ShaderConstantBuffer,
    Live2DModel
};

namespace detail {

constexpr int TypeShift = 26;
constexpr int LoadingBit = std::numeric_limits<int>::min();  // bit 31

struct HandleSlot {
    int handle = -1;  // -1 means free; bit 31 is set while loading, which sends lookups down the slow path
    void* record = nullptr;
};
inline HandleSlot noSlot;
struct HandleTable {  // the slot count is a power of two, so masking any handle gives a valid index
    HandleSlot* slots = &noSlot;
    uint32_t mask = 0;  // slot count - 1
};
extern HandleTable handleTables[32];

void StartHandles(HandleType type, int maximum, std::string_view name, void* (*make)(), void (*destroy)(void*));
void* FindRecord(int handle);           // doesn't wait if the handle is loading
void* AwaitRecord(int handle);          // waits for the load; null if it fails, unless it was a reload
void MarkLoading(int handle, bool on);  // the handle must be valid

}  // namespace detail

// Creates the handle table for `Record`'s type, unless it already exists. A `Record` is constructed for each new handle
// and destroyed when the handle is deleted.
template <class Record>
void StartHandles(int maximum, std::string_view name) {
    detail::StartHandles(
        Record::Type, maximum, name, []() -> void* { return new Record(); },
        [](void* record) { delete static_cast<Record*>(record); });
}

void EndHandles(HandleType type);  // deletes the type's table and all its handles; serial numbers aren't reset

// Creates a handle with a new record. To request a specific handle value, pass it as `wanted`; it is used if its slot
// is free. On failure, logs the reason and returns -1. GetHandleError returns the same reason.
int AllocateHandle(HandleType type, int wanted = -1);
Error GetHandleError(HandleType type);

// Returns the handle's record, or null if the handle is stale or of another type. Every operation on a handle starts
// with this check. Each record struct must declare its own, unique `static constexpr HandleType Type`.
template <class Record>
inline Record* LookupHandle(int handle) {
    const detail::HandleTable& table = detail::handleTables[int(Record::Type)];
    const detail::HandleSlot& slot = table.slots[uint32_t(handle) & table.mask];
    if (slot.handle != handle) [[unlikely]]
        return handle >> detail::TypeShift == int(Record::Type) ? static_cast<Record*>(detail::AwaitRecord(handle))
                                                                : nullptr;
    return static_cast<Record*>(slot.record);
}

// Like LookupHandle, but doesn't wait. While a handle is loading, its record is as it was before the load began.
template <class Record>
Record* PeekHandle(int handle) {
    return handle >> detail::TypeShift == int(Record::Type) ? static_cast<Record*>(detail::FindRecord(handle))
                                                            : nullptr;
}

bool DeleteHandle(int handle);  // deletes a handle of any type; returns false if it is invalid

// Deletes all handles of the type, except those for which `keep` returns true.
void DeleteHandlesOfType(HandleType type, bool (*keep)(int handle) = nullptr);

// Sets *handleVariable to -1 when the handle is deleted. A handle has only one such variable: a later call replaces it,
// and null removes it.
void SetHandleDeleteNotify(int handle, int* handleVariable);

// Calls visit(handle, record) for every handle of the record's type, in slot order, without waiting for loads. The
// visitor may delete handles.
template <class Record, class Visit>
void ForEachHandle(Visit visit) {
    const detail::HandleTable& table = detail::handleTables[int(Record::Type)];
    for (uint32_t slot = 0; slot <= table.mask; ++slot)
        if (const int handle = table.slots[slot].handle; handle != -1)
            visit(handle & ~detail::LoadingBit, *static_cast<Record*>(table.slots[slot].record));
}

}  // namespace library
