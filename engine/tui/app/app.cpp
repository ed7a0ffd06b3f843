#include "engine/tui/app/app.h"

#include <poll.h>
#include <unistd.h>

#include <cstdio>
#include <deque>
#include <memory>
#include <optional>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "base/version.h"
#include "engine/agent/session_setup.h"
#include "engine/config/words.h"
#include "engine/tui/app/turn_worker.h"
#include "engine/tui/cards/approval_card.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/composer/composer.h"
#include "engine/tui/input/key_decoder.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/screen/screen.h"
#include "engine/tui/transcript/full_view.h"

namespace zelk::tui {
namespace {

constexpr int64_t kSecondEscapeMs = 1001;  // within this a second one cancels the turn

// One thread draws and takes keys; it never waits for anything but the terminal, a turn's events and the
// clock.
class App {
public:
    App(std::unique_ptr<Screen> screen, agent::PreparedSession prepared)
        : screen_(std::move(screen)),
          session_(std::make_unique<agent::AgentSession>(std::move(prepared.session))),
          worker_(*session_),
          theme_(find_theme("", screen_->dark(), screen_->background())) {
        transcript_.set_tools(session_->tools, session_->workspace_root);
        if (!session_->history.empty()) transcript_.load(session_->history);
        for (const std::string& note : prepared.notes) transcript_.add_notice(note);
        composer_.load_history(session_->workspace_root);
    }

    int run(const std::optional<std::string>& prompt) {
        lay_out();
        if (prompt) submit({.text = *prompt});
        while (!ending_) {
            if (dirty_ || screen_->wants_paint()) paint();
            if (!wait()) break;
        }
        return end();
    }

private:
    // Waits for whatever comes first and takes it in; false when nobody is at the terminal any more.
    bool wait() {
        pollfd waits[] = {{screen_->in_fd(), POLLIN, 0},
                          {screen_->event_fd(), POLLIN, 0},
                          {worker_.event_fd(), POLLIN, 0},
                          {screen_->busy() ? screen_->out_fd() : -1, POLLOUT, 0}};
        Deadline next = keys_.due().or_earlier(screen_->due()).or_earlier(next_tick_);
        if (!screen_->has_input()) ::poll(waits, std::size(waits), next.poll_ms());

        if (screen_->resized()) lay_out();
        auto bytes = screen_->read();
        if (!bytes) return false;
        for (const Key& key : keys_.read(*bytes)) take(key);
        for (const Key& key : keys_.pause()) take(key);
        if (screen_->busy() && !screen_->write_more()) return false;
        if (waits[2].revents) take_events();
        if (next_tick_.passed()) tick();
        return true;
    }

    void lay_out() {
        transcript_.set_layout(screen_->size().columns, theme_);
        dirty_ = true;
    }

    void tick() {
        bool flowing = transcript_.tick(monotonic_ms());
        next_tick_ = flowing ? Deadline::in_ms(16) : worker_.running() ? Deadline::in_ms(250) : Deadline();
        dirty_ = true;
    }

    void take_events() {
        for (const agent::SessionEvent& event : worker_.take_events()) {
            if (auto* state = std::get_if<agent::TurnState>(&event)) status_ = state->short_message;
            if (auto* phase = std::get_if<agent::TurnPhase>(&event)) phase_ = *phase;
            if (std::holds_alternative<policy::PermissionRule>(event)) continue;
            transcript_.apply(event);
        }
        const policy::ApprovalRequest* question = worker_.question();
        if (question && !card_) card_.emplace(*question);
        if (!question) card_.reset();
        if (!worker_.running()) turn_ended();
        tick();
    }

    void turn_ended() {
        status_.clear();
        for (UserContent& unread : worker_.take_unread()) queue_.push_front(std::move(unread));
        if (queue_.empty()) return;
        UserContent next = std::move(queue_.front());
        queue_.pop_front();
        submit(std::move(next));
    }

    void submit(UserContent content) {
        if (worker_.running()) {
            worker_.steer(std::move(content));
            return;
        }
        started_ms_ = monotonic_ms();
        agent::PromptBegun begun;
        begun.prompt = std::move(content);
        if (auto started = worker_.start(std::move(begun)); !started)
            transcript_.add_notice("The turn can't start: " + std::string(started.error().name));
        next_tick_ = Deadline::in_ms(16);
    }

    void take(const Key& key) {
        dirty_ = true;
        if (key.is(Key::Kind::control, 'c')) return interrupt();
        if (full_view_) {
            if (!full_view_->key(key)) full_view_.reset();
            return;
        }
        if (whole_request_) {
            if (key.kind == Key::Kind::escape || key.is(Key::Kind::control, 'o')) whole_request_ = false;
            return;
        }
        if (card_) {
            if (key.is(Key::Kind::control, 'o'))
                whole_request_ = true;
            else if (screen_->is_shown(painted_))
                answer(card_->key(key));  // never to a card that wasn't seen
            return;
        }
        if (palette_.key(key, composer_)) return;
        if (key.kind == Key::Kind::escape) return escape();
        if (key.kind == Key::Kind::enter && !key.shift && !key.alt) return enter();
        if (key.is(Key::Kind::control, 'd') && composer_.empty()) {
            ending_ = true;
            return;
        }
        if (key.is(Key::Kind::control, 'z')) return screen_->suspend();
        if (key.is(Key::Kind::control, 'l')) return screen_->repaint_all();
        if (key.is(Key::Kind::control, 'o')) {
            full_view_.emplace(transcript_);
            return;
        }
        composer_.key(key);
        palette_.update(composer_);
        last_interrupt_ms_ = last_escape_ms_ = 0;
    }

    void answer(const std::optional<policy::ApprovalAnswer>& answer) {
        if (!answer) return;
        worker_.answer(*answer);
        card_.reset();
    }

    void interrupt() {
        int64_t now = monotonic_ms();
        if (worker_.running()) return worker_.cancel();
        if (!composer_.empty()) return composer_.set_text("");
        if (last_interrupt_ms_ && now - last_interrupt_ms_ < 2000) ending_ = true;
        last_interrupt_ms_ = now;
    }

    void escape() {
        int64_t now = monotonic_ms();
        if (worker_.running() && last_escape_ms_ && now - last_escape_ms_ < kSecondEscapeMs) worker_.cancel();
        last_escape_ms_ = now;
    }

    void enter() {
        std::string line = palette_.open() ? palette_.line(composer_) : composer_.text();
        if (line.find_first_not_of(" \t\n") == std::string::npos) return;
        if (line.starts_with('/')) {
            composer_.set_text("");
            palette_.update(composer_);
            auto command = parse_command(line);
            if (command) return carry_out(*command);
            return transcript_.add_notice(std::string(kUnknownCommand));
        }
        submit(composer_.take());
    }

    void carry_out(const CommandLine& command) {
        switch (command.command->id) {
            case Command::quit: ending_ = true; break;
            case Command::version: transcript_.add_notice("zelk " ZELK_VERSION); break;
            default: transcript_.add_notice("/" + std::string(command.command->name) + " comes later"); break;
        }
    }

    std::string status_line() const {
        if (!status_.empty()) return status_;
        if (worker_.running()) {
            int64_t seconds = (monotonic_ms() - started_ms_) / 1000;
            std::string hint = last_escape_ms_ && monotonic_ms() - last_escape_ms_ < kSecondEscapeMs
                                   ? "esc again to stop"
                                   : "esc twice to stop";
            return "Working · " + std::to_string(seconds) + "s · " + hint;
        }
        if (last_interrupt_ms_ && monotonic_ms() - last_interrupt_ms_ < 2000) return "ctrl+c again to exit";
        return {};
    }

    void paint() {
        Size size = screen_->size();
        Picture picture;
        picture.conversation = &transcript_;
        if (card_) full_view_.reset();  // a question isn't kept waiting behind it
        if (full_view_) {
            picture.full_screen = full_view_->screen(size, theme_);
            picture.mouse = true;
        } else if (card_ && whole_request_) {
            picture.full_screen = card_->whole(size.columns, theme_);
        } else if (card_) {
            picture.bottom = card_->view(size.columns, size.rows - 2, theme_);
        } else {
            std::string status = status_line();
            picture.bottom.push_back({});
            if (!status.empty())
                picture.bottom.push_back({{one_line(status, size.columns), theme_.statusline, {}}});
            Composer::View view = composer_.view(size.columns, std::max(1, size.rows / 3), theme_);
            int top = static_cast<int>(picture.bottom.size());
            picture.cursor = Cursor{view.cursor.column, view.cursor.row + top};
            for (Line& row : view.rows) picture.bottom.push_back(std::move(row));
            if (palette_.open())
                for (Line& row : palette_.view(size.columns, 8, theme_))
                    picture.bottom.push_back(std::move(row));
            else
                picture.bottom.push_back(footer(size.columns));
        }
        picture.revision = ++painted_;
        screen_->paint(picture);
        dirty_ = false;
    }

    Line footer(int columns) const {
        std::string text = "  " + session_->model.model + " · " +
                           std::string(config::permission_mode_word(session_->mode)) + " · " +
                           session_->workspace_root;
        return {{one_line(text, columns), theme_.dim, {}}};
    }

    int end() {
        worker_.cancel();
        while (worker_.running()) {
            pollfd wait{worker_.event_fd(), POLLIN, 0};
            ::poll(&wait, 1, 1250);
            for (const agent::SessionEvent& event : worker_.take_events()) transcript_.apply(event);
        }
        paint();
        if (session_->store) (void)session_->store->close();
        screen_.reset();
        return 0;
    }

    std::unique_ptr<Screen> screen_;
    std::unique_ptr<agent::AgentSession> session_;
    TurnWorker worker_;
    Theme theme_;
    Transcript transcript_;
    std::optional<FullView> full_view_;
    Composer composer_;
    SlashPalette palette_;
    KeyDecoder keys_;
    std::optional<ApprovalCard> card_;
    std::deque<UserContent> queue_;  // prompts that wait for the running turn's end
    std::string status_;
    agent::TurnPhase phase_{};
    bool dirty_ = true, ending_ = false, whole_request_ = false;
    uint64_t painted_ = 0;
    int64_t started_ms_ = 0, last_escape_ms_ = 0, last_interrupt_ms_ = 0;
    Deadline next_tick_;
};

Result<agent::PreparedSession> prepare(const config::LaunchOptions& launch) {
    std::string workspace = TRY(current_folder());
    std::optional<agent::StoredSession> stored;
    if (launch.resume) {
        using Target = config::ResumeTarget::Kind;
        using Kind = sessions::SessionSelector::Kind;
        sessions::SessionSelector selector{
            .kind = Kind::latest_in_workspace, .workspace = workspace, .host = Surface::interactive};
        if (launch.resume->kind == Target::session_id)
            selector = {.kind = Kind::by_id, .id = launch.resume->text, .host = Surface::interactive};
        stored = TRY(agent::open_stored_session(selector));
    }
    auto settings = TRY(
        config::load_settings(workspace, {.ignore_provider = launch.flags.overrides.provider.has_value()}));
    TRY(config::apply_launch_flags(launch.flags, workspace, settings.settings));
    return agent::prepare_session(settings,
                                  {.workspace = workspace,
                                   .surface = Surface::interactive,
                                   .overrides = launch.flags.overrides,
                                   .stored = std::move(stored)},
                                  Cancel::never());
}

}  // namespace

int run_interactive(const config::LaunchOptions& launch) {
    auto prepared = prepare(launch);
    if (!prepared) {
        const Error& error = prepared.error();
        std::fprintf(stderr, "zelk: %s\n",
                     error.text.empty() ? std::string(error.name).c_str() : error.text.c_str());
        return 1;
    }
    auto screen = Screen::open(STDIN_FILENO, STDOUT_FILENO);
    if (!screen) {
        std::fprintf(stderr, "zelk: no terminal to work on (%s); use zelk ask\n",
                     std::string(screen.error().name).c_str());
        return 1;
    }
    App app(std::move(*screen), std::move(*prepared));
    return app.run(launch.prompt);
}

}  // namespace zelk::tui
