// The objects that a command buffer keeps alive until it completes, each held once.
#pragma once

#include "platform/nyxel/key_index.h"

#include <nyxel/ref.h>

namespace nyxel {

class NYQResourceList {
public:
    void add(const NYQObject* object) {
        if (object && !contains(object)) {
            append(object);
        }
    }
    bool contains(const NYQObject* object) const {
        return index_.find(reinterpret_cast<uintptr_t>(object)) != KeyIndex::kAbsent;
    }
    size_t size() const { return objects_.size(); }

    void clear() {
        if (!objects_.empty()) {
            index_.clear();
            objects_.clear();
        }
    }
    /// Moves all objects to `others`, but releases those that are also in `except`. This list is then empty.
    void moveTo(std::vector<Hold>& others, const NYQResourceList& except) {
        others.reserve(others.size() + objects_.size());
        for (Hold& object : objects_) {
            if (!except.contains(object.get())) {
                others.push_back(std::move(object));
            }
        }
        clear();
    }

private:
    [[gnu::noinline]] void append(const NYQObject* object) {
        index_.insert(reinterpret_cast<uintptr_t>(object), static_cast<uint32_t>(objects_.size()));
        objects_.emplace_back(object);
    }

    KeyIndex index_;
    std::vector<Hold> objects_;
};

/// Does nothing if either argument is null.
inline void NYQResourceListAddResource(NYQResourceList* list, const NYQObject* object) {
    if (list) {
        list->add(object);
    }
}

}  // namespace nyxel
