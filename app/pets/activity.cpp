/*
 * Turns a thread's state into the few words and choices that a pet's bubble can hold.
 * activity_of() asks status_of() for one line while the thread runs, and request_of() for a
 * question or permission that waits. Both read the thread and change nothing. A request keeps its
 * choices just when the whole of it can be read in the bubble; without them it is left to the
 * window.
 */
#include "app/pets/activity.h"

#include <algorithm>

#include "app/pets/speech.h"
#include "app/state/transcript.h"
#include "app/state/turn.h"
#include "background/notes/secret_text.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kLine = 200, kSubject = 34;

std::string title_line(const ToolCallItem& call) { return shortened(one_line_text(call.title, kLine), 44); }

// `src/app/` loses its last slash first, or nothing would be left after it, and gives `app`. With
// no slash at all, npos + 1 is 0 and the whole name stays.
std::string last_name(std::string_view path) {
    path = path.substr(0, path.find_last_not_of("/\\") + 1);
    return shortened(path.substr(path.find_last_of("/\\") + 1), kSubject);
}

std::string host(std::string_view address) {
    if (const size_t scheme = address.rfind("://"); scheme != address.npos) address.remove_prefix(scheme + 3);
    return shortened(address.substr(0, address.find_first_of("/?")), kSubject);
}

std::string call_line(const ToolCallItem& call) {
    const std::string subject = tool_call_subject(call);
    const auto say = [](Phrase text, const std::string& what) { return translate(text, {{"x", what}}); };
    // Where the command is missing or looks like a secret, none of its text is shown.
    if (call.kind == "execute")
        return subject.empty() || background::looks_like_secret(subject)
                   ? translate("Running a command")
                   : say("Running {x}"_t, shortened(one_line_text(subject, kLine), kSubject));
    if (subject.empty()) return title_line(call);
    if (call.kind == "edit") return say("Editing {x}"_t, last_name(subject));
    if (call.kind == "read") return say("Reading {x}"_t, last_name(subject));
    if (call.kind == "move") return say("Moving {x}"_t, last_name(subject));
    if (call.kind == "delete") return say("Deleting {x}"_t, last_name(subject));
    if (call.kind == "fetch") return say("Opening {x}"_t, host(subject));
    if (call.kind == "search") return say("Looking for {x}"_t, shortened(one_line_text(subject, kLine), 30));
    return title_line(call);
}

std::string status_of(const ThreadState& thread) {
    if (!trim_white_space(thread.recovery_message).empty()) return one_line_text(thread.recovery_message, 60);
    const auto& items = thread.items;
    if (items.empty() || std::holds_alternative<UserMessage>(items.back()))
        return translate("Getting started");
    // From the newest back to the person's last message, so that a call left open in an earlier
    // turn isn't taken for this one's work. Of two open calls the later is named.
    for (auto item = items.rbegin(); item != items.rend() && !std::holds_alternative<UserMessage>(*item);
         ++item)
        if (const auto* call = std::get_if<ToolCallItem>(&*item); call && !call->ended())
            return call_line(*call);
    return translate(std::holds_alternative<AgentMessage>(items.back()) ? "Writing a reply"_t : "Thinking"_t);
}

// Short, and all of it to be seen: what a person says yes to must be what they read.
bool fits(std::string_view text, size_t characters) {
    constexpr size_t kMostLines = 8;
    if (count_characters(text) > characters || split(text, '\n').size() > kMostLines) return false;
    for (size_t at = 0; at < text.size();) {
        const Utf8Step step = utf8_step(text, at);
        const char32_t c = step.character;
        at += step.size;
        // Malformed bytes, control characters, marks without width and those that turn the
        // direction of writing could make a text read unlike what it is. Tab and line break may
        // stay.
        if (!step.valid || (c < 0x20 && c != '\t' && c != '\n') || (c >= 0x7f && c <= 0x9f) ||
            (c >= 0x200b && c <= 0x200f) || (c >= 0x2028 && c <= 0x202e) || (c >= 0x2060 && c <= 0x206f) ||
            c == 0xfeff)
            return false;
    }
    return true;
}

AskRequest request_of(const PermissionRequest& pending) {
    constexpr size_t kLongestBody = 320, kLongestLabel = 60, kMostChoices = 5;
    AskRequest request{.body = pending.is_question ? shown_words(pending, pending.title)
                                                   : conversation::text_of(shown_parts(pending)),
                       .notes = shown_notes(pending),
                       .request_id = pending.request_id,
                       .choices = {},
                       .is_question = pending.is_question};
    // Other permissions, such as an edit, keep their empty choices and so go to the window.
    if (!pending.is_question && pending.kind != "execute") return request;
    // A command gets the answers for this one time, so a lasting yes can't be given here; a
    // question gets all but those that lead to models.
    for (const PermissionOption& option : pending.options)
        if (pending.is_question ? !leads_to_models(pending, option.option_id)
                                : option.kind == "allow_once" || option.kind == "reject_once")
            request.choices.push_back({shown_words(pending, option.name), option.option_id});
    // One misfit takes all choices away: a body of 321 characters or of nine lines, or a sixth
    // choice.
    if (!fits(request.body, kLongestBody) || !fits(request.notes, kLongestBody) ||
        request.choices.size() > kMostChoices ||
        !std::ranges::all_of(request.choices,
                             [](const AskChoice& each) { return fits(each.label, kLongestLabel); }))
        request.choices.clear();
    return request;
}

}  // namespace

ThreadActivity activity_of(const ThreadState& thread, int64_t now_ms) {
    ThreadActivity activity{
        .id = thread.id, .status = thread.running ? status_of(thread) : "", .busy = thread.running};
    if (const PermissionRequest* pending = thread.pending_permission())
        activity.pending = request_of(*pending);
    // A start of 0 leaves the time at its default, the greatest value. A clock that was set back
    // gives 0, where the cast would make a negative difference huge.
    if (thread.turn_started_ms > 0)
        activity.elapsed_ms = static_cast<uint64_t>(std::max<int64_t>(now_ms - thread.turn_started_ms, 0));
    activity.ended_with_error = thread.last_turn == LastTurn::failed;
    activity.was_stopped = thread.last_turn == LastTurn::stopped;
    return activity;
}

}  // namespace zelk::app
