#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "engine/agent/host.h"

namespace zelk::server {

// A place in a session's log, which a client hands back to get what came before it.
struct HistoryCursor {
    uint64_t offset{}, seq = 1;  // of the record that opens the oldest turn it has seen
    uint64_t part{};             // that turn's first updates, as many as it hasn't seen
    uint64_t end{}, end_seq{};   // the last record that there was
};
void write_cursor(json::Writer& out, const HistoryCursor& cursor);
std::optional<HistoryCursor> read_cursor(json::Value value);

struct HistoryPage {
    std::vector<std::string> updates;   // parameters of session/update, oldest first; 256 at most
    std::optional<HistoryCursor> next;  // none: the history begins here
    bool damaged{};                     // the log says something else than the cursor
    bool continues{};                   // the last one is a piece of a message that goes on
};
HistoryPage newest_page(const agent::AgentSession& session);
HistoryPage page_before(const HistoryCursor& cursor, const agent::AgentSession& session);

}  // namespace zelk::server
