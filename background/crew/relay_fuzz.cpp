#include "background/crew/baton.h"
#include "background/crew/conversation.h"
#include "background/crew/relay.h"
#include "background/crew/teammates.h"
#include "base/text/cut.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::background;

// What a model said at the end of its leg. The files that it names lie in the folder of the work.
static RelayLeg leg_of(const RelayStep& step, std::string answer) {
    RunEnd run;
    run.last = std::move(answer);
    RelayLeg leg = leg_from_run({.step = step, .kind = RoleKind::tester, .run = std::move(run)});
    require(leg.files.size() <= 40);
    for (const std::string& file : leg.files) {
        require(!file.starts_with('/') && !file.starts_with('~'));
        for (const std::string_view part : split(file, '/')) require(part != "..");
    }
    return leg;
}

// A relay's file in the first line, then what its mates say, each behind a form feed. However it goes on, it
// can be kept and read again.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    const std::string file = text.substr(0, text.find('\n'));
    const auto document = json::Document::parse(file);
    const std::string said = text.substr(std::min(file.size() + 1, size));
    (void)leg_of({}, said);
    if (!document) return 0;
    (void)teammate_from_json(document->root());
    if (const auto message = crew_message_from_json(document->root())) {
        const auto again = json::Document::parse(crew_message_json(*message));
        require(again && crew_message_from_json(again->root()));
    }
    auto relay = relay_from_json(document->root());
    if (!relay) return 0;
    for (const std::string_view answer : split(said, '\f')) {
        if (!relay->step) break;
        require(relay->step->mate < relay->mates.size());
        apply_leg(*relay, leg_of(*relay->step, std::string(answer)));
    }
    const auto kept = json::Document::parse(relay_json(*relay));
    const auto again = kept ? relay_from_json(kept->root()) : std::nullopt;
    require(again && again->legs.size() == relay->legs.size() && again->ahead == relay->ahead);
    return 0;
}
