#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/deadline.h"
#include "engine/tui/input/key.h"

namespace zelk::tui {

// What somebody pastes, as text: line ends are line feeds, other control characters go, and letters that
// nobody would see are written out.
std::string clean_paste(std::string_view paste);

// Makes keys of the bytes that a terminal sends: plain ones, those of the extended key protocols, pastes in
// brackets and the mouse. What it doesn't know is swallowed whole. Text is always valid UTF-8.
class KeyDecoder {
public:
    using Time = Deadline::Clock::time_point;

    std::vector<Key> read(std::string_view bytes, Time now = Deadline::Clock::now());

    // When to call pause(), unless more is read before: only time tells the escape key from the start of a
    // longer sequence, and a paste that stopped from one that goes on.
    Deadline due() const;
    // Nothing more has come. Does nothing before the time.
    std::vector<Key> pause(Time now = Deadline::Clock::now());

private:
    size_t next(std::string_view bytes, std::vector<Key>& keys);
    size_t take_paste(std::string_view bytes, std::vector<Key>& keys);

    std::string pending_;  // the start of a sequence or of a character
    std::string paste_;
    bool pasting_{};
    size_t skip_{};  // bytes of a mouse report that came too late
    bool skip_to_letter_{};
    Time last_{};
};

}  // namespace zelk::tui
