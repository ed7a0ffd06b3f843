/*
 * Builds the text of a session log from records, for tests that read one. The records go through
 * NewLines in order, and one that it refuses throws, so that a test doesn't go on with half a log.
 */
#include "tests/session_log.h"

#include <stdexcept>

#include "engine/sessions/log/new_lines.h"
#include "engine/sessions/store/usage.h"

namespace zelk::test {

std::string log_of(const std::vector<sessions::Record>& records, uint64_t ts) {
    sessions::NewLines lines;
    for (const sessions::Record& record : records)
        if (!lines.add(record, ts)) throw std::runtime_error("the log takes no such line");
    return std::move(lines.text);
}

sessions::Record total_of(const UsageRecord& usage) {
    return sessions::SettingChanged{sessions::SessionSettingKey::usage, sessions::usage_json(usage), {}};
}

std::string log_of_talk(const Talk& talk) {
    std::vector<sessions::Record> records = {sessions::SessionCreated{.id = "talk", .workspace = "/project"}};
    uint64_t turn = 0;
    for (const auto& [prompt, answer] : talk) {
        // Turns count from 1, and both ends carry the same number: two prompts give started 1,
        // committed 1, started 2, committed 2.
        records.push_back(sessions::TurnStarted{++turn});
        records.push_back(item_of("user", UserContent{.text = prompt}));
        if (!answer.empty()) records.push_back(item_of("assistant", AssistantMessage{.text = answer}));
        records.push_back(sessions::TurnCommitted{turn});
    }
    return log_of(records);
}

}  // namespace zelk::test
