#pragma once
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "app/chat/planned_rows.h"
#include "app/markdown/document.h"
#include "base/text/interface_language.h"
#include "engine/conversation/key_gate.h"
#include "ui/input/text_input.h"
#include "ui/window/scroll.h"

namespace zelk::app {

// The request for an answer that is shown. It takes number keys while it has the focus, which it gets by
// itself only when nobody is typing: no key that was meant for the composer ever answers it.
struct RequestMemory {
    ui::Focus focus;
    std::string shown;     // the request's id; empty: none
    bool offered = false;  // it had the focus once, or a text stood beside it: now somebody has to turn to it
    bool listens = false;  // it was seen for a moment
    conversation::KeyGate keys;
    std::string waiting;  // digits of which the next key tells what they are
    ui::Task waits;
    ui::Task settling;
    ui::Scroll scroll;  // of what a yes allows
    bool end_seen = false, told_to_read = false;
    ui::Entity<ui::TextInput> words = ui::make_text_input({.placeholder = "Type your own answer"_t});
};

// What a call changed: its added and removed lines, in order.
struct ChangedLine {
    bool added;
    std::string text;
};
struct Changes {
    size_t of = 0;  // the hash of the files they were found in
    std::vector<ChangedLine> lines;
    uint64_t used = 0;
};

constexpr size_t kTurnsAtOnce = 12;  // that are shown, and added by "Show earlier"

// What the conversation's view remembers.
struct ChatMemory {
    PlannedRows planned;
    ui::Rows rows;             // their heights, and where they are scrolled to
    std::string shown_thread;  // whose rows they are
    bool works = false;        // it did, when they were planned
    struct Wanted {
        size_t item;
        float top = 28;  // below the list's upper edge
    };
    std::optional<Wanted> wanted;                         // to be brought into view
    std::set<std::string> open;                           // names of the rows that are folded open
    std::unordered_map<std::string, size_t> shown_turns;  // how many of the last ones, by thread; else 12
    RequestMemory request;
    ui::Focus undo;  // the last turn's button, to which tab leads from the composer

    // Read documents by their text: most of a conversation is the same in every frame.
    struct Read {
        std::string text;
        std::vector<MarkdownBlock> blocks;
        uint64_t used = 0;
    };
    std::unordered_map<size_t, Read> documents;
    std::unordered_map<std::string, Changes> changes;  // by the call's id
    uint64_t frame = 0;

    bool is_open(const std::string& key) const { return open.contains(key); }
    void toggle(const std::string& key) {
        if (!open.erase(key)) open.insert(key);
    }
    const std::vector<MarkdownBlock>& read(std::string_view text, bool as_typed = false);
    void begin_frame();  // forgets documents that weren't shown for a while
};

}  // namespace zelk::app
