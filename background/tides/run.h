#pragma once
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "background/store/app_store.h"
#include "background/tides/tides.h"
#include "base/json/json.h"
#include "base/sync/cancel.h"

namespace zelk::background {

// One run, to its end, in an engine of its own. Nobody is there to answer it: the tide's access does. How it
// went is kept with the tide, and told on the desktop. What the agent said; the error is the run's, with a
// sentence; kByPerson where somebody stopped it, who needs no news of that.
inline constexpr std::string_view kByPerson = "StoppedByPerson";
Result<std::string> run_tide(TideRun run, const AppStore& store, const Cancel& stop);

// The same now, in a process of its own, as from a shell: it goes on when nobody waits any more.
Result<void> run_tide_in_child(const AppStore& store, const std::string& id, const Cancel& stop);

// On the desktop and in the window: a run's end, with what it wasn't allowed to do.
void tell_tide_end(const Tide& tide, bool ok, const std::string& refused, const AppStore& store);

// What an engine that asks for a permission is answered; with the access "none" always no. A question to the
// person is never answered for them.
std::string answer_for_tide(std::string_view access, json::Value permission_params);

// Tides whose model has had enough of us for now.
class TideBackoff {
public:
    bool holds(const std::string& id, int64_t now_ms) const;
    void note(const std::string& id, const Result<void>& run, int64_t now_ms);

private:
    struct Entry {
        int64_t until_ms{};
        uint32_t count{};
    };
    mutable std::mutex mutex_;
    std::map<std::string, Entry> entries_;
};

}  // namespace zelk::background
