/*
 * Lets another program answer for the person, through files in a folder kept per session. follow()
 * binds the folder to the main agent's session and publishes what some agent waits for; came_ runs
 * take_commands() when the inbox changes or a set time is reached, and carry_out() hands each
 * command to the method for its kind. wait_ ties the two directions together: it is the wait last
 * published, and answers are checked against it. It is refreshed before each command, so the
 * methods may rely on its agent being there.
 */
#include "engine/tui/control/control_desk.h"

#include <algorithm>
#include <utility>

#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/retry/limit_question.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/face.h"
#include "engine/tui/cards/approval_texts.h"
#include "engine/tui/commands/model_commands.h"

namespace zelk::tui {
namespace {

using Status = ControlOutcome::Status;
using Decision = ControlCommand::Decision;

constexpr ControlOutcome kApplied{};
constexpr size_t kMostOfAction = 1 << 20;  // that is told

// Rejected is for a command that doesn't match what is open; busy is for one that may go through
// once a turn, a prompt or the queue has moved on.
constexpr ControlOutcome rejected(std::string_view reason) { return {Status::rejected, reason}; }
constexpr ControlOutcome busy(std::string_view reason) { return {Status::busy, reason}; }

// Nested actions go through here again, so the text holds the whole tree, and its size decides in
// write_request() whether it is told.
void write_action(json::Writer& out, const policy::Action& action) {
    out.begin_object().member("tool", action.tool).member("kind", action.kind);
    if (const auto* command = std::get_if<policy::CommandAction>(&action.detail))
        out.member("command", command->command.text()).member("cwd", command->cwd);
    if (const auto* change = std::get_if<policy::FileMutation>(&action.detail))
        out.member("path", change->path).member("edit", change->edit);
    if (const auto* typed = std::get_if<policy::TypedInput>(&action.detail))
        out.member("terminal", typed->terminal).member("command", typed->command).member("text", typed->text);
    out.member("arguments", action.arguments_json).key("more").begin_array();
    for (const policy::Action& other : action.more) write_action(out, other);
    out.end_array().end_object();
}

// Adds members to an object that the caller has begun and will end. The action goes to a string of
// its own first, since its size has to be known before "complete" is written.
void write_request(json::Writer& out, const policy::ApprovalRequest& request, bool& whole) {
    out.member("title", request.title).member("question", approval_question(request.action));
    out.member("reason", request.reason).key("notes").begin_array();
    for (const std::string& note : request.notes) out.value(note);
    out.end_array().key("choices").begin_array().value("allow_once");
    if (!request.always_label.empty()) out.value("allow_session");
    out.value("deny").end_array();
    std::string action;
    json::Writer all(action);
    write_action(all, request.action);
    // One byte over the limit leaves out the whole action, not just a part, and answer_approval()
    // then takes nothing but a denial.
    whole = action.size() <= kMostOfAction;
    out.member("complete", whole);
    if (whole) out.key("action").raw(action);
}

void write_questions(json::Writer& out, const std::vector<tools::UserQuestion>& questions) {
    out.key("questions").begin_array();
    for (const tools::UserQuestion& question : questions) {
        out.begin_object().member("question", question.question).key("options").begin_array();
        for (const auto& option : question.options)
            out.begin_object()
                .member("label", option.label)
                .member("description", option.description)
                .end_object();
        out.end_array().end_object();
    }
    out.end_array();
}

class ControlWatch : public Feature {
public:
    explicit ControlWatch(ControlDesk& desk) : desk_(desk) {}
    void follow() override { desk_.follow(); }

private:
    ControlDesk& desk_;
};

}  // namespace

const Agents::Entry& ControlDesk::main() const { return face_.agents.all().front(); }

void ControlDesk::open(std::string root, ControlKey key) {
    root_ = std::move(root);
    folder_.emplace(root_, std::move(key));
    // The waker's function keeps `this`, so the desk has to stay where it is until close() has
    // dropped the waker.
    came_ = std::make_unique<Waker>(face_.loop, [this] { take_commands(); });
    if (auto watch = FileWatch::open()) {
        watch_ = std::move(*watch);
        came_->watch(watch_->fd());
    }
}

std::optional<ControlDesk::Handoff> ControlDesk::close() {
    if (!folder_) return std::nullopt;
    // The waker goes first, as it was given the watch's descriptor and calls back into the desk.
    // The key is read out below before its folder goes; with the root it is what open() takes.
    came_.reset();
    watch_.reset();
    Handoff handoff{root_, folder_->key()};
    folder_.reset();
    return handoff;
}

void ControlDesk::follow() {
    if (!folder_) return;
    bind();
    publish();
}

// Another session of the main agent has another folder.
void ControlDesk::bind() {
    const std::string& session = main().tab->session_id();
    if (session.empty() || session == tried_) return;
    // Set before the attempt, so a session whose folder can't be opened isn't tried again, with
    // another notice, at the next follow().
    tried_ = session;
    // The wait was published in the folder of the session before, so the next publish() has to
    // make one with a new id.
    wait_.reset();
    if (!watched_.empty() && watch_) watch_->remove(watched_);
    watched_.clear();
    if (auto opened = folder_->open(session); !opened) {
        trace("control", "no folder: {}", opened.error().name);
        return say(*main().tab, Notice::Tone::warning, "control",
                   "zelk could not use the control dir " + printable(root_) +
                       ", so control through files is off for this session");
    }
    watched_ = folder_->inbox();
    if (watch_) watch_->add(watched_);
    came_->at(Deadline::in_ms(0));  // some may be there already
    (void)face_.jobs.start("control", [path = root_ + "/" + session](const Cancel&) -> Jobs::Done {
        tidy_control_folder(path);
        return {};
    });
}

// What the person sees on the main agent's cards: its subagents ask there, too, unless they ask it.
std::optional<ControlDesk::Wait> ControlDesk::find_wait(std::string& text) {
    // A wait that is still open keeps its id and leaves the text empty; publish() then writes
    // nothing. A recovery has no question number and goes by needs_person().
    if (wait_) {
        const AgentTab* tab = face_.agents.find(wait_->agent);
        const auto is_it = [&](const AgentTab::Question& question) {
            return question.number == wait_->question;
        };
        const std::vector<AgentTab::Question> open =
            tab ? tab->questions() : std::vector<AgentTab::Question>();
        if (wait_->question ? std::ranges::any_of(open, is_it) : tab && tab->needs_person()) return wait_;
    }
    // Writes what the kinds have in common and leaves the object open for the caller, which goes
    // on with the returned writer into the same text.
    auto begin = [&](Wait wait, const AgentTab& tab, std::string_view kind) {
        wait.id = folder_->new_wait_id();
        json::Writer out(text);
        out.begin_object().member("version", 1).member("session_id", folder_->session());
        out.member("wait_id", wait.id).member("kind", kind).member("at_ms", wall_ms());
        out.key("subagent");
        tab.child() ? out.value(tab.child()->name) : out.null();
        return std::pair(std::move(wait), out);
    };
    // One wait is told at a time: the first in the agents' order. The others come up when it is
    // over.
    for (const Agents::Entry& entry : face_.agents.all()) {
        const AgentTab& tab = *entry.tab;
        if (!face_.agents.below(entry.id, main().id) || tab.asks_parent()) continue;
        for (const AgentTab::Question& question : tab.questions()) {
            Wait wait{.agent = entry.id, .question = question.number};
            if (const auto* request = std::get_if<policy::ApprovalRequest>(question.asked.get())) {
                wait.kind = Wait::Kind::approval;
                wait.request = folder_->new_request_id();
                wait.for_session = !request->always_label.empty();
                auto [told, out] = begin(std::move(wait), tab, "approval");
                out.member("request_id", told.request);
                // Sets told.whole, which isn't known before the action has been written.
                write_request(out, *request, told.whole);
                out.end_object();
                return told;
            }
            const auto* asked = std::get_if<std::vector<tools::UserQuestion>>(question.asked.get());
            if (!asked || asked->empty()) continue;
            // The first question's origin decides the kind for the whole list; answer_question()
            // later compares the number of answers with its length.
            wait.kind = asked->front().of_server ? Wait::Kind::elicitation : Wait::Kind::question;
            wait.questions = asked->size();
            auto [told, out] =
                begin(std::move(wait), tab, asked->front().of_server ? "elicitation" : "question");
            write_questions(out, *asked);
            out.end_object();
            return told;
        }
        // Comes after the loop, so an agent's open questions go before its trouble.
        if (!tab.needs_person()) continue;
        auto [told, out] = begin({.kind = Wait::Kind::recovery, .agent = entry.id}, tab, "recovery");
        out.member("message", tab.status().trouble->message);
        out.key("choices").begin_array().value("retry").value("stop").end_array().key("models").begin_array();
        // An id from here is what answer_recovery() takes after "model ".
        for (const providers::ModelInfo& model : tab.models().listed()) out.value(model.id);
        out.end_array().end_object();
        return told;
    }
    return std::nullopt;
}

void ControlDesk::publish() {
    if (folder_->session().empty()) return;
    std::string text;
    auto now = find_wait(text);
    const bool same = now && wait_ && now->id == wait_->id;
    // Writes when a wait begins, gives way to another or ends; at an end the text is empty.
    if (!same && (now || wait_)) {
        folder_->publish(text);
        if (const Deadline again = folder_->next_look(); !again.never()) came_->at(again);
    }
    wait_ = std::move(now);
}

void ControlDesk::take_commands() {
    if (watch_) (void)watch_->changed();
    if (!folder_ || face_.exit) return;
    folder_->look();
    while (auto command = folder_->next()) {
        publish();  // what it answers may be over
        // The answer is written after the command was carried out and, for quit, before the folder
        // is closed.
        folder_->answer(*command, carry_out(*command));
        if (face_.exit) return folder_->close();
        // Needed after the last command, which has no further round to publish what it ended or
        // brought up.
        publish();
    }
    came_->at(folder_->next_look());
}

ControlOutcome ControlDesk::carry_out(const ControlCommand& command) {
    switch (command.op) {
        case ControlCommand::Op::answer_question: return answer_question(command);
        case ControlCommand::Op::answer_approval: return answer_approval(command);
        case ControlCommand::Op::answer_recovery: return answer_recovery(command);
        case ControlCommand::Op::send_prompt: return send_prompt(command);
        case ControlCommand::Op::quit: break;
    }
    return quit(command);
}

ControlOutcome ControlDesk::answer_question(const ControlCommand& command) {
    if (command.with_call_id) return rejected("wrong_call_id");
    if (is_other_wait(command)) return rejected("wrong_wait_id");
    const bool of_server = wait_ && wait_->kind == Wait::Kind::elicitation;
    if (!wait_ || (wait_->kind != Wait::Kind::question && !of_server)) return rejected("no_active_question");
    // wait_ was refreshed just before this command, and find_wait() keeps no wait of an agent that
    // is gone.
    AgentTab& tab = *face_.agents.find(wait_->agent);
    if (command.cancel) {
        // Cancelling a plain question stops the agent; an elicitation is answered with no texts
        // instead.
        if (!of_server) return tab.cancel(), kApplied;  // its turn, too
        return tab.answer(wait_->question, Texts()) ? kApplied : rejected("cancel_failed");
    }
    if (command.answers.size() != wait_->questions) return rejected("answer_count_mismatch");
    return tab.answer(wait_->question, Texts(command.answers)) ? kApplied : rejected("no_active_question");
}

ControlOutcome ControlDesk::answer_approval(const ControlCommand& command) {
    if (!wait_ || wait_->kind != Wait::Kind::approval) return rejected("no_active_approval");
    if (is_other_wait(command)) return rejected("wrong_wait_id");
    if (command.request_id && *command.request_id != wait_->request) return rejected("wrong_request_id");
    // A denial needs no details; permission does, so it is refused when the action was too large
    // to be told.
    if (command.decision != Decision::deny && !wait_->whole) return rejected("approval_details_missing");
    // Refuses a choice that write_request() didn't offer.
    if (command.decision == Decision::allow_session && !wait_->for_session) return rejected("submit_failed");
    using Choice = policy::ApprovalAnswer::Choice;
    policy::ApprovalAnswer answer;
    answer.choice = command.decision == Decision::deny         ? Choice::deny
                    : command.decision == Decision::allow_once ? Choice::once
                                                               : Choice::always;
    return face_.agents.find(wait_->agent)->answer(wait_->question, std::move(answer))
               ? kApplied
               : rejected("no_active_approval");
}

ControlOutcome ControlDesk::answer_recovery(const ControlCommand& command) {
    if (!wait_ || wait_->kind != Wait::Kind::recovery) return rejected("no_active_recovery");
    if (is_other_wait(command)) return rejected("wrong_wait_id");
    AgentTab& tab = *face_.agents.find(wait_->agent);
    std::string_view choice = trim(command.text);
    if (equal_ignoring_case(choice, "retry")) return tab.retry(), kApplied;
    if (equal_ignoring_case(choice, "stop")) return tab.cancel(), kApplied;
    // The text was trimmed, so "model" without a name is shorter than this and is refused; " Model
    // abc " gives "abc".
    constexpr std::string_view kModel = "model ";
    if (!equal_ignoring_case(choice.substr(0, kModel.size()), kModel)) return rejected("submit_failed");
    use_model(face_, wait_->agent, trim(choice.substr(kModel.size())));  // the next try goes there
    return kApplied;
}

ControlOutcome ControlDesk::send_prompt(const ControlCommand& command) {
    AgentTab& tab = *main().tab;
    // A subagent's open wait holds the prompt back, too, not just the main agent's.
    if (wait_) return busy("prompt_open");
    if (command.if_idle && tab.running()) return busy("agent_busy");
    if (!tab.queue().has_room() || tab.queue().texts().size() >= PromptQueue::kMost)
        return busy("held_list_full");
    tab.submit({.text = command.text, .work_id = {}, .images = {}});
    return kApplied;
}

ControlOutcome ControlDesk::quit(const ControlCommand& command) {
    // With a wait open, quit goes through without `now`, even while the turn counts as running.
    if (main().tab->running() && !command.now && !wait_) return busy("turn_running");
    // Just marks the end; take_commands() sees it once the answer is written, and closes the
    // folder.
    face_.exit.emplace();
    return kApplied;
}

std::unique_ptr<Feature> watch_control_folder(Face& face) {
    if (face.launch.flags.control_dir.empty()) return nullptr;
    return std::make_unique<ControlWatch>(face.kept<ControlDesk>());
}

}  // namespace zelk::tui
