#pragma once
#include <string>
#include <string_view>

#include "engine/conversation/choices.h"
#include "tests/temp_folder.h"

// What a test finds in a home folder before the program starts.
namespace zelk::test {

// Settings with which every turn asks the model server at that address ("http://127.0.0.1:8091/v1"). `more`
// settings go before, each with its comma.
void use_model(const TempFolder& home, std::string_view base_url, std::string_view more = {});

// The mode in which sessions begin, "ask" for one, in the home folder of the environment.
void choose_mode(std::string_view mode);

// A tide that is due then.
void plan_tide(const TempFolder& home, int64_t next_run_ms);

// A stored conversation, "question 1" to the last one, each with a call and its answer. The session's id.
std::string write_long_session(const std::string& workspace, Surface host, int64_t turns);

// Short sessions, "session-0" and on, as an engine leaves them below its folder. The index knows none of
// them.
void write_many_sessions(const std::string& state_folder, int count);

}  // namespace zelk::test
