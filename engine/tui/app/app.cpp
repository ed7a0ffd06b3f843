#include "engine/tui/app/app.h"

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <iterator>
#include <memory>
#include <optional>
#include <utility>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/git/facts.h"
#include "base/process/live_children.h"
#include "base/sync/date.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/session_setup.h"
#include "engine/config/words.h"
#include "engine/conversation/attach_image.h"
#include "engine/conversation/image.h"
#include "engine/sessions/list/pages.h"
#include "engine/sessions/load/fork_points.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/cards.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/app/paster.h"
#include "engine/tui/app/prompt_area.h"
#include "engine/tui/app/start_notices.h"
#include "engine/tui/commands/appearance.h"
#include "engine/tui/commands/command_runner.h"
#include "engine/tui/commands/save_setting.h"
#include "engine/tui/commands/shortcuts.h"
#include "engine/tui/composer/prompt_images.h"
#include "engine/tui/input/key_decoder.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/menus/session_picker.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/screen/screen.h"
#include "engine/tui/transcript/full_view.h"
#include "engine/tui/view/footer.h"

namespace zelk::tui {
namespace {

constexpr int64_t kCancelWindowMs = 1001;  // a second escape cancels the turn
constexpr int64_t kClearWindowMs = 501;    // a second escape drops what was written
constexpr int64_t kExitWindowMs = 3000;    // a second ctrl+c ends the program
constexpr int64_t kTurnBudgetMs = 1000;    // for the running turn to end
constexpr int64_t kExitBudgetMs = 1250;    // for that and all else
constexpr int64_t kStopNoticeMs = 300;

std::string_view file_name(std::string_view path) { return path.substr(path.rfind('/') + 1); }

struct Start {
    std::string workspace;
    std::shared_ptr<config::ActiveSettings> settings;
    config::LaunchOptions launch;
};

using Selector = sessions::SessionSelector;

// What the command line asked for; nothing for a new session.
std::optional<Selector> selector_of(const Start& start) {
    using Target = config::ResumeTarget::Kind;
    if (!start.launch.resume) return std::nullopt;
    const config::ResumeTarget& target = *start.launch.resume;
    if (target.kind == Target::session_id)
        return Selector{.kind = Selector::Kind::by_id, .id = target.text, .host = Surface::interactive};
    return Selector{.kind = target.kind == Target::continue_latest ? Selector::Kind::continue_last
                                                                   : Selector::Kind::latest_in_workspace,
                    .workspace = start.workspace,
                    .host = Surface::interactive};
}

// `saved`: the one to go on with; none for a new session.
Result<agent::PreparedSession> open_session(const Start& start, const config::RunOverrides& overrides,
                                            std::shared_ptr<sessions::OpenSession> saved,
                                            const Cancel& cancel) {
    std::optional<agent::StoredSession> stored;
    if (saved) {
        auto loaded = TRY(saved->load());
        stored = {std::move(saved), std::move(loaded)};
    }
    return agent::prepare_session({.settings = start.settings,
                                   .surface = Surface::interactive,
                                   .overrides = overrides,
                                   .stored = std::move(stored),
                                   .base_prompt = {},
                                   .system_texts = {}},
                                  cancel);
}

// What was compacted away from the model is still there for people.
History whole_conversation(const Result<agent::PreparedSession>& prepared) {
    if (!prepared || !prepared->session.store) return {};
    const bool compacted = std::ranges::any_of(prepared->session.dialogue.history, [](const auto& entry) {
        return std::holds_alternative<CompactedSummary>(*entry);
    });
    return compacted ? prepared->session.store->load_all_turns().value_or(History()) : History();
}

// The models to choose from, also those that come while it is open.
class ModelMenu : public Menu {
public:
    ModelMenu(const CommandRunner& runner, const AgentTab& tab, Choose choose)
        : Menu("Models", runner.models(tab), std::move(choose)), runner_(runner), tab_(tab) {}

    bool key(const Key& key) override {
        closed = key.is(Key::Kind::control, 'p');
        return closed || Menu::key(key);
    }
    View view(const Room& room, const Theme& theme) override {
        if (std::exchange(lists_, runner_.lists_read()) != runner_.lists_read()) renew(runner_.models(tab_));
        return Menu::view(room, theme);
    }

private:
    const CommandRunner& runner_;
    const AgentTab& tab_;
    unsigned lists_ = runner_.lists_read();
};

// One thread draws and takes keys; it never waits for anything but what its loop brings. The session opens
// while the first frame is there to be typed into.
class App {
public:
    App(std::unique_ptr<Screen> screen, Start start)
        : start_(std::move(start)),
          screen_(std::move(screen)),
          theme_(find_theme(start_.settings->now()->settings.theme, screen_->dark(), screen_->background())) {
        if (start_.settings->now()->settings.prompt_history) composer_.use_history();
        prompt_.palette().show_sections(start_.settings->now()->settings.slash_menu_categories);
        offer_themes();
        screen_->set_title(window_title(start_.workspace));
        typed_.watch(screen_->in_fd());
        told_.watch(screen_->event_fd());
        if (!start_.launch.resume) welcome();
    }

    Result<int> run() {
        if (start_.launch.prompt) tab_.submit({.text = *start_.launch.prompt, .work_id = {}, .images = {}});
        if (start_.launch.resume && start_.launch.resume->kind == config::ResumeTarget::Kind::picker)
            choose_session();
        else
            open(selector_of(start_));
        look_up_branch();
        lay_out();
        while (!ending_) {
            if (screen_->wants_paint()) lay_out();
            if (dirty_) paint();
            if (!wait()) break;
        }
        return end();
    }

private:
    void welcome() {
        welcomed_ = true;
        for (Notice& notice :
             start_notices(*start_.settings->now(), start_.workspace, start_.launch.resume.has_value()))
            tab_.transcript().add_notice(std::move(notice));
    }

    // Waits for whatever comes first and takes it in; false when nobody is at the terminal any more.
    bool wait() {
        written_.watch(screen_->busy() ? screen_->out_fd() : -1, POLLOUT);
        turn_.watch(tab_.event_fd());
        loop_.wait(screen_->has_input() ? Deadline::in_ms(0) : keys_.due().or_earlier(screen_->due()));

        if (screen_->resized()) lay_out();
        if (screen_->asked_to_end()) return false;
        if (screen_->is_shown(painted_)) layers_.reached_terminal();
        auto bytes = screen_->read();
        if (!bytes) return false;
        for (const Key& key : keys_.read(*bytes)) take(key);
        for (const Key& key : keys_.pause()) take(key);
        if (screen_->busy() && !screen_->write_more()) return false;
        paster_.read_terminal();
        take_pasted();
        while (loop_.run_next()) {
            if (prompt_.take_early_enter()) take({Key::Kind::enter});
            take_pasted();
            layers_.sweep();
            dirty_ = true;
        }
        if (!tab_.is_open() && !opening_ && !layers_.menu_open()) open(std::nullopt);  // none was chosen
        return true;
    }

    void lay_out() {
        // The terminal's own colours may have changed.
        theme_ = find_theme(start_.settings->now()->settings.theme, screen_->dark(), screen_->background());
        tab_.transcript().set_layout(screen_->size().columns, theme_,
                                     start_.settings->now()->settings.collapse_tool_calls);
        layers_.left_terminal();
        dirty_ = true;
    }

    void tick() {
        cards_.update();
        tell_terminal();
        const bool flowing = tab_.transcript().tick(monotonic_ms());
        clock_.at(flowing                           ? Deadline::in_ms(16)
                  : tab_.running() || armed_until() ? Deadline::in_ms(250)
                                                    : Deadline());
        dirty_ = true;
    }

    void tell_terminal() {
        using Ended = agent::TurnEnd::Outcome;
        AgentState state = cards_.state();
        if (state.kind == AgentState::Kind::finished && tab_.running())
            state.kind = AgentState::Kind::working;
        if (state.kind == AgentState::Kind::finished && tab_.last_outcome())
            state.outcome = tab_.last_outcome() == Ended::completed ? AgentState::Outcome::done
                            : tab_.last_outcome() == Ended::failed  ? AgentState::Outcome::error
                                                                    : AgentState::Outcome::idle;
        if (std::string report = reports_.take(state, monotonic_ms()); !report.empty()) screen_->tell(report);
    }

    // Makes a session ready beside the loop: a saved one, or a new one. The one that shows stays until then.
    void open(std::optional<Selector> saved) {
        opening_ = true;
        if (!saved) return prepare(nullptr);
        auto started =
            jobs_.start("open", [this, saved, settings = start_.settings](const Cancel&) -> Jobs::Done {
                auto store = sessions::OpenSession::create_or_open(*saved);
                if (!store) return [this, error = store.error()] { fail_with(error); };
                auto last = (*store)->load_last_turns().value_or(History());
                std::shared_ptr<sessions::OpenSession> shared = std::move(*store);
                return [this, shared, last, tools = tools::built_in_tools(tools::make_workshop(settings))] {
                    if (!tab_.is_open() && !last.empty()) {
                        tab_.transcript().set_tools(tools, start_.workspace);
                        tab_.transcript().load(last);
                    }
                    prepare(shared);
                };
            });
        if (!started) fail_with(started.error());
    }

    void prepare(std::shared_ptr<sessions::OpenSession> saved) {
        auto started = jobs_.start(
            "prepare",
            [this, saved, start = start_, overrides = overrides_now()](const Cancel& cancel) -> Jobs::Done {
                auto prepared = std::make_shared<Result<agent::PreparedSession>>(
                    open_session(start, overrides, saved, cancel));
                return [this, fresh = !saved, prepared, shown = whole_conversation(*prepared)] {
                    opened(std::move(*prepared), fresh, shown);
                };
            });
        if (!started) fail_with(started.error());
    }

    void opened(Result<agent::PreparedSession> prepared, bool fresh, const History& shown) {
        opening_ = false;
        if (!prepared) return fail_with(prepared.error());
        layers_.close_menus();
        if (tab_.is_open()) {
            if (fresh) {  // as it was chosen for the one before
                prepared->session.route.model = tab_.model();
                prepared->session.route.provider = tab_.provider();
            }
            prepared->session.access->set_mode(tab_.access()->now()->mode);
            const AgentTab::Unsent unsent = tab_.leave();
            (void)tab_.close();
            screen_->start_below();
            tab_.transcript().clear();
            if (const std::string text = unsent_prompts_text(unsent); !text.empty()) say("session", text);
            if (fresh) say("session", "a new one begins");
        }
        composer_.number_images_from(conversation::next_image_id(prepared->session.dialogue.history));
        const std::vector<UserContent> undelivered = std::move(prepared->loaded.open_inputs);
        tab_.open(std::move(*prepared), shown);
        if (!welcomed_) welcome();
        if (!fresh && tab_.was_used())
            tab_.transcript().add_notice(
                Notice{.tone = Notice::Tone::info,
                       .title = tab_.title().empty() ? "" : "session resumed",
                       .text = tab_.title().empty() ? "session resumed" : tab_.title(),
                       .extra = {}});
        put_back(undelivered);
        for (UserContent& prompt : std::exchange(for_next_session_, {})) tab_.submit(std::move(prompt));
        runner_.opened(tab_);
        runner_.offer_copies(tab_);
        take_events();
    }

    // Prompts that the last process accepted and never came to.
    void put_back(const std::vector<UserContent>& undelivered) {
        if (undelivered.empty()) return;
        for (const UserContent& input : undelivered) {
            composer_.put_back(input);
            if (auto done = tab_.store()->withdraw_input(input.input_id); !done)
                trace("tui", "an undelivered prompt stays: {}", done.error().name);
        }
        prompt_.changed();
        say("session", agent::undelivered_text(undelivered.size()) +
                           (undelivered.size() == 1 ? ". It is back in the composer."
                                                    : ". They are back in the composer."));
    }

    // A session that shows already stays when another one can't be had.
    void fail_with(const Error& error) {
        opening_ = false;
        if (tab_.is_open()) stay();
        if (auto failed = std::exchange(open_failed_, nullptr)) return failed(error);
        if (tab_.is_open()) {
            const std::string_view text = error == "SessionBusy"
                                              ? "This session is open in another zelk. Close it there first."
                                              : "Unable to resume this session.";
            return tab_.transcript().add_notice(Notice{.tone = Notice::Tone::error,
                                                       .title = "session",
                                                       .text = std::string(text),
                                                       .extra = error_notice(error.name)});
        }
        failure_ = error;
        ending_ = true;
    }

    void stay() {
        tab_.stay();
        for (const UserContent& prompt : std::exchange(for_next_session_, {})) composer_.put_back(prompt);
        prompt_.changed();
    }

    void look_up_branch() {
        if (!start_.settings->now()->settings.status_line.workspace) return;
        (void)jobs_.start("branch", [this, folder = start_.workspace](const Cancel&) -> Jobs::Done {
            return [this, branch = git::collect_git_facts(folder).branch.value_or("")] { branch_ = branch; };
        });
    }

    void choose_session() {
        auto open_chosen = [this](const SessionMenu::Choice& choice, SessionPicker::Failed failed) {
            if (!choice.folder.empty()) {
                restart_ = choice;
                ending_ = true;
                return;
            }
            open_failed_ = std::move(failed);
            open(Selector{.kind = Selector::Kind::by_id, .id = choice.id, .host = Surface::interactive});
        };
        layers_.open(
            std::make_unique<SessionPicker>(loop_, start_.workspace, tab_.session_id(), open_chosen));
    }

    void choose_fork() {
        if (tab_.running()) return say("session", "/fork is available once the current turn finishes");
        if (!tab_.was_used()) return say("session", "/fork needs a saved session", Notice::Tone::warning);
        auto started =
            jobs_.start("fork points", [this, id = tab_.session_id()](const Cancel&) -> Jobs::Done {
                auto points = std::make_shared<Result<std::vector<sessions::ForkPoint>>>(
                    sessions::fork_points(*sessions::SessionStore::of_home(), id));
                return [this, id, points] {
                    if (id != tab_.session_id() || tab_.running()) return;
                    if (*points) return offer_forks(**points);
                    say("session",
                        "/fork can't read this session's prompts because a line of its log is damaged. "
                        "Run `zelk doctor sessions`; if it is recoverable, use `zelk session recover "
                        "<id>`.",
                        Notice::Tone::warning);
                };
            });
        if (!started) say("session", "Unable to fork the session.", Notice::Tone::error);
    }

    void offer_forks(const std::vector<sessions::ForkPoint>& points) {
        if (points.empty()) return say("session", "nothing to fork yet");
        std::vector<ListView::Item> items;
        const size_t digits = std::to_string(points.size()).size();
        for (const sessions::ForkPoint& point : points) {
            const std::string text = one_line(point.prompt.text, 200);
            items.push_back({.name = fmt::format("{:>{}}  {}", items.size() + 1, digits,
                                                 text.empty() ? "(empty prompt)" : text),
                             .value = items.size() + 1});
        }
        ListView list(std::move(items), {.none = "no matching prompts"}, {});
        list.select(points.size());
        layers_.open(std::make_unique<Menu>("Fork · Select a prompt to fork before", std::move(list),
                                            [this, points](const ListView::Item& item) {
                                                fork(points[std::get<uint64_t>(item.value) - 1]);
                                            }));
    }

    // The prompt comes back to be written anew.
    void fork(const sessions::ForkPoint& point) {
        opening_ = true;
        auto started = jobs_.start(
            "fork",
            [this, point, id = tab_.session_id(), title = tab_.title(),
             folder = start_.workspace](const Cancel&) -> Jobs::Done {
                auto made =
                    sessions::fork_before(sessions::SessionStore::of_home(), id, point, folder, title);
                return [this, point, made] {
                    opening_ = false;
                    if (!made) {
                        stay();
                        return say("session", "Unable to fork the session.", Notice::Tone::error);
                    }
                    composer_.put_back(point.prompt);
                    prompt_.changed();
                    open(Selector{.kind = Selector::Kind::by_id, .id = *made, .host = Surface::interactive});
                };
            });
        if (!started) opening_ = false;
    }

    void take_events() {
        const bool ran = tab_.running();
        tab_.take_events();
        if (std::string prompt = tab_.take_returned_prompt(); composer_.empty() && !prompt.empty())
            prompt_.set_text(std::move(prompt));
        if (ran && !tab_.running()) {
            runner_.offer_copies(tab_);
            look_up_branch();
        }
        if (fresh_wanted_ && !tab_.running()) {
            fresh_wanted_ = false;
            open(std::nullopt);
        }
        tick();
    }

    // What stands over the composer gets the key first.
    void take(const Key& key) {
        dirty_ = true;
        if (!layers_.key(key)) write(key);
        layers_.sweep();
    }

    void write(const Key& key) {
        if (key.is(Key::Kind::control, 'c')) return interrupt();
        exit_armed_until_ = 0;
        if (key.is(Key::Kind::control, 'o'))
            return layers_.open(std::make_unique<FullView>(tab_.transcript()), Layers::Over::all);
        if (key.is(Key::Kind::control, 'v')) return paster_.paste(Paster::Wanted::whatever_is_there);
        if (key.is(Key::Kind::control, 'p') && tab_.is_open()) return choose_model();
        if (prompt_.list_key(key)) return;
        if (const Shortcut* shortcut = prompt_.listing() ? nullptr : find_shortcut(shortcuts_, key))
            return use(*shortcut);
        if (key.kind == Key::Kind::escape) return escape();
        clear_armed_until_ = cancel_armed_until_ = 0;
        if (key.kind == Key::Kind::enter && !key.shift && !key.alt) return enter();
        if (key.is(Key::Kind::control, 'd') && composer_.empty()) {
            ending_ = !tab_.running();
            return;
        }
        if (key.is(Key::Kind::control, 'z')) return screen_->suspend();
        if (key.is(Key::Kind::control, 'l')) return screen_->repaint_all();
        if (key.kind == Key::Kind::tab && key.shift && tab_.is_open()) return runner_.next_mode(tab_);
        if (key.is(Key::Kind::control, 't') && tab_.is_open()) return runner_.next_effort(tab_);
        if (key.kind == Key::Kind::up && composer_.empty()) {
            if (auto prompt = tab_.take_back()) return prompt_.set_text(std::move(prompt->text));
        }
        prompt_.key(key);
        say_remark();
        if (std::string copied = composer_.take_copied(); !copied.empty()) runner_.copy(std::move(copied));
    }

    void interrupt() {
        const int64_t now = monotonic_ms();
        if (layers_.menu_open()) return layers_.close_menus();
        // What is being written goes first; the turn takes a key of its own.
        if (tab_.running() && !composer_.empty()) return prompt_.set_text("");
        if (now < exit_armed_until_) {
            ending_ = true;
            return;
        }
        exit_armed_until_ = now + kExitWindowMs;
        tab_.cancel();
        if (!composer_.empty()) prompt_.set_text("");
        tick();
    }

    void choose_model() {
        auto choose = [this](const ListView::Item& item) {
            const std::string command = "/model " + item.name;
            auto efforts = runner_.efforts(item.name, tab_);
            if (!efforts) return (void)runner_.run(*parse_command(command), tab_);
            layers_.open(std::make_unique<Menu>("Effort · " + printable(item.name), std::move(*efforts),
                                                [this, command](const ListView::Item& effort) {
                                                    const std::string line = command + " " + effort.name;
                                                    runner_.run(*parse_command(line), tab_);
                                                }));
        };
        layers_.open(std::make_unique<ModelMenu>(runner_, tab_, choose));
    }

    void use(const Shortcut& shortcut) {
        if (shortcut.preset) {
            if (tab_.is_open()) runner_.use_preset(*shortcut.preset, tab_);
            return;
        }
        auto command = parse_command(shortcut.command);
        switch (shortcut_use(shortcut.command)) {
            case ShortcutUse::run:
                return command->command->id == Command::model ? choose_model() : carry_out(*command);
            case ShortcutUse::type:
                if (composer_.empty() && tab_.waiting_prompts().empty())
                    return prompt_.set_text(shortcut.command);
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
                say("images", "image not attached while the model picker is open; paste again");
            } else if (!came->image.empty()) {
                attach("", std::move(came->image));
            } else {
                Key key{Key::Kind::paste};
                key.text = clean_paste(came->text);
                take(key);
            }
        }
    }

    // By its path, or the bytes of one that has none.
    void attach(const std::string& path, std::string bytes = {}) {
        std::string note;
        auto image = bytes.empty() ? open_image(start_.workspace, path, &note)
                                   : conversation::attach_image(1, path, std::move(bytes), &note);
        if (!image) return say("images", conversation::image_problem(image.error()), Notice::Tone::error);
        if (!note.empty()) say("images", note);
        const std::string name = printable(file_name(image->path));
        if (!composer_.attach(std::move(*image))) return say("images", "input is full; image not attached");
        prompt_.changed();
        if (!name.empty()) say("images", "attached image: " + name);
    }

    void list_images(std::string_view word) {
        if (word == "clear") {
            composer_.drop_images();
            return say("images", "cleared pending images");
        }
        const std::vector<ImageAttachment> images = composer_.images();
        if (images.empty()) return say("images", "no pending images");
        std::string text = std::to_string(images.size()) + " pending\n";
        for (const ImageAttachment& image : images)
            text += " - " + printable(file_name(image.path)) + " (" + image.media_type + ")\n";
        say("images", text);
    }

    void escape() {
        const int64_t now = monotonic_ms();
        if (!composer_.empty()) {
            if (now < clear_armed_until_) prompt_.set_text("");
            clear_armed_until_ = now < clear_armed_until_ ? 0 : now + kClearWindowMs;
        } else if (tab_.running() && !tab_.stopping()) {
            if (now < cancel_armed_until_) tab_.cancel();
            cancel_armed_until_ = now < cancel_armed_until_ ? 0 : now + kCancelWindowMs;
        }
        tick();
    }

    // Until when a second key does what the first one announced; 0 when none waits.
    int64_t armed_until() const {
        const int64_t last = std::max({exit_armed_until_, clear_armed_until_, cancel_armed_until_});
        return last > monotonic_ms() ? last : 0;
    }

    void enter() {
        std::string line = prompt_.line();
        if (line.find_first_not_of(" \t\r\n") == std::string::npos) {
            if (tab_.broken_off() && !tab_.running()) tab_.resume();
            if (tab_.running() && tab_.status().counts_down()) tab_.retry();
            return tick();
        }
        // What is written beside an image is for the model, unless it is about images.
        const bool with_images = !composer_.images().empty();
        const std::string words = with_images ? composer_.words() : line;
        auto command = parse_command(words);
        if (command && with_images && command->command->section != "Media") command.reset();
        if (command) {
            if (command->command->argument == CommandEntry::Argument::must && command->argument.empty())
                return with_images ? tick() : prompt_.set_text(std::string(command->command->name) + " ");
            composer_.take_command(words);  // up brings commands back too
            prompt_.changed();
            return carry_out(*command);
        }
        if (!with_images && is_failed_command(line))
            return tab_.transcript().add_notice(command_error(std::string(kUnknownCommand)));
        if (!tab_.takes_prompts())
            return say("prompt", std::to_string(AgentTab::kMostHeld) +
                                     " prompts already wait behind one that has not started, so this one "
                                     "stays in the composer.");
        auto prompt = composer_.take();
        if (!prompt) return say("images", conversation::image_problem(prompt.error()), Notice::Tone::error);
        say_remark();
        if ((opening_ || fresh_wanted_) && tab_.is_open())
            for_next_session_.push_back(std::move(*prompt));
        else
            tab_.submit(std::move(*prompt));
        prompt_.changed();
        tick();
    }

    void say(std::string_view about, std::string text, Notice::Tone tone = Notice::Tone::info) {
        tab_.transcript().add_notice(
            Notice{.tone = tone, .title = std::string(about), .text = std::move(text), .extra = {}});
    }

    void say_remark() {
        if (Composer::Remark remark = composer_.take_remark(); !remark.text.empty())
            say(remark.about, remark.text, remark.failed ? Notice::Tone::error : Notice::Tone::info);
    }

    static Notice command_error(std::string text) {
        return {.tone = Notice::Tone::error, .title = "command", .text = std::move(text), .extra = {}};
    }

    void carry_out(const CommandLine& command) {
        if (runner_.run(command, tab_)) return;
        switch (command.command->id) {
            case Command::quit: ending_ = true; break;
            case Command::new_:
                if (tab_.running()) {
                    fresh_wanted_ = true;
                    tab_.leave();
                } else {
                    open(std::nullopt);
                }
                break;
            case Command::image: attach(std::string(command.argument)); break;
            case Command::images: list_images(command.argument); break;
            case Command::paste: paster_.paste(Paster::Wanted::image); break;
            case Command::resume:
                if (!tab_.running()) return choose_session();
                say("session", "resume is unavailable until the response finishes");
                break;
            case Command::fork: choose_fork(); break;
            case Command::statusline:
                if (command.argument.empty()) return choose_segment();
                run_statusline(command.argument, *start_.settings, saver_, tab_);
                look_up_branch();
                break;
            case Command::theme:
                run_theme(command.argument, *start_.settings, saver_, tab_);
                offer_themes();
                lay_out();
                break;
            default: open_help(); break;
        }
    }

    void offer_themes() {
        prompt_.palette().set_arguments("/theme", theme_words(start_.settings->now()->settings.theme));
    }

    void choose_segment() {
        const auto line = start_.settings->now()->settings.status_line;
        auto item = [](std::string name, bool on) {
            return ListView::Item{.name = std::move(name),
                                  .cells = {{.text = on ? "on" : "off", .searched = true}}};
        };
        layers_.open(std::make_unique<Menu>(
            "Status line",
            ListView({item("context", line.context), item("session", line.session),
                      item("workspace", line.workspace)},
                     {.none = "no matching settings"}, {}),
            [this](const ListView::Item& chosen) { carry_out({find_command("/statusline"), chosen.name}); }));
    }

    void open_help() {
        std::vector<ListView::Item> items;
        for (std::string_view section : command_sections)
            for (const CommandEntry& entry : commands())
                if (entry.section == section)
                    items.push_back({.name = std::string(entry.usage),
                                     .cells = {{.text = std::string(entry.description), .searched = true}},
                                     .aliases = {std::string(entry.alias)},
                                     .group = std::string(section)});
        layers_.open(std::make_unique<Menu>(
            "Commands", ListView(std::move(items), {.none = "No commands found."}, {.best_first = true}),
            [this](const ListView::Item& item) {
                const CommandEntry* entry = find_command(item.name.substr(0, item.name.find(' ')));
                if (!composer_.empty())
                    return say("help",
                               "nothing ran: help keeps your draft; run a command from help with an "
                               "empty composer");
                if (entry->argument == CommandEntry::Argument::none) return carry_out({entry, {}});
                prompt_.set_text(std::string(entry->name) + " ");
            }));
    }

    void paint() {
        const Size size = screen_->size();
        Picture picture;
        picture.conversation = &tab_.transcript();
        picture.revision = ++painted_;
        add_status(size, picture.bottom);
        const bool writes = layers_.draw(picture, prompt_, size, theme_);
        if (writes) {
            const bool roomy = size.rows >= 16;
            picture.bottom.push_back(prompt_.listing() || !roomy ? rule_row(size.columns, theme_) : Line());
            picture.bottom.push_back(footer(size.columns));
        } else if (armed_until() && !picture.full_screen) {
            picture.bottom.back() = footer(size.columns);
        }
        picture.mouse = picture.full_screen.has_value();
        screen_->paint(picture);
        dirty_ = false;
    }

    void add_status(Size size, std::vector<Line>& rows) {
        const int columns = size.columns;
        const bool roomy = size.rows >= 16;
        if (roomy) rows.push_back({});
        const std::vector<std::string> waiting = tab_.waiting_prompts();
        const bool opening = !tab_.is_open() && !waiting.empty();
        if ((tab_.running() && !cards_.open()) || opening) {
            rows.push_back(opening ? Line{{one_line("• Opening the session", columns), theme_.statusline, {}}}
                                   : working_row(tab_.status(), monotonic_ms(), columns, theme_));
            if (roomy) rows.push_back({});
        }
        queue_rows(waiting, columns, theme_, rows);
    }

    Line footer(int columns) const {
        using Armed = Footer::Armed;
        const int64_t now = monotonic_ms();
        const ModelChoice& model = tab_.model();
        const auto segments = start_.settings->now()->settings.status_line;
        return footer_row({.armed = now < exit_armed_until_     ? Armed::exit
                                    : now < clear_armed_until_  ? Armed::clear
                                    : now < cancel_armed_until_ ? Armed::interrupt
                                                                : Armed::nothing,
                           .mode = tab_.is_open() ? tab_.access()->now()->mode
                                                  : start_.settings->now()->settings.permission_mode,
                           .model = model.model,
                           .effort = model.effort,
                           .fast = model.fast_mode,
                           .ultrafast = model.ultrafast_mode,
                           .context_tokens = segments.context ? tab_.context_use().tokens : 0,
                           .context_window = tab_.context_use().window,
                           .folder = segments.workspace ? display_path(start_.workspace, home_folder()) : "",
                           .branch = segments.workspace ? branch_ : "",
                           .session_title = segments.session ? tab_.title() : ""},
                          columns, theme_);
    }

    // The terminal is given back before anything can take long.
    Result<int> end() {
        const Deadline deadline = Deadline::in_ms(kExitBudgetMs), patience = Deadline::in_ms(kTurnBudgetMs);
        const bool by_person = ending_;  // else the window was closed, or somebody ended the process
        AgentTab::Unsent unsent;
        if (by_person) {
            unsent = tab_.leave();
            wait_for_turn(patience);
        }
        paint_last();
        const int signal = screen_->asked_to_end(), status = signal ? 128 + signal : 0;
        screen_.reset();
        if (failure_) return std::unexpected(*failure_);
        if (!restart_) end_by(deadline, status);
        if (!by_person) {
            if (!tab_.stopping()) tab_.break_off();
            unsent = tab_.leave();
            wait_for_turn(patience);
        }
        if (std::string text = unsent_prompts_text(unsent); !text.empty()) print("\n" + text + "\n");
        if (restart_) return start_again();
        if (tab_.was_used() && !tab_.session_id().empty())
            print("\nResume this session with:\nzelk --resume " + tab_.session_id() + "\n");
        if (tab_.running()) {
            tab_.break_off();
            saver_.finish(deadline);
            leave_at_once(status);
        }
        if (auto closed = tab_.close(); !closed) {
            std::fputs(
                ("zelk: couldn't save the session: " + error_reason(closed.error().name) + "\n").c_str(),
                stderr);
            return 1;
        }
        return status;
    }

    // Nobody may be there any more to read it.
    static void print(const std::string& text) {
        std::fputs(text.c_str(), stdout);
        std::fflush(stdout);
    }

    // Says what it waits for when that takes a while; ctrl+c ends the wait.
    void wait_for_turn(Deadline deadline) {
        Deadline notice = screen_ ? Deadline::in_ms(kStopNoticeMs) : Deadline();
        while (tab_.running() && !deadline.passed()) {
            pollfd waits[] = {{tab_.event_fd(), POLLIN, 0}, {screen_ ? screen_->in_fd() : -1, POLLIN, 0}};
            ::poll(waits, std::size(waits), deadline.or_earlier(notice).poll_ms());
            tab_.take_events();
            if (!screen_) continue;
            auto typed = screen_->read();
            if (!typed) return;
            for (const Key& key : keys_.read(*typed))
                if (key.is(Key::Kind::control, 'c')) return;
            if (!notice.passed()) continue;
            notice = {};
            paint_last("Stopping zelk · ctrl+c to stop waiting");
        }
    }

    // In the folder of another session, to go on with it.
    Result<int> start_again() {
        std::vector<std::string> words = {"zelk"};
        std::ranges::copy(start_.launch.flags.forwarded, std::back_inserter(words));
        std::ranges::copy(config::run_flag_words(overrides_now()), std::back_inserter(words));
        words.insert(words.end(), {"--resume", restart_->id});
        saver_.finish(Deadline::in_ms(kExitBudgetMs));
        (void)tab_.close();
        std::vector<char*> pointers;
        for (std::string& word : words) pointers.push_back(word.data());
        pointers.push_back(nullptr);
        if (::chdir(restart_->folder.c_str()) == 0) ::execv("/proc/self/exe", pointers.data());
        const int code = errno;
        std::fputs(
            fmt::format("zelk: couldn't start again in {}: {}\nResume the session from that folder "
                        "with:\nzelk --resume {}\n",
                        printable(restart_->folder), error_reason(error_from_errno(code).name), restart_->id)
                .c_str(),
            stderr);
        return 1;
    }

    // What the launch asked for, as the person has changed it since. What no flag named stays with the
    // session.
    config::RunOverrides overrides_now() const {
        config::RunOverrides now = start_.launch.flags.overrides;
        if (!tab_.is_open()) return now;
        const ModelChoice& model = tab_.model();
        now.permission_mode = tab_.access()->now()->mode;
        if (now.provider || now.model) {
            now.provider = model.provider;
            now.model = model.model;
        }
        if (now.effort) now.effort = model.effort;
        if (now.fast_mode || now.ultrafast_mode) {
            now.fast_mode = model.fast_mode;
            now.ultrafast_mode = model.ultrafast_mode;
        }
        return now;
    }

    // Only the conversation stays on the terminal.
    void paint_last(std::string_view notice = {}) {
        Picture picture;
        picture.conversation = &tab_.transcript();
        picture.revision = ++painted_;
        if (!notice.empty())
            picture.bottom = {{}, {{one_line(notice, screen_->size().columns), theme_.dim, {}}}};
        screen_->paint(picture);
    }

    [[noreturn]] static void leave_at_once(int status) {
        end_live_children();
        ::_exit(status);
    }

    // What is left to do may hang, on a disk or a server. The session's records are written by then.
    static void end_by(Deadline deadline, int status) {
        auto guard = Thread::start("last", [deadline, status] {
            while (!deadline.passed()) ::poll(nullptr, 0, deadline.poll_ms());
            leave_at_once(status);
        });
        if (guard) guard->detach();
    }

    Loop loop_;
    Waker typed_{loop_}, told_{loop_}, written_{loop_};  // the screen reads and writes by itself
    Waker turn_{loop_, [this] { take_events(); }};
    Waker clock_{loop_, [this] { tick(); }};
    Start start_;
    std::unique_ptr<Screen> screen_;
    Theme theme_;
    AgentTab tab_;
    KeyDecoder keys_;
    std::optional<SessionMenu::Choice> restart_;
    SessionPicker::Failed open_failed_;  // whom to tell
    const std::vector<Shortcut> shortcuts_ = read_shortcuts(start_.settings->now()->settings.shortcuts);
    PromptArea prompt_{jobs_, start_.workspace};
    Composer& composer_ = prompt_.composer();
    TerminalReports reports_;
    std::vector<UserContent> for_next_session_;  // prompts that were sent while it opens
    std::string branch_;                         // of the folder, as git has it
    std::optional<Error> failure_;
    bool dirty_ = true, ending_ = false, welcomed_ = false;
    bool fresh_wanted_ = false, opening_ = false;
    uint64_t painted_ = 0;
    int64_t exit_armed_until_ = 0, clear_armed_until_ = 0, cancel_armed_until_ = 0;
    SettingSaver saver_{jobs_};
    Jobs jobs_{loop_};  // before all that they work on goes
    Paster paster_{loop_, jobs_, *screen_};
    CommandRunner runner_{jobs_, saver_, *screen_, prompt_.palette(), layers_};
    Cards cards_{{loop_, layers_, tab_, prompt_, [this] {
                      runner_.models(tab_).size() > 1 ? choose_model() : prompt_.set_text("/model ");
                  }}};
    Layers layers_;
};

}  // namespace

Result<int> run_interactive(const config::LaunchOptions& launch) {
    const std::string workspace = TRY(current_folder());
    Start start{.workspace = workspace, .settings = {}, .launch = launch};
    start.settings = TRY(config::ActiveSettings::load(
        {.workspace = workspace, .flags = launch.flags, .set = {}, .rules = {}}));
    auto screen = TRY(Screen::open(STDIN_FILENO, STDOUT_FILENO));
    return App(std::move(screen), std::move(start)).run();
}

}  // namespace zelk::tui
