#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"
#include "engine/agent/compaction/work.h"

namespace zelk::agent {

// What a compaction takes is saved word for word, each turn and call as a record with a short name that notes
// refer to and read_tool_result opens: T12 a call, M3 a turn, P2 a part of a turn that still ran, L1 an
// earlier compacted conversation.
std::string record_name(char letter, uint64_t number);  // "compacted-T12.txt"

// Where they are kept. Without one, only notes stay.
struct SavedRecords {
    std::function<Result<void>(const std::vector<std::pair<std::string, std::string>>&)>
        save;  // all, or none
    std::function<Result<Texts>()> names;
    std::function<Result<std::string>(const std::string& name)> read;
};

// The highest numbers that records have taken.
struct SavedNumbers {
    uint64_t turns{}, calls{}, earlier{}, parts{};
};
SavedNumbers saved_numbers(const Texts& names);

std::string call_record(const WorkCall& call);
// `start`: what earlier parts hold of it.
std::string turn_record(const WorkTurn& turn, std::string_view start);
// Of the turn that still runs; `before`: the part that this one goes on with, 0 for none.
std::string part_record(const WorkTurn& turn, uint64_t number, uint64_t before);
std::string earlier_record(const CompactionState& state, std::string_view block);  // as its next L

// A turn's start, from its last part back to the first. Where one is missing the text says so.
std::string read_parts(const SavedRecords& records, uint64_t last);

// One line on a call's arguments, and one on the whole call: "shell make test (exit 2, 40 lines)".
std::string arguments_digest(std::string_view json);
std::string call_line(const WorkCall& call);
std::optional<int64_t> exit_code_in(std::string_view result);

// Counts the skills and MCP tools among the calls.
void add_used(std::vector<UsedCapability>& used, std::span<const WorkCall> calls);

}  // namespace zelk::agent
