#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/sessions/log/record.h"
#include "engine/sessions/records/item_json.h"

// Logs of stored sessions for those who read them, each line as an engine writes it.
namespace zelk::test {

std::string log_of(const std::vector<sessions::Record>& records, uint64_t ts = 1'000'000'000'000);

template <typename Body>
sessions::Record item_of(std::string type, const Body& body) {
    return sessions::Item{std::move(type), sessions::write_item(body).value(), {}, 1};
}

sessions::Record total_of(const UsageRecord& usage);  // that of the session so far

// Prompts with their answers; an empty one isn't there.
using Talk = std::vector<std::pair<std::string, std::string>>;
std::string log_of_talk(const Talk& talk);

}  // namespace zelk::test
