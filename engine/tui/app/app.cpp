/*
 * Runs the interactive session on one thread. run_interactive() loads the settings, gathers what
 * an earlier process left behind, opens the screen and hands it over to App. App::run() sets a
 * session opening, then serve() repeats paint, wait, take in and follow up until face_.exit is set
 * or the terminal is gone, and leave() ends it. Keys, pastes and finished jobs change the agents
 * and layers and set dirty_; follow() brings the rest in line, and the next round paints it. The
 * parts reach one another through face_, so the order in which App declares its members matters.
 */
#include "engine/tui/app/app.h"

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include "base/files/resolve_path.h"
#include "base/process/crash_record.h"
#include "base/process/heap.h"
#include "base/sync/deadline.h"
#include "base/sync/input_loop.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "engine/config/active_settings.h"
#include "engine/config/words.h"
#include "engine/tools/files/prepare_change.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/bottom_rows.h"
#include "engine/tui/app/bring_back.h"
#include "engine/tui/app/cards.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/features.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/leaving.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/app/paster.h"
#include "engine/tui/app/prompt_keys.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/app/start_notices.h"
#include "engine/tui/app/team_tabs.h"
#include "engine/tui/app/themes.h"
#include "engine/tui/commands/image_commands.h"
#include "engine/tui/commands/session_commands.h"
#include "engine/tui/control/control_desk.h"
#include "engine/tui/diagnostics/report_commands.h"
#include "engine/tui/input/key_decoder.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/screen/screen.h"
#include "engine/tui/screen/tape.h"
#include "engine/tui/updates/relaunch.h"
#include "engine/tui/view/footer.h"
#include "engine/tui/view/layer.h"
#include "engine/tui/view/pressed_keys.h"

namespace zelk::tui {
namespace {

using Selector = sessions::SessionSelector;

// What the command line asked for; nothing for a new session.
std::optional<Selector> selector_of(const config::LaunchOptions& launch, const std::string& workspace) {
    using Target = config::ResumeTarget::Kind;
    // run() branches off the picker and a named session before it asks here, so what arrives is a
    // wish for some latest session: continue_latest becomes continue_last, and what is left
    // becomes latest_in_workspace.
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
    // The first tab has to be added before anything calls agents_.shown(), which dereferences the
    // entry it finds without a check. That tab has no session yet; run() gets one on its way into
    // its place.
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
        // Root and key are moved out, so left_.control is used up after this. left_.agents has to
        // stay where it is: bring_back_left() hands out pointers to its elements.
        if (left_.control)
            face_.kept<ControlDesk>().open(std::move(left_.control->root), std::move(left_.control->key));
        // Left agents win over launch_.resume, which may be set as well after an upgrade. The
        // picker opens no session by itself: when its menu closes without a choice, follow() opens
        // a new one.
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
        // bottom_ has held a reference to features_ since it was built, when the vector was still
        // empty; from here on it finds them there.
        features_ = start_features(face_);
        report_crashes(face_);
        lay_out();
        serve();
        // The wakers stop watching before the leftover bytes are looked at. These are decoded only
        // when the exit is for an update, and take() then adds them to the draft. face_.exit can
        // be empty here, when serve() ended because the terminal was gone.
        return leave(face_, [this](std::string_view typed) {
            for (Waker* waker : {&typed_, &told_, &written_}) waker->watch(-1);
            if (face_.exit && face_.exit->updated)
                for (const Key& key : keys_.read(typed)) take(key);
        });
    }

private:
    void open_others() {
        constexpr uint64_t kMost = 256;  // each has its threads and its files
        const uint64_t wanted = instances_wanted(), started = std::min(wanted, kMost);
        // Counts from 1 because the first agent exists already. With 300 wanted, started is 256,
        // 255 more are opened behind the one that shows, and the notice says 256 of 300. A wanted
        // 0 opens none and says nothing.
        for (uint64_t i = 1; i < started; ++i) open_agent(face_, {.behind = true});
        if (started < wanted)
            say(agents_.shown(), Notice::Tone::error, "instances",
                fmt::format("Started {} of {} zelk instances", started, wanted));
    }
    uint64_t instances_wanted() const {
        // The flag wins over the test switch and is taken as it is. A switch that is no number
        // counts as 1, and so does 0.
        if (launch_.flags.instances) return *launch_.flags.instances;
        return std::max<uint64_t>(config::parse_count(trim(test_switch(TestSwitch::instances))).value_or(1),
                                  1);
    }

    void serve() {
        const InputLoop loop;
        // Painting comes before waiting, so what the last round changed is on its way to the
        // terminal before the thread sleeps. A lay_out() sets dirty_ and thereby always leads to a
        // paint in the same round.
        while (!face_.exit) {
            if (screen_->wants_paint()) lay_out();
            if (dirty_) paint();
            if (!take_what_comes()) return;
            follow();
        }
    }

    // Waits for whatever comes first and takes it in; false when nobody is at the terminal any more.
    bool take_what_comes() {
        // Watched only while output is pending: a terminal is writable nearly all the time, so a
        // constant watch for POLLOUT would wake the loop without end.
        written_.watch(screen_->busy() ? screen_->out_fd() : -1, POLLOUT);
        // painted_ is the revision of the last picture. Only when the screen reports that one as
        // shown do the layers learn that they reached the terminal; lay_out() takes this back with
        // left_terminal() until a newer picture is out.
        if (screen_->is_shown(painted_)) layers_.reached_terminal();
        // Input the screen already holds may not make the descriptor readable again, so then there
        // is no sleep at all. Otherwise the earliest of three deadlines limits it: a key sequence
        // still incomplete, a press that pressed_ holds back, and the screen's own.
        loop_.wait(screen_->has_input() ? Deadline::in_ms(0)
                                        : keys_.due().or_earlier(pressed_.due()).or_earlier(screen_->due()));

        if (screen_->resized()) lay_out();
        if (screen_->asked_to_end()) return false;
        auto bytes = screen_->read();
        if (!bytes) return false;
        for (const Key& key : keys_.read(*bytes)) take(key);
        // A lone Escape byte may also be the start of a longer sequence; what the decoder held
        // back for that reason comes out here, after the new bytes had their chance to complete
        // it.
        for (const Key& key : keys_.pause()) take(key);
        if (pressed_.due().passed()) {
            pressed_.pause();
            took_keys();
        }
        if (screen_->busy() && !screen_->write_more()) return false;
        paster_.read_terminal();
        take_pasted();
        // Runs what is ready until nothing is left, and tidies up after each piece rather than at
        // the end, because one piece may close a layer, bring a paste or release an early Enter
        // that the next one should already find dealt with.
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
        // Without a change there is nothing to derive. As dirty_ is still set when this goes on,
        // the next round of serve() paints whatever the steps below alter.
        if (!dirty_ || face_.exit) return;
        AgentTab& tab = agents_.shown();
        // Happens for instance when the session menu was closed without a choice. The check for a
        // running opening keeps this from starting a second one in each round until the first is
        // through.
        if (!tab.is_open() && !tab.opening().running() && !layers_.menu_open())  // none was chosen
            open_agent(face_, {.replaces = agents_.shown_id()});
        const auto now = settings_->now();
        // Asked in a statement of its own: inside the condition below, || would skip the question
        // whenever an earlier part holds.
        const bool coloured = themes_.changed();
        if (std::exchange(shown_, agents_.shown_id()) != shown_ || std::exchange(seen_, now) != now ||
            coloured)
            lay_out();
        bottom_.follow();
        follow_teams(face_);
        agents_.note_finished();
        face_.half_typed = !keys_.due().never() || !pressed_.due().never() || screen_->has_input();
        // Tabs out of sight are kept up to date, too, but the accounts' welcome comes up only for
        // the one that shows.
        for (const Agents::Entry& entry : agents_.all()) {
            entry.tab->show_held_calls();
            entry.tab->follow_composer();
            if (const auto prompt = entry.tab->take_unanswerable(); prompt && entry.id == agents_.shown_id())
                Accounts(face_, entry.id).welcome({}, *prompt);
        }
        for (const auto& feature : features_) feature->follow();
        cards_.update();
        // After cards_.update(), because the reported states are read from cards_.
        tell_terminal();
        // For a subagent this is the agent at the top of its line, so the session to resume is
        // never the subagent's own. A session nobody used is not offered: the empty id clears it.
        const AgentTab& top = *agents_.find(agents_.top_id());
        set_session_to_resume(top.was_used() ? top.session_id() : std::string());
        flowing_ = tab.transcript().tick(monotonic_ms());
        // Flowing text gets a frame about every 16 ms, some 60 a second; a running time or an
        // armed key needs only four a second; otherwise the clock is off and the loop sleeps until
        // something comes. The wake-up sets dirty_, which brings follow() here again to set the
        // next one.
        clock_.at(flowing_                                                            ? Deadline::in_ms(16)
                  : bottom_.moves() || prompt_keys_.armed() != Footer::Armed::nothing ? Deadline::in_ms(250)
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

    // Settles one state for the whole program, then the states of the subagents. The shown agent
    // comes first; only if its card state is finished does the first other agent with something
    // else replace it. If all are finished, a running turn of the shown agent makes it working,
    // and only without one does its last outcome count: completed is done, failed is error,
    // anything else idle.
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
            // The shown agent is left out even if it is a subagent, since the state above speaks
            // for it already.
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
        // Enter is dropped so that nothing is sent any more, and the key goes straight to the
        // prompt, past the layers and pressed_, which no longer get a say.
        if (face_.exit && face_.exit->updated) {  // what is typed by now is for the next version
            if (key.kind != Key::Kind::enter) (void)prompt().key(key);
            return;
        }
        // pressed_ offers the key to the layers and passes what is meant for the prompt on to
        // prompt_keys_, through the function it was built with.
        pressed_.take(key);
        took_keys();
    }

    void took_keys() {
        dirty_ = true;
        if (layers_.take_refused_paste())
            say(agents_.shown(), Notice::Tone::info, "input", "this prompt doesn't take pasted text");
        layers_.sweep();
    }

    void take_pasted() {
        // One paste is treated as one thing, in this order: a notice hides image and text, an
        // image hides text. Text becomes a paste key and runs through take(), so an open layer
        // gets it before the composer does.
        while (auto came = paster_.take()) {
            dirty_ = true;
            if (!came->notice.empty()) {
                say(agents_.shown(), came->failed ? Notice::Tone::error : Notice::Tone::info, came->about,
                    came->notice);
            } else if (!came->image.empty() && layers_.menu_open()) {
                say(agents_.shown(), Notice::Tone::info, "images",
                    fmt::format("image not attached while the {} is open; paste again",
                                layers_.secret() ? "key field" : "model picker"));
            } else if (!came->image.empty()) {
                // Goes to the agent the paste was meant for, which need not be the one that shows
                // by now.
                attach_image(face_, came->agent, std::move(came->image));
            } else {
                Key key{Key::Kind::paste};
                key.text = clean_paste(came->text);
                take(key);
            }
        }
    }

    void paint() {
        const Size size = screen_->size();
        Picture picture;
        picture.conversation = &agents_.shown().transcript();
        // Each picture gets a higher number than the one before, so that is_shown() can tell
        // whether this very one has reached the terminal.
        picture.revision = ++painted_;
        bottom_.add_status(theme_, picture.bottom);
        // Counted before layers_.draw() adds its own rows to picture.bottom, so it covers the
        // status rows alone.
        picture.status_rows = picture.bottom.size();
        picture.streams = agents_.shown().running();
        picture.flowing = flowing_;
        const Footer::Armed armed = prompt_keys_.armed();
        // True when the composer is there to write in; then a separating row and the footer go
        // below it. From 16 rows up that separator is blank unless the prompt has rows below,
        // while a terminal of 15 rows gets the rule in either case.
        const bool writes = layers_.draw(picture, prompt(), size, theme_);
        if (writes) {
            const bool roomy = size.rows >= 16;
            picture.bottom.push_back(prompt().has_rows_below() || !roomy ? rule_row(size.columns, theme_)
                                                                         : Line());
            picture.bottom.push_back(bottom_.footer(armed, theme_));
        } else if (armed != Footer::Armed::nothing && !picture.full_screen) {
            // Replaces the last row instead of adding one, so the armed key's hint shows without
            // the layer changing its height.
            picture.bottom.back() = bottom_.footer(armed, theme_);
        }
        picture.mouse = picture.full_screen.has_value();
        tape::hide_input(layers_.secret());
        screen_->paint(picture);
        // Only a conversation that wasn't covered by a full screen counts as seen.
        if (!picture.full_screen) agents_.shown().transcript().was_seen();
        dirty_ = false;
    }

    // Declared first and so destroyed last: the wakers, jobs_ and paster_ are all built on it.
    Loop loop_;
    Waker typed_{loop_}, told_{loop_}, written_{loop_};  // the screen reads and writes by itself
    Waker clock_{loop_, [] {}};
    const std::unique_ptr<Screen> screen_;
    const std::shared_ptr<config::ActiveSettings> settings_;
    // Only a reference, so the caller's options have to outlive App; in run_interactive() they do,
    // as App is a temporary there.
    const config::LaunchOptions& launch_;
    Left left_;
    Jobs jobs_{loop_};  // what they answer needs the rest: that goes later
    Agents agents_;
    Paster paster_{loop_, jobs_, *screen_, agents_};
    Layers layers_;
    SettingChanges changes_{face_};
    Cards cards_{face_};
    // changes_ and cards_ are declared earlier and get a reference to this before it exists, so
    // their constructors may keep it but not read through it. Members that use face_ while they
    // are built, such as themes_, have to stand below.
    Face face_{loop_,   jobs_,    *screen_, agents_, layers_, changes_, paster_, settings_->workspace(),
               launch_, settings_};

    std::vector<std::unique_ptr<Feature>> features_;
    KeyDecoder keys_;
    PromptKeys prompt_keys_{face_};
    PressedKeys pressed_{layers_, [this](const Key& key) { prompt_keys_.take(key); }};
    BottomRows bottom_{face_, cards_, features_};
    TerminalReports reports_;
    Themes& themes_ = face_.kept<Themes>();
    Theme theme_;
    std::shared_ptr<const config::LoadedSettings> seen_ = settings_->now();
    AgentId shown_ = 0;
    bool dirty_ = true, flowing_ = false;
    uint64_t painted_ = 0;
};

}  // namespace

Result<int> run_interactive(const config::LaunchOptions& launch) {
    give_back_what_is_freed();
    std::string workspace = TRY(current_folder());
    auto settings = TRY(config::ActiveSettings::load(
        {.workspace = std::move(workspace), .flags = launch.flags, .set = {}, .rules = {}}));
    // Taken in any case, but kept only when this start is the relaunch after an upgrade; an
    // ordinary start drops them.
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
        // Comes before App exists, so no session can run a tool while the control folder is still
        // open to it.
        tools::keep_from_tools(left.control->root);
    }
    // The last step that can fail before App runs: errors in settings, key or folder are answered
    // before the terminal is taken over.
    auto screen = TRY(Screen::open(STDIN_FILENO, STDOUT_FILENO));
    return App(std::move(screen), std::move(settings), launch, std::move(left)).run();
}

}  // namespace zelk::tui
