#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/turn.h"

namespace zelk::agent {

// What the person said, for who must know whether they want something: their requests, and their remarks on
// what they were asked about. Nothing that a model, a tool or zelk wrote counts. Views: it lives no longer
// than what was added, in the order in which it was said.
class PersonsWords {
public:
    // A subagent's, from the text that came with its start.
    void add_inherited(std::string_view text);
    void add(const HistoryEntry& entry);
    void add(const CompactedSummary& summary);
    void add_start(const conversation::Turn& turn, size_t steps, size_t steering);  // without its prompt
    void add(const UserContent& prompt);
    void add(const ModelMessage& message);  // of the turn that runs

    // One line for each, in at most 1024 bytes: the newest, the first, and as many others as fit.
    std::string text() const;

private:
    std::string requests(size_t room) const;
    std::string remarks(size_t room) const;

    std::vector<std::string_view> requests_, remarks_;
    std::vector<Texts> kept_;         // what some of the views point into
    uint64_t omitted_{}, unheard_{};  // requests and remarks that are known only by their number
};

}  // namespace zelk::agent
