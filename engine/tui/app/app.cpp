#include "engine/tui/app/app.h"

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <optional>
#include <utility>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/process/crash_record.h"
#include "base/process/environment.h"
#include "base/process/live_children.h"
#include "base/sync/deadline.h"
#include "base/sync/input_loop.h"
#include "base/sync/thread.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/config/active_settings.h"
#include "engine/config/words.h"
#include "engine/conversation/attach_image.h"
#include "engine/tools/files/prepare_change.h"
#include "engine/tui/accounts/account_commands.h"
#include "engine/tui/accounts/account_desk.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/bring_back.h"
#include "engine/tui/app/cards.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/features.h"
#include "engine/tui/app/full_access.h"
#include "engine/tui/app/impatience.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/app/paster.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/app/shortcut_keys.h"
#include "engine/tui/app/start_notices.h"
#include "engine/tui/app/team_tabs.h"
#include "engine/tui/app/themes.h"
#include "engine/tui/commands/agent_commands.h"
#include "engine/tui/commands/beside_commands.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/commands/copy.h"
#include "engine/tui/commands/image_commands.h"
#include "engine/tui/commands/keys.h"
#include "engine/tui/commands/model_commands.h"
#include "engine/tui/commands/session_commands.h"
#include "engine/tui/control/control_desk.h"
#include "engine/tui/control/pane_reports.h"
#include "engine/tui/diagnostics/exit_times.h"
#include "engine/tui/diagnostics/report_commands.h"
#include "engine/tui/hooks/hook_desk.h"
#include "engine/tui/input/key_decoder.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/screen/screen.h"
#include "engine/tui/screen/tape.h"
#include "engine/tui/updates/relaunch.h"
#include "engine/tui/view/branch.h"
#include "engine/tui/view/footer.h"
#include "engine/tui/view/layer.h"
#include "engine/tui/view/pressed_keys.h"

namespace zelk::tui {
namespace {

constexpr int64_t kCancelWindowMs = 1001;  // a second escape cancels the turn
constexpr int64_t kClearWindowMs = 501;    // a second escape drops what was written
constexpr int64_t kExitWindowMs = 3000;    // a second ctrl+c ends the program
constexpr int64_t kTurnBudgetMs = 1000;    // for the running turns to end
constexpr int64_t kExitBudgetMs = 1250;    // for that and all else
constexpr int64_t kHooksBudgetMs = 1500;   // for what hooks do at a session's end, besides
constexpr int64_t kLastWordsMs = 100;      // of which for what they still say on the screen
constexpr int64_t kPanesMs = 250;
constexpr int64_t kStopNoticeMs = 300;
constexpr int kLongStopNotice = 39, kShortStopNotice = 14;  // columns

using Selector = sessions::SessionSelector;

// What the command line asked for; nothing for a new session.
std::optional<Selector> selector_of(const config::LaunchOptions& launch, const std::string& workspace) {
    using Target = config::ResumeTarget::Kind;
    if (!launch.resume) return std::nullopt;
    return Selector{.kind = launch.resume->kind == Target::continue_latest
                                ? Selector::Kind::continue_last
                                : Selector::Kind::latest_in_workspace,
                    .workspace = workspace,
                    .host = Surface::interactive};
}

// One thread draws and takes keys; it never waits for anything but what its loop brings. The session opens
// while the first frame is there to be typed into.
class App {
public:
    // What the version before this one left, where this process goes on for it.
    struct Left {
        std::vector<LeftAgent> agents;
        std::optional<ControlDesk::Handoff> control;
    };
    App(std::unique_ptr<Screen> screen, std::shared_ptr<config::ActiveSettings> settings,
        const config::LaunchOptions& launch, Left left)
        : screen_(std::move(screen)),
          settings_(std::move(settings)),
          launch_(launch),
          left_(std::move(left)) {
        agents_.add(std::make_unique<AgentTab>(face_));
        screen_->set_title(window_title(face_.workspace));
        typed_.watch(screen_->in_fd());
        told_.watch(screen_->event_fd());
        if (launch_.resume) return;
        for (Notice& notice : start_notices(*settings_->now(), face_.workspace, false))
            agents_.shown().transcript().add_notice(std::move(notice));
    }

    Result<int> run() {
        if (launch_.prompt) agents_.shown().submit({.text = *launch_.prompt, .work_id = {}, .images = {}});
        if (left_.control)
            face_.kept<ControlDesk>().open(std::move(left_.control->root), std::move(left_.control->key));
        if (!left_.agents.empty())
            bring_back_left(face_, left_.agents);
        else if (launch_.resume && launch_.resume->kind == config::ResumeTarget::Kind::picker)
            open_session_menu(face_);
        else if (launch_.resume && launch_.resume->kind == config::ResumeTarget::Kind::session_id)
            open_named_session(face_, launch_.resume->text);
        else
            open_agent(face_,
                       {.saved = selector_of(launch_, face_.workspace), .replaces = agents_.shown_id()});
        open_others();
        features_ = start_features(face_);
        report_crashes(face_);
        lay_out();
        serve();
        return end();
    }

private:
    void open_others() {
        constexpr uint64_t kMost = 256;  // each has its threads and its files
        const uint64_t wanted = instances_wanted(), started = std::min(wanted, kMost);
        for (uint64_t i = 1; i < started; ++i) open_agent(face_, {.behind = true});
        if (started < wanted)
            say("instances", fmt::format("Started {} of {} zelk instances", started, wanted),
                Notice::Tone::error);
    }
    uint64_t instances_wanted() const {
        if (launch_.flags.instances) return *launch_.flags.instances;
        return std::max<uint64_t>(config::parse_count(trim(test_switch(TestSwitch::instances))).value_or(1),
                                  1);
    }

    void serve() {
        const InputLoop loop;
        while (!face_.exit) {
            if (screen_->wants_paint()) lay_out();
            if (dirty_) paint();
            if (!take_what_comes()) return;
            follow();
        }
    }

    // Waits for whatever comes first and takes it in; false when nobody is at the terminal any more.
    bool take_what_comes() {
        written_.watch(screen_->busy() ? screen_->out_fd() : -1, POLLOUT);
        loop_.wait(screen_->has_input() ? Deadline::in_ms(0)
                                        : keys_.due().or_earlier(pressed_.due()).or_earlier(screen_->due()));

        if (screen_->resized()) lay_out();
        if (screen_->asked_to_end()) return false;
        if (screen_->is_shown(painted_)) layers_.reached_terminal();
        auto bytes = screen_->read();
        if (!bytes) return false;
        for (const Key& key : keys_.read(*bytes)) take(key);
        for (const Key& key : keys_.pause()) take(key);
        if (pressed_.due().passed()) {
            pressed_.pause();
            took_keys();
        }
        if (screen_->busy() && !screen_->write_more()) return false;
        paster_.read_terminal();
        take_pasted();
        while (loop_.run_next()) {
            if (prompt().take_early_enter()) take({Key::Kind::enter});
            take_pasted();
            layers_.sweep();
            dirty_ = true;
        }
        return true;
    }

    // What follows from that, whatever it was.
    void follow() {
        if (!dirty_ || face_.exit) return;
        AgentTab& tab = agents_.shown();
        if (!tab.is_open() && !tab.opening().running() && !layers_.menu_open())  // none was chosen
            open_agent(face_, {.replaces = agents_.shown_id()});
        const auto now = settings_->now();
        const bool coloured = themes_.changed();
        if (std::exchange(shown_, agents_.shown_id()) != shown_ || std::exchange(seen_, now) != now ||
            coloured)
            lay_out();
        if (now->settings.status_line.workspace) branch_.want();
        follow_teams(face_);
        agents_.note_finished();
        face_.half_typed = !keys_.due().never() || !pressed_.due().never() || screen_->has_input() ||
                           screen_->awaits_answer();
        for (const Agents::Entry& entry : agents_.all()) {
            entry.tab->show_held_calls();
            entry.tab->follow_composer();
        }
        for (const auto& feature : features_) feature->follow();
        cards_.update();
        tell_terminal();
        set_session_to_resume(tab.was_used() ? tab.session_id() : std::string());
        flowing_ = tab.transcript().tick(monotonic_ms());
        clock_.at(flowing_ ? Deadline::in_ms(16)
                  : tab.running() || armed_until() || !team_row().empty() || accounts_.busy()
                      ? Deadline::in_ms(250)
                      : Deadline());
    }

    void lay_out() {
        // The terminal's own colours may have changed.
        const auto now = settings_->now();
        theme_ = themes_.shown();
        prompt().composer().use_history(now->settings.prompt_history);
        prompt().palette().show_sections(now->settings.slash_menu_categories);
        agents_.shown().transcript().set_layout(screen_->size().columns, theme_,
                                                now->settings.collapse_tool_calls);
        layers_.left_terminal();
        dirty_ = true;
    }

    void tell_terminal() {
        using Ended = agent::TurnEnd::Outcome;
        const AgentTab& tab = agents_.shown();
        AgentState state = cards_.state(agents_.shown_id());
        for (const Agents::Entry& entry : agents_.all())  // one out of sight may need the person, too
            if (state.kind == AgentState::Kind::finished) state = cards_.state(entry.id);
        if (state.kind == AgentState::Kind::finished && tab.running()) state.kind = AgentState::Kind::working;
        if (state.kind == AgentState::Kind::finished && tab.last_outcome())
            state.outcome = tab.last_outcome() == Ended::completed ? AgentState::Outcome::done
                            : tab.last_outcome() == Ended::failed  ? AgentState::Outcome::error
                                                                   : AgentState::Outcome::idle;
        std::vector<ChildState> team;
        for (const Agents::Entry& entry : agents_.all()) {
            if (!entry.tab->child() || entry.id == agents_.shown_id()) continue;
            AgentState its = cards_.state(entry.id);
            if (its.kind == AgentState::Kind::finished && entry.tab->running())
                its.kind = AgentState::Kind::working;
            team.push_back({entry.tab->session_id(), entry.tab->child()->name, std::move(its)});
        }
        const std::string report = reports_.take(state, monotonic_ms()) + reports_.take(team);
        if (!report.empty()) screen_->tell(report);
    }

    PromptArea& prompt() const { return agents_.shown().prompt(); }

    // What stands over the composer gets the key first.
    void take(const Key& key) {
        if (face_.exit && face_.exit->updated) {  // what is typed by now is for the next version
            if (key.kind != Key::Kind::enter) (void)prompt().key(key);
            return;
        }
        pressed_.take(key);
        took_keys();
    }

    void took_keys() {
        dirty_ = true;
        if (layers_.take_refused_paste()) say("input", "this prompt doesn't take pasted text");
        layers_.sweep();
    }

    void write(const Key& key) {
        AgentTab& tab = agents_.shown();
        PromptArea& prompt = tab.prompt();
        Composer& composer = prompt.composer();
        if (key.is(Key::Kind::control, 'c')) return interrupt();
        exit_armed_until_ = 0;
        if (prompt.list_key(key)) return;
        if (const Shortcut* shortcut = prompt.listing() ? nullptr : shortcuts_.find(key))
            return use(*shortcut);
        if (const KeyEntry* entry = find_key(key)) return entry->run(face_);
        if (key.kind == Key::Kind::escape) return escape();
        clear_armed_until_ = cancel_armed_until_ = 0;
        if (key.kind == Key::Kind::enter && !key.shift && !key.alt) return enter();
        if (key.is(Key::Kind::control, 'd') && composer.empty()) {
            if (!tab.running()) face_.exit.emplace();
            return;
        }
        if (key.kind == Key::Kind::up && composer.empty()) {
            if (auto taken = tab.take_back()) return prompt.set_text(std::move(taken->text));
        }
        const bool taken = prompt.key(key);
        if (!taken && key.kind == Key::Kind::down && composer.empty() && agents_.all().size() > 1)
            return open_agents_menu(face_);
        say_remark();
        if (std::string copied = composer.take_copied(); !copied.empty()) copy_text(face_, std::move(copied));
    }

    void interrupt() {
        const int64_t now = monotonic_ms();
        if (layers_.menu_open()) return layers_.close_menus();
        AgentTab& tab = agents_.shown();
        if (stop_errand(face_)) return;
        // What is being written goes first; the turn takes a key of its own.
        const bool writes = !prompt().composer().empty();
        if (tab.running() && writes) return prompt().set_text("");
        if (now < exit_armed_until_) {
            face_.exit.emplace();
            return;
        }
        exit_armed_until_ = now + kExitWindowMs;
        tab.cancel();
        if (writes) prompt().set_text("");
    }

    void escape() {
        const int64_t now = monotonic_ms();
        AgentTab& tab = agents_.shown();
        if (!prompt().composer().empty()) {
            if (now < clear_armed_until_) prompt().set_text("");
            clear_armed_until_ = now < clear_armed_until_ ? 0 : now + kClearWindowMs;
        } else if (auto& hooks = face_.kept<HookDesk>();
                   hooks.running() || (tab.running() && !tab.stopping())) {
            if (now < cancel_armed_until_) hooks.running() ? hooks.stop() : tab.cancel();
            cancel_armed_until_ = now < cancel_armed_until_ ? 0 : now + kCancelWindowMs;
        }
    }

    // Until when a second key does what the first one announced; 0 when none waits.
    int64_t armed_until() const {
        const int64_t last = std::max({exit_armed_until_, clear_armed_until_, cancel_armed_until_});
        return last > monotonic_ms() ? last : 0;
    }

    void use(const Shortcut& shortcut) {
        if (shortcut.preset) return use_preset(face_, *shortcut.preset);
        auto command = parse_command(shortcut.command);
        switch (shortcut_use(shortcut.command)) {
            case ShortcutUse::run: return run_command(face_, *command);
            case ShortcutUse::type:
                if (prompt().composer().empty() && agents_.shown().waiting_prompts().empty())
                    return prompt().set_text(shortcut.command);
                return say("shortcut", "clear the draft to use this shortcut's command; nothing changed");
            case ShortcutUse::none:
                return say("shortcut", "this command is not available from shortcuts; nothing ran");
        }
    }

    void take_pasted() {
        while (auto came = paster_.take()) {
            dirty_ = true;
            if (!came->notice.empty()) {
                say(came->about, came->notice, came->failed ? Notice::Tone::error : Notice::Tone::info);
            } else if (!came->image.empty() && layers_.menu_open()) {
                say("images", fmt::format("image not attached while the {} is open; paste again",
                                          layers_.secret() ? "key field" : "model picker"));
            } else if (!came->image.empty()) {
                attach_image(face_, came->agent, std::move(came->image));
            } else {
                Key key{Key::Kind::paste};
                key.text = clean_paste(came->text);
                take(key);
            }
        }
    }

    void enter() {
        AgentTab& tab = agents_.shown();
        Composer& composer = prompt().composer();
        const std::string line = prompt().line();
        if (line.find_first_not_of(" \t\r\n") == std::string::npos) {
            if (tab.broken_off() && !tab.running()) tab.resume();
            if (tab.running() && tab.status().counts_down()) tab.retry();
            return;
        }
        // What is written beside an image is for the model, unless it is about images.
        const bool with_images = !composer.images().empty();
        const std::string words = with_images ? composer.words() : line;
        auto command = parse_command(words);
        if (command &&
            (!is_offered(*command->command, face_) || (with_images && command->command->section != "Media")))
            command.reset();
        if (command) {
            if (command->command->argument == CommandEntry::Argument::must && command->argument.empty()) {
                const std::string ready = std::string(command->command->name) + " ";
                if (words == ready)  // and still without a word
                    say({}, "usage: " + std::string(command->command->usage), Notice::Tone::error);
                if (!with_images) prompt().set_text(ready);
                return;
            }
            composer.take_command(without_key(*command, words));  // up brings commands back too
            prompt().changed();
            return run_command(face_, *command);
        }
        const bool calls_skill = !command && prompt().skills().calls_skill(line);
        if (calls_skill && prompt().listing() && !with_images) prompt().take_line();
        if (!with_images && !calls_skill && is_failed_command(line))
            return say("command", failed_command_text(line), Notice::Tone::error);
        AgentTab& reader = agents_.for_prompts();
        if (!reader.takes_prompts())
            return say("prompt", std::to_string(AgentTab::kMostHeld) +
                                     " prompts already wait behind one that has not started, so this one "
                                     "stays in the composer.");
        for (auto& [label, paste] : composer.pastes()) reader.transcript().know_paste(label, paste);
        auto content = composer.take();
        if (!content) return say("images", conversation::image_problem(content.error()), Notice::Tone::error);
        say_remark();
        reader.submit(std::move(*content));
        prompt().changed();
    }

    void say(std::string_view about, std::string_view text, Notice::Tone tone = Notice::Tone::info) {
        tui::say(agents_.shown(), tone, about, text);
    }

    void say_remark() {
        if (Composer::Remark remark = prompt().composer().take_remark(); !remark.text.empty())
            say(remark.about, remark.text, remark.failed ? Notice::Tone::error : Notice::Tone::info);
    }

    void paint() {
        const Size size = screen_->size();
        Picture picture;
        picture.conversation = &agents_.shown().transcript();
        picture.revision = ++painted_;
        add_status(size, picture.bottom);
        picture.status_rows = picture.bottom.size();
        picture.streams = agents_.shown().running();
        picture.flowing = flowing_;
        const bool writes = layers_.draw(picture, prompt(), size, theme_);
        if (writes) {
            const bool roomy = size.rows >= 16;
            picture.bottom.push_back(prompt().has_rows_below() || !roomy ? rule_row(size.columns, theme_)
                                                                         : Line());
            picture.bottom.push_back(footer(size.columns));
        } else if (armed_until() && !picture.full_screen) {
            picture.bottom.back() = footer(size.columns);
        }
        picture.mouse = picture.full_screen.has_value();
        tape::hide_input(layers_.secret());
        screen_->paint(picture);
        if (!picture.full_screen) agents_.shown().transcript().was_seen();
        dirty_ = false;
    }

    void add_status(Size size, std::vector<Line>& rows) {
        const AgentTab& tab = agents_.shown();
        const int columns = size.columns;
        const bool roomy = size.rows >= 16;
        if (roomy) rows.push_back({});
        std::vector<std::string> waiting = tab.waiting_prompts();
        const bool opening = !tab.is_open() && !waiting.empty();
        const bool runs = tab.running() && !cards_.open(agents_.shown_id());
        Line row;
        const std::string doing = opening ? "Opening the session" : accounts_.errand();
        if (!doing.empty())
            row = {{one_line("• " + doing, columns), theme_.statusline, {}}};
        else if ((!tab.running() || tab.status().waits_for_team) && !tab.stopping())
            row = team_row();
        if (row.empty() && runs) row = working_row(tab.status(), monotonic_ms(), columns, theme_);
        if (!row.empty()) {
            rows.push_back(std::move(row));
            if (roomy) rows.push_back({});
        }
        if (const AgentTab& next = agents_.for_prompts(); &next != &tab)
            std::ranges::move(next.waiting_prompts(), std::back_inserter(waiting));
        queue_rows(waiting, columns, theme_, rows);
    }

    // Its subagents work while it waits, or rests.
    Line team_row() const {
        size_t working = 0;
        int64_t since = 0;
        for (const Agents::Entry& entry : agents_.all()) {
            if (entry.parent != agents_.shown_id() || !entry.tab->running()) continue;
            const int64_t started = entry.tab->status().started_ms;
            since = working++ ? std::min(since, started) : started;
        }
        return waiting_row(working, since, monotonic_ms(), prompt().composer().empty() ? "↓" : "ctrl+x",
                           screen_->size().columns, theme_);
    }

    std::string news() const {
        std::string news = agents_.news();
        for (auto feature = features_.begin(); news.empty() && feature != features_.end(); ++feature)
            news = (*feature)->news();
        return news;
    }

    Line footer(int columns) {
        using Armed = Footer::Armed;
        const int64_t now = monotonic_ms();
        const AgentTab& tab = agents_.shown();
        const ModelChoice& model = tab.model();
        const auto settings = settings_->now();
        const auto& segments = settings->settings.status_line;
        return footer_row(
            {.armed = now < exit_armed_until_     ? Armed::exit
                      : now < clear_armed_until_  ? Armed::clear
                      : now < cancel_armed_until_ ? Armed::interrupt
                                                  : Armed::nothing,
             .signed_out = tab.models().offered().needs_sign_in,
             .mode = tab.is_open() ? tab.access()->now()->mode : settings->settings.permission_mode,
             .model = model.model,
             .effort = model.effort,
             .fast = model.fast_mode,
             .ultrafast = model.ultrafast_mode,
             .context_tokens = segments.context ? tab.context_use().tokens : 0,
             .context_window = tab.context_use().window,
             .folder = segments.workspace ? display_path(face_.workspace, home_folder()) : "",
             .branch = segments.workspace ? branch_.name() : "",
             .session_title = segments.session ? tab.title() : "",
             .news = news(),
             .errand = errand_news(face_),
             .alert = full_access_.text().empty() ? prompt().alert() : full_access_.text()},
            columns, theme_);
    }

    // The terminal is given back before anything can take long.
    Result<int> end() {
        const Deadline deadline = Deadline::in_ms(kExitBudgetMs), patience = Deadline::in_ms(kTurnBudgetMs);
        const bool by_person =
            face_.exit.has_value();  // else the window was closed, or the process is to end
        const Face::Exit exit = face_.exit.value_or(Face::Exit());
        end_session_crashes();
        auto control = face_.kept<ControlDesk>().close();
        PaneReports& panes = face_.kept<PaneReports>();
        if (!exit.updated) panes.leave(by_person && exit.restart.empty());
        times_->begin("last_words");
        if (by_person) {
            leave_all();
            wait_for_turns(Deadline::in_ms(kLastWordsMs));
        }
        times_->begin("terminal_release");
        exit_shown_ = screen_->shown();
        if (!exit.updated) paint_last();  // else what shows goes on
        const int signal = screen_->asked_to_end(), status = signal ? 128 + signal : 0;
        screen_->give_back();
        if (by_person) impatience_.listen();
        for (Waker* waker : {&typed_, &told_, &written_}) waker->watch(-1);
        if (exit.failure) return std::unexpected(*exit.failure);
        if (exit.restart.empty())
            end_by(has_hooks() ? Deadline::in_ms(kExitBudgetMs + kHooksBudgetMs) : deadline, status, times_);
        if (const size_t unseen = unseen_warnings())
            print(unseen == 1 ? "\n1 more notice was not shown.\n"
                              : fmt::format("\n{} more notices were not shown.\n", unseen));
        if (std::string text = unsent_prompts_text(unsent_, true); !text.empty()) print("\n" + text + "\n");
        if (const AgentTab& tab = agents_.shown();
            exit.restart.empty() && tab.was_used() && !tab.session_id().empty())
            print("\nResume this session with:\nzelk --resume " + tab.session_id() + "\n");
        times_->begin("worker_join");
        if (!by_person) {
            // Whoever opens them again can go on with what runs: it ends by nobody's wish.
            if (any_running()) sessions::OpenSession::close_all(patience);
            leave_all();
        }
        wait_for_turns(patience, by_person);
        times_->begin("hooks");
        for (const Agents::Entry& entry : agents_.all())
            if (const auto& session = entry.tab->session(); session && !entry.tab->child() && session->hooks)
                agent::end_hooks(*session, "exit", agent::hooks_end_by());
        times_->begin("settings_save");
        while (!changes_.saved() && !deadline.passed()) wait(deadline);
        times_->begin("pane_reports");
        const Deadline heard = Deadline::in_ms(kPanesMs).or_earlier(deadline);  // a manager may be deaf
        while (!panes.all_told() && !heard.passed()) wait(heard);
        if (exit.updated) return start_again_updated(exit, std::move(control));
        if (!exit.restart.empty()) return start_again(exit);
        times_->begin("session_close");
        if (any_running()) {
            sessions::OpenSession::close_all(Deadline::in_ms(kExitBudgetMs));
            times_->save();
            leave_at_once(status);
        }
        if (!save_all()) return 1;
        times_->save();
        return status;
    }

    void leave_all() {
        for (const Agents::Entry& entry : agents_.all()) {
            unsent_ += entry.tab->leave();
            if (entry.next) unsent_ += entry.next->leave();
        }
    }

    // Of agents out of sight: what the shown one has to say stays on the terminal.
    size_t unseen_warnings() const {
        size_t count = 0;
        for (const Agents::Entry& entry : agents_.all())
            if (entry.id != agents_.shown_id()) count += entry.tab->transcript().unseen_warnings();
        return count;
    }

    bool has_hooks() const {
        return std::ranges::any_of(agents_.all(), [](auto& entry) {
            return entry.tab->session() && entry.tab->session()->hooks && entry.tab->session()->hooks->on();
        });
    }

    bool any_running() const {
        // Subagents end with who started them.
        return std::ranges::any_of(agents_.all(),
                                   [](auto& entry) { return entry.tab->running() && !entry.tab->child(); });
    }

    Result<void> close_all() {
        Result<void> closed;
        for (const Agents::Entry& entry : agents_.all())
            if (auto work = entry.tab->take_work())
                if (auto ended = work->end(); !ended) closed = ended;
        return closed;
    }

    bool save_all() {
        const auto closed = close_all();
        if (!closed)
            std::fputs(
                ("zelk: couldn't save the session: " + error_reason(closed.error().name) + "\n").c_str(),
                stderr);
        return closed.has_value();
    }

    // Nobody may be there any more to read it.
    static void print(const std::string& text) {
        std::fputs(text.c_str(), stdout);
        std::fflush(stdout);
    }

    void wait(Deadline until) {
        loop_.wait(until);
        while (loop_.run_next()) layers_.sweep();
    }

    // Says what it waits for when that takes a while; ctrl+c ends the wait.
    void wait_for_turns(Deadline deadline, bool told = false) {
        Deadline notice = told ? Deadline::in_ms(kStopNoticeMs) : Deadline();
        bool says = false;
        while (any_running() && !deadline.passed() && !impatience_.shown()) {
            wait(deadline.or_earlier(notice));
            if (!notice.passed() || !any_running()) continue;
            notice = {};
            says = true;
            const int columns = screen_->size().columns;  // a row that wraps can't be taken back
            if (columns >= kShortStopNotice)
                print(columns >= kLongStopNotice ? "Stopping zelk · ctrl+c to stop waiting\r"
                                                 : "Stopping zelk\r");
        }
        if (says) print("\x1b[K");
    }

    // In the folder of another session, to go on with it.
    Result<int> start_again(const Face::Exit& exit) {
        const bool saved = save_all();
        if (!exit.unsent.empty())
            std::fputs(
                fmt::format("zelk: {}:\n{}\n", exit.unsent, printable(*launch_.prompt, Keep::lines)).c_str(),
                stderr);
        const Error error = !saved ? Error{"SessionNotSaved", {}}
                            : ::chdir(exit.folder.c_str()) == 0
                                ? exec_program(exit.restart, launch_.korv_token, -1)
                                : error_from_errno(errno);
        std::fputs(fmt::format("zelk: couldn't start again in {}: {}\nResume the session from that folder "
                               "with:\nzelk --resume {}\n{}",
                               printable(exit.folder), error_reason(error.name), exit.session,
                               exit.prompt.empty() ? "" : "The launch's first prompt was not sent.\n")
                       .c_str(),
                   stderr);
        return 1;
    }

    // As the version that was installed meanwhile.
    Result<int> start_again_updated(const Face::Exit& exit, std::optional<ControlDesk::Handoff> control) {
        std::vector<LeftAgent> left;
        for (const Agents::Entry& entry : agents_.all()) {
            const AgentTab& tab = *entry.tab;
            if (tab.child() || !tab.is_open()) continue;
            left.push_back({.session = tab.was_used() ? tab.session_id() : "",
                            .profile = tab.profile(),
                            .mode = tab.access()->now()->mode,
                            .draft = entry.tab->prompt().composer().words(),
                            .shown = {}});
            if (agents_.below(agents_.shown_id(), entry.id)) left.back().shown = exit_shown_;
        }
        const std::string session = agents_.shown().session_id();
        if (!save_all()) return 1;
        std::vector<std::string> words = exit.restart;
        Fd key;
        if (control) {
            auto handed = hand_on(control->key);
            if (!handed) {
                std::fputs(
                    "zelk: update installed, but zelk could not hand its control dir to the new version, so "
                    "it "
                    "quit instead of restarting.\n",
                    stderr);
                return 1;
            }
            key = std::move(*handed);
            words.insert(words.begin(),
                         {"--control-dir", control->root, "--control-key-fd", std::to_string(key.get())});
        }
        leave_agents(left);
        const Error error = exec_program(words, launch_.korv_token, key.get());
        std::fputs(fmt::format("zelk: update installed, but relaunch failed: {}\nResume this session "
                               "with:\nzelk --resume {}\n",
                               error_reason(error.name), session)
                       .c_str(),
                   stderr);
        return 1;
    }

    // Only the conversation stays on the terminal.
    void paint_last() {
        Picture picture;
        picture.conversation = &agents_.shown().transcript();
        picture.revision = ++painted_;
        screen_->paint(picture);
    }

    [[noreturn]] static void leave_at_once(int status) {
        end_live_children();
        ::_exit(status);
    }

    // What is left to do may hang, on a disk or a server. The session's records are written by then.
    static void end_by(Deadline deadline, int status, std::shared_ptr<ExitTimes> times) {
        auto guard = Thread::start("last", [deadline, status, times = std::move(times)] {
            while (!deadline.passed()) ::poll(nullptr, 0, deadline.poll_ms());
            times->save();
            leave_at_once(status);
        });
        if (guard) guard->detach();
    }

    Loop loop_;
    Waker typed_{loop_}, told_{loop_}, written_{loop_};  // the screen reads and writes by itself
    Waker clock_{loop_, [] {}};
    Impatience impatience_{loop_};
    const std::unique_ptr<Screen> screen_;
    const std::shared_ptr<config::ActiveSettings> settings_;
    const config::LaunchOptions& launch_;
    Left left_;
    Jobs jobs_{loop_};  // what they answer needs the rest: that goes later
    Agents agents_;
    Paster paster_{loop_, jobs_, *screen_, agents_};
    Layers layers_;
    SettingChanges changes_{face_};
    BesideCommands beside_{face_};
    Cards cards_{face_};
    Face face_{
        loop_,   jobs_,    *screen_, agents_, layers_, changes_, beside_, paster_, settings_->workspace(),
        launch_, settings_};

    std::vector<std::unique_ptr<Feature>> features_;
    KeyDecoder keys_;
    PressedKeys pressed_{layers_, [this](const Key& key) { write(key); }};
    const ShortcutKeys& shortcuts_ = face_.kept<ShortcutKeys>();
    TerminalReports reports_;
    const AccountDesk& accounts_ = face_.kept<AccountDesk>();
    const FullAccessMark& full_access_ = face_.kept<FullAccessMark>();
    Themes& themes_ = face_.kept<Themes>();
    Theme theme_;
    Branch branch_{loop_, settings_->workspace()};
    std::shared_ptr<const config::LoadedSettings> seen_ = settings_->now();
    AgentId shown_ = 0;
    bool dirty_ = true, flowing_ = false;
    uint64_t painted_ = 0;
    int64_t exit_armed_until_ = 0, clear_armed_until_ = 0, cancel_armed_until_ = 0;
    AgentTab::Unsent unsent_;
    Screen::Shown exit_shown_;
    const std::shared_ptr<ExitTimes> times_ = std::make_shared<ExitTimes>();
};

}  // namespace

Result<int> run_interactive(const config::LaunchOptions& launch) {
    std::string workspace = TRY(current_folder());
    auto settings = TRY(config::ActiveSettings::load(
        {.workspace = std::move(workspace), .flags = launch.flags, .set = {}, .rules = {}}));
    App::Left left{.agents = take_left_agents(), .control = {}};
    if (!launch.upgrade_relaunch) left.agents.clear();
    // Of a version that says no more, or of a session that is gone meanwhile: a new one does as well.
    if (launch.upgrade_relaunch && left.agents.empty() && launch.resume)
        left.agents.push_back({.session = launch.resume->text,
                               .profile = launch.flags.profile,
                               .mode = launch.flags.overrides.permission_mode.value_or(
                                   settings->now()->settings.permission_mode),
                               .draft = {},
                               .shown = {}});
    if (launch.flags.control_key_fd) {
        ControlKey key = TRY(read_control_key(*launch.flags.control_key_fd));
        std::string root = TRY(control_root(launch.flags.control_dir, settings->workspace()));
        left.control = {std::move(root), std::move(key)};
        tools::keep_from_tools(left.control->root);
    }
    auto screen = TRY(Screen::open(STDIN_FILENO, STDOUT_FILENO));
    return App(std::move(screen), std::move(settings), launch, std::move(left)).run();
}

}  // namespace zelk::tui
