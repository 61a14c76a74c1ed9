// A copy-on-write value: copies share it until one of them is edited, so copying costs one pointer. Not thread-safe.
#pragma once
#include <memory>
#include <utility>

namespace varn {

template <class T>
class CopyOnWrite {
public:
    CopyOnWrite(T start = {}) : value(std::make_shared<T>(std::move(start))) {}

    const T& operator*() const { return *value; }
    const T* operator->() const { return value.get(); }
    T& Edit() {
        if (value.use_count() > 1) value = std::make_shared<T>(*value);
        return *value;
    }

private:
    std::shared_ptr<T> value;
};
template <class Archive, class T>
void Fields(Archive& a, CopyOnWrite<T>& shared) {
    if constexpr (Archive::Reading)
        a(shared.Edit());
    else
        a(*shared);
}

}  // namespace varn
