#pragma once
#include <atomic>
#include <string>

#include "base/sync/cancel.h"
#include "base/sync/thread.h"
#include "engine/agent/session.h"

namespace zelk::cli {

// Has a model name a new session beside its first turn. The run never waits for that: a title that isn't
// there at its end is let go. None is asked where there is a title already.
class Naming {
public:
    explicit Naming(std::string title) : title_(std::move(title)), found_(!title_.empty()) {}
    ~Naming() { cancel_.request(); }

    void begin(const agent::AgentSession& session, const std::string& prompt);  // on the turn's thread
    void finish(sessions::OpenSession& session);

private:
    const Cancel cancel_;
    std::string first_prompt_, title_;
    std::atomic<bool> found_;  // the title is there
    Thread work_;              // goes first: it uses the others
};

}  // namespace zelk::cli
