#pragma once
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "app/markdown/document.h"
#include "ui/input/text_input.h"
#include "ui/window/scroll.h"

namespace zelk::app {

// What the conversation's view remembers.
struct ChatMemory {
    ui::Scroll scroll;
    std::string shown_thread;                             // whose place `scroll` is
    std::set<std::string> open;                           // names of the rows that are folded open
    std::unordered_map<std::string, size_t> shown_turns;  // how many of the last ones, by thread; else 12
    ui::Entity<ui::TextInput> question = ui::make_text_input({.placeholder = "Type another answer"});

    // Read documents by their text: most of a conversation is the same in every frame.
    struct Read {
        std::string text;
        std::vector<MarkdownBlock> blocks;
        uint64_t used = 0;
    };
    std::unordered_map<size_t, Read> documents;
    uint64_t frame = 0;

    bool is_open(const std::string& key) const { return open.contains(key); }
    void toggle(const std::string& key) {
        if (!open.erase(key)) open.insert(key);
    }
    const std::vector<MarkdownBlock>& read(std::string_view text);
    void begin_frame();  // forgets documents that weren't shown for a while
};

}  // namespace zelk::app
