/*
 * Builds the messages of a turn's model request in two stages. begin_request lays down the system
 * texts and the replayed history; each call of prepare_request_items then copies what the turn's
 * log gained since, with draft.in_request as the mark of how far that got. News of the
 * surroundings goes into the log first, so that it can be recorded as well as sent. Only the
 * copies are framed, escaped and merged.
 */
#include "engine/agent/conversation/request_items.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "base/trace/trace.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/lost_shells.h"
#include "engine/agent/context/request_images.h"
#include "engine/agent/context/runtime_context.h"
#include "engine/agent/context/scoped_rules.h"
#include "engine/agent/context/system_texts.h"
#include "engine/agent/conversation/history_replay.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/agent/subagents/team.h"
#include "engine/conversation/reserved_tags.h"
#include "engine/conversation/route.h"

namespace zelk::agent {
namespace {

bool is_steering(const ModelMessage& message) {
    auto* user = std::get_if<UserMessage>(&message);
    return user && user->kind == UserMessage::Kind::steering;
}

// Behind everything that the model has answered, but before steering at the end, which is to be the last that
// it reads, with the answer that the steering interrupted.
size_t place_of_notes(const std::vector<ModelMessage>& messages, size_t floor) {
    // For a prompt, a plain answer and steering, with floor 1, this goes from 3 back to 1: the
    // notes land before the answer. An answer with a replay or marked standalone stays in front of
    // them. That matches the record, where such an answer is a step of its own, while a plain one
    // is kept as the steering's prefix and replayed after the notes.
    size_t at = messages.size();
    while (at > floor && is_steering(messages[at - 1])) {
        --at;
        if (at == floor) break;
        auto* assistant = std::get_if<AssistantMessage>(&messages[at - 1]);
        if (assistant && !assistant->replay && !assistant->standalone) --at;
    }
    return at;
}

// Tells the model what changed around it since it was told last, and the rules of where it works now.
void add_context_notes(RunningTurn& turn) {
    std::vector<SystemMessage> notes = scoped_rules(turn);
    std::string news = turn.draft.told.news(runtime_context(turn.session));
    for (std::string& text : std::array{lost_shells(turn.session), std::move(news), toolbox_news(turn)})
        if (!text.empty()) notes.push_back({.text = std::move(text), .in_place = true});
    // The flag is set at the first look even if there is nothing to say, so a draft asks for the
    // team's note at most once. One that equals what was already told is dropped.
    if (turn.session.team && !std::exchange(turn.draft.team_told, true))
        if (std::string team = turn.session.team->note(); !team.empty() && team != turn.draft.told.team)
            notes.push_back({.text = std::move(team), .in_place = true});
    if (notes.empty()) return;
    // Nothing may be inserted before what was already copied or recorded: the note would be passed
    // over, and a message pushed behind the mark would be taken twice. The limit is cut to the
    // log's size, as prompt_at + 1 may lie beyond its end.
    size_t floor = std::max({turn.draft.in_request, turn.log.recorded, turn.log.prompt_at + 1});
    size_t at = place_of_notes(turn.log.messages, std::min(floor, turn.log.messages.size()));
    turn.log.messages.insert(turn.log.messages.begin() + static_cast<ptrdiff_t>(at),
                             std::make_move_iterator(notes.begin()), std::make_move_iterator(notes.end()));
}

// A note belongs to what stands before it, but for an answer of the model.
bool append_note(ModelMessage& before, std::string_view note) {
    // For an answer the pointer stays null, and the false that comes of it tells the caller to
    // keep the note as a message of its own.
    std::string* text = nullptr;
    if (auto* result = std::get_if<ToolResult>(&before)) text = &result->output;
    if (auto* user = std::get_if<UserMessage>(&before)) text = &user->content.text;
    if (text) text->append("\n\n").append(note);
    return text;
}

void put_in_form(ModelMessage& message, const AgentSession& session) {
    if (auto* system = std::get_if<SystemMessage>(&message)) {
        message = UserMessage{.content = {.text = std::move(system->text)}, .kind = UserMessage::Kind::note};
    } else if (auto* user = std::get_if<UserMessage>(&message)) {
        if (user->kind == UserMessage::Kind::steering) user->content.text = framed_steering(*user);
        // Comes after the framing, which replaces the text: the image lines are to stand before
        // the frame, not inside it.
        if (!user->content.images.empty())
            user->content.text.insert(0, saved_image_lines(user->content.images, session));
    } else if (auto* result = std::get_if<ToolResult>(&message)) {
        // Notes are appended only after their result has been through here, so the tags of the
        // notes stay whole while those in the output are escaped.
        if (result->output.find('<') != std::string::npos)
            result->output = escape_reserved_tags(result->output);
    }
}

// Makes what stands there from that place on the messages that the model reads.
void put_in_form(std::vector<ModelMessage>& messages, size_t from, const AgentSession& session) {
    // Closes the gaps in place. Of a result, two notes and an answer, both notes join the result,
    // the answer moves from 3 to 1, and two messages are left. With `from` above zero, a leading
    // note can still join the message before it, which an earlier call has put in form.
    size_t kept = from;
    for (size_t i = from; i < messages.size(); ++i) {
        const std::string* note = nullptr;
        if (auto* system = std::get_if<SystemMessage>(&messages[i])) note = &system->text;
        if (auto* user = std::get_if<UserMessage>(&messages[i]);
            user && user->kind == UserMessage::Kind::note)
            note = &user->content.text;
        if (note && kept > 0 && append_note(messages[kept - 1], *note)) continue;
        put_in_form(messages[i], session);
        if (kept != i) messages[kept] = std::move(messages[i]);
        ++kept;
    }
    messages.resize(kept);
}

// A provider's record of an answer whose text is gone goes back only as far as the provider allows.
void check_replay(const RunningTurn& turn, ModelMessage& message) {
    auto* assistant = std::get_if<AssistantMessage>(&message);
    const ModelChoice& choice = turn.session.route.model;
    // An answer that has text, or a replay from another provider or model, is left as it is. If
    // the check fails, only the replay goes; the message and its tool calls stay.
    if (!assistant || !assistant->text.empty() || !assistant->replacement_text.empty() ||
        !assistant->replay || !same_route(*assistant->replay, choice.provider, choice.model))
        return;
    auto checked =
        turn.model.provider->check_provider_state(*assistant->replay, assistant->tool_calls, false, true);
    if (!checked) trace("history", "a replay is left out: {}", checked.error().name);
    assistant->replay = checked ? std::move(*checked) : std::nullopt;
}

}  // namespace

void begin_request(RunningTurn& turn, bool goes_on) {
    AgentSession& session = turn.session;
    turn.draft.request.folder = session.setup.workspace_root;
    turn.draft.request.permission_mode = session.access->now()->mode;
    turn.draft.told = told_context(session.dialogue.history);
    // Taken afresh only if the history holds none. Later turns keep the first one, so the system
    // texts built from it don't change with it, and what is different now is told by a note.
    if (!turn.draft.told.at_start) turn.draft.told.at_start = runtime_context(session);
    turn.log.record.execution.runtime_context = *turn.draft.told.at_start;
    Texts notices;
    turn.draft.request.system =
        system_texts(session, *turn.draft.told.at_start, toolbox_menu(turn), notices, turn.cancel);
    for (std::string& notice : notices)
        turn.host.report(SessionText{SessionText::Kind::aside, std::move(notice), "context", {}});
    ContextMemory& memory = context_memory(session);
    if (!std::exchange(memory.instructions_told, true) && !memory.instructions.text.empty())
        turn.tell({.kind = Moment::Kind::rules_found, .text = memory.instructions.text});

    // The marker as the prompt means the same as `goes_on`, but the notice comes from elsewhere
    // then: prepare_request_items puts it in the marker's place, so it isn't added here as well.
    goes_on |= turn.order.prompt.text == kUnfinishedTurn;
    std::vector<ModelMessage>& messages = turn.draft.request.messages;
    messages = replay_history(session.dialogue.history, goes_on);
    for (ModelMessage& message : messages) check_replay(turn, message);
    if (goes_on && turn.order.prompt.text != kUnfinishedTurn)
        messages.push_back(
            UserMessage{.content = {.text = std::string(resume_notice(session.dialogue.history))}});
    put_in_form(messages, 0, session);
    // Counted after the notes were merged, as that makes the list shorter.
    turn.draft.replayed = messages.size();
    turn.draft.past_settled = false;
}

Result<void> prepare_request_items(RunningTurn& turn) {
    if (!turn.order.small_talk) add_context_notes(turn);
    std::vector<ModelMessage>& messages = turn.draft.request.messages;
    const size_t before = messages.size();
    for (; turn.draft.in_request < turn.log.messages.size(); ++turn.draft.in_request) {
        // A copy, since the log is what gets recorded. Its texts are put in form again when the
        // history is replayed, and would otherwise be framed and escaped twice.
        messages.push_back(turn.log.messages[turn.draft.in_request]);
        auto* user = std::get_if<UserMessage>(&messages.back());
        if (user && user->content.text == kUnfinishedTurn)
            user->content.text = resume_notice(turn.session.dialogue.history);
    }
    put_in_form(messages, before, turn.session);
    // The list must not be empty here, so the prompt has to be in the log by now. The added line
    // stands in the request alone and never reaches the record.
    if (std::holds_alternative<AssistantMessage>(messages.back()))
        messages.push_back(UserMessage{.content = {.text = "Continue from the conversation above."}});
    return settle_images(turn, turn.model, turn.draft);
}

}  // namespace zelk::agent
