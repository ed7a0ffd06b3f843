/*
 * Runs a folder's hooks for an event made up on the command line and reports what they said.
 * run_test checks the event's name and the input, builds a HookEventRecord from them, counts the
 * waiting hooks that won't run, and then hands the record to run_hooks. The result goes to
 * report_json or report_text. The hooks really run, so whatever their commands do takes place.
 */
#include <fmt/format.h>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/counted.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/cli/console.h"
#include "engine/cli/hooks/context.h"
#include "engine/extensions/hooks/run.h"
#include "engine/extensions/hooks/run_log.h"

namespace zelk::cli::hooks {
namespace {

using extensions::HookEvent;
using extensions::HookEventRecord;
using extensions::HookNotice;
using extensions::HookRunResult;

// The deepest nesting that --input may have. run_test checks it before parsing, so that too much
// nesting gets an error of its own.
constexpr size_t kDeepest = 256;

// The words for a notice's kind, used by both reports. Some differ from the names in the code:
// failed is told as "failure", not_accepted as "dropped" and trust_changed as "changed".
constexpr auto kNotices = enum_words<HookNotice::Kind>({{HookNotice::Kind::message, "message"},
                                                        {HookNotice::Kind::failed, "failure"},
                                                        {HookNotice::Kind::cut, "cut"},
                                                        {HookNotice::Kind::not_accepted, "dropped"},
                                                        {HookNotice::Kind::trust_changed, "changed"}});

std::string unknown_event(const std::string& name) {
    std::string text = "zelk hook test: unknown event \"" + printable(name) + "\". The events are: ";
    for (int event = 0; event < static_cast<int>(HookEvent::turn_end); ++event)
        text += (event ? ", " : "") + std::string(extensions::event_name(static_cast<HookEvent>(event)));
    return text;
}

// Those that run in a session, but not for the agent itself: they wait for a person.
size_t count_waiting(const Context& context, const HookEventRecord& record) {
    // Outside an agent run_test sets no limit to trusted hooks, so none is skipped for waiting.
    if (!context.inside_agent) return 0;
    size_t waiting = 0;
    // The copy keeps everything else of the set while its hooks are replaced by one at a time.
    // hears is thus asked about each waiting hook alone, and the sum tells how many would have
    // answered this record. trusted_only is off here, because these hooks aren't trusted yet.
    extensions::HookSet one = context.set;
    for (const auto& hook : context.set.hooks) {
        if (context.set.group_of(hook).trust != extensions::HookTrust::waiting) continue;
        one.hooks = {hook};
        waiting += extensions::hears(&one, record, {.trusted_only = false});
    }
    return waiting;
}

// Writes every member each time, with null for what the hooks didn't say, so programs find the
// same keys whatever happened. report_text leaves such lines out instead.
std::string report_json(const Context& context, HookEvent event, const HookRunResult& said, size_t skipped) {
    std::string text;
    json::Writer out(text);
    // Writes null for a missing value. With raw the text goes in as JSON of its own, not as a
    // quoted string.
    auto optional = [&](std::string_view key, const std::optional<std::string>& value, bool raw = false) {
        out.key(key);
        !value ? out.null() : raw ? out.raw(*value) : out.value(*value);
    };
    // reason and decided_by are plain strings in the result; an empty one means that there is none
    // and becomes null.
    auto if_any = [](const std::string& value) {
        return value.empty() ? std::nullopt : std::optional(value);
    };
    out.begin_object()
        .member("kind", context.kind)
        .member("event", extensions::event_name(event))
        .member("ran", said.ran)
        .member("decision", extensions::decision_word(said));
    optional("reason", if_any(said.reason));
    optional("decided_by", if_any(said.decided_by));
    // Only for pre_tool_use is the new input put in as JSON: {"a":1} becomes an object there, but
    // a quoted string for other events.
    optional("updated_input", said.replacement_input, event == HookEvent::pre_tool_use);
    optional("additional_context", said.added_context);
    optional("continue_reason", said.continue_text);
    optional("stop_reason", said.stop_reason);
    optional("updated_output", said.replacement_output);
    out.member("retry", said.retry).key("notices").begin_array();
    for (const HookNotice& notice : said.notices)
        out.begin_object()
            .member("kind", kNotices[notice.kind])
            .member("hook_id", notice.label)
            .member("text", notice.text)
            .end_object();
    out.end_array().member("trust_refused", context.set.trust_refused);
    out.member("skipped_waiting", skipped).end_object();
    return text + "\n";
}

// For people: first how many hooks ran or that none matched, then how many were skipped. If none
// ran, it ends there, as there is no decision to tell.
std::string report_text(const Context& context, const HookEventRecord& record, const HookRunResult& said,
                        size_t skipped) {
    const std::string_view event = extensions::event_name(record.event);
    std::string text;
    if (said.ran) {
        text = fmt::format("Ran {} for {}.\n", counted(said.ran, "hook"), event);
    } else {
        text = "No hook matched " + std::string(event);
        if (!record.match_target.empty()) text += " for \"" + printable(record.match_target) + "\"";
        text += ".\n";
        if (context.set.trust_refused) text += "The trust file was refused, so no hook runs.\n";
    }
    if (skipped)
        text += fmt::format("Skipped {}: zelk's own agent runs only trusted hooks.\n",
                            counted(skipped, "waiting hook"));
    if (!said.ran) return text;
    // Prints a line only if there is something to print, so missing and empty values look the same
    // here. A hook's words are made printable first.
    auto line = [&](std::string_view name, std::string_view value) {
        if (!value.empty()) text += fmt::format("{}: {}\n", name, printable(value));
    };
    line("decision", extensions::decision_word(said));
    line("reason", said.reason);
    line("decided_by", said.decided_by);
    line("updated_input", said.replacement_input.value_or(""));
    line("additional_context", said.added_context.value_or(""));
    line("continue_reason", said.continue_text.value_or(""));
    line("stop_reason", said.stop_reason.value_or(""));
    line("updated_output", said.replacement_output.value_or(""));
    if (said.retry) text += "retry: true\n";
    for (const HookNotice& notice : said.notices)
        text += fmt::format("notice: {} from {}: {}\n", kNotices[notice.kind], printable(notice.label),
                            printable(notice.text));
    return text;
}

}  // namespace

// Wrong words on the command line end with status 2, not with the 1 that fail gives by default.
// Once the hooks have been run, the status is 0 whatever they decided; the decision is only in the
// report.
Result<int> run_test(const Context& context, const Words& words) {
    const auto event = extensions::find_hook_event(words.subject);
    if (!event) return context.fail("UnknownHookEvent", unknown_event(words.subject), 2);
    const std::string given = words.input.value_or("{}");
    if (json::deeper_than(given, kDeepest))
        return context.fail("HookInputTooDeep", "zelk hook test: --input nests too deeply", 2);
    // Without --input the text is "{}", which gives a record without fields. The parser's limit is
    // one above kDeepest, the depth already checked, so nesting is told as HookInputTooDeep and
    // not as a bad object. Arrays, strings and numbers are valid JSON but are refused here.
    const auto input = json::Document::parse(given, {.max_depth = kDeepest + 1});
    if (!input || !input->root().is(json::Kind::object))
        return context.fail("InvalidHookInput", "zelk hook test: --input must be a JSON object", 2);

    HookEventRecord record{.event = *event,
                           .cwd = context.workspace,
                           .project_dir = context.workspace,
                           .surface = Surface::ask,
                           .match_target = words.match.value_or("")};
    // Each top-level key becomes a field whose value is kept as JSON text. {"n":1,"s":"x"} gives n
    // with 1 and s with "x", quotes included; nested objects stay whole.
    for (json::Member member : input->root().members())
        record.fields.push_back({std::string(member.key), json::compact(member.value)});
    // Inside an agent only trusted hooks run, and skipped tells how many waiting ones that left
    // out.
    const size_t skipped = count_waiting(context, record);
    const HookRunResult said =
        extensions::run_hooks(&context.set, record, {.trusted_only = context.inside_agent}, Cancel::never());
    TRY(write_out(context.json ? report_json(context, *event, said, skipped)
                               : report_text(context, record, said, skipped)));
    return 0;
}

}  // namespace zelk::cli::hooks
