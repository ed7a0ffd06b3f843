/*
 * Carries what an agent session reports to the client as session updates, and brings back the
 * client's answers to permission requests and questions. report() hands each event to the words,
 * the cards, the servers or the prompt's end result; approve() and ask() build their JSON with the
 * helpers above them and read the reply through chosen_option(). begin_prompt() has to run before
 * each prompt, since words, cards and totals belong to one. Code that holds mutex_ calls
 * words_->remark() and not remark(), which would lock it again.
 */
#include "engine/server/turn_host.h"

#include <fmt/format.h>

#include "base/contains.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/line_feeds.h"
#include "base/trace/trace.h"
#include "engine/agent/retry/turn_state.h"
#include "engine/agent/subagents/team.h"
#include "engine/conversation/asked_sentences.h"
#include "engine/conversation/tool_facts.h"
#include "engine/conversation/usage.h"
#include "engine/policy/approval.h"
#include "engine/policy/asked_parts.h"
#include "engine/policy/each_time.h"
#include "engine/server/initialize.h"
#include "engine/server/plain_text.h"
#include "engine/tools/mcp/command_bridge.h"
#include "engine/tools/wording/titles.h"

namespace zelk::server {
namespace {

using agent::SessionText;
using agent::TurnState;
using policy::ApprovalAnswer;

// Both kinds of waiting count: for the model, and for something that the person has to do.
bool waits(const TurnState& state) {
    return agent::waits_for_model(state) || state.state == TurnState::State::need_user;
}

// A cleared state is written as null and not left out, so that the client can tell "it is over"
// from "nothing new". The subagent's name is empty when the state is the session's own.
std::string recovery_update(const TurnState& state, std::string_view subagent = {}) {
    std::string out;
    json::Writer writer(out);
    writer.begin_object().member("sessionUpdate", "session_info_update").key("_meta").begin_object();
    writer.key("zelk").begin_object().key("modelResponseRecovery");
    if (state.state == TurnState::State::cleared)
        writer.null();
    else
        agent::write_turn_state(writer, state, subagent);
    writer.end_object().end_object().end_object();
    return out;
}

// The window shows it in the person's language.
void add_option(json::Writer& out, std::string_view id, Phrase name) {
    // The id serves as the kind as well, and read_choice() compares with the same words: a new id
    // here needs its case there, or it counts as a no.
    out.begin_object().member("optionId", id).member("name", name.english).member("kind", id).end_object();
}

// The file or folder that the call was judged by. Its arguments may name several, and links lead elsewhere.
std::string_view judged_place(const policy::Action& action) {
    // The view points into the action, which has to outlive it. Empty means that there is no place
    // to show.
    if (auto* change = std::get_if<policy::FileMutation>(&action.detail)) return change->path;
    // Index 0 is the first alternative of the detail's variant, so a new order of those
    // alternatives changes what passes here. Only an absolute first target counts: "/a/b" is
    // returned, "a/b" gives an empty view.
    const bool is_path = action.detail.index() == 0 && !action.targets.empty();
    return is_path && action.targets[0].starts_with('/') ? std::string_view(action.targets[0]) : "";
}

// Plain editors show a title and a text. A command stands in the title, a file's change nowhere.
std::string change_in_markdown(const conversation::AskedParts& parts) {
    // Several changes are joined by a line feed into one fenced block. Without any, the result is
    // empty and not an empty fence, so the caller can test for it.
    std::string change;
    for (const conversation::AskedPart& part : parts)
        if (part.kind == conversation::AskedPart::Kind::change)
            change += (change.empty() ? "" : "\n") + part.text;
    return change.empty() ? "" : fenced(change, "diff");
}

std::string permission_params(std::string_view session_id, const policy::ApprovalRequest& request,
                              std::string_view card, const policy::Permissions& permissions,
                              bool plain_client) {
    const policy::Action& action = request.action;
    // The text grows from both ends. In the end a plain client reads the change, a blank line, who
    // asks, the reason, the notes and last the session's scope; a part that is empty brings no
    // line feed along.
    std::string detail = request.reason;
    if (!request.subagent.empty())
        detail = translate(conversation::kSubagentAsks, {{"name", request.subagent}}) +
                 (detail.empty() ? "" : "\n") + detail;
    std::vector<std::string> notes = request.notes;
    if (std::string scope = policy::session_scope(action); !scope.empty()) notes.push_back(std::move(scope));
    for (const std::string& note : notes) detail += (detail.empty() ? "" : "\n") + note;
    const conversation::AskedParts asked = policy::asked_parts(action);
    // Only a plain client gets the change as text. The others find the parts under _meta, which is
    // written for both.
    if (const std::string change = plain_client ? change_in_markdown(asked) : ""; !change.empty())
        detail = change + (detail.empty() ? "" : "\n\n") + detail;

    std::string out;
    json::Writer writer(out);
    writer.begin_object().member("sessionId", session_id).key("toolCall").begin_object();
    writer.member("toolCallId", card)
        .member("name", shown_tool_name(action.tool))
        .member("title", request.title)
        .member("kind", tool_kind(action.tool))
        .member("status", "pending");
    // raw() puts its text into the message as it stands, so arguments that don't parse, or nest
    // too deep, are left out; the question is asked without them.
    if (auto arguments = json::Document::parse(action.arguments_json, {.max_depth = rpc::kMaxNesting}))
        writer.key("rawInput").raw(json::compact(arguments->root()));
    if (std::string_view path = judged_place(action); !path.empty())
        writer.key("locations").begin_array().begin_object().member("path", path).end_object().end_array();
    if (!detail.empty()) {
        writer.key("content").begin_array().begin_object().member("type", "content").key("content");
        writer.begin_object().member("type", "text").member("text", detail).end_object();
        writer.end_object().end_array();
    }
    writer.key("_meta").begin_object().key("zelk").begin_object().key("asked");
    conversation::write_asked_parts(writer, asked);
    // Written only when true: a client has to read a missing "guarded" as false.
    if (policy::is_guarded(action, permissions)) writer.member("guarded", true);
    writer.end_object().end_object();
    writer.end_object().key("options").begin_array();
    add_option(writer, "allow_once", "Allow once"_t);
    // An empty label means that this request can't be allowed for the session, so the option isn't
    // offered. The label's own text isn't sent here.
    if (!request.always_label.empty()) add_option(writer, "allow_always", "Allow for this session"_t);
    add_option(writer, "reject_once", "Reject"_t);
    writer.end_array().end_object();
    return out;
}

// A question travels as a permission request: its options are the choices.
std::string question_params(std::string_view session_id, const std::vector<tools::UserQuestion>& questions,
                            size_t index, int64_t number) {
    // The index has to be below the number of questions; ask() counts it up from 0.
    const tools::UserQuestion& question = questions[index];
    std::string out;
    json::Writer writer(out);
    writer.begin_object().member("sessionId", session_id).key("toolCall").begin_object();
    // The number comes from the client's side for each request, and the index from the list:
    // number 7 and the first question give "question-7-0".
    writer.member("toolCallId", fmt::format("question-{}-{}", number, index))
        .member("title", question.question)
        .member("kind", "other")
        .member("status", "pending");
    writer.key("_meta").begin_object().key("zelk").begin_object().member("question", true);
    writer.member("index", index).member("count", questions.size()).end_object().end_object().end_object();
    writer.key("options").begin_array();
    // All options have the same kind, so only the id tells them apart. It is the place in the
    // list, "q0", "q1" and so on, which answer_of() turns back into a label; both must count
    // alike.
    for (size_t i = 0; i < question.options.size(); ++i)
        writer.begin_object()
            .member("optionId", fmt::format("q{}", i))
            .member("name", question.options[i].label)
            .member("kind", "allow_once")
            .end_object();
    writer.end_array().end_object();
    return out;
}

// The answer that an option's id stands for: one of ours, or the person's own words.
std::string answer_of(const tools::UserQuestion& question, std::string_view id) {
    constexpr std::string_view kOwnWords = "__text__:";
    // The person's own words come first and are cut from their prefix: "__text__:blue" gives
    // "blue". Without the prefix, "q1" gives the second option's label, and an id that fits no
    // option comes back unchanged.
    if (id.starts_with(kOwnWords)) return std::string(id.substr(kOwnWords.size()));
    for (size_t i = 0; i < question.options.size(); ++i)
        if (id == fmt::format("q{}", i)) return question.options[i].label;
    return std::string(id);
}

// Gives nothing for an error, for an outcome other than "selected" and for an id that isn't a
// string. read_choice() takes that as a no, ask() as a closed question.
std::optional<std::string> chosen_option(const rpc::Frame& answer) {
    json::Value outcome = answer.result["outcome"];
    if (answer.error || outcome["outcome"].text() != "selected" || !outcome["optionId"].string())
        return std::nullopt;
    return std::string(outcome["optionId"].text());
}

// A client with nobody in front of it says that the no is its own.
bool is_by_policy(const rpc::Frame& answer) {
    // Where the client doesn't say so, the no counts as the person's.
    return zelk_meta(answer.result, "byPolicy").boolean().value_or(false);
}

// Whatever isn't a clear yes is a no.
ApprovalAnswer::Choice read_choice(const rpc::Frame& answer) {
    using enum ApprovalAnswer::Choice;
    const auto option = chosen_option(answer);
    if (option == "allow_once") return once;
    if (option == "allow_always") return always;
    // Also reached without any option, as when the person closes the question. The client's own no
    // is kept apart, so that it isn't taken for the person's.
    return is_by_policy(answer) ? policy_denied : deny;
}

// What ends the card of a call that has none but for the question. Empty: the call ends its own.
std::string end_of_question(const policy::ApprovalRequest& request, bool allowed, bool answered) {
    // A subagent goes first, because approve() made a card only for its question, whatever the
    // call's id looks like.
    if (!request.subagent.empty()) return (allowed ? "Allowed for " : "Not allowed for ") + request.subagent;
    if (!tools::is_commands_call(request.action.call_id)) return {};
    if (allowed) return "Allowed. The command's zelk mcp call runs.";
    // Both are a no to the call, but only the first is a decision. Without an answer, the text
    // must not speak of a refusal.
    return answered
               ? "Refused. The command's zelk mcp call runs nothing."
               : "The turn ended before an answer. The command's zelk mcp call asks again in the next turn.";
}

}  // namespace

// Answers and plain remarks both pass through here, so line_feeds_ tells how the text that the
// client has so far ends. Text sent past this method would make the next paragraph's gap wrong.
void AgentWords::send(std::string_view message_id, std::string_view text) {
    if (text.empty()) return;
    (void)client_.update(session_id_, agent_chunk(message_id, text));
    line_feeds_ = line_feeds_at_end(text, line_feeds_);
}

void AgentWords::answer(std::string_view text) {
    if (text.empty()) return;
    // The id is made with the first text that isn't empty, and the following pieces reuse it, so
    // the client joins them into one message.
    if (answer_id_.empty()) answer_id_ = new_message_id();
    std::string shown;
    if (std::exchange(new_paragraph_, false)) {
        // After a remark, the answer goes on in a new paragraph. Line feeds that it brings itself
        // are counted: one at its beginning gets one more, none gets two. The count must not pass
        // 2, as the subtraction would wrap around.
        const std::string_view begin = text.substr(0, text.find_first_not_of("\r\n"));
        shown.assign(2 - line_feeds_at_end(begin, line_feeds_), '\n');
    }
    send(answer_id_, shown.append(text));
}

void AgentWords::remark(std::string_view text, bool warning) {
    // Notices stand outside the text, so neither line_feeds_ nor new_paragraph_ changes and the
    // answer flows on around them. A text that leaves no title sends nothing.
    if (notices_) {
        if (std::string title = notice_text(text); !title.empty())
            (void)client_.update(session_id_, notice(title, warning));
        return;
    }
    // Here the warning flag has no effect: a client without notices gets the same plain paragraph
    // for both.
    const std::string clean = without_escapes(text);
    std::string_view paragraph = trim(clean, "\r\n");
    if (paragraph.empty()) return;
    if (remark_id_.empty()) remark_id_ = new_message_id();
    // Adds only the line feeds that are lacking: if the text so far ended with one, one more makes
    // the blank line. The paragraph itself was trimmed, so the next answer has to bring its own
    // gap.
    send(remark_id_, std::string(2 - line_feeds_, '\n').append(paragraph));
    new_paragraph_ = true;
}

ClientHost::ClientHost(Client& client, const ClientAbilities& abilities, const agent::AgentSession& session)
    : client_(client),
      abilities_(abilities),
      session_id_(session.setup.session_id),
      workspace_(session.setup.workspace_root),
      settings_(session.settings),
      access_(session.access),
      inbox_(session.inbox),
      store_(session.store),
      team_(session.team),
      servers_(client, abilities, session.setup.session_id) {
    // Fills words_ and cards_ at once, since the other methods use them without a check.
    begin_prompt(false);
}

// Starts the words and cards afresh, so nothing of the last prompt's messages is continued, and
// sets the totals to zero. Whoever needs steered, unread, end or the compaction's result has to
// read them before the next call.
void ClientHost::begin_prompt(bool compacts) {
    std::lock_guard lock(mutex_);  // a subagent that was stopped may still have a word
    compacts_ = compacts;
    steered.clear();
    unread.clear();
    end = {};
    usage_ = {};
    compaction = {};
    compaction_usage = {};
    words_.emplace(client_, session_id_, abilities_.notices);
    cards_.emplace(client_, session_id_, workspace_, store_);
    waiting_children_.clear();
    trouble_.reset();
}

// Replaces the session's records, or stops them when nothing is wanted. The wish itself is kept
// for child_begins(); subagents that began earlier keep the records they have.
void ClientHost::record(const std::optional<WantedRecords>& wanted) {
    std::lock_guard lock(mutex_);
    wanted_ = wanted;
    records_.reset();
    if (wanted)
        records_ = std::make_shared<EventRecords>(client_, EventRecords::Whose{session_id_, session_id_, {}},
                                                  wanted->with_content);
}

// The lock covers the cards and the copy of records_, but not the call to the records. The copied
// pointer keeps them alive if record() replaces them meanwhile.
void ClientHost::hear(const agent::Moment& moment) {
    std::unique_lock lock(mutex_);
    const auto records = records_;  // a subagent may still work while the session is opened anew
    // "dispatched" says that the work was handed on; any other text is reported on the card of the
    // same purpose.
    if (moment.kind == agent::Moment::Kind::delegation) {
        if (moment.text == "dispatched")
            cards_->hand_on(moment.purpose);
        else
            cards_->report(moment.purpose, moment.text, moment.said);
    }
    lock.unlock();
    if (records) records->hear(moment);
}

namespace {

// A subagent, for a client that only wants to know what it does.
class ChildRecords : public agent::TurnHost {
public:
    // Has its own records, apart from the session's, and overrides only hear(): the subagent's
    // other events don't come through here.
    ChildRecords(Client& client, EventRecords::Whose whose, bool with_content)
        : records_(client, std::move(whose), with_content) {}
    void hear(const agent::Moment& moment) override { records_.hear(moment); }

private:
    EventRecords records_;
};

}  // namespace

// Returns null when no records are wanted, so the subagent then has no host from here.
std::shared_ptr<agent::TurnHost> ClientHost::child_begins(const agent::AgentSession& child) {
    std::lock_guard lock(mutex_);
    if (!wanted_) return nullptr;
    // The three ids are the subagent's own, this session's and that of the subagent's parent,
    // which may be another subagent.
    return std::make_shared<ChildRecords>(
        client_, EventRecords::Whose{child.setup.session_id, session_id_, child.setup.parent_id},
        wanted_->with_content);
}

void ClientHost::remark(std::string_view text, bool warning) {
    std::lock_guard lock(mutex_);
    words_->remark(text, warning);
}

void ClientHost::take(const SessionText& text) {
    using Kind = SessionText::Kind;
    std::lock_guard lock(mutex_);
    switch (text.kind) {
        case Kind::thought:
            if (!text.text.empty()) (void)client_.update(session_id_, thought_chunk(text.text));
            return;
        case Kind::answer_started: return words_->begin_answer();
        case Kind::answer: return words_->answer(text.text);
        // Nothing that was sent is taken back. The text that comes with the withdrawal follows as
        // a remark, and a later answer begins a new paragraph.
        case Kind::answer_withdrawn:
        case Kind::notice:
        case Kind::aside: return words_->remark(text.text);
        case Kind::attention:
        case Kind::error: return words_->remark(text.text, true);
        case Kind::answer_continued:
        case Kind::answer_ended:
        case Kind::user_feedback: return;
    }
}

// While waits_for_model_ is set, child_waits() sends no updates, so the session's own line isn't
// replaced by a subagent's.
void ClientHost::take(const TurnState& state) {
    waits_for_model_ = waits(state);
    (void)client_.update(session_id_, recovery_update(state));
    std::lock_guard lock(mutex_);
    // An editor knows nothing of that update: its person would see a turn that hangs.
    if (!abilities_.notices && agent::begins_to_wait(trouble_, state)) words_->remark(state.message);
    // Has to come after begins_to_wait(), which compares the new state with the one before;
    // otherwise it would compare the state with itself.
    trouble_ = state;
}

// Clients show one such line: the agent's own, else that of the subagent that has waited longest.
void ClientHost::child_waits(const std::string& name, const TurnState& state) {
    std::lock_guard lock(mutex_);
    // Read before the list changes, as both the remark and the clearing depend on whether the name
    // stood there. A subagent that reports its waiting repeatedly is listed and remarked once.
    const bool waited = contains(waiting_children_, name);
    if (!waits(state)) std::erase(waiting_children_, name);
    if (waits(state) && !waited) {
        waiting_children_.push_back(name);
        if (!abilities_.notices) words_->remark(name + ": " + state.message);
    }
    // The list above is kept up to date even when nothing is sent, so the order is right once the
    // session itself no longer waits.
    if (waits_for_model_) return;
    if (waits(state) && waiting_children_[0] == name)
        (void)client_.update(session_id_, recovery_update(state, name));
    else if (waited && waiting_children_.empty())
        (void)client_.update(session_id_, recovery_update({.state = TurnState::State::cleared}));
}

// The client's own words; what agents write among themselves has no request.
void ClientHost::take_steering(const UserContent& content, const std::string& ref) {
    if (ref.empty()) return;
    (void)client_.update(session_id_, steering_chunk(new_message_id(), content.text, ref));
    // Collects the requests that a turn of this prompt took in, until begin_prompt() empties the
    // list.
    steered.push_back(ref);
}

// The kinds at the top are handed on whole and return. The others are worked on here, and an event
// that fits no branch is ignored.
void ClientHost::report(const agent::SessionEvent& event) {
    if (auto* text = std::get_if<SessionText>(&event)) return take(*text);
    if (auto* activity = std::get_if<agent::ToolActivity>(&event)) return cards_->take(*activity);
    if (auto* output = std::get_if<agent::CommandOutput>(&event)) return cards_->take(*output);
    if (auto* state = std::get_if<TurnState>(&event)) return take(*state);
    if (auto* news = std::get_if<extensions::ServerNews>(&event)) return servers_.take(*news);
    if (std::holds_alternative<ModelChoice>(event)) has_other_model_ = false;
    if (auto* tokens = std::get_if<agent::TokenUpdate>(&event)) {
        // An update needs both numbers: it is skipped when the count is missing or zero, or the
        // window is unknown.
        if (tokens->context_tokens.value_or(0) > 0 && tokens->context_window)
            (void)client_.update(session_id_, usage(*tokens->context_tokens, *tokens->context_window));
    } else if (auto* mail = std::get_if<sessions::Mail>(&event)) {
        take_steering(mail->content, mail->ref);
    } else if (auto* begun = std::get_if<agent::PromptBegun>(&event)) {
        // Called once at most: the exchange empties on_passed before the call. A refused prompt
        // uses it up too, but without calling it.
        if (auto pass = std::exchange(on_passed, {}); pass && !begun->refused) pass(begun->prompt.text);
        take_steering(begun->prompt, begun->ref);  // it came while only subagents worked
    } else if (auto* ended = std::get_if<agent::TurnEnd>(&event)) {
        // One prompt may end several turns, when subagents bring about another. Each end replaces
        // the last one, except that a missing turn is filled from before and the usage is summed:
        // 100 and then 50 input tokens are reported as 150.
        const auto before = end.turn;
        end = *ended;
        if (!end.turn) end.turn = before;  // of the same prompt, which is recorded by that
        conversation::add_usage(usage_, ended->usage);
        end.usage = usage_;
        for (sessions::Mail& left : end.unread) {
            // It came too late for this turn. As long as subagents work, another one follows.
            left.this_turn = false;
            // Copied first, because post() may have taken the mail away by the time its failure is
            // known. Mail that no further turn will take ends in unread.
            const std::string ref = left.ref;
            if (!team_ || !team_->busy() || !inbox_->post(std::move(left))) unread.push_back(ref);
        }
    } else if (auto* call = std::get_if<ModelCallRecord>(&event); call && call->for_compaction) {
        std::lock_guard lock(mutex_);
        // Only calls made for a compaction come here, so their tokens are counted apart from the
        // turn's usage.
        add_usage(compaction_usage, {.input = call->input_tokens, .output = call->output_tokens});
    } else if (auto* compacted = std::get_if<agent::ContextCompaction>(&event)) {
        std::lock_guard lock(mutex_);
        using State = agent::ContextCompaction::State;
        if (compacts_) compaction = *compacted;  // the last one tells how it went
        // Where it was asked for, a failure is the request's answer.
        const bool fails =
            compacted->state == State::failed || (compacted->state == State::done && !compacted->changed);
        // A compaction that is done but changed nothing counts as failed. In a prompt that asked
        // for one its text is held back; in any other it is shown as a remark.
        if (!compacted->text.empty() && !(compacts_ && fails)) words_->remark(compacted->text);
    }
}

// Returns the client's frame even when it is a no; the callers read that from it. An error means
// that there is no decision at all.
Result<rpc::Frame> ClientHost::ask_person(const Client::Params& params, const Cancel& cancel) {
    auto answer = client_.ask("session/request_permission", params, cancel);
    if (!answer && answer.error() == "TooManyRequests") return fail("PermissionRequestAlreadyPending");
    // A client that stops the turn also closes what it asked: nobody said no.
    if (answer && !chosen_option(*answer) && cancel.requested()) return fail("Cancelled");
    return answer;
}

Result<ApprovalAnswer> ClientHost::approve(const policy::ApprovalRequest& request, const Cancel& cancel) {
    const policy::Action& action = request.action;
    ToolCall call;
    // A subagent's calls have no cards, and may have the ids of ours: this one is for the question alone.
    const std::string& subagent = request.subagent;
    // For a subagent "lint" and its call "c1" the card is "subagent:lint:c1", so it can't touch
    // the card of the session's own call "c1".
    call.id = subagent.empty() ? action.call_id : "subagent:" + subagent + ":" + action.call_id;
    call.name = action.tool;
    call.arguments_json = action.arguments_json;
    // The question stands on the call's card.
    cards_->announce(call, request.title, std::get_if<policy::McpIdentity>(&action.detail));
    const auto answer = ask_person(
        [&](int64_t) {
            // The access is read when the request is built, so "guarded" follows the permissions
            // of that moment. The number isn't needed, as the card's id names the request.
            return permission_params(session_id_, request, call.id, *access_->now(), !abilities_.notices);
        },
        cancel);
    using enum ApprovalAnswer::Choice;
    // Without an answer the deny serves only to end the card; the error is returned below in its
    // place.
    const ApprovalAnswer approval{.choice = answer ? read_choice(*answer) : deny};
    const bool allowed = approval.choice == once || approval.choice == always;
    // Comes before the return on an error, since a card made for the question alone would
    // otherwise stay open. An empty text leaves the card to the call itself.
    if (const std::string end = end_of_question(request, allowed, answer.has_value()); !end.empty())
        cards_->end(call.id,
                    allowed  ? CallStatus::completed
                    : answer ? CallStatus::refused
                             : CallStatus::stopped,
                    end);
    if (!answer) return std::unexpected(answer.error());
    trace("acp", "permission for {}: {}", call.id, static_cast<int>(approval.choice));
    return approval;
}

// Asks one question after the other and returns the answers in the same order. An error at any of
// them drops the answers so far.
Result<Texts> ClientHost::ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) {
    Texts answers;
    for (size_t i = 0; i < questions.size(); ++i) {
        auto params = [&](int64_t number) { return question_params(session_id_, questions, i, number); };
        const rpc::Frame reply = TRY(ask_person(params, cancel));
        const auto id = chosen_option(reply);
        // Tested before the closed question, which would otherwise hide that there is nobody to
        // ask. An empty list, by contrast, tells the caller that the person closed one, even after
        // answering others.
        if (!id && is_by_policy(reply)) return fail("NobodyToAsk");
        if (!id) return Texts{};  // closed: the others aren't asked
        answers.push_back(answer_of(questions[i], *id));
    }
    return answers;
}

Result<extensions::ServerAnswer> ClientHost::ask_for_server(const extensions::ServerQuestion& question,
                                                            const Cancel& withdrawn) {
    return servers_.ask(question, withdrawn);
}

// The limit for the result is read from the settings at each call, so a changed limit holds from
// the next call on.
Result<std::optional<ToolResult>> ClientHost::run_host_tool(const ToolCall& call,
                                                            std::string_view persons_words,
                                                            const Cancel& cancel) {
    return TRY(run_at_client(client_, session_id_, call, persons_words,
                             settings_->now()->settings.max_tool_result_bytes, access_, cancel));
}

}  // namespace zelk::server
