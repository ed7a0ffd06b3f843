#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/upgrade/keep_current.h"
#include "engine/tui/app/features.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/loop.h"

namespace zelk::tui {

// Newer versions are installed beside the session, which then starts again as one, with the same agents: when
// somebody presses ctrl+g, or by itself once nothing was going on for two seconds. Never while something is
// written, chosen or asked, or any work runs.
class UpdateRestart {
public:
    explicit UpdateRestart(Face& face);

    void ask();     // ctrl+g: starts again, or not after all
    void follow();  // whatever came
    std::string news() const;

private:
    enum class State { none, when_idle, when_turn_stops };
    void look();
    void take(const upgrade::Standing& standing);
    void cancel();
    void hold(bool on);
    bool works() const;  // an agent, or what it has started
    std::string awaited() const;
    bool is_quiet() const;  // and nobody is about to do anything
    void restart();

    Face& face_;
    std::optional<upgrade::Build> ready_, coming_;  // coming: it is being installed
    bool failed_{}, tried_{}, held_{}, looked_{}, off_{};
    State state_{};
    int64_t ready_since_ms_{};
    Waker next_look_, quiet_;
    Jobs looking_;
};

void restart_for_update(Face& face);  // ctrl+g
std::unique_ptr<Feature> watch_for_updates(Face& face);

}  // namespace zelk::tui
