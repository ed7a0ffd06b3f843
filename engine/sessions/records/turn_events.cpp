/*
 * Builds the events of a turn's life as JSON: progress, commits, tool calls and results, accepted
 * and withdrawn inputs. Each builder fills a TurnEvent with a type, its data and, where the
 * content asks for it, a version; event_batch then wraps one event with the session and the
 * cursor's place. Versions go by what an event really uses, so the test for the version and the
 * writing of the data have to be given the same KnownPictures.
 */
#include "engine/sessions/records/turn_events.h"

#include <algorithm>

#include "base/json/writer.h"
#include "base/text/enum_words.h"
#include "engine/config/words.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/store/blobs.h"
#include "engine/sessions/store/saved_outputs.h"

namespace zelk::sessions {
namespace {

using Cause = TurnProgress::Cause;
using Action = TurnProgress::Action;
using Calls = TurnProgress::Calls;
constexpr auto kCauses = enum_words<Cause>({{Cause::network_interrupted, "network_interrupted"},
                                            {Cause::connectivity_lost, "connectivity_lost"},
                                            {Cause::response_interrupted, "response_interrupted"},
                                            {Cause::provider_stream_timeout, "provider_stream_timeout"},
                                            {Cause::provider_unavailable, "provider_unavailable"},
                                            {Cause::rate_limited, "rate_limited"},
                                            {Cause::authentication, "authentication"},
                                            {Cause::request_limit_reached, "request_limit_reached"},
                                            {Cause::compaction_prepared, "compaction_prepared"}});
constexpr auto kActions = enum_words<Action>({{Action::retrying_request, "retrying_request"},
                                              {Action::continuing_response, "continuing_response"},
                                              {Action::regenerating_tool, "regenerating_tool"},
                                              {Action::continuing_after_tool, "continuing_after_tool"},
                                              {Action::reconciling_tool, "reconciling_tool"},
                                              {Action::waiting_for_connectivity, "waiting_for_connectivity"},
                                              {Action::checking_liveness, "checking_liveness"},
                                              {Action::paused, "paused"},
                                              {Action::delivering_response, "delivering_response"}});
constexpr auto kCallStates = enum_words<Calls>({{Calls::none, "none"},
                                                {Calls::proven_unexecuted, "proven_unexecuted"},
                                                {Calls::confirmed, "confirmed"},
                                                {Calls::uncertain, "uncertain"}});
constexpr size_t kMostEntries = 1024;

// Which version of the events has all that the event uses: newer turns, pictures by name.
bool has_newer_turn(const TurnRecord& turn) { return schema_of(turn) >= 11; }

// True if a picture is there by its digest alone. Without bytes that takes a digest and no
// snapshot path; with bytes the digest must be well formed and among the known ones. A picture
// with bytes under an unknown digest doesn't raise the version.
bool names_pictures(const std::vector<ImageAttachment>& images, const KnownPictures& known) {
    return std::ranges::any_of(images, [&](const ImageAttachment& image) {
        const std::string& digest = image.snapshot_sha256;
        if (!image.bytes) return image.snapshot_path.empty() && !digest.empty();
        return !image.bytes->empty() && is_digest(digest) && known.contains(digest);
    });
}

// A result with an image handle answers no whatever its images hold. Otherwise one image with a
// blob name is enough, if it has no base64 of its own or the blob is known.
bool names_pictures(const ToolResult& result, const KnownPictures& known) {
    return result.image_handle.empty() && std::ranges::any_of(result.images, [&](const ToolImage& image) {
               return !image.blob.empty() && (!image.base64 || known.contains(image.blob));
           });
}

// Tests from the highest version down: a newer turn that also names pictures needs 4, not 3.
// Version 2 can't come up here, as it marks progress that builds on an earlier event.
unsigned version_of(const HistoryEntry& entry, const KnownPictures& known) {
    const auto* turn = std::get_if<Turn>(&entry);
    if (!turn) return 1;
    if (has_newer_turn(turn->execution)) return 4;
    return names_pictures(turn->user.images, known) ? 3 : 1;
}

// Looks only at what this event will carry, as progress_json does: the user's message in the first
// event of a turn, and steps from where the last one ended. If 3 of 5 steps were had, the results
// of the steps at index 3 and 4 are searched.
unsigned version_of(const TurnProgress& progress, const KnownPictures& known) {
    if (has_newer_turn(*progress.record)) return 4;
    if (!progress.after && names_pictures(progress.user->images, known)) return 3;
    const auto& steps = progress.record->tool_steps;
    for (size_t i = progress.after ? progress.after->had.steps : 0; i < steps.size(); ++i)
        for (const ToolResult& result : steps[i].tool_results)
            if (names_pictures(result, known)) return 3;
    return progress.after ? 2 : 1;
}

void write_route(json::Writer& out, const TurnRoute& route) {
    out.key("authority").begin_object().key("provider");
    write_provider(out, route.model.provider);
    out.member("model", route.model.model).key("credential_source");
    route.credential ? out.value(config::credential_source_word(*route.credential)) : out.null();
    out.key("credential_identity");
    // An account without a credential is written as null: the identity belongs to the credential
    // named before it.
    route.credential&& route.account ? out.value(hex(*route.account)) : out.null();
    out.end_object();
    // What was asked for stands beside what was in force. The ultrafast pair appears only if one
    // of the two is true, and then both are written.
    out.member("requested_fast_mode", route.model.fast_mode).member("fast_mode", route.fast_mode);
    if (route.model.ultrafast_mode || route.ultrafast_mode)
        out.member("requested_ultrafast_mode", route.model.ultrafast_mode)
            .member("ultrafast_mode", route.ultrafast_mode);
}

Result<std::string> progress_json(const TurnProgress& progress, const KnownPictures& known) {
    // The version of this document, which is apart from the event's own version from version_of.
    constexpr int kVersion = 2;
    std::string text;
    json::Writer out(text, json::Writer::Style::store);
    out.begin_object().member("version", kVersion).member("turn_id", progress.number);
    if (!progress.after) out.key("user").raw(TRY(user_json(*progress.user, {.known = &known})));
    out.member("assistant_source", progress.answer);
    // A fresh TurnPart means that nothing was had, so the first event holds the turn from its
    // start.
    const TurnPart had = progress.after ? progress.after->had : TurnPart();
    out.key("execution").raw(TRY(turn_json(*progress.record, {.known = &known}, had)));
    out.member("cause", kCauses[progress.cause]).member("action", kActions[progress.action]);
    out.member("tool_state", kCallStates[progress.calls]);
    write_route(out, progress.route);
    out.member("max_provider_attempts", progress.most_tries)
        .member("consumed_provider_attempts", progress.tries);
    out.member("outstanding_reservation", progress.trying).end_object();
    return text;
}

}  // namespace

std::string event_batch(std::string_view session_id, const EventCursor& cursor, const TurnEvent& event) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("sessionId", session_id).key("events").begin_array().begin_object();
    out.member("v", event.version).member("seq", cursor.seq).member("turn", cursor.turn);
    out.member("type", event.type);
    if (!event.data.empty()) out.key("data").raw(event.data);
    // `more` goes straight into the text behind the writer's back. That works because it brings
    // its own leading comma, members already stand before it, and nothing but the closing brace
    // follows in this object. A member added after this line could get its comma wrong.
    text += event.more;
    out.end_object().end_array();
    // Belongs to the batch, not to the event in it, and is left out when false.
    if (event.barrier) out.member("barrier", true);
    out.end_object();
    return text;
}

Result<TurnEvent> progress_event(const TurnProgress& progress, const EventCursor& cursor,
                                 const KnownPictures& known) {
    // The base has to be an earlier event: at seq 9, a base of 8 passes and one of 9 is refused.
    if (progress.after && progress.after->seq >= cursor.seq)
        return fail("InvalidDurableField", "the progress goes on from an event that is still to come");
    const TurnPart had = progress.after ? progress.after->had : TurnPart();
    const TurnRecord& record = *progress.record;
    // Equal counts pass, as progress may bring nothing new in a list. Larger ones would start the
    // rest beyond the end of the record.
    if (had.steps > record.tool_steps.size() || had.files > record.files.size() ||
        had.steering > record.steering.size())
        return fail("InvalidDurableField", "the progress goes on from more than the turn has");
    TurnEvent event{.type = "turn_progress",
                    .version = version_of(progress, known),
                    .data = TRY(progress_json(progress, known))};
    std::string more;
    json::Writer out(more);
    out.begin_object();
    if (progress.after) out.member("base", progress.after->seq).member("steps", progress.steps);
    if (!progress.inputs.empty()) {
        out.key("inputs").begin_array();
        for (const std::string& input : progress.inputs) out.value(input);
        out.end_array();
    }
    out.member("model", progress.route.model.model).member("turnId", std::to_string(progress.number));
    // The object is never closed: its opening brace is cut off and a comma put in its place, so
    // {"model":"m","turnId":"4" becomes ,"model":"m","turnId":"4" as event_batch needs it. The
    // model is always written, so the comma never stands alone.
    event.more = "," + more.substr(1);
    return event;
}

Result<TurnEvent> committed_event(const HistoryEntry& entry, const KnownPictures& known) {
    return TurnEvent{.type = "turn_committed",
                     .version = version_of(entry, known),
                     .data = TRY(history_entry_json(entry, {.known = &known}))};
}

Result<TurnEvent> history_event(const History& history, const KnownPictures& known) {
    // 1024 entries pass, 1025 fail before anything is built.
    if (history.size() > kMostEntries) return fail("JournalTooLarge");
    TurnEvent event{.type = "history_replaced"};
    json::Writer out(event.data);
    out.begin_array();
    for (const auto& entry : history) {
        // One version covers the whole list, so the most demanding entry sets it: entries that
        // need 1, 4 and 3 give 4.
        event.version = std::max(event.version, version_of(*entry, known));
        out.raw(TRY(history_entry_json(*entry, {.known = &known})));
    }
    out.end_array();
    return event;
}

Result<TurnEvent> calls_event(const std::vector<ToolCall>& calls, bool barrier) {
    return TurnEvent{.type = "tool_intent", .data = TRY(tool_calls_json(calls)), .barrier = barrier};
}

// Carries the output itself, unlike the stored ToolResult item, which leaves it out.
Result<TurnEvent> result_event(const ToolResult& result, const KnownPictures& known) {
    TurnEvent event{.type = "tool_result", .version = names_pictures(result, known) ? 3u : 2u};
    json::Writer out(event.data);
    out.begin_object().member("id", result.call_id).member("name", result.tool_name);
    out.member("status", result.failed ? "failure" : "success").member("output", result.output);
    if (!result.images.empty()) out.key("images").raw(TRY(image_list_json(result.images, &known)));
    out.end_object();
    return event;
}

// The id is written as text, which keeps all 64 bits even for readers that hold numbers as
// doubles, exact only up to 2^53. withdrawn_event writes it the same way, so the two can be
// matched.
TurnEvent input_event(uint64_t id, std::string_view text, bool follow_up) {
    TurnEvent event{.type = "input_accepted"};
    json::Writer out(event.data);
    out.begin_object().member("id", std::to_string(id)).member("kind", follow_up ? "follow_up" : "steer");
    out.member("text", text).end_object();
    return event;
}

TurnEvent withdrawn_event(uint64_t id) {
    // Put together by hand, since digits need no escaping: id 7 gives {"id":"7"}.
    return {.type = "input_withdrawn", .data = R"({"id":")" + std::to_string(id) + "\"}"};
}

// Sets the barrier itself, where calls_event leaves that to its caller. The count is a plain
// number: {"crashes":2}.
TurnEvent resumed_event(unsigned crashes) {
    return {.type = "turn_resumed",
            .version = 5,
            .data = R"({"crashes":)" + std::to_string(crashes) + "}",
            .barrier = true};
}

}  // namespace zelk::sessions
