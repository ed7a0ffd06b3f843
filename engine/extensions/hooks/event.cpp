/*
 * Holds one table with the name of each hook event and the parts of an answer it takes. event_name
 * and rules_of index it by the event's number, and find_hook_event searches it by name. So the
 * table and the HookEvent enum must keep the same order.
 */
#include "engine/extensions/hooks/event.h"

#include <array>
#include <utility>

namespace zelk::extensions {
namespace {

using Subject = EventRules::Subject;

struct Row {
    std::string_view name;
    EventRules rules;
};
// A row swapped with another would give an event the wrong name and rules without any error. A
// missing row would leave an empty one at the end, as the size is fixed. Flags that a row doesn't
// name are false, and its subject is `none`.
constexpr std::array<Row, kHookEvents> kRows{{
    {"SessionStart", {.context = true, .subject = Subject::plain}},
    {"SessionEnd", {.subject = Subject::plain}},
    {"UserPromptSubmit", {.deny = true, .input = true, .context = true, .stop = true}},
    {"InstructionsLoaded", {.deny = true, .subject = Subject::plain}},
    {"PreModelRequest", {}},
    {"PostModelRequest", {}},
    {"PreToolUse",
     {.allow = true,
      .ask = true,
      .deny = true,
      .input = true,
      .context = true,
      .stop = true,
      .subject = Subject::tool}},
    {"PermissionRequest", {.allow = true, .deny = true, .subject = Subject::tool}},
    {"PermissionDenied", {.retry = true, .subject = Subject::tool}},
    {"PostToolUse", {.context = true, .stop = true, .output = true, .subject = Subject::tool}},
    {"PostToolUseFailure", {.context = true, .stop = true, .subject = Subject::tool}},
    {"PostToolBatch", {.context = true, .stop = true}},
    {"Stop", {.go_on = true}},
    {"StopFailure", {}},
    {"Interrupt", {}},
    {"SubagentStart", {.context = true}},
    {"SubagentStop", {.go_on = true}},
    {"PreCompact", {.deny = true, .context = true, .subject = Subject::plain}},
    {"PostCompact", {.subject = Subject::plain}},
    {"Notification", {.subject = Subject::plain}},
    {"ConfigChange", {.deny = true, .subject = Subject::plain}},
    {"PreModelSwitch", {.deny = true}},
    {"PostModelSwitch", {.context = true}},
    {"TurnEnd", {}},
}};

}  // namespace

std::string_view event_name(HookEvent event) { return kRows[std::to_underlying(event)].name; }

std::optional<HookEvent> find_hook_event(std::string_view name) {
    // Stops before turn_end, so "TurnEnd" in a hook file is an unknown event. An event added
    // behind it in the enum wouldn't be found either. Names must match exactly, with their
    // capitals.
    for (size_t i = 0; i < std::to_underlying(HookEvent::turn_end); ++i)
        if (kRows[i].name == name) return static_cast<HookEvent>(i);
    return std::nullopt;
}

// The reference points into a constant table, so callers may keep it.
const EventRules& rules_of(HookEvent event) { return kRows[std::to_underlying(event)].rules; }

}  // namespace zelk::extensions
