// The events that the monitor knows. The message key decides everything that is constant about an event.
#pragma once

#include <string_view>

#include "CIM_Providers/monitor/NRMEvent.h"

struct MessageRow {
    std::string_view message, name, codeKey; // without a code key the fixed code always holds
    int code = 0, type = 0;
    std::string_view action = {};
    bool plainAction = false; // the action text takes no arguments
};

inline constexpr MessageRow messageRows[] = {
#include "CIM_Providers/monitor/MessageRows.inc"
};

// Named by its message key, which must be one of the table; without one it stands for "no event".
struct Event {
    constexpr Event() = default;
    consteval Event(const char* key) {
        for (const MessageRow& candidate : messageRows)
            if (candidate.message == key) row = candidate;
        if (row.message.empty()) throw "no such message key";
    }
    constexpr explicit operator bool() const { return row.code != 0; }

    // The few places where an event differs from its row.
    constexpr Event withType(int type) const {
        return changed([&](MessageRow& r) { r.type = type; });
    }
    constexpr Event withCode(std::string_view key, int code) const {
        return changed([&](MessageRow& r) { r.codeKey = key, r.code = code; });
    }
    constexpr Event withName(std::string_view name) const {
        return changed([&](MessageRow& r) { r.name = name; });
    }
    constexpr Event withoutText() const {
        return changed([](MessageRow& r) { r.message = r.codeKey = {}; });
    }
    constexpr Event withAction(std::string_view key, bool plain = false) const {
        return changed([&](MessageRow& r) { r.action = key, r.plainAction = plain; });
    }

    MessageRow row;

private:
    template <class Change>
    constexpr Event changed(Change change) const {
        Event other = *this;
        change(other.row);
        return other;
    }
};
