/*
 * Ties one agent to what its tab shows and to what the person types. An opened tab either owns its
 * work through `work_` or follows a team's subagent through `child_`; `agent_` points at whichever
 * it is, and many methods tell the two apart by whether `work_` is set. Events wake take_events,
 * and take() updates status, queue and counters before it passes each event to the transcript.
 * Prompts go the other way, through submit(), which begins a turn or posts to the one that runs.
 * When the agent rests, a timer and background jobs reduce what is kept in memory.
 */
#include "engine/tui/app/agent_tab.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/error_words.h"
#include "base/process/heap.h"
#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/agent/session_title.h"
#include "engine/config/active_settings.h"
#include "engine/config/profiles/profile.h"
#include "engine/conversation/image.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/mcp/tool_identities.h"
#include "engine/tools/wording/call_subject.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/start_notices.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/transcript/whole_conversation.h"

namespace zelk::tui {

constexpr int64_t kIdleMs = 60'000;  // from then on an agent that rests has its conversation on disk
// The first limit is checked after each turn, the second once a resting agent's conversation is on
// disk.
constexpr size_t kMostBytes = 8 << 20, kIdleBytes = 512 << 10;  // of a transcript

// The prompt exists before any session does. That is why its callbacks test `session_`: until
// open() they offer the workspace as the only folder, and no skills.
AgentTab::AgentTab(Face& face)
    : events_(face.loop, [this] { take_events(); }),
      way_(face.loop,
           [this] {
               // The successor is moved out before it is called, so it runs once and may itself
               // arrange for another.
               if (auto successor = std::exchange(successor_, nullptr)) successor();
           }),
      idle_(face.loop, [this] { rest(); }),
      jobs_(face.loop),
      choosing_(face.loop),
      opening_(face.loop),
      prompt_(
          jobs_, face.workspace,
          [this, &face] { return session_ ? session_->access->now()->folders : std::vector{face.workspace}; },
          {.words =
               [&face](const CommandEntry& command) {
                   return command.words ? command.words(face) : std::vector<PaletteWord>();
               },
           .offered = [&face](const CommandEntry& command) { return is_offered(command, face); }},
          {.catalog = [this] { return session_ ? session_->workshop.skills : nullptr; },
           .wake = [&loop = face.loop] { loop.post([] {}); }}) {
    const auto now = face.settings->now();
    prompt_.composer().use_history(now->settings.prompt_history);
    prompt_.palette().show_sections(now->settings.slash_menu_categories);
}

void AgentTab::open(agent::PreparedSession prepared, const History& shown, uint64_t begin) {
    // `work_` owns the agent and `agent_` merely points into it, so the two have to be set and
    // cleared together.
    work_ = std::make_unique<AgentWork>(std::move(prepared.session));
    agent_ = work_.get();
    events_.watch(agent_->event_fd());
    const auto now = work_->worker().session();
    const agent::AgentSession& session = *now;
    // The tab keeps a copy of the session without its dialogue. Holding the history here would
    // keep it in memory after the worker has put it aside; session_now() is the way to the current
    // one.
    auto opened = std::make_shared<agent::AgentSession>(session);
    opened->dialogue = {};
    session_ = std::move(opened);
    provider_ = session.route.provider;
    store_ = session.store;
    queue_.open(agent_, store_);
    session_id_ = session.setup.session_id;
    title_ = agent::names_nothing(prepared.loaded.title) ? std::string() : prepared.loaded.title;
    model_ = session.route.model;
    used_ = !session.dialogue.history.empty();
    // Turns that were compacted away still count: 3 turns behind a summary that removed 12 make
    // 15.
    turns_ = static_cast<size_t>(std::ranges::count_if(
        session.dialogue.history, [](const auto& entry) { return std::holds_alternative<Turn>(*entry); }));
    for (const auto& entry : session.dialogue.history)
        if (const auto* summary = std::get_if<CompactedSummary>(entry.get()))
            turns_ += summary->removed_turns;
    // A session without a store, or a setting that can't be read, counts as no remembered tools.
    const auto remembered = store_ ? store_->get(sessions::SessionSettingKey::tool_identities)
                                   : Result<std::string>(std::string());
    transcript_.set_tools(tools::with_remembered(session.setup.tools, remembered.value_or(std::string())),
                          session.setup.workspace_root, session.store);
    // The history made for showing is preferred; the dialogue itself is loaded only when there is
    // none.
    if (used_) shown.empty() ? transcript_.load(session.dialogue.history) : transcript_.load(shown, begin);
    // `used_` guards back(), which must not be called on an empty history. The last entry may be a
    // summary instead of a turn, and then there is nothing to go on with.
    const auto* last = used_ ? std::get_if<Turn>(session.dialogue.history.back().get()) : nullptr;
    broken_off_ = prepared.loaded.broken_off && last;
    if (broken_off_) {
        broken_prompt_ = last->user;
        // The notice is only for turns that wait for the person. One with a recovery goes on by
        // itself at the end of this method.
        if (session.dialogue.recovery.empty()) transcript_.add_notice("press enter to go on with it");
    }
    for (const std::string& note : prepared.notes) transcript_.add_notice(note);
    if (!prepared.credential_trouble.empty())
        transcript_.add_notice(Notice{.tone = Notice::Tone::warning,
                                      .title = "auth",
                                      .text = std::move(prepared.credential_trouble),
                                      .extra = {}});
    // New images are numbered after those in the history, so that two don't share a number.
    prompt_.composer().number_images_from(conversation::next_image_id(session.dialogue.history));
    models_.ask();
    if (session.workshop.skills) session.workshop.skills->look();
    // A turn that only waited, for the network or a limit, goes on waiting.
    if (broken_off_ && !session.dialogue.recovery.empty()) resume();
    // Armed here as well, so a session that is opened and left alone is put aside like one that
    // had a turn.
    idle_.at(Deadline::in_ms(kIdleMs));
}

// The parent must have been opened, as its session is read here. `work_` stays null, which keeps
// this tab from saving, compacting or resting the agent.
void AgentTab::open(TeamMember child, const AgentTab& parent, const agent::Team::Member& member) {
    child_ = std::move(child);
    agent_ = &*child_;
    queue_.open(agent_, {});
    events_.watch(agent_->event_fd());
    auto session = std::make_shared<agent::AgentSession>();
    session->setup = parent.session_->setup;
    session->settings = parent.session_->settings;
    session->access = parent.session_->access;
    session->hooks = parent.session_->hooks;
    // An inbox of its own: with the parent's, take() would judge whether the subagent's turn is
    // over by the parent's mail.
    session->inbox = std::make_shared<sessions::Inbox>();
    session_ = std::move(session);
    provider_ = parent.provider_;
    session_id_ = child_->id;
    title_ = child_->purpose;
    model_ = member.model;
    // A member that has already ended brings its outcome along. Whatever is neither completed nor
    // failed counts as interrupted.
    if (member.outcome) {
        using Outcome = agent::TurnEnd::Outcome;
        last_outcome_ = *member.outcome == agent::ChildOutcome::completed ? Outcome::completed
                        : *member.outcome == agent::ChildOutcome::failed  ? Outcome::failed
                                                                          : Outcome::interrupted;
    }
    used_ = true;
    transcript_.set_tools(session_->setup.tools, session_->setup.workspace_root);
}

void AgentTab::show(const agent::SavedChild& saved) {
    // A model that open() already set is kept.
    if (model_.model.empty()) model_ = saved.model;
    transcript_.load(saved.last_turns, saved.begin);
}

std::unique_ptr<AgentWork> AgentTab::take_work() {
    // The descriptor is no longer watched and the queue lets go of the agent before the work moves
    // to the caller. Otherwise they could still reach an agent that this tab no longer owns. A
    // subagent's tab returns null.
    events_.watch(-1);
    if (work_) queue_.open(agent_ = nullptr, {});
    return std::move(work_);
}

std::shared_ptr<const agent::AgentSession> AgentTab::session_now() const {
    // For a subagent this is the tab's own session, which has no dialogue.
    return work_ ? work_->worker().session() : session_;
}

Result<void> AgentTab::save() const {
    // An unused session has nothing worth keeping, and a subagent isn't saved from its own tab;
    // both count as success.
    if (!used_ || child_) return {};
    if (!store_ || session_now()->store_failed) return fail("SessionPersistenceUnavailable");
    return store_->save();
}

std::string AgentTab::excerpt() const {
    const auto now = session_now();
    // With the dialogue on disk, its history can't be read here, so the excerpt that rest() took
    // beforehand is used.
    return now->dialogue.on_disk ? excerpt_ : agent::title_excerpt(now->dialogue.history);
}

std::string AgentTab::profile() const {
    return session_->setup.profile ? session_->setup.profile->name : std::string();
}

void AgentTab::stop_jobs() {
    for (Jobs* jobs : {&jobs_, &choosing_, &opening_}) jobs->stop();
}

void AgentTab::take_events() {
    if (!is_open()) return;
    for (const agent::SessionEvent& event : agent_->take_events()) take(event);
    active_ms_ = monotonic_ms();
}

void AgentTab::take(const agent::SessionEvent& event) {
    // A state without a message means that the trouble is over.
    if (auto* state = std::get_if<agent::TurnState>(&event))
        status_.trouble = state->message.empty() ? std::nullopt : std::optional(*state);
    if (auto* phase = std::get_if<agent::TurnPhase>(&event)) {
        status_.phase = *phase;
        queue_.delivered();  // the turn is on disk by now
        used_ = true;
    }
    // Set when a wait starts, and cleared by the next activity of a subagent call that is anything
    // else.
    if (const auto* activity = std::get_if<agent::ToolActivity>(&event);
        activity && activity->call.name == "subagent")
        status_.waits_for_team = activity->stage == agent::ToolActivity::Stage::started &&
                                 tools::subject_of(activity->call).action == "wait";
    if (const auto* held = std::get_if<agent::PromptHeld>(&event)) {
        // Only what a person wrote is held back, as only that could be given back to them.
        if (held->prompt.by == UserContent::By::user) queue_.hold_back(held->prompt);
        status_ = {.started_ms = monotonic_ms(), .trouble = {}};
        running_ = true;
    }
    if (const auto* begun = std::get_if<agent::PromptBegun>(&event)) {
        (void)queue_.release();
        // The preview comes from the first prompt and then stays. What the model gets is shown
        // ahead of it, if no turn came before.
        if (preview_.empty()) {
            if (turns_ == 0 && !child_) transcript_.apply(model_gets(*session_, model()));
            preview_ = one_line(begun->prompt.text, 60);
        }
        // Replaced by later prompts until one says something that could name the session. At most
        // 16 KiB are kept, cut between characters.
        if (agent::names_nothing(first_prompt_) && !begun->refused)
            first_prompt_ = utf8_prefix(begun->prompt.text, 16 << 10);
        told_by_person_ = begun->prompt.by == UserContent::By::user;
        status_ = {.started_ms = monotonic_ms(), .trouble = {}};
        running_ = true;
        broken_off_ = idles_ = false;
    }
    if (auto* end = std::get_if<agent::TurnEnd>(&event)) {
        last_outcome_ = end->outcome;
        ++turns_;
        std::vector<UserContent> back = std::exchange(stopped_too_, {});
        // The unrecorded prompt was written before those that cancel() took back, so it goes in
        // front. If the person has begun to type, it stays out of the composer.
        if (end->unrecorded && prompt_.composer().empty()) back.insert(back.begin(), *end->unrecorded);
        for (const UserContent& prompt : back) bring_back(prompt);
        queue_.keep(back);
        // Remembers the text that found no login, as the composer holds it after the prompts came
        // back.
        if (end->error && *end->error == "MissingCredentials") unanswerable_ = prompt_.composer().text();
        // Asks again when the two disagree: a turn that completed although a sign-in seemed
        // needed, or one that didn't although none was.
        if (work_ && (end->outcome == agent::TurnEnd::Outcome::completed) == models_.offered().needs_sign_in)
            models_.ask();  // the login may have ended or come back meanwhile
    }
    // People type on as soon as they see a turn's end. More may have been begun since the worker said that it
    // rests.
    const bool over = std::holds_alternative<agent::TurnEnd>(event)  ? session_->inbox->waiting().empty()
                      : std::holds_alternative<agent::AtRest>(event) ? agent_->at_rest()
                                                                     : false;
    // A turn's end with mail still waiting doesn't clear the status, since the next turn is about
    // to begin.
    if (over) {
        running_ = false;
        status_ = {};
    }
    if (std::holds_alternative<agent::AtRest>(event) && work_) {
        // Once the conversation is on disk the transcript can shrink as well. Before that the
        // timer is armed, unless rest() has already run since the last prompt.
        if (session_now()->dialogue.on_disk)
            shorten_transcript(kIdleBytes);
        else if (!idles_)
            idle_.at(Deadline::in_ms(kIdleMs));
    }
    if (auto* update = std::get_if<agent::TokenUpdate>(&event)) {
        status_.input_tokens = update->tokens.input_tokens;
        status_.output_tokens = update->tokens.output_tokens;
        // A window that is missing or 0 leaves the last known use in place, so a share of it can
        // be worked out without dividing by zero.
        if (update->context_tokens && update->context_window.value_or(0))
            context_use_ = {*update->context_tokens, *update->context_window};
    }
    if (auto* compaction = std::get_if<agent::ContextCompaction>(&event)) {
        using State = agent::ContextCompaction::State;
        if (compaction->state == State::started) {
            status_.compacting_since_ms = monotonic_ms();
            status_.notes_percent.reset();
        }
        // Noting is a part of compacting, so the percentage is reset at the start and moves only
        // in this state.
        if (compaction->state == State::noting) status_.notes_percent = compaction->percent;
        status_.compacting = compaction->state == State::started || compaction->state == State::noting;
        if (compaction->state == State::done) context_use_ = {};  // the next answer tells
    }
    // The transcript comes after the fields above, so whatever it shows goes with the state that
    // the event led to.
    transcript_.apply(event);
    // Measured after the event was applied, when the transcript has all of the turn.
    if (std::holds_alternative<agent::TurnEnd>(event) && transcript_.memory() > kMostBytes)
        shorten_transcript(kMostBytes);
}

void AgentTab::follow_composer() {
    // An emptied composer takes back prompts that never reached the agent. While a turn runs they
    // stay, because they may still be delivered.
    if (queue_.has_undelivered() && !running_ && prompt_.composer().empty()) queue_.withdraw_undelivered();
}

// Nobody has asked for anything in a while: what is on disk needn't be here as well.
void AgentTab::rest() {
    // A turn may have begun since the timer was set.
    if (running_ || !work_) return;
    idles_ = true;
    // The excerpt has to be taken before put_aside(), while the history can still be read.
    excerpt_ = excerpt();
    work_->worker().put_aside();
}

// What lies far above is in the log, from where ctrl+o reads it.
void AgentTab::shorten_transcript(size_t most_bytes) {
    // Only what can be read back from the log may be dropped here.
    if (!store_ || store_->kept_by_host()) return;
    // A transcript within the limit isn't read again, but the job goes on to give back free
    // memory.
    const bool long_one = transcript_.memory() > most_bytes;
    (void)jobs_.start("shorten", [this, store = store_, long_one](const Cancel& cancel) -> Jobs::Done {
        // The job reads the log and the function it returns changes the transcript. That checks
        // `running_` again, because a turn that began meanwhile has added rows which the turns
        // just read don't have.
        return [this, last = long_one ? read_last_turns(*store, 0, cancel) : LastTurns()] {
            if (!running_ && !last.turns.empty()) transcript_.keep_last(last.turns, last.begin);
            (void)jobs_.start("heap", [](const Cancel&) -> Jobs::Done {
                give_back_free_memory();
                return {};
            });
        };
    });
}

void AgentTab::stay() {
    if (work_) work_->worker().rest(false);
}

void AgentTab::hold() {
    if (work_) work_->worker().rest();
}

void AgentTab::make_way(std::function<void()> f) {
    // With a successor at hand, a running turn is shown as interrupted at once. Its events are no
    // longer watched, or its real end would be shown a second time.
    if (running_ && f) {
        events_.watch(-1);
        transcript_.apply(agent::TurnEnd{.outcome = agent::TurnEnd::Outcome::interrupted});
        running_ = false;
        status_ = {};
    }
    // An empty function withdraws a successor that was waiting: the timer still fires, but finds
    // nothing to call.
    successor_ = std::move(f);
    way_.at(Deadline::in_ms(0));  // once that was painted
}

void AgentTab::resume() { start({.resumes = true, .prompt = std::move(broken_prompt_), .skills = {}}); }

void AgentTab::compact() {
    if (!work_ || running_) return;
    // The worker may refuse, and then the tab must not count as running.
    if (!work_->worker().compact())
        return transcript_.add_notice("Compaction was not started. Try /compact again.");
    running_ = true;
    status_ = {.started_ms = monotonic_ms(), .trouble = {}};
}

void AgentTab::bring_back(const UserContent& prompt) {
    prompt_.composer().put_back(prompt);
    prompt_.changed();
    // Kept to recognise text that came back rather than being typed; submit() clears it.
    returned_ = prompt_.composer().text();
}

void AgentTab::submit(UserContent prompt) {
    returned_.clear();
    // Before the tab is open there is no agent, so the prompt waits in the queue.
    if (!agent_) return queue_.hold({.prompt = std::move(prompt)});
    queue_.deliver();
    // A subagent, or a turn that is under way, gets the prompt posted to it. It counts as
    // delivered only if the agent accepted it.
    if (!work_ || running_) {
        if (Texts skills = prompt_.skills().called(prompt.text);
            agent_->post(std::move(prompt), std::move(skills)))
            queue_.delivered();
        return;
    }
    // The skills are looked up first, since the prompt is moved away below.
    Texts skills = prompt_.skills().chosen(prompt.text);
    if (session_->hooks && session_->hooks->on())
        queue_.save(prompt);  // it may be long before its turn has it
    start({.prompt = std::move(prompt), .skills = std::move(skills)});
}

UnsentPrompts AgentTab::leave() {
    if (child_) return queue_.unsent();  // its team ends it
    // The queue is brought in line with the composer first, so that a prompt the person deleted
    // isn't counted as unsent.
    follow_composer();
    if (work_) work_->worker().rest();
    stop();
    UnsentPrompts unsent = queue_.unsent();
    // Prompts that cancel() took back and no turn's end has returned yet are in no queue. Those
    // with an input id count as kept, the others as lost.
    for (const UserContent& prompt : stopped_too_) ++(prompt.input_id ? unsent.kept : unsent.lost);
    if (!used_)
        unsent.lost += std::exchange(unsent.kept, 0);  // no session is left for them to come back with
    return unsent;
}

void AgentTab::start(agent::PromptBegun begun) {
    // Needs `work_`, so it is not for a subagent's tab. A refusal leaves the status as it was and
    // only adds a notice.
    if (auto started = work_->worker().begin(std::move(begun)); !started)
        return transcript_.add_notice(
            Notice{.tone = Notice::Tone::error,
                   .title = {},
                   .text = "The turn can't start: " + error_notice(started.error().name),
                   .extra = {}});
    // Set before the worker's first event arrives, so a second prompt sent right away is posted to
    // this turn instead of starting another.
    status_ = {.started_ms = monotonic_ms(), .trouble = {}};
    running_ = true;
    broken_off_ = false;
}

void AgentTab::stop() {
    if (!running()) return;
    // needs_person() looks at this flag, so a turn that is being stopped asks for nobody's help.
    status_.stopping = true;
    agent_->stop();
}

void AgentTab::cancel() {
    // No turn will hold a prompt that hooks still hear: what waits behind it was written to follow it.
    if (work_ && running() && queue_.holds_back())
        for (const sessions::Mail& mail : session_->inbox->waiting())
            if (auto back =
                    mail.from == SteeringSource::user ? session_->inbox->take(mail.number) : std::nullopt)
                stopped_too_.push_back(std::move(back->content));
    stop();
}

void AgentTab::help(sessions::SteeringDecision::Kind how) {
    if (agent_) agent_->help({.kind = how});
}
void AgentTab::retry() { help(sessions::SteeringDecision::Kind::retry); }
void AgentTab::close_sign_in() { help(sessions::SteeringDecision::Kind::sign_in_closed); }

std::vector<AgentTab::Question> AgentTab::take_new_questions() {
    std::vector<Question> questions = this->questions();
    // Relies on the questions being in ascending order of their numbers. After number 3, a list of
    // 3, 4 and 5 returns 4 and 5, and 5 becomes the new mark.
    std::erase_if(questions, [&](const Question& question) { return question.number <= last_question_; });
    if (!questions.empty()) last_question_ = questions.back().number;
    return questions;
}

void AgentTab::show_held_calls() {
    std::vector<std::string> calls;
    if (running_)
        for (const Question& question : questions())
            if (const auto* wanted = std::get_if<policy::ApprovalRequest>(&*question.asked))
                calls.push_back(wanted->action.call_id);
    // The list is passed on even if it is empty, as when no turn runs.
    transcript_.hold(calls);
}

bool AgentTab::needs_person() const {
    return running() && !status_.stopping && status_.trouble &&
           status_.trouble->state == agent::TurnState::State::need_user;
}

bool AgentTab::takes_model() {
    // A subagent can change its model only between tries; for the tab's own agent there is no such
    // limit.
    if (!child_ || between_tries()) return true;
    transcript_.add_notice("A subagent keeps the model that it was started with.");
    return false;
}

void AgentTab::set_model(ModelChoice model) {
    model_ = std::move(model);
    if (agent_) agent_->choose(model_);
    // Read back from the worker after the choice, because the model may have brought another
    // provider with it.
    if (work_) provider_ = work_->worker().session()->route.provider;
}

void say(AgentTab& tab, Notice::Tone tone, std::string_view about, std::string_view text,
         std::string_view extra) {
    tab.transcript().add_notice(Notice{
        .tone = tone, .title = std::string(about), .text = std::string(text), .extra = std::string(extra)});
}

}  // namespace zelk::tui
