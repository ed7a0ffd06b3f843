/*
 * Runs the program in a terminal with a control folder and plays the one who steers it: signed
 * commands go into inbox, and the outcome is read from acks, rejected and wait.json, from the
 * screen and from what the model server received. The key reaches the program through descriptor
 * 3. A command that answers an approval has to repeat the ids from wait.json, so such a test first
 * waits for that file. Model answers are queued before the command that leads to their use, as the
 * program may ask for them at once.
 */
#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/crypto/hmac.h"
#include "base/files/fd.h"
#include "base/files/file.h"
#include "base/files/watch.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/shell_quote.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/release_server.h"
#include "tests/temp_folder.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

// Another program that drives a session by its control folder.
class Control : public testing::Test {
protected:
    // home and model are members and so exist before this body runs: the server's address is known
    // when it is written into the home.
    Control() { use_model(home, model.url("/v1")); }

    // Settings such as far must be made before this call, as they are copied into the options. It
    // waits for the first screen, so a caller can type or send right away.
    std::unique_ptr<Terminal> start(std::vector<std::string> more = {}, std::string program = {},
                                    std::vector<std::string> environment = {}) {
        int ends[2];
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        Fd ours(ends[0]);
        const Fd theirs(ends[1]);
        // The whole key is written before there is a reader, which works because one short line
        // fits into the socket's buffer. Closing our end then lets the reader find the end of its
        // input after that line.
        EXPECT_TRUE(write_all(ours.get(), hex(key) + "\n"));
        ours.reset();
        // Without a program given, ZELK_PROGRAM must be set in the environment of the tests.
        std::vector<std::string> words{program.empty() ? std::getenv("ZELK_PROGRAM") : program,
                                       "--control-dir", home / "control", "--control-key-fd", "3"};
        words.insert(words.end(), more.begin(), more.end());
        Terminal::Options options;
        options.cwd = home.path();
        options.third_fd = theirs.get();
        options.far = far;
        options.environment = std::move(environment);
        for (const char* entry : {"PATH=/usr/bin:/bin", "TERM=xterm-256color"})
            options.environment.emplace_back(entry);
        options.environment.push_back("HOME=" + home.path());
        auto terminal = std::make_unique<Terminal>(std::move(words), options);
        EXPECT_TRUE(terminal->shows(" · tiny")) << terminal->screen();
        return terminal;
    }

    // Of the only session there is.
    std::string folder() {
        // Takes the first entry it finds, so with two sessions the choice would be left to chance.
        // A test that starts twice removes the control folder in between.
        const std::string root = home / "control";
        wait_until(root, [&] { return std::filesystem::exists(root) && !std::filesystem::is_empty(root); });
        return std::filesystem::directory_iterator(root)->path().string();
    }

    // The watch is set before the condition is first looked at, so a change in between isn't lost.
    // Callers also name files that don't exist yet, so poll waits 100 ms at most and the condition
    // is looked at again without any event. After a minute the result is false.
    static bool wait_until(const std::string& path, const std::function<bool()>& condition) {
        auto watch = *FileWatch::open();
        watch.add(path);
        const Deadline deadline = Deadline::in_ms(60'000);
        while (!condition()) {
            if (deadline.passed()) return false;
            pollfd look{watch.fd(), POLLIN, 0};
            (void)::poll(&look, 1, std::min(deadline.poll_ms(), 100));
            (void)watch.changed();
        }
        return true;
    }
    // A file that can't be read counts as empty, so a condition can look at one that isn't there
    // yet.
    static std::string text_of(const std::string& path) {
        return read_file(path, 1 << 20).value_or(std::string());
    }

    // The mac is made over the payload before it is quoted, and the payload travels as a JSON
    // string, so the reader can check exactly the same bytes. {"id":"a"} becomes
    // {"payload":"{\"id\":\"a\"}","mac":"..."}. The key is a parameter so that a test can sign
    // with a wrong one.
    std::string signed_by(const std::string& with, const std::string& payload) const {
        return fmt::format(R"({{"payload":{},"mac":"{}"}})", json::quoted(payload),
                           hex(hmac_sha256(with, payload)));
    }
    void put(const std::string& name, const std::string& text) {
        const std::string inbox = folder() + "/inbox/";
        wait_until(inbox, [&] { return std::filesystem::exists(inbox); });
        (void)replace_file(*Folder::open(inbox), name, text, {.sync = false});  // it may be taken at once
    }
    // What the acknowledgement says: "applied", "rejected wrong_wait_id".
    std::string answer(const std::string& id) {
        // Gives "none" when a minute passes without an acknowledgement. The file is parsed as soon
        // as it exists, so this relies on its appearing whole.
        const std::string path = folder() + "/acks/" + id + ".json";
        if (!wait_until(path, [&] { return std::filesystem::exists(path); })) return "none";
        const auto ack = *json::Document::parse(text_of(path));
        const std::string_view reason = ack["reason"].text();
        return std::string(ack["status"].text()) + (reason.empty() ? "" : " " + std::string(reason));
    }
    // The fields come without braces and are set behind the id, which must equal the file's name:
    // send("8", "op":"quit") puts {"id":"8","op":"quit"} into 8.json.
    std::string send(const std::string& id, const std::string& fields) {
        put(id + ".json", signed_by(key, fmt::format(R"({{"id":"{}",{}}})", id, fields)));
        return answer(id);
    }
    json::Document wait_for_wait(std::string_view kind) {
        const std::string path = folder() + "/wait.json";
        std::string text;
        // The file of an earlier wait may still be there, so its existence isn't enough and the
        // kind is looked for.
        EXPECT_TRUE(wait_until(path, [&] {
            return (text = text_of(path)).contains(fmt::format(R"("kind":"{}")", kind));
        })) << text;
        const auto wait = json::Document::parse(text);
        // The mac covers the text before its own member, without the closing brace: of
        // {"kind":"approval","mac":"..."} that is {"kind":"approval". The search runs from the
        // end, as the same characters might occur earlier.
        const std::string signed_part = text.substr(0, text.rfind(",\"mac\""));
        EXPECT_EQ((*wait)["mac"].text(), hex(hmac_sha256(key, signed_part)));
        return *json::Document::parse(text);
    }
    // One that finds a newer version of itself there.
    static std::string updated_program(const TempFolder& place, ReleaseServer& releases) {
        const std::string real = std::getenv("ZELK_PROGRAM"), program = place / "zelk";
        std::filesystem::copy_file(real, program);
        // The newer version is a script that answers --version itself and hands every other call,
        // with its arguments, to the real program. So one build plays both versions.
        releases.publish("99.0.0", "#!/bin/sh\n[ \"$1\" = --version ] && echo zelk 99.0.0 && exit\nexec " +
                                       shell_quote(real) + " \"$@\"\n");
        return program;
    }
    bool is_away(const std::string& name) {
        // symlink_status looks at the link itself, so a link that leads nowhere counts as being
        // there too.
        const std::string path = folder() + "/rejected/" + name;
        return wait_until(path,
                          [&] { return std::filesystem::exists(std::filesystem::symlink_status(path)); });
    }

    std::chrono::milliseconds far{};  // the terminal
    // 32 bytes, the last of which is no text, so the key has to be sent in hex.
    const std::string key = std::string(31, 'k') + '\xff';
    TempFolder home;
    ModelServer model{std::vector<ModelAnswer>{}};
};

TEST_F(Control, PlaysAWholeSession) {
    auto zelk = start();
    // The link leads nowhere. Unless the program puts its own file in the link's place,
    // wait_for_wait finds nothing to read.
    std::filesystem::create_symlink("elsewhere", folder() + "/wait.json");  // in the way
    model.add({.calls = {{"shell", R"({"command":"touch made-it"})"}}});
    EXPECT_EQ(send("1", R"("op":"send_prompt","text":"make it","if_idle":true)"), "applied");
    const auto wait = wait_for_wait("approval");
    EXPECT_EQ(wait["action"]["command"].text(), "touch made-it");
    // Kept for command 6: the refused commands before it must leave this approval open and its ids
    // valid. The request id goes in raw because it is a number.
    const std::string which = fmt::format(R"("op":"answer_approval","wait_id":"{}","request_id":{},)",
                                          wait["wait_id"].text(), wait["request_id"].raw());
    EXPECT_EQ(send("2", R"("op":"send_prompt","text":"more")"), "busy prompt_open");
    EXPECT_EQ(send("3", R"("op":"answer_approval","decision":"allow_once")"), "rejected invalid_command")
        << "a yes is for what was read";
    EXPECT_EQ(send("4", R"("op":"answer_approval","wait_id":"x","request_id":1,"decision":"allow_once")"),
              "rejected wrong_wait_id");
    EXPECT_EQ(send("5", R"("op":"answer_question","answers":["a"])"), "rejected no_active_question");

    // Queued before the yes, since the yes lets the turn go on to the next model request.
    model.add(
        {.calls = {
             {"ask_user_question",
              R"({"questions":[{"question":"Which one?","options":[{"label":"red"},{"label":"blue"}]}]})"}}});
    EXPECT_EQ(send("6", which + R"("decision":"allow_once")"), "applied");
    const auto question = wait_for_wait("question");
    // The model asks its question only after it got the result of the shell call, so the file must
    // exist by now.
    EXPECT_EQ(::access((home / "made-it").c_str(), F_OK), 0);
    EXPECT_EQ(question["questions"][0]["question"].text(), "Which one?");
    EXPECT_EQ(send("7", R"("op":"answer_question","answers":["a","b"])"), "rejected answer_count_mismatch");
    EXPECT_EQ(send("8", R"("op":"quit")"), "applied") << "it only waits";
    EXPECT_EQ(zelk->wait_for_end(), 0);
    EXPECT_FALSE(std::filesystem::exists(folder() + "/wait.json"));
}

TEST_F(Control, RefusesWhatNobodySigned) {
    auto zelk = start();
    const std::string payload = R"({"id":"a","op":"quit","mode":"now"})";
    put("a.json", signed_by("another key", payload));
    EXPECT_EQ(answer("a"), "rejected bad_signature");
    // The signature fits here, but the payload names "a" while the file is called b.
    put("b.json", signed_by(key, payload));
    EXPECT_EQ(answer("b"), "rejected id_not_file_name");
    // This isn't signed either, yet the reason told is the size, which therefore comes before the
    // signature.
    put("c.json", std::string(300'000, ' '));
    EXPECT_EQ(answer("c"), "rejected command_too_large");
    const std::string inbox = folder() + "/inbox/";
    // Reading /dev/zero would never end, and opening a pipe that has no writer would block, so
    // both must be refused for what they are.
    ASSERT_EQ(::symlink("/dev/zero", (inbox + "d.json").c_str()), 0);
    EXPECT_EQ(answer("d"), "rejected not_a_file");
    ASSERT_EQ(::mkfifo((inbox + "e.json").c_str(), 0600), 0);
    EXPECT_EQ(answer("e"), "rejected not_a_file");

    // Whoever writes in place gets a moment for it, which may be too short on a busy machine.
    model.add({.calls = {{"write_file", R"({"path":"control/a.json","content":"{}"})"}}});
    model.add({.text = "Hi there."});
    std::string id, slow, said;
    // Each try takes a new id, because one that was answered isn't taken a second time, as the end
    // of this test shows.
    for (int tries = 0; tries < 20 && said != "applied"; ++tries) {
        id = fmt::format("f{}", tries);
        slow = signed_by(key, fmt::format(R"({{"id":"{}","op":"send_prompt","text":"hello"}})", id));
        Fd file(::open((inbox + id + ".json").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
        ASSERT_TRUE(write_all(file.get(), std::string_view(slow).substr(0, 20)));
        // The answer to this second command shows that the program was at work on the inbox while
        // the other file was only half written.
        EXPECT_EQ(send(fmt::format("g{}", tries), R"("op":"answer_recovery","choice":"retry")"),
                  "rejected no_active_recovery");
        ASSERT_TRUE(write_all(file.get(), std::string_view(slow).substr(20)));
        said = answer(id);
    }
    EXPECT_EQ(said, "applied");
    EXPECT_TRUE(zelk->shows("Hi there.")) << zelk->screen();
    // The last request carries the result of the write_file call, and with it the refusal.
    EXPECT_TRUE(model.requests().back().http.body.contains("the control dir takes only commands"));

    // With the old acknowledgement gone, a new one would be noticed. The repeated command must end
    // in rejected without one, and the model must see no request beyond the two of the first turn.
    std::filesystem::remove(folder() + "/acks/" + id + ".json");
    put(id + ".json", slow);  // once more
    EXPECT_TRUE(is_away(id + ".json"));
    EXPECT_FALSE(std::filesystem::exists(folder() + "/acks/" + id + ".json"));
    EXPECT_EQ(model.requests().size(), 2u);
}

// Who reuses a key has signed yeses lying about.
TEST_F(Control, AYesOfAnotherRunFitsNoWait) {
    std::string yes;
    for (const char* run : {"first", "second"}) {
        auto zelk = start();
        model.add({.calls = {{"shell", fmt::format(R"({{"command":"touch {}"}})", run)}}});
        EXPECT_EQ(send(run, R"("op":"send_prompt","text":"make it")"), "applied");
        const auto wait = wait_for_wait("approval");
        // Empty in the first run. In the second it is the yes to the first run's wait, signed with
        // the same key, so the signature holds and the wait id has to tell the runs apart.
        if (!yes.empty()) {
            put("yes.json", yes);
            EXPECT_EQ(answer("yes"), "rejected wrong_wait_id");
        }
        yes = signed_by(key, fmt::format(R"({{"id":"yes","op":"answer_approval","decision":"allow_once",)"
                                         R"("wait_id":"{}","request_id":{}}})",
                                         wait["wait_id"].text(), wait["request_id"].raw()));
        EXPECT_EQ(send("end", R"("op":"quit","mode":"now")"), "applied");
        EXPECT_EQ(zelk->wait_for_end(), 0);
        // Otherwise folder() could pick the ended session, and the acknowledgement of "end" would
        // be there already.
        std::filesystem::remove_all(home / "control");
    }
}

TEST_F(Control, AnswersBehindAFlood) {
    auto zelk = start();
    // None of these has a mac. The signed command behind them must still get its answer, and so
    // must the last of the flood.
    for (int i = 0; i < 100; ++i) put(fmt::format("a{}.json", i), "{}");
    EXPECT_EQ(send("z", R"("op":"answer_recovery","choice":"retry")"), "rejected no_active_recovery");
    EXPECT_EQ(answer("a99"), "rejected bad_signature");
}

TEST_F(Control, TakesNoFolderThatOthersWrite) {
    // The mode is set by chmod in a second step, as the umask would take bits from one given at
    // creation. folder() is of no use in this test, because no session folder appears.
    std::filesystem::create_directory(home / "control");
    ::chmod((home / "control").c_str(), 0777);
    auto zelk = start();
    EXPECT_TRUE(zelk->shows("zelk could not use the control dir")) << zelk->screen();
    EXPECT_TRUE(std::filesystem::is_empty(home / "control"));
}

// The newer version shows the same screen, and knows what was done.
TEST_F(Control, StartsAgainAsANewerVersion) {
    const TempFolder place;
    ReleaseServer releases;
    const std::string program = updated_program(place, releases);
    far = std::chrono::milliseconds(100);  // what is typed before the terminal's last answers isn't lost
    // The quiet time of 4,000,000,000 ms is about 46 days, so here only ctrl+g brings the restart.
    // The session starts in ask mode, and the mode typed later must outlive the restart although
    // these arguments say otherwise.
    auto zelk =
        start({"--permission-mode", "ask"}, program,
              {"ZELK_TEST_UPGRADE_BASE_URL=" + releases.address(), "ZELK_RECORD=" + place / "tape",
               "ZELK_TEST_UPGRADE_CHECK_INTERVAL_MS=1000", "ZELK_TEST_UPGRADE_IDLE_QUIET_MS=4000000000",
               "OSC7577_TOKEN=0123456789012345678901234"});
    model.add({.text = "Hi there."});
    EXPECT_EQ(send("a", R"("op":"send_prompt","text":"hello")"), "applied");
    EXPECT_TRUE(zelk->shows("(↑100 ↓20)")) << "the turn is over: " << zelk->screen();
    zelk->type("/permissions full-access\r");
    ASSERT_TRUE(zelk->shows("update ready: ctrl+g to reload")) << zelk->screen();
    // \x07 is ctrl+g. With a draft in the line the restart is only put off, and a second ctrl+g
    // calls it off.
    zelk->type("a draft\x07");
    EXPECT_TRUE(zelk->shows("update ready · restarts when the line is empty")) << zelk->screen();
    zelk->type("\x07");
    EXPECT_TRUE(zelk->shows("restart cancelled")) << zelk->screen();
    zelk->type("\x15");  // the draft is gone
    EXPECT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("┃ a draft"); }));
    // The line is empty now, so the restart begins at once, and the words sent in the same write
    // must turn up in the newer version's line.
    zelk->type("\x07typed too late\r");
    EXPECT_TRUE(zelk->shows("has been updated to")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("┃ typed too late")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("full access · tiny")) << zelk->screen();
    EXPECT_TRUE(wait_until(place / "tape", [&] {  // it may be written behind the screen
        const std::string tape = text_of(place / "tape");
        return tape.contains("Hi there.") && tape.contains("has been updated to");
    })) << "one tape of both versions";
    const std::string all = zelk->scrollback() + zelk->screen();
    // If the newer version had printed the conversation a second time, the last place would differ
    // from the first.
    EXPECT_EQ(all.find("Hi there."), all.rfind("Hi there.")) << all;

    // This id was used before the restart, so the newer version must know it. put and not send,
    // because the old acknowledgement still lies there and would be taken for a new answer.
    put("a.json", signed_by(key, R"({"id":"a","op":"send_prompt","text":"hello"})"));
    EXPECT_TRUE(is_away("a.json"));
    model.add({.text = "Still here."});
    EXPECT_EQ(send("b", R"("op":"send_prompt","text":"and now?")"), "applied");
    EXPECT_TRUE(zelk->shows("Still here.")) << zelk->screen();
    // The request after the restart must still hold what was said before it.
    EXPECT_TRUE(model.requests().back().http.body.contains("Hi there."));
    EXPECT_EQ(send("c", R"("op":"quit","mode":"now")"), "applied");
    EXPECT_EQ(zelk->wait_for_end(), 0);
}

TEST_F(Control, KeepsAConversationThatCannotBeSaved) {
    const TempFolder place;
    ReleaseServer releases;
    const std::string program = updated_program(place, releases);
    // When the update is there a command runs still, and the terminal's answers are on their way.
    far = std::chrono::milliseconds(100);
    // The call returns after 300 ms while the command sleeps on for 12 s, so the model's next
    // answer comes with the command still running.
    model.add({.calls = {{"shell", R"({"action":"run","yield_time_ms":300,"command":"sleep 12"})"}}});
    auto zelk =
        start({"--full-access"}, program,
              {"ZELK_TEST_UPGRADE_BASE_URL=" + releases.address(), "ZELK_TEST_UPGRADE_IDLE_QUIET_MS=1"});
    model.add({.text = "Hi there."});
    // A plain file stands where the sessions folder belongs, so the conversation can't be saved.
    // The restart, which a quiet time of 1 ms brings without any key, must then be given up.
    std::ofstream(home / ".zelk/sessions") << "in the way";
    EXPECT_EQ(send("a", R"("op":"send_prompt","text":"hello")"), "applied");
    EXPECT_TRUE(zelk->shows("Hi there.")) << zelk->screen();
    // In a minute it would look again in any case.
    EXPECT_TRUE(zelk->shows("restart for the update cancelled", std::chrono::seconds(45))) << zelk->screen();
}

}  // namespace
}  // namespace zelk::test
