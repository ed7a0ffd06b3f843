/*
 * Compares the sessions open in this process with the list recorded last, and on a difference lets
 * a job beside the loop write the record anew or remove it. The job returns a closure that updates
 * name_, so the next comparison knows which record is there.
 */
#include "engine/tui/control/host_note.h"

#include <algorithm>
#include <utility>

#include "base/files/home.h"
#include "base/trace/trace.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"

namespace zelk::tui {
namespace {

class HostNoteWatch : public Feature {
public:
    explicit HostNoteWatch(HostNote& note) : note_(note) {}
    void follow() override { note_.follow(); }

private:
    HostNote& note_;
};

}  // namespace

HostNote::HostNote(Face& face) : face_(face), writing_(face.loop) {}

void HostNote::follow() {
    if (writing_.running()) return;
    std::vector<sessions::NotedSession> now;
    for (const Agents::Entry& entry : face_.agents.all()) {
        const AgentTab& tab = *entry.tab;
        if (tab.child()) continue;
        // A tab that isn't open yet would be missing from the list, so nothing is written until a
        // later call finds all of them open.
        if (!tab.is_open()) return;  // soon
        if (tab.was_used()) now.push_back({tab.session_id(), tab.profile()});
    }
    const bool needed = now.size() > 1 || (now.size() == 1 && !now[0].profile.empty());
    if (!needed) now.clear();
    // An empty list equals the empty told_ of a fresh start. A name taken over by go_on()
    // therefore has to count too, or its record would stay.
    if (now == told_ && (needed || name_.empty())) return;
    told_ = now;
    (void)writing_.start("host", [this, now, name = name_](const Cancel&) -> Jobs::Done {
        const std::string folder = state_path("hosts");
        if (now.empty()) {
            if (auto gone = sessions::remove_host_record(folder, name); !gone)
                trace("session", "host record {} stays: {}", name, gone.error().name);
            return [this] { name_.clear(); };
        }
        const auto written = sessions::write_host_record(folder, name, now);
        if (!written) trace("session", "no host record: {}", written.error().name);
        return [this, kept = written.value_or(name)] { name_ = kept; };
    });
}

std::unique_ptr<Feature> note_sessions_together(Face& face) {
    return std::make_unique<HostNoteWatch>(face.kept<HostNote>());
}

}  // namespace zelk::tui
