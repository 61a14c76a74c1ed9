// Handles: ints that name the library's resources. A handle goes stale when its resource is deleted: a lookup is always
// safe, and it doesn't name the next one that takes the place. But every 255th handle of a type has the same serial,
// and may be the same number.
//
// Bits 0 to 17 are the slot in the type's table, 18 to 25 a serial that changes with every handle, 26 to 30 the type;
// bit 31 is clear. Handles belong to the game's thread. What one names may still load (background.h): a lookup then
// waits.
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

constexpr int Loading = std::numeric_limits<int>::min();  // bit 31

struct HandleSlot {
    int handle = -1;  // -1: free; with bit 31 as long as it loads, so that only then a lookup takes the slow way
    void* record = nullptr;
};
inline HandleSlot noSlot;
struct HandleTable {  // a power of two of slots, so that any handle leads to one
    HandleSlot* slots = &noSlot;
    uint32_t mask = 0;  // of a slot's number
};
extern HandleTable handleTables[32];

void StartHandles(HandleType type, int maximum, std::string_view name, void* (*make)(), void (*destroy)(void*));
void* FindRecord(int handle);           // also of one that loads
void* AwaitRecord(int handle);          // null also when the load has failed
void MarkLoading(int handle, bool on);  // of a live one

}  // namespace detail

// Sets up the table of the record's type, unless there is one. The record's constructor and destructor run when a
// handle is made and deleted.
template <class Record>
void StartHandles(int maximum, std::string_view name) {
    detail::StartHandles(
        Record::Type, maximum, name, []() -> void* { return new Record(); },
        [](void* record) { delete static_cast<Record*>(record); });
}

void EndHandles(HandleType type);  // deletes all handles of the type and its table. Serials go on counting

// New handle with a fresh record. A wanted handle whose slot is free comes back with its slot and serial. -1 when there
// is none: the reason has been reported, and WhyNoHandle says it again.
int AllocateHandle(HandleType type, int wanted = -1);
Fault WhyNoHandle(HandleType type);

// The handle's record, null for a stale or foreign handle: the one check before every operation on a handle. Every
// record names its type as `static constexpr HandleType Type`; no two types share a record.
template <class Record>
inline Record* LookupHandle(int handle) {
    const detail::HandleTable& table = detail::handleTables[int(Record::Type)];
    const detail::HandleSlot& slot = table.slots[uint32_t(handle) & table.mask];
    if (slot.handle != handle) [[unlikely]]
        return handle >> 26 == int(Record::Type) ? static_cast<Record*>(detail::AwaitRecord(handle)) : nullptr;
    return static_cast<Record*>(slot.record);
}

// The same without waiting: the record of a handle that loads is as it was before.
template <class Record>
Record* PeekHandle(int handle) {
    return handle >> 26 == int(Record::Type) ? static_cast<Record*>(detail::FindRecord(handle)) : nullptr;
}

bool DeleteHandle(int handle);  // of any type; false when it names nothing

// Deletes every handle of the type that `keep` does not hold back.
void DeleteHandlesOfType(HandleType type, bool (*keep)(int handle) = nullptr);

// The int becomes -1 when the handle is deleted. One int a handle: the last one counts, null takes it back.
void SetHandleDeleteNotify(int handle, int* notified);

// Calls visit(handle, record) for every handle of the record's type, by slot, without waiting. The visitor may delete
// handles.
template <class Record, class Visit>
void ForEachHandle(Visit visit) {
    const detail::HandleTable& table = detail::handleTables[int(Record::Type)];
    for (uint32_t slot = 0; slot <= table.mask; ++slot)
        if (const int handle = table.slots[slot].handle; handle != -1)
            visit(handle & ~detail::Loading, *static_cast<Record*>(table.slots[slot].record));
}

}  // namespace library
