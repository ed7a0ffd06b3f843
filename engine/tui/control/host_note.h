#pragma once
#include <memory>
#include <string>
#include <vector>

#include "engine/sessions/list/hosts.h"
#include "engine/tui/app/features.h"
#include "engine/tui/app/jobs.h"

namespace zelk::tui {

// Keeps a note of the sessions that this process has together, so that resuming one brings back the others.
// It outlives the process; only a single session without a profile needs none.
class HostNote {
public:
    explicit HostNote(Face& face);
    void go_on(std::string name) { name_ = std::move(name); }  // with that one, as they are opened again
    void follow();

private:
    Face& face_;
    std::string name_;  // empty: there is none
    std::vector<sessions::NotedSession> told_;
    Jobs writing_;
};

std::unique_ptr<Feature> note_sessions_together(Face& face);

}  // namespace zelk::tui
