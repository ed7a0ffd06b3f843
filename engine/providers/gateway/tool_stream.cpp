/*
 * Joins tool events into finished calls, under ids that may differ from the received ones. For an
 * event, identify() runs first and once, since it opens and closes aliases; its answer goes into
 * take(), which picks the method for the type. start() and delta() gather text in inputs_, call()
 * pairs an input with the final call and stores that in calls_, and result() attaches the
 * provider's output to the stored call. Events that don't fit are traced or noted as a defect,
 * while passing a limit is an error. take_calls() moves the list out, so it belongs at the end.
 */
#include "engine/providers/gateway/tool_stream.h"

#include <algorithm>
#include <ranges>

#include "base/json/values.h"
#include "base/trace/trace.h"

namespace zelk::providers {
namespace {

using Kind = StreamEvent::Kind;
using Defect = ProviderResultDefect;
using Identity = ToolCall::Identity;

// The first limit holds for calls and for inputs separately, the second for the streamed bytes of
// one input: 32 << 20 is 33,554,432.
constexpr size_t kMostCalls = 1024, kMostArguments = 32 << 20;

void trace_anomaly(std::string_view name) { trace("sse", "tool input: {}", name); }

}  // namespace

// Searches from the back, because one received id can stand in several aliases once a tool-call
// has closed the earlier one. The pointer goes into aliases_ and may dangle after the next
// push_back.
ToolStream::Alias* ToolStream::newest_alias(std::string_view received, bool open_only) {
    for (Alias& alias : std::views::reverse(aliases_))
        if (alias.received == received && !(open_only && alias.closed)) return &alias;
    return nullptr;
}

bool ToolStream::runs_at_provider(json::Value event, std::string_view tool_name) const {
    // The event's own word outweighs the tool's name, and a value that is no boolean counts as
    // false. The name decides only when the member is absent.
    const json::Value told = event["providerExecuted"];
    return told ? told.boolean().value_or(false) : !provider_tool_.empty() && tool_name == provider_tool_;
}

std::optional<std::string> ToolStream::identify(std::string_view type, json::Value event) {
    bool is_call = type == "tool-call";
    json::Value member = event[is_call ? "toolCallId" : "id"];
    if (member && !member.string()) return {};
    std::string received(member.text());
    bool at_provider = runs_at_provider(event, event["toolName"].text());

    if (is_call || type == "tool-input-start") {
        Alias* alias = newest_alias(received, true);
        // Once closed, the alias no longer catches a later start or call that reuses the received
        // id.
        if (alias && is_call) alias->closed = true;
        // A call run by the provider goes by its received id even if its input streamed under
        // another, because result() looks it up by the id in the result event.
        if (is_call && at_provider) {
            ids_.keep(received);
            return received;
        }
        if (alias) return alias->given;
        std::string given = received;
        if (at_provider)
            ids_.keep(received);
        else
            given = ids_.claim(received);
        // An alias made by a tool-call is closed from the outset, so a second call with the same
        // received id doesn't find it and asks claim() again.
        aliases_.push_back({std::move(received), given, is_call});
        return given;
    }
    // Pieces and ends belong to the open stream if there is one. Falling back on a closed alias
    // leads a late piece to the input it was meant for, where it is traced as late.
    Alias* alias = newest_alias(received, true);
    if (!alias) alias = newest_alias(received, false);
    return alias ? alias->given : received;
}

Result<void> ToolStream::take(std::string_view type, json::Value event,
                              const std::optional<std::string>& id) {
    // Start, delta and end treat an id of the wrong type like an empty one; call() gets the
    // optional itself to tell the two apart.
    std::string_view known = id ? std::string_view(*id) : std::string_view();
    if (type == "tool-input-start") {
        start(event, known);
    } else if (type == "tool-input-delta") {
        return delta(event, known);
    } else if (type == "tool-input-end") {
        if (Input* input = open_input(known, "unmatched_or_duplicate_end"))
            input->state = Input::State::ended;
    } else if (type == "tool-call") {
        call(event, id);
    } else if (type == "tool-result") {
        result(event);
    }
    // Counted after the event was stored: 1024 calls pass, and the 1025th fails though it is
    // already in the list.
    if (calls_.size() > kMostCalls || inputs_.size() > kMostCalls) return fail("TooManyTools");
    return {};
}

ToolStream::Input* ToolStream::find_input(std::string_view id) {
    auto found = std::ranges::find(inputs_, id, &Input::id);
    return id.empty() || found == inputs_.end() ? nullptr : &*found;
}

// Ended and taken inputs are refused too, so their text can't change after call() may have used
// it.
ToolStream::Input* ToolStream::open_input(std::string_view id, std::string_view anomaly) {
    Input* input = find_input(id);
    if (input && input->state == Input::State::open) return input;
    trace_anomaly(anomaly);
    return nullptr;
}

void ToolStream::start(json::Value event, std::string_view id) {
    if (id.empty()) return trace_anomaly("invalid_start");
    std::string_view name = event["toolName"].text();
    // A repeated start leaves the first input and its text as they are; with the same name and the
    // input still open, it isn't even traced.
    if (Input* known = find_input(id)) {
        if (known->state != Input::State::open)
            trace_anomaly("late_start");
        else if (known->tool_name != name)
            trace_anomaly("conflicting_start");
        return;
    }
    inputs_.push_back({.id = std::string(id), .tool_name = std::string(name)});
    if (!name.empty()) send({.kind = Kind::tool_call_started, .call_id = id, .tool_name = name});
}

Result<void> ToolStream::delta(json::Value event, std::string_view id) {
    Input* input = open_input(id, "unmatched_or_late_delta");
    std::string_view piece = event["delta"].text();
    if (!input || piece.empty()) return {};
    // Checked before appending, so the stored text never passes the limit and the piece that would
    // do so isn't sent.
    if (input->text.size() + piece.size() > kMostArguments) return fail("ArgumentsTooLarge");
    input->text += piece;
    send({.kind = Kind::tool_arguments_delta, .text = piece, .call_id = id, .tool_name = input->tool_name});
    return {};
}

// What isn't JSON is never sent on: the call says what happened to it.
void ToolStream::set_arguments(ToolCall& call, std::string_view text) {
    auto read = parsed_.read(text, {.max_depth = 256});
    if (!read) {
        trace("sse", "event=tool_argument_integrity call_id={} tool_name={} bytes={} failure={}", call.id,
              call.name, text.size(), read.error().name);
        call.arguments_json = "{}";
        call.argument_integrity = ToolCall::Arguments::malformed_json;
        return;
    }
    // Valid JSON that is no object, such as [1], keeps its text and is merely marked.
    call.arguments_json = text;
    if (!parsed_.root().is(json::Kind::object))
        call.argument_integrity = ToolCall::Arguments::non_object_json;
}

// Serves a new call under whose id nothing was streamed. The earliest ended input with the same
// name and arguments wins; call() then marks it taken, so two equal streams go to two calls in
// order.
ToolStream::Input* ToolStream::input_with_arguments(const ToolCall& call) {
    for (Input& input : inputs_)
        if (input.state == Input::State::ended && input.tool_name == call.name &&
            wire::same_arguments(input.text, call.arguments_json))
            return &input;
    return nullptr;
}

void ToolStream::call(json::Value event, const std::optional<std::string>& id) {
    ToolCall call;
    std::string_view received = event["toolCallId"].text();
    if (id) call.id = *id;
    call.final_identity = !id                   ? Identity::wrong_type
                          : !id->empty()        ? Identity::valid
                          : event["toolCallId"] ? Identity::empty
                                                : Identity::absent;
    bool identified = call.final_identity == Identity::valid;
    // A repeated valid id is still stored as a call, but it borrows neither a stream's arguments
    // nor a stream found by them.
    bool is_new = identified && std::ranges::none_of(calls_, [&](const ToolCall& other) {
                      return other.final_identity == Identity::valid && other.id == call.id;
                  });
    Input* input = identified ? find_input(call.id) : nullptr;

    json::Value name = event["toolName"];
    call.name = name ? name.text() : input ? std::string_view(input->tool_name) : std::string_view();
    bool named = !call.name.empty();
    // A name that is no text, or contradicts the streamed one, makes the call count as unnamed
    // below: it takes no streamed arguments and isn't announced.
    if (name && (!name.string() || (input && input->tool_name != name.text()))) {
        note(Defect::conflicting_tool_name);
        named = false;
    }

    bool has_arguments = false;
    if (json::Value whole = event["input"]) {
        has_arguments = true;
        if (whole.is(json::Kind::string)) {
            set_arguments(call, whole.text());
        } else {
            // An array keeps its text, a bare 5 becomes {}, and both are marked as non-object.
            bool usable = whole.is(json::Kind::object) || whole.is(json::Kind::array);
            call.arguments_json = usable ? json::compact(whole) : "{}";
            if (!whole.is(json::Kind::object)) call.argument_integrity = ToolCall::Arguments::non_object_json;
        }
        bool good = call.argument_integrity != ToolCall::Arguments::malformed_json;
        if (!input && is_new && named && good) input = input_with_arguments(call);
    } else if (is_new && named) {
        // Without a whole input the streamed text serves, provided its end was seen; text still
        // open may be cut off, so it is noted as incomplete instead.
        if (input && input->state == Input::State::ended) {
            has_arguments = true;
            set_arguments(call, input->text);
        } else {
            bool open = input && input->state == Input::State::open;
            note(open ? Defect::incomplete_streamed_input : Defect::invalid_tool_input);
        }
    }

    json::Value at_provider = event["providerExecuted"];
    call.provider_executed = runs_at_provider(event, named ? call.name : std::string_view());
    if (at_provider && !at_provider.boolean()) note(Defect::malformed_provider_executed);

    bool intact = call.argument_integrity == ToolCall::Arguments::valid;
    // A repeated call may keep the provider's id, though it streamed under another one.
    if (identified && !call.provider_executed && intact && received != call.id &&
        ids_.repeats_earlier(received, call.name, call.arguments_json)) {
        call.provisional_id = std::move(call.id);
        call.id = received;
    } else if (input && input->id != call.id) {
        // Reached when the input was found by its arguments: if it streamed as "a" and the call
        // says "b", then "b" is the id and "a" the provisional one.
        call.provisional_id = input->id;
    }
    if (input) {
        // The exchange stands last, so a call that fails the other tests doesn't mark the input as
        // announced. The event carries the streamed id, as the started event did, and points to a
        // local call that is moved away below.
        if (named && has_arguments && intact && !std::exchange(input->announced, true))
            send({.kind = Kind::tool_call_done,
                  .call_id = input->id,
                  .tool_name = input->tool_name,
                  .call = &call});
        input->state = Input::State::taken;
    }
    calls_.push_back(std::move(call));
    // Grows together with calls_, because result() uses one index for both.
    final_.push_back(false);
}

void ToolStream::result(json::Value event) {
    json::Value id = event["toolCallId"];
    if (!id) return note(Defect::absent);
    if (!id.string()) return note(Defect::wrong_type);
    if (id.text().empty()) return note(Defect::empty);
    auto is_meant = [&](const ToolCall& call) {
        return call.final_identity == Identity::valid && call.id == id.text();
    };
    auto found = std::ranges::find_if(calls_, is_meant);
    if (found == calls_.end()) return note(Defect::unmatched);
    // Two calls under one id leave open whose result this is, so neither gets it.
    if (std::find_if(found + 1, calls_.end(), is_meant) != calls_.end()) return note(Defect::ambiguous);
    size_t at = static_cast<size_t>(found - calls_.begin());
    if (!found->provider_executed) return note(Defect::provenance_contradiction);
    if (final_[at]) return note(Defect::duplicate_result);
    json::Value preliminary = event["preliminary"], result = event["result"];
    if (preliminary && !preliminary.boolean()) return note(Defect::malformed_preliminary);
    if (!result || result.is(json::Kind::null)) return note(Defect::missing_result);
    // Leaves final_ unset, so further results for the call are still welcome; after a final one,
    // the next is a duplicate.
    if (preliminary.boolean().value_or(false)) return;  // the last one counts
    final_[at] = true;
    found->provider_result = json::compact(result);
    // The result is stored in either case, but sent only while no defect is noted and the calls so
    // far are sound. One malformed call thus holds back the results of the others.
    bool clean = !defect_ && std::ranges::all_of(calls_, [](const ToolCall& call) {
        return call.final_identity == Identity::valid &&
               call.argument_integrity == ToolCall::Arguments::valid && !call.name.empty();
    });
    if (clean)
        send({.kind = Kind::provider_tool_result,
              .call_id = found->id,
              .tool_name = found->name,
              .call = &*found});
}

std::vector<ToolCall> ToolStream::take_calls() { return std::move(calls_); }

}  // namespace zelk::providers
