#include "engine/terminal/session/terminals.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "base/files/file.h"
#include "base/process/child.h"
#include "base/process/identity.h"
#include "engine/terminal/session/checkpoint.h"
#include "engine/terminal/session/keeper.h"
#include "engine/terminal/session/stored.h"
#include "engine/terminal/vt/screen_codec.h"
#include "tests/temp_folder.h"

namespace zelk::terminal {
namespace {

// The test plays the program, and serves the terminal.
class TwoSides : public testing::Test {
protected:
    TwoSides() { desk_ = open(); }
    ~TwoSides() override { end(); }
    std::shared_ptr<Terminals> open() {
        const Folder owner = Folder::open(folder_.path(), Folder::Mode::require_private).value();
        return Terminals::open(owner, principal_).value();
    }
    void begin() {
        live_ = desk_->start({.id = "shell-1", .shell = "/bin/sh", .cwd = "/", .command = "cat"}).value();
        program_ = live_->take_slave();
        serving_ = std::jthread([live = live_] {
            std::string bytes;
            live->runs(getpid());
            for (bool hears = true; hears;) {
                pollfd waits[]{{live->fd(), live->awaited(), 0}, {live->news(), POLLIN, 0}};
                poll(waits, 2, -1);
                live->serve();
                if (waits[0].revents & ~POLLOUT) hears = live->read(bytes) != LiveTerminal::Heard::end;
            }
            live->end();
            live->ended(Termination{false, 3}, false);
        });
        (void)live_->wait({}, Deadline::in_ms(60'000), Cancel::never());
    }
    void end() {
        program_.reset();
        if (serving_.joinable()) serving_.join();
    }
    void print(std::string_view text) {
        ASSERT_TRUE(write_all(program_.get(), text));
        const std::string last(text.substr(text.size() - std::min<size_t>(text.size(), 3)));
        EXPECT_TRUE(live_->wait({.kind = LiveTerminal::Condition::Kind::text, .text = last},
                                Deadline::in_ms(60'000), Cancel::never()));
    }
    Request as(Actor actor, Operation action) {
        Request request{
            .action = action, .session_id = "shell-1", .claim = desk_->claim("shell-1", actor).value()};
        if (action == Operation::write) request.input = Request::Input{.bytes = "x"};
        return request;
    }
    std::string result(const Request& request) {
        const Reply reply = desk_->run(request);
        auto* failed = std::get_if<Failure>(&reply);
        return failed ? std::string(error_code_name(failed->code)) : "";
    }

    test::TempFolder folder_;
    Principal principal_{.profile_user = "uid-1", .durable_session_id = "s", .workspace_root = "/"};
    std::shared_ptr<Terminals> desk_;
    std::shared_ptr<LiveTerminal> live_;
    Fd program_;
    std::jthread serving_;
};

TEST_F(TwoSides, TypeOneAtATime) {
    begin();
    EXPECT_EQ(result(as(Actor::agent, Operation::write)), "");
    EXPECT_EQ(result(as(Actor::human, Operation::write)), "lease_conflict");
    Request back = as(Actor::agent, Operation::write);
    back.input.reset();
    back.lease = Request::Lease::give_back;
    EXPECT_EQ(result(back), "");
    EXPECT_EQ(result(as(Actor::human, Operation::write)), "");
    EXPECT_EQ(result(as(Actor::agent, Operation::write)), "lease_conflict");
    EXPECT_EQ(result(as(Actor::agent, Operation::screen)), "");
    // Another process of the same person, and one that is gone.
    Request other = as(Actor::human, Operation::write);
    other.claim.process = ProcessClaim{1, process_identity(1).value()};
    EXPECT_EQ(result(other), "lease_conflict");
    auto child = Child::start({.argv = {"/bin/sleep", "60"}}).value();
    const ProcessClaim gone{child.pid(), process_identity(child.pid()).value()};
    ASSERT_TRUE(live_->change(
        [&](TerminalRecord& record) -> Result<void> {
            record.takeover_owner_pid = std::to_string(gone.pid);
            record.takeover_owner_process_token = gone.identity;
            return {};
        },
        Deadline::in_ms(60'000), Cancel::never()));
    EXPECT_EQ(result(as(Actor::agent, Operation::write)), "lease_conflict");
    child.stop(std::chrono::milliseconds(0));
    EXPECT_EQ(result(as(Actor::agent, Operation::write)), "");
}

TEST_F(TwoSides, ProveWhoTheyAre) {
    begin();
    struct Case {
        const char* what;
        Actor actor;
        std::function<void(Claim&)> change;
        std::string_view code;
    };
    for (const Case& c :
         {Case{"none", Actor::agent, [](Claim& claim) { claim.secret = {}; }, "authority_denied"},
          Case{"wrong", Actor::agent, [](Claim& claim) { claim.secret = new_holder_secret(); },
               "authority_denied"},
          Case{"zeros", Actor::agent, [](Claim& claim) { claim.secret = Secret(std::string(32, '\0')); },
               "authority_denied"},
          Case{"old", Actor::agent, [](Claim& claim) { claim.generation = {7}; }, "authority_denied"},
          Case{"other session", Actor::agent, [](Claim& claim) { claim.principal.durable_session_id = "t"; },
               "authority_denied"},
          Case{"the agent's secret", Actor::agent, [](Claim& claim) { claim.actor = Actor::human; },
               "authority_denied"},
          Case{"person", Actor::human, [](Claim&) {}, ""}}) {
        Request request = as(c.actor, Operation::screen);
        c.change(request.claim);
        EXPECT_EQ(result(request), c.code) << c.what;
    }
    EXPECT_EQ(result(as(Actor::human, Operation::read)), "authority_denied");
    EXPECT_EQ(result(as(Actor::agent, Operation::read)), "");
    EXPECT_EQ(desk_->start({.id = "shell-2", .tmux = true}).error(), "UnsupportedBackend");
}

TEST_F(TwoSides, OutliveTheProgram) {
    begin();
    print("\x1b[31mone\ntwo");
    ASSERT_TRUE(live_->resize(100, 30, Deadline::in_ms(60'000), Cancel::never()));
    print("\nthree");
    const Request wait = [&] {
        Request request = as(Actor::agent, Operation::wait);
        request.until.kind = LiveTerminal::Condition::Kind::ended;
        request.ceiling_ms = 5000;
        return request;
    }();
    end();
    const Answer ended = std::get<Answer>(desk_->run(wait));
    EXPECT_EQ(ended.outcome.value, 3u);
    live_.reset();
    // At once: what the disk has may be older.
    EXPECT_EQ(std::get<Answer>(desk_->run(as(Actor::agent, Operation::inspect))).session.lifecycle,
              Lifecycle::exited);
    desk_.reset();
    desk_ = open();
    Answer seen = std::get<Answer>(desk_->run(as(Actor::agent, Operation::screen)));
    EXPECT_EQ(seen.screen->text.substr(0, 13), "one\ntwo\nthree");
    EXPECT_EQ(seen.session.lifecycle, Lifecycle::exited);
    ASSERT_TRUE(replace_file(desk_->state(), "authority-shell-1.json", ""));  // as after a power failure
    seen = std::get<Answer>(desk_->run(as(Actor::agent, Operation::read)));
    EXPECT_EQ(seen.output.data, "\x1b[31mone\r\ntwo\r\nthree");
    EXPECT_EQ(result(as(Actor::agent, Operation::write)), "session_not_found");
    EXPECT_EQ(result(as(Actor::agent, Operation::signal)), "session_not_found");
    EXPECT_EQ(result(as(Actor::agent, Operation::close)), "");
    EXPECT_EQ(read_record(desk_->state(), "shell-1")->lifecycle, Lifecycle::closed);
    EXPECT_EQ(result(as(Actor::agent, Operation::close)), "authority_denied");
}

// Each piece of output wants the disk, which takes its time.
TEST_F(TwoSides, HoldFewFilesOpen) {
    begin();
    auto open_files = [] { return Folder::open("/proc/self/fd").value().names().value().size(); };
    const size_t before = open_files();
    size_t most = 0;
    for (int i = 1000; i < 1300; ++i) {
        print("x" + std::to_string(i));
        most = std::max(most, open_files());
    }
    EXPECT_LT(most, before + 20);
}

// A record from before the last moments, a broken file, and things that belong to nobody.
TEST_F(TwoSides, AreMendedAfterACrash) {
    begin();
    print(std::string(3 << 20, 'a') + "first");
    Disk disk(Folder::open(folder_ / "terminal/state").value());
    end();
    live_.reset();
    desk_.reset();
    desk_ = open();
    TerminalRecord record = read_record(disk.state(), "shell-1").value();
    const RawCursor whole = record.output_cursor;
    ASSERT_EQ(record.journal_files.size(), 4u);
    // As it was 50 ms before.
    record.lifecycle = Lifecycle::running;
    record.termination.reset();
    record.backend_identity =
        "zelk-process-v1/" + std::string(32, '0') + "/1/" + process_identity(getpid()).value();
    forget_screen(record, NoScreen::missing);
    record.journal_payload_bytes -= record.journal_files.back().payload_bytes;
    record.journal_files.pop_back();
    record.output_cursor = record.journal_files.back().range.end;
    ASSERT_TRUE(write_record(disk.state(), record));
    ASSERT_TRUE(replace_file(disk.state(), "checkpoint-shell-1-99.bin", "x"));
    auto mended = mend(disk.state(), "shell-1");
    ASSERT_TRUE(mended);
    EXPECT_EQ(mended->record.lifecycle, Lifecycle::lost);
    EXPECT_EQ(mended->record.output_cursor, whole);
    EXPECT_EQ(mended->what, std::vector<std::string>{"UnreferencedArtifacts"});
    EXPECT_TRUE(output_has(disk.state(), mended->record, "aafirst", {}).value());
    ASSERT_TRUE(replace_file(disk.state(), journal_name("shell-1", 2), "broken"));
    mended = mend(disk.state(), "shell-1");
    ASSERT_TRUE(mended);
    EXPECT_EQ(mended->what.front(), "CorruptJournalChain");
    EXPECT_EQ(mended->record.journal_files.size(), 2u);
    EXPECT_EQ(mended->record.raw_gap->missing_from, RawCursor{});
}

TEST(ManyTerminals, ShareTheDisk) {
    const test::TempFolder folder;
    Folder state = Folder::open(folder.path()).value();
    for (const char* name : {"s", "terminal", "state"})
        state = state.folder(name, Folder::Mode::require_private, true).value();
    const auto disk = std::make_shared<Disk>(std::move(state), folder.path(), 8 << 20);
    auto begin = [&](const char* id) {
        return Keeper::begin(disk, {.id = id, .owner = "s", .shell = "/bin/sh", .cwd = "/", .command = "x"})
            .value();
    };
    const VtScreen screen({.columns = 80, .rows = 24});
    const auto quiet = begin("quiet"), loud = begin("loud");
    quiet->printed(std::string(4 << 20, 'q'), screen);
    for (int i = 0; i < 30; ++i) {
        loud->printed(std::string(1 << 20, 'a'), screen);
        loud->settle();
    }
    EXPECT_EQ(quiet->record()->journal_payload_bytes, 4u << 20);
    EXPECT_LE(loud->record()->journal_payload_bytes, 6u << 20);
    EXPECT_TRUE(recover_screen(disk->state(), *loud->record()));

    // Who waits for the disk doesn't wait for one that prints on and on.
    const Deadline end = Deadline::in_ms(60'000);
    std::atomic<bool> begun = false, enough = false;
    const std::jthread prints([&] {
        while (!enough && !end.passed()) {
            loud->printed("y\n", screen);
            if (!begun.exchange(true)) begun.notify_all();
        }
    });
    begun.wait(false);
    for (int i = 0; i < 20; ++i) disk->settle();
    enough = true;
    EXPECT_FALSE(end.passed());
}

// What is stored reads back as the same screen, which goes on the same way; broken bytes are refused.
TEST(ScreenCodec, StoresAWholeScreen) {
    VtScreen screen({.columns = 20, .rows = 5, .line_feed_returns = false});
    screen.feed("one\r\n\x1b[1;31mred\x1b[48;5;7m \x1b[38;2;1;2;3mrgb\x1b[0m\r\n日本e\u0301 👍");
    screen.feed(
        "\x1b]8;id=a;https://example.org\x1b\\link\x1b]8;;\x1b\\\x1b[2;4r\x1b"
        "7\x1b[?2004h\x1b[?1000h");
    screen.feed("\x1b[?1049h\x1b[Hother\x1b[3;5H");
    for (const char* begun : {"", "\x1b", "\x1b[3", "\x1b]0;na", "\xe6\x97", "\x1b(", "\x1b[?2026hheld"}) {
        VtScreen one = restore_screen(store_screen(screen)).value();
        one.feed(begun);
        const std::string bytes = store_screen(one);
        auto two = restore_screen(bytes);
        ASSERT_TRUE(two) << begun;
        EXPECT_EQ(store_screen(*two), bytes) << begun;
        for (VtScreen* each : {&one, &*two})
            each->feed(
                "\xa5;5Hx\x1b\\Btail\x1b[?2026l\x1b[?1049l\x1b"
                "8y");
        EXPECT_EQ(one.text(), two->text()) << begun;
        EXPECT_EQ(store_screen(one), store_screen(*two)) << begun;
        EXPECT_EQ(one.modes(), two->modes());
    }
    const std::string good = store_screen(screen);
    for (size_t i = 0; i < good.size(); i += 7) {
        std::string bad = good;
        bad[i] = static_cast<char>(bad[i] ^ 0x55);
        if (auto read = restore_screen(bad)) read->feed("\x1b[Hstill\x1b[?1049l\r\n\n\n\n\nfine");
        EXPECT_FALSE(restore_screen(good.substr(0, i)));
    }
    EXPECT_EQ(restore_screen("ZKTE\x09").error(), "InvalidEngineCheckpoint");
    EXPECT_EQ(restore_screen(std::string("ZKTE\x09\0\1\0\1\0", 10)).error(), "UnsupportedEngineRevision");
}

}  // namespace
}  // namespace zelk::terminal
