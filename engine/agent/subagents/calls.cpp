/*
 * Carries out what an agent asks of its subagents, and what a subagent asks of its parent. The
 * main agent's requests enter at carry_out(), which hands them to one method per action; those of
 * a subagent enter at call_of(), which lets it just wait or write to its parent. The list of
 * entries and the flags that waiting calls watch are shared under mutex_, and changed_ tells the
 * waiters of a change. Slow steps such as waking or closing run without that lock, under a Hold on
 * the one entry. Refusals return as tool output that the model can read, while cancellation
 * returns as an error.
 */
#include <algorithm>

#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/agent/in_profile.h"
#include "engine/agent/subagents/child_agent.h"
#include "engine/agent/subagents/entry.h"
#include "engine/agent/subagents/model_choice.h"
#include "engine/agent/turn/running_turn.h"
#include "engine/policy/outcomes.h"

// What agents ask of their team with the tool `subagent`.
namespace zelk::agent {

using tools::subagent_answer;
using tools::subagent_failure;
using tools::SubagentRefusal;
using tools::SubagentRequest;
using tools::ToolOutput;

namespace {

// The refusal in message() spells this number out, so both have to change together.
constexpr size_t kMostMembers = 256;

const SubagentRefusal kNotTheirs{
    "caller_unavailable",
    "Only the agent that started the subagents can message, stop, close or list them. You can still send a "
    "message to \"parent\"."};
// For send(), when a message to an existing subagent names another model, effort or profile than
// it has.
const SubagentRefusal kOverride{
    "override_after_create",
    "model, effort and profile are fixed when a subagent is created, so this one keeps its own: send the "
    "message again without them. To change them, close it and start a new one, which loses its "
    "conversation."};
// Both kinds of wait end with this when there is nothing to wait for, so that the model doesn't
// call wait again and again.
constexpr std::string_view kNobodyComes =
    "No subagent is working and no message is waiting, so no report or message will arrive. If shell "
    "returned running, call shell with action interact and the session_id from that result. Otherwise "
    "continue, or end your turn.";

// What a request says, as one number: what is stored with the work that it began.
std::string fingerprint(const SubagentRequest& request) {
    using namespace std::string_literals;
    // The s suffix matters: a plain literal would end at its first zero byte when it becomes a
    // string, and the separators would be lost.
    std::string text = "zelk.subagent.request.v1\0"s + std::string(word(request.action)) + "\0"s;
    auto optional = [&](const std::string& field) {
        // An empty field adds two zero bytes, and "be brief" adds a one, the words and a zero, so
        // a field left out can't look like one that is set.
        text += field.empty() ? "\0\0"s : "\1"s + field + "\0"s;
    };
    text += request.agent + "\0"s;
    optional(request.instructions);
    text += request.message;
    // From here on, parts are added only when the request has them, each behind a zero byte and a
    // tag of its own: 1 for model and effort, 2 for the profile, 3 for the report rule. A request
    // without them ends with its message. Images and the call's id don't enter the number at all.
    if (!request.model.empty() || !request.effort.empty() || !request.profile.empty()) {
        text += "\0\1"s;
        optional(request.model);
        text += request.effort.empty() ? "\0"s : "\1"s + request.effort;
        if (!request.profile.empty()) text += "\0\2"s + request.profile;
    }
    if (request.report) text += "\0\3"s + std::string(tools::word(*request.report));
    return sha256_hex(text);
}

// Other text can also stand in a user message, so the kind alone doesn't prove a person. The
// author must be the user, the text must not be empty or marked as untrusted output, and the
// message that resumes a turn doesn't count.
bool is_persons(const UserMessage& message) {
    const bool from_person =
        message.kind == UserMessage::Kind::prompt ||
        (message.kind == UserMessage::Kind::steering && message.source == SteeringSource::user);
    return from_person && message.content.by == UserContent::By::user && !message.content.text.empty() &&
           !is_untrusted_output(message.content.text) && message != resuming_message();
}

// The place of the person's last message, if the agent has said nothing since; 0: it has.
size_t unanswered(const std::vector<ModelMessage>& messages) {
    // Goes backwards, with places counted from one so that 0 stays free for "none". An assistant
    // message with blank text, as one with nothing but tool calls has, is no answer: a person's
    // message followed by just that gives 1, and with words after it gives 0.
    for (size_t i = messages.size(); i > 0; --i) {
        if (auto* said = std::get_if<AssistantMessage>(&messages[i - 1]); said && !trim(said->text).empty())
            return 0;
        if (auto* user = std::get_if<UserMessage>(&messages[i - 1]); user && is_persons(*user)) return i;
    }
    return 0;
}

// The senders are gathered over all the mail, but whether a turn begins is decided by the first
// one alone. Without mail, no flag is set.
News news_of(const std::vector<sessions::Mail>& mail) {
    News news;
    for (const sessions::Mail& one : mail) {
        news.user |= one.from == SteeringSource::user;
        news.parent |= one.from == SteeringSource::parent_agent;
        news.subagent |= one.from == SteeringSource::mailbox || one.from == SteeringSource::plain;
    }
    news.begins_turn = !mail.empty() && mail.front().begins_turn();
    return news;
}

}  // namespace

// Takes no lock, so the caller must hold mutex_. Entries that are still being started are among
// the names.
Texts Team::names() const {
    Texts all;
    for (const EntryRef& entry : entries_) all.push_back(entry->spawn.agent);
    return all;
}

// Takes mutex_ itself, so it has to be called after the caller's own lock is gone, as status()
// does.
ToolOutput Team::unknown(const std::string& name) const {
    std::lock_guard lock(mutex_);
    return subagent_failure(
        {"child_unavailable", "No open subagent is named \"" + name + "\". " + open_members_text(names())});
}

// Runs for the main agent. The using enum makes message and status the names of actions in here,
// which is why the methods of those names are called through this.
Result<ToolOutput> Team::carry_out(const SubagentRequest& request, const RunningTurn& turn) {
    using enum SubagentRequest::Action;
    trace("subagent", "{} {}", word(request.action), request.agent.empty() ? "none" : request.agent);
    switch (request.action) {
        case message: return this->message(request, turn);
        case wait: return wait_for_news(turn);
        case status: return this->status(request.agent);
        case stop: return stop_named(request.agent, turn.cancel);
        case close: return close_named(request, turn.cancel);
        case approve:
        case deny: return answer_leave(request, turn);
    }
    // Reached just by a value outside the actions above.
    return fail("NotSupported");
}

// One action both starts and continues a subagent: a name that no entry has gets a new one, and
// any other name goes to the one that exists. The model is looked up first, so a wrong one is
// refused before an entry is made for it.
Result<ToolOutput> Team::message(const SubagentRequest& request, const RunningTurn& turn) {
    if (request.agent == tools::kParentAgent)
        return subagent_failure({"no_parent",
                                 "You have no parent agent, because you are the main agent. Say it in your "
                                 "reply to the user."});
    SubagentRequest wanted = request;
    if (!wanted.model.empty()) {
        auto model = find_model(turn, wanted.model);
        if (auto* refusal = std::get_if<SubagentRefusal>(&model)) return subagent_failure(*refusal);
        // From here on the request carries the name that was found, which send() compares with the
        // subagent's own and fingerprint() takes in.
        wanted.model = std::get<std::string>(std::move(model));
    }
    if (turn.cancel.requested()) return fail("Cancelled");

    EntryRef entry;
    {
        std::lock_guard lock(mutex_);
        if (ending_) return fail("Cancelled");
        // Lookup and insertion share one lock, so two calls with the same new name end up with one
        // entry instead of two.
        entry = find_named(wanted.agent);
        if (!entry) {
            // Entries that haven't started yet count too. With 255 there is room for one more;
            // with 256 there is none.
            if (entries_.size() >= kMostMembers)
                return subagent_failure(
                    {"host_failure",
                     "This session already has 256 open subagents, the most it holds. "
                     "Close one you are done with, or send a message to one that exists."});
            entry = std::make_shared<Entry>();
            entry->spawn.agent = wanted.agent;
            entries_.push_back(entry);
        }
    }
    // Taken after mutex_ is released, since getting hold of an entry can take as long as another
    // call works on it. An empty Hold has two possible reasons, so cancellation is asked about
    // first; what remains is an entry that is being closed.
    const Hold held(*this, entry, turn.cancel);
    if (!held && turn.cancel.requested()) return fail("Cancelled");
    if (!held)
        return subagent_failure({"child_closing",
                                 "The subagent is being closed and takes no message. Once it is gone, a "
                                 "message to its name starts a new one, or use another name."});
    // Asked only with the entry in hand, because it may have changed since the lookup.
    return held->is_new ? start_new(*held, wanted, turn) : send(*held, wanted, turn);
}

// Fills in the new entry, wakes its agent and gives it the first message. The entry is already in
// the list, so each way to fail has to take it out again, or its name would stay taken by a
// subagent that doesn't exist.
Result<ToolOutput> Team::start_new(Entry& entry, const SubagentRequest& request, const RunningTurn& turn) {
    std::vector<MemberInfo> idle;
    bool closed_by_user = false;
    auto profile = load_profile(home_.setup.workspace_root, request.profile);
    if (!profile) {
        forget(entry);
        return subagent_failure({"profile_unavailable", profile.error().text});
    }
    // Without words of its own, "agent" is a copy of who starts it.
    if (*profile && (*profile)->source == config::ProfileSource::built_in && home_.setup.profile)
        profile = home_.setup.profile;
    {
        // The entry can be seen by other calls since message() listed it, so its fields are
        // written under the lock.
        std::lock_guard lock(mutex_);
        entry.spawn.fingerprint = fingerprint(request);
        entry.spawn.profile = request.profile;
        entry.spawn.purpose = purpose_of(request.message);
        entry.spawn.call = request.call_id;
        // Without a rule in the request, the one with the value zero is taken. The cast needs both
        // enums to give a rule the same number.
        entry.spawn.report =
            static_cast<sessions::ChildReportRule>(request.report.value_or(tools::ReportRule()));
        entry.spawn.permission_mode = home_.access->now()->mode;
        entry.spawn.root.intent = persons_words(turn);
        // Recorded only when the request names a profile. A name that loads without a profile of
        // its own is noted as built in.
        if (!request.profile.empty())
            entry.spawn.started_with =
                *profile ? snapshot_of(**profile)
                         : sessions::ProfileSnapshot{.from = sessions::ProfileSnapshot::From::builtin};
        entry.profile = *profile;
        entry.route = turn.session.route;
        // Later lines win: the parent's model and effort are the start, the profile's replace
        // them, and the request's replace both. With "a" in the session, "b" in the profile and
        // "c" in the request, the subagent runs on "c"; without the request's, on "b".
        ModelChoice& model = entry.route.model;
        if (*profile && !(*profile)->model.empty()) model.model = (*profile)->model;
        if (*profile && (*profile)->effort) model.effort = *(*profile)->effort;
        if (!request.model.empty()) model.model = request.model;
        if (!request.effort.empty()) model.effort = request.effort;
        // Takes the name off the list of those that the user closed, so status() stops showing it
        // as closed, and remembers whether it was there for the answer.
        closed_by_user = std::erase(closed_by_user_, request.agent) > 0;
        // Collects the members that have nothing to do, so that the answer can mention them. Those
        // that are still new are left out.
        for (const EntryRef& other : entries_)
            if (!other->is_new && !other->working) idle.push_back(info(*other));
    }
    auto started = wake(entry, request.instructions, &turn.host);
    // The work needs the agent that wake() brings up, so it follows only when that went well.
    if (started) started = give_work(entry, request, turn);
    // Either step may have failed. The agent is let go before its entry leaves the list.
    if (!started) {
        let_go(entry);
        forget(entry);
        return subagent_failure(
            {"start_failed", did_not_start_text(request.agent, error_notice(started.error()))});
    }
    ToolOutput output =
        subagent_answer(sent_text(request.agent) + new_member_text(request.agent, closed_by_user, idle));
    output.result.subagent_started = true;
    return output;
}

// Takes the entry off the list and frees its name. The object lives on while somebody has an
// EntryRef, as message() does during start_new(), and gone tells such holders. Waiting calls are
// woken because their conditions may hold now.
void Team::forget(Entry& entry) {
    std::lock_guard lock(mutex_);
    entry.gone = true;
    ++version_;
    std::erase_if(entries_, [&](const EntryRef& one) { return one.get() == &entry; });
    changed_.notify_all();
}

// Marked as the parent's words, so that is_persons() doesn't take them for a person's.
UserContent Team::content_of(const SubagentRequest& request) {
    return {.text = request.message, .images = request.images, .by = UserContent::By::parent};
}

// A call that was cancelled meanwhile leaves none behind.
Result<void> Team::give_work(Entry& entry, const SubagentRequest& request, const RunningTurn& turn) {
    TRY(begin_work(entry, content_of(request)));
    // Looked at after the work has begun, so that a cancellation during begin_work() is caught as
    // well. The call still counts as a success; the worker ends the work.
    if (turn.cancel.requested()) entry.agent->worker().cancel_with_mail();
    return {};
}

// Goes one of two ways: an idle subagent is woken and begins new work with the message, and a busy
// one gets it into its running turn. What was fixed at its creation is checked first.
Result<ToolOutput> Team::send(Entry& entry, const SubagentRequest& request, const RunningTurn& turn) {
    const ModelChoice& model = entry.route.model;
    // An entry made without a profile counts as "main", so a later message that names "main" is no
    // change and passes.
    const std::string profile = entry.spawn.profile.empty() ? "main" : entry.spawn.profile;
    // Repeating a value that the subagent already has is allowed; only a different one is refused.
    if ((!request.model.empty() && request.model != model.model) ||
        (!request.effort.empty() && request.effort != model.effort) ||
        (!request.profile.empty() && request.profile != profile))
        return subagent_failure(kOverride);
    if (entry.working && !request.instructions.empty())
        return subagent_failure(
            {"child_busy",
             "The subagent is busy, and instructions can only be set while it is idle. "
             "Send the message again without instructions, or wait for its report and then "
             "send it with them."});
    // Set before the message goes out, so that the new rule is in place when the work ends.
    if (request.report) {
        std::lock_guard lock(mutex_);
        entry.spawn.report = static_cast<sessions::ChildReportRule>(*request.report);
    }
    if (!entry.working) {
        {
            // New work belongs to this call and to what the person wants now. A turn that is
            // already running keeps the call and the intent with which it began.
            std::lock_guard lock(mutex_);
            entry.spawn.root.intent = persons_words(turn);
            entry.spawn.call = request.call_id;
        }
        auto started = wake(entry, request.instructions, &turn.host);
        if (started) {
            // Asked again, because the subagent may be at work once it is awake. The message then
            // joins that turn instead of beginning another.
            started = entry.working ? deliver(entry, content_of(request)) : give_work(entry, request, turn);
        }
        if (started) return subagent_answer(sent_text(request.agent));
        // Unlike in start_new(), the entry isn't forgotten: the subagent stays listed, and another
        // message can try again. If it works by now, it is left alone.
        if (!entry.working) let_go(entry);
        return subagent_failure(
            {"start_failed", did_not_start_text(request.agent, error_notice(started.error()))});
    }
    auto sent = deliver(entry, content_of(request));
    // A full queue is told apart because the model can do something about it, while other errors
    // get one common answer.
    if (!sent && sent.error() == "QueueFull")
        return subagent_failure({"feedback_capacity", unread_limit_text(request.agent)});
    if (!sent)
        return subagent_failure(
            {"state_unavailable",
             "zelk could not reach the subagent's turn, so the message was not sent. Call "
             "status, then send it again."});
    if (!request.images.empty()) return subagent_answer(busy_text(request.agent));
    return subagent_answer(
        "Sent into the subagent's running turn. Its report arrives on its own when its work ends.", true);
}

// Returns on mail, on a turn that ended without a report, when nobody works any more, or when the
// turn is cancelled.
Result<ToolOutput> Team::wait_for_news(const RunningTurn& turn) {
    if (const size_t place = unanswered(turn.log.messages); place) {
        std::lock_guard lock(mutex_);
        // The start of the turn and the place in it identify the person's message. The exchange
        // stores the pair and compares it with the last one refused, so each message holds up one
        // wait: with place 5, the first call returns at once and the second one waits.
        const std::pair<int64_t, size_t> message{turn.counts.summary.started_at_ms, place};
        if (std::exchange(refused_wait_, message) != message)
            return subagent_answer(
                "You have not answered the user's message yet, so wait returned at once. Answer the user in "
                "text first, then call wait again if you still need a report.");
    }
    const auto inbox = home_.inbox;
    // A child of the turn's token: cancelling the turn ends the wait, but mail that ends the wait
    // doesn't cancel the turn.
    const Cancel woken = turn.cancel.child();
    // Set up before the inbox is looked at, so that mail which arrives in between still ends the
    // wait.
    const Cancel::Callback on_mail(inbox->news(), [&] { woken.request(); });
    std::unique_lock lock(mutex_);
    if (inbox->waiting().empty() && !is_busy()) return subagent_answer(kNobodyComes);
    // Written down before the wait, since whoever ends meanwhile no longer counts as working.
    Texts awaited;
    for (const EntryRef& entry : entries_)
        if (entry->working) awaited.push_back(entry->spawn.agent);
    // A turn that ends without a report brings no mail, so a change of this counter is what shows
    // it.
    const uint64_t silent = silent_ends_;
    // Lets go of subagents that wait for this agent in wait_for_parent(). Otherwise both sides
    // could wait for each other.
    parent_waits_ = true;
    changed_.notify_all();
    (void)wait_until(lock, changed_, {}, woken, [&] { return silent_ends_ != silent || !is_busy(); });
    parent_waits_ = false;
    lock.unlock();
    // Mail is looked for before cancellation, so news that is already here is reported even when
    // both came.
    if (const auto mail = inbox->waiting(); !mail.empty())
        return subagent_answer(news_text(news_of(mail)), awaited);
    if (turn.cancel.requested()) return fail("Cancelled");
    return subagent_answer(
        "A subagent's turn ended without a report. Call status to see where things stand, or wait again.",
        awaited);
}

// As long as its parent works, and doesn't wait for somebody itself.
Result<ToolOutput> Team::wait_for_parent(const ChildAgent& child, const RunningTurn& turn) {
    // As in wait_for_news(), mail ends the wait through a child token, and the turn's own token
    // tells afterwards whether it was cancelled.
    const Cancel woken = turn.cancel.child();
    const Cancel::Callback on_mail(child.inbox()->news(), [&] { woken.request(); });
    {
        std::unique_lock lock(mutex_);
        (void)wait_until(lock, changed_, {}, woken, [&] { return !parent_works_ || parent_waits_; });
    }
    if (const auto mail = child.inbox()->waiting(); !mail.empty())
        return subagent_answer(news_text(news_of(mail)));
    if (turn.cancel.requested()) return fail("Cancelled");
    return subagent_answer(kNobodyComes);
}

// An empty name asks for all members. Those that haven't started are passed over, so asking for
// one of them by name gives the refusal of unknown().
ToolOutput Team::status(const std::string& name) const {
    std::string text;
    Texts listed;
    auto add = [&](const std::string& line) { text += (text.empty() ? "" : "\n") + line; };
    {
        std::lock_guard lock(mutex_);
        for (const EntryRef& entry : entries_) {
            if (entry->is_new || (!name.empty() && entry->spawn.agent != name)) continue;
            add(status_line(info(*entry)));
            if (name.empty()) listed.push_back(entry->spawn.agent);
        }
        // A closed name is shown only while no open subagent has it again.
        for (const std::string& closed : closed_by_user_)
            if (!find_named(closed) && (name.empty() || closed == name))
                add(closed + ": closed by the user; a message to it starts a new one with no history");
    }
    if (text.empty() && !name.empty()) return unknown(name);
    return subagent_answer(text.empty() ? "No subagents yet." : text, listed);
}

ToolOutput Team::stop_named(const std::string& name, const Cancel& cancel) {
    const Hold held(*this, named(name), cancel);
    if (!held) return unknown(name);
    const Stopped stopped = stop_entry(*held, false);
    return subagent_answer(stopped_text(name, stopped.was_working, stopped.dropped));
}

// Closes one name or a list, one after another. A single unknown name is refused at once; in a
// list it is noted and the rest still get their turn.
ToolOutput Team::close_named(const SubagentRequest& request, const Cancel& cancel) {
    const bool one = request.agents.empty();
    const Texts names = one ? Texts{request.agent} : request.agents;
    std::string text;
    size_t closed = 0, unsaved = 0;
    for (const std::string& name : names) {
        const Hold held(*this, named(name), cancel);
        if (!held && one) return unknown(name);
        if (!held) {
            text += "No open subagent is named \"" + name + "\".\n";
            continue;
        }
        const auto ended = close_entry(*held, false);
        if (ended)
            text += closed_text(name, ended->was_working, ended->dropped);
        else
            text += "The close of " + name + " couldn't be saved, so it is still open.";
        closed += ended.has_value();
        unsaved += !ended;
        if (!one) text += "\n";
    }
    if (closed)
        text += one ? " A later message to " + request.agent + " starts a new one."
                    : "A later message to a closed name starts a new one.";
    // Anything less than all is a failure, but its text still says what was closed. Of three names
    // with one unknown, closed is 2, and the model reads about both closed ones and which are
    // still open.
    if (closed == names.size()) return subagent_answer(text);
    if (!one) {
        std::lock_guard lock(mutex_);
        text += (text.ends_with('\n') ? "" : "\n") + open_members_text(this->names());
    }
    // A close that couldn't be saved outranks an unknown name as the reason.
    return subagent_failure({unsaved ? "close_not_saved" : "child_unavailable", text});
}

// An approval is worth what a call of the parent itself would be: its rules decide, and where they would ask
// a person, the person is asked.
Result<ToolOutput> Team::answer_leave(const SubagentRequest& request, const RunningTurn& turn) {
    using Choice = policy::ApprovalAnswer::Choice;
    const std::string& name = request.agent;
    // The id is copied, so the entry needn't be held while a person thinks. It is empty for a
    // subagent that hasn't got one yet, which is treated as unknown.
    std::string id;
    {
        std::lock_guard lock(mutex_);
        if (const EntryRef entry = find_named(name)) id = entry->id;
    }
    if (id.empty()) return unknown(name);
    const auto waiting = questions(id);
    if (waiting.empty()) return subagent_answer(name + " has no approval request waiting.");
    // Only the first waiting question is dealt with. Its number makes sure that the answer at the
    // end can't go to another one.
    const uint64_t question = waiting.front().number;
    policy::ApprovalRequest wanted = std::get<policy::ApprovalRequest>(*waiting.front().asked);
    const std::string described = name + "'s request: " + asked_action(wanted);

    // Begins as a refusal, so an approval needs a branch below that says so.
    policy::ApprovalAnswer answer{.choice = Choice::deny, .note = {}, .refusal = request.message};
    std::string text = "Refused " + described + ".";
    if (request.action == SubagentRequest::Action::deny) {
        if (answer.refusal.empty()) answer.refusal = "Your parent refused this request.";
    } else {
        auto refuse = [&](std::string_view why) {
            answer.refusal = why;
            text = "Refused " + described + ". Your permissions did not allow it: " + std::string(why);
        };
        // The parent's current access decides, by its rules alone at first. Only a verdict that
        // calls for a review goes on to the reviewer.
        auto verdict = policy::judge(wanted.action, *home_.access->now(), {.rules_only = true}, turn.cancel);
        if (verdict && verdict->review)
            verdict = turn.reviews->review(turn, wanted.action, nullptr, turn.cancel);
        // Without a verdict the request is refused rather than left waiting, unless the turn
        // itself was cancelled.
        if (!verdict) {
            if (turn.cancel.requested()) return fail("Cancelled");
            trace("subagent", "no verdict on {}: {}", described, verdict.error().name);
            answer.refusal =
                "zelk could not check this request against your parent's permissions, so it was refused.";
            text = "Refused " + described + ". zelk cannot check it against your permissions here.";
        } else if (verdict->decision == policy::Verdict::Decision::run) {
            // Allows this one request; a lasting approval can come just from the person.
            answer.choice = Choice::once;
        } else if (verdict->decision == policy::Verdict::Decision::refuse) {
            const auto words = policy::outcome_words(verdict->outcome, wanted.action.tool, verdict->review);
            // The most specific words win: advice, then the verdict's message, then the general
            // ones for the outcome.
            refuse(!verdict->advice.empty()    ? std::string_view(verdict->advice)
                   : !verdict->message.empty() ? std::string_view(verdict->message)
                                               : words.message);
        } else {
            tell_missing_reviewer(turn, *verdict);
            wanted.subagent = name;
            wanted.asked_by_rule = verdict->asked_by_rule;
            // Whoever answers first counts: the person may do so where the subagent is shown.
            const Cancel over = turn.cancel.child();
            // Stays unrequested if no awake agent has the id. Otherwise it is requested once the
            // question is settled elsewhere, which withdraws the one shown here.
            Cancel answered;
            each_awake([&](ChildAgent& agent) {
                if (agent.id() == id) answered = agent.until_answered(question);
            });
            const Cancel::Callback on_answer(answered, [&] { over.request(); });
            auto said = turn.host.approve(wanted, over);
            if (turn.cancel.requested()) return fail("Cancelled");
            if (said && said->choice != Choice::permission_required)
                answer = *std::move(said);
            else if (!answered.requested())
                refuse("nobody is there who could allow it.");
        }
        const bool allowed = answer.choice == Choice::once || answer.choice == Choice::always;
        // A person may have refused, so the text changes only for a real approval.
        if (allowed) text = "Allowed " + described + ".";
    }
    if (!this->answer(id, question, answer)) return subagent_answer(described + " is no longer waiting.");
    return subagent_answer(text);
}

// The counterpart of carry_out() for subagents: anything but waiting and writing to "parent" is
// refused.
Result<ToolOutput> Team::call_of(ChildAgent& child, const SubagentRequest& request, const RunningTurn& turn) {
    if (request.action == SubagentRequest::Action::wait) return wait_for_parent(child, turn);
    if (request.action != SubagentRequest::Action::message || request.agent != tools::kParentAgent)
        return subagent_failure(kNotTheirs);
    auto sent = tell_parent(child, request.message);
    if (sent) return subagent_answer("Sent to your parent. It arrives as your message, never as the user's.");
    if (sent.error() == "QueueFull")
        return subagent_failure(
            {"queue_full",
             "Your parent already has 64 messages from its subagents waiting, the most it "
             "holds. Put the rest in your final reply."});
    return subagent_failure(
        {"no_parent", "Your parent cannot take a message now. Put it in your final reply instead."});
}

// Puts a framed message from the subagent into its parent's inbox, for call_of() and for the notes
// that ChildAgent sends on its own. An error of the inbox, such as a full queue, goes back to the
// caller.
Result<void> Team::tell_parent(ChildAgent& child, std::string text) {
    if (ending_) return fail("Cancelled");
    SubagentMessage message{
        .agent = child.name(), .child_id = child.id(), .text = std::move(text), .user_typed = child.typed()};
    {
        std::lock_guard lock(mutex_);
        const EntryRef entry = find(child.id());
        message.started_by_user = entry && entry->spawn.by == sessions::ChildStarter::user;
    }
    sessions::Mail mail{.from = SteeringSource::mailbox, .skills = {}, .ref = {}, .sender = child.id()};
    mail.content.text = framed(message, most_words());
    mail.content.by = UserContent::By::child;
    // The same text from the same sender is not queued twice while the first one waits, and the
    // caller is told of success. Once that one has been taken out, the text can be sent again.
    for (const sessions::Mail& other : home_.inbox->waiting())
        if (other.sender == mail.sender && other.content.text == mail.content.text) return {};  // it is there
    TRY(home_.inbox->post(std::move(mail), home_.store != nullptr));
    return {};
}

}  // namespace zelk::agent
