#pragma once
#include <string>
#include <vector>

#include "engine/conversation/turn.h"
#include "tests/temp_folder.h"

namespace zelk::test {

// Writes a conversation as earlier versions did, into `home`/sessions/<id>: a log of events beside its
// session.json, or all in that one file, which can't hold pictures' bytes, summaries of turns and much else.
enum class OldLayout { events, event_log_v1, single_file };
void write_old_session(const TempFolder& home, const std::string& id, OldLayout layout,
                       const std::vector<Turn>& turns);

}  // namespace zelk::test
