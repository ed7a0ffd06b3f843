/*
 * Damages the files of saved sessions and checks what opening, listing and recovering make of
 * them. DamageTest writes a session with two ended turns and a running one; its tests change the
 * log, the blobs, the index or the modes, and many then call open(), which also adds a turn, to
 * compare the loaded history and damage message. Lines of the running turn may be lost one by one,
 * while a damaged line before `synced_` closes the session until recover_session() makes a copy.
 * WholeSessionTest restores a richer sample from an untouched copy for each round and compares its
 * contents piece by piece.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "base/crypto/hash.h"
#include "base/text/cut.h"
#include "engine/sessions/list/pages.h"
#include "engine/sessions/open_session.h"
#include "engine/sessions/store/index.h"
#include "engine/sessions/store/recover.h"
#include "engine/sessions/store/saved_outputs.h"
#include "tests/sample_session.h"
#include "tests/temp_folder.h"

// What a disk may do to a saved session, and what it may cost.
namespace zelk::sessions {
namespace {

constexpr size_t kPage = 4096;

class DamageTest : public testing::Test {
protected:
    // Two turns that ended and one that runs, with a call and its result in each step.
    void SetUp() override {
        session_ = *OpenSession::create_or_open({.workspace = "/project"});
        id_ = session_->id();
        for (int number = 1; number <= 2; ++number) {
            Turn turn{.user = {.text = "question " + std::to_string(number)},
                      .assistant = {.text = "An answer."}};
            // Only the first turn has a picture. Nothing is written at its path, so after loading
            // its bytes can come only from the blob.
            if (number == 1)
                turn.user.images = {{.id = 1,
                                     .path = home_ / "gone.png",
                                     .media_type = "image/png",
                                     .snapshot_sha256 = sha256_hex("pixels"),
                                     .bytes = std::make_shared<const std::string>("pixels")}};
            ASSERT_TRUE(session_->begin_turn(turn.user, false));
            ASSERT_TRUE(session_->end_turn(turn));
        }
        // The length of the log once both turns have ended. The tests take what stands before it
        // as synced and what follows as the running turn.
        synced_ = read_log().size();
        running_.user.text = "question 3";
        ASSERT_TRUE(session_->begin_turn(running_.user, false));
        for (int i = 0; i < 5; ++i) {
            const std::string id = "call-" + std::to_string(i);
            // Long arguments and display output are there for their size: the five paths alone are
            // 4500 bytes, more than a page. The tests look at the id and the output.
            ToolCall call{.id = id,
                          .name = "read_file",
                          .arguments_json = R"({"path":")" + std::string(900, 'a') + "\"}"};
            ToolResult result{.call_id = id, .tool_name = "read_file", .output = "seen " + std::to_string(i)};
            result.display_output = std::string(1500, 'd');
            running_.execution.tool_steps.push_back({{.text = "look", .tool_calls = {call}}, {result}});
            ASSERT_TRUE(session_->record(running_));
        }
    }

    std::string folder() const { return "state/sessions/v2/" + id_; }
    std::string read_log() const { return home_.read(folder() + "/log.jsonl"); }
    void write_log(const std::string& log) const { home_.write(folder() + "/log.jsonl", log); }

    // Opens the session and goes on with it. What the first two turns and the last one hold, in short.
    std::string open() { return open(id_); }
    // Returns the error's name if the session can't be opened, a text with "load: " if it can't be
    // read, else its turns, such as "question 1: An answer. | ". `damage_` and `history_` keep
    // what was loaded before the new turn. On success the log has grown by the turn "next", so a
    // test that needs the old bytes writes them again.
    std::string open(const std::string& id) {
        auto session = OpenSession::create_or_open({.kind = SessionSelector::Kind::by_id, .id = id});
        if (!session) return std::string(session.error().name);
        auto loaded = (*session)->load();
        if (!loaded) return "load: " + std::string(loaded.error().name) + " " + loaded.error().text;
        damage_ = loaded->damage;
        history_ = loaded->history;
        // Loading alone wouldn't show that the session can still be written.
        Turn next{.user = {.text = "next"}, .assistant = {.text = "Yes."}};
        if (!(*session)->begin_turn(next.user, false) || !(*session)->end_turn(next) || !(*session)->close())
            return "can't go on";
        std::string seen;
        for (const auto& entry : history_) {
            const Turn& turn = std::get<Turn>(*entry);
            seen += turn.user.text + (turn.assistant.text.empty() ? "" : ": " + turn.assistant.text) + " | ";
        }
        return seen;
    }
    // Whether the last turn has the call and what came of it.
    bool has_result(int number) const {
        // Looks at what the latest open() loaded. A second open() of the same log would find
        // "next" as its last turn, so this belongs after the first.
        const Turn& last = std::get<Turn>(*history_.back());
        return std::ranges::any_of(last.execution.tool_steps, [&](const ToolStep& step) {
            return std::ranges::any_of(step.tool_results, [&](const ToolResult& result) {
                return result.call_id == "call-" + std::to_string(number) &&
                       result.output == "seen " + std::to_string(number);
            });
        });
    }
    size_t listed() const {
        auto page = list_sessions_page(*SessionStore::of_home(), {}, {}, 10);
        return page ? page->entries.size() : 0;
    }

    // The order matters: the environment takes its path from `home_`, and `session_`, which is
    // destroyed ahead of both, still has its folder while it goes.
    test::TempFolder home_;
    test::TempEnvironment zelk_home_{"ZELK_HOME", (home_ / "state").c_str()};
    std::unique_ptr<OpenSession> session_;
    std::string id_, damage_;
    Turn running_;
    History history_;
    size_t synced_ = 0;
};

constexpr std::string_view kEnded = "question 1: An answer. | question 2: An answer. | ";

// Where each line begins and ends that holds this text.
std::vector<std::pair<size_t, size_t>> lines_with(const std::string& log, std::string_view text) {
    std::vector<std::pair<size_t, size_t>> found;
    for (size_t start = 0, end; start < log.size(); start = end) {
        end = log.find('\n', start) + 1;
        if (std::string_view(log).substr(start, end - start).contains(text)) found.emplace_back(start, end);
    }
    return found;
}

// When the power fails, any page that was written since the last sync may be missing, in the turn that ran as
// in one whose end was just being synced.
TEST_F(DamageTest, OpensWhateverPagesAPowerFailureLeft) {
    const std::string running = read_log();
    running_.assistant.text = "Done.";
    ASSERT_TRUE(session_->end_turn(running_));
    const std::string ended = read_log();
    ASSERT_TRUE(session_->close());

    for (const std::string& log : {running, ended}) {
        // Counts the pages from the one that holds byte `synced_` to the one with the last byte.
        // With 5000 synced bytes of 13000, first is 1, the last is 12999 / 4096 = 3, and that
        // makes 3 pages.
        const size_t first = synced_ / kPage, pages = (log.size() - 1) / kPage - first + 1;
        ASSERT_LT(pages, 8u);
        // Each bit stands for one page: 5 is 101 in binary and takes the first and the third. 0
        // leaves all pages there.
        for (unsigned missing = 0; missing < 1u << pages; ++missing) {
            std::string left = log;
            auto is_there = [&](std::pair<size_t, size_t> line) {
                return left.substr(line.first, line.second - line.first) ==
                       log.substr(line.first, line.second - line.first);
            };
            for (size_t page = 0; page < pages; ++page) {
                if (!(missing >> page & 1)) continue;
                // The first page may begin before `synced_`; those bytes reached the disk and
                // stay. In the example above the zeros begin at 5000, not at 4096.
                const size_t start = std::max(synced_, (first + page) * kPage);
                const size_t end = std::min(log.size(), (first + page + 1) * kPage);
                std::fill(left.begin() + start, left.begin() + end, '\0');
            }
            write_log(left);
            test::settle_index(*SessionStore::of_home());
            std::filesystem::remove(home_ / "state/sessions/v2/index.jsonl");  // it knows the other one
            EXPECT_EQ(listed(), 1u) << missing;
            const std::string seen = open();
            ASSERT_TRUE(seen.starts_with(kEnded)) << missing << " " << seen;
            for (int i = 0; i < 5; ++i) {
                auto lines = lines_with(log, "\"call-" + std::to_string(i) + "\"");
                // A result may be gone only if a line that names its call was hit.
                EXPECT_TRUE(has_result(i) || !std::ranges::all_of(lines, is_there)) << missing << " " << i;
            }
            // Damage is told just when a page is missing; a turn that was interrupted in a whole
            // log is none.
            EXPECT_EQ(damage_.empty(), missing == 0) << missing << " " << damage_;
        }
    }
}

// Each line in turn: of the turn that ran it costs that line; one further up closes the session, which stays
// as it is.
TEST_F(DamageTest, ALineCostsItselfOrNothingIsTouched) {
    const std::string log = read_log();
    ASSERT_TRUE(session_->close());
    for (auto [start, end] : lines_with(log, "")) {
        std::string changed = log, zeroed = log, cut = log;
        changed[(start + end) / 2] ^= 1;
        std::fill(zeroed.begin() + start, zeroed.begin() + end, '\0');
        cut.erase(start, end - start);
        for (const std::string& damaged : {changed, zeroed, cut}) {
            write_log(damaged);
            const std::string seen = open();
            const std::string_view line = std::string_view(log).substr(start, 60);
            if (start >= synced_) {
                EXPECT_TRUE(seen.starts_with(kEnded)) << line << seen;
                int results = 0;
                for (int i = 0; i < 5; ++i) results += has_result(i);
                // Five results were recorded, and one damaged line may take along one at most.
                EXPECT_GE(results, 4) << line;
            } else {
                // A hole among ended turns is refused, not passed over; it takes recover_session()
                // to make something of such a log.
                EXPECT_EQ(seen, "InvalidSessionFormat") << line;
                // Refusing must not write anything, so that recovery still finds the bytes as they
                // were.
                EXPECT_EQ(read_log(), damaged) << line;
            }
        }
    }
}

// A provider's own form of an answer names its calls. Without one of them no request could be made any more.
TEST_F(DamageTest, AnAnswerThatLostACallCanBeSentAgain) {
    const size_t before = read_log().size();
    ToolStep step{{.text = "both"}, {}};
    step.assistant.replay = {{ProviderKind::codex}, "m", R"([{"a":"both-1"},{"b":"both-2"}])"};
    for (const char* id : {"both-1", "both-2"}) {
        step.assistant.tool_calls.push_back({.id = id, .name = "read_file", .arguments_json = "{}"});
        step.tool_results.push_back({.call_id = id, .tool_name = "read_file", .output = "seen"});
    }
    // The answer with its two calls is recorded before any result, as in a turn whose tools are
    // still running. `called` then marks how far the log reached before the results came.
    Turn at_work = running_;
    at_work.assistant = step.assistant;
    ASSERT_TRUE(session_->record(at_work));
    const size_t called = read_log().size();
    running_.execution.tool_steps.push_back(step);
    ASSERT_TRUE(session_->record(running_));
    const std::string log = read_log();
    ASSERT_TRUE(session_->close());
    int kept = 0;
    for (auto [start, end] : lines_with(log, "")) {
        if (start < before) continue;
        std::string damaged = log;
        damaged[(start + end) / 2] ^= 1;
        // Three kinds of harm: a flipped bit, an end torn off within the line, and a log that
        // stops behind a whole line but never before both calls are in.
        for (const std::string& left :
             {damaged, log.substr(0, end - 5), log.substr(0, std::max(end, called))}) {
            write_log(left);
            ASSERT_TRUE(open().starts_with(kEnded));
            for (const ToolStep& one : std::get<Turn>(*history_.back()).execution.tool_steps) {
                kept += one.assistant.replay.has_value();
                // Dropping the replay is allowed; keeping it beside a single call isn't.
                EXPECT_TRUE(!one.assistant.replay || one.assistant.tool_calls.size() == 2)
                    << log.substr(start, 100);
            }
        }
    }
    // Without this the test would also pass if each replay were dropped.
    EXPECT_GT(kept, 0);
}

// Recovers a copy for each damaged line and checks that the copy lacks what that line held and
// nothing else. The four kinds of damage take turns by line number, and each copy is deleted at
// the end of its round.
TEST_F(DamageTest, RecoveryCopiesAllButTheDamagedLine) {
    ASSERT_TRUE(session_->set(SessionSettingKey::title, "\"Named\""));
    const std::string log = read_log();
    ASSERT_TRUE(session_->close());
    SessionStore& store = *SessionStore::of_home();
    for (int number = 0; auto [start, end] : lines_with(log, "")) {
        std::string damaged = log;
        switch (number++ % 4) {
            case 0: damaged.erase(start, end - start); break;
            case 1: std::fill(damaged.begin() + start, damaged.begin() + end, '\0'); break;
            case 2: damaged[(start + end) / 2] ^= 1; break;
            // Takes the line feed as well, so the next line stands right behind the half that is
            // left. Recovery still has to find that one, since just one line may be lost.
            case 3: damaged.erase((start + end) / 2, end - (start + end) / 2); break;
        }
        const std::string line = log.substr(start, end - start);
        SCOPED_TRACE(line.substr(0, 100));
        write_log(damaged);
        auto copy = recover_session(store, id_, "/elsewhere");
        ASSERT_TRUE(copy) << copy.error().name;
        EXPECT_EQ(read_log(), damaged);
        EXPECT_EQ(copy->turns, 3u);
        uint64_t lost = 0;
        for (const auto& loss : copy->losses) lost += loss.lines;
        // Holds for an erased line too, though no bytes of it are left to see.
        EXPECT_EQ(lost, 1u);

        const std::string seen = open(copy->id);
        size_t answers = 0;
        for (size_t at = 0; (at = seen.find(": An answer.", at)) != std::string::npos; ++at) ++answers;
        // The damaged line can hold one of the two answers at most. The third turn has none.
        EXPECT_EQ(answers, line.contains("An answer.") ? 1u : 2u) << seen;
        // Exactly one of the two must be true: a question is missing if its own line was hit, else
        // it is there.
        for (const char* question : {"question 1", "question 2", "question 3"})
            EXPECT_NE(seen.contains(question), line.contains("\"user\"") && line.contains(question)) << seen;
        for (int i = 0; i < 5; ++i)
            EXPECT_TRUE(has_result(i) || line.contains("\"call-" + std::to_string(i) + "\"")) << i;
        const auto index = load_index(store);
        const IndexEntry* entry = index->find(copy->id);
        ASSERT_TRUE(entry);
        EXPECT_EQ(entry->workspace, "/project");
        EXPECT_EQ(entry->title_json == "\"Named\"", !line.contains("Named"));
        ASSERT_TRUE(delete_session(store, copy->id));
    }
}

// An editor or a copy by way of another system leaves them.
TEST_F(DamageTest, RecoveryTakesOtherLineEnds) {
    ASSERT_TRUE(session_->close());
    std::string log = read_log();
    // Steps over both characters. With a step of one the same line feed would be found again
    // behind its new neighbour, and the loop wouldn't end.
    for (size_t at = 0; (at = log.find('\n', at)) != log.npos; at += 2) log.insert(at, "\r");
    write_log(log);
    EXPECT_EQ(open(), "InvalidSessionFormat");
    auto copy = recover_session(*SessionStore::of_home(), id_, "/");
    ASSERT_TRUE(copy) << copy.error().name;
    EXPECT_TRUE(copy->losses.empty());
    EXPECT_TRUE(open(copy->id).starts_with(kEnded));
    EXPECT_TRUE(has_result(4));
}

// What is gone may have taken a rule back.
TEST_F(DamageTest, RecoveryNamesWhatIsMissingAndTrustsNoOldRules) {
    ASSERT_TRUE(session_->set(SessionSettingKey::permissions, "{\"old\":1}"));
    ASSERT_TRUE(session_->close());
    const std::string log = read_log();
    std::filesystem::remove(home_ / folder() + "/blobs/" + sha256_hex("pixels"));
    home_.write("state/session-files/" + id_ + "/notes", "kept");
    std::filesystem::permissions(home_ / "state/session-files", std::filesystem::perms::owner_all);
    std::filesystem::permissions(home_ / ("state/session-files/" + id_), std::filesystem::perms::owner_all);
    SessionStore& store = *SessionStore::of_home();
    auto copy = recover_session(store, id_, "/");
    ASSERT_TRUE(copy) << copy.error().name;
    // The log is whole here: a missing blob alone doesn't cost the rules.
    EXPECT_FALSE(copy->permissions_dropped);
    EXPECT_TRUE(copy->live_files_copied);
    EXPECT_EQ(home_.read("state/session-files/" + copy->id + "/notes"), "kept");
    ASSERT_EQ(copy->losses.size(), 1u);
    EXPECT_EQ(copy->losses[0].problem, "missing");
    EXPECT_EQ(copy->losses[0].turn, 1u);

    std::string damaged = log;
    // The damage is in another line than the rules, and they are dropped all the same.
    damaged[lines_with(log, "turn_interrupted").back().first + 20] ^= 1;
    write_log(damaged);
    copy = recover_session(store, id_, "/");
    ASSERT_TRUE(copy) << copy.error().name;
    EXPECT_TRUE(copy->permissions_dropped);
    EXPECT_FALSE(home_.read("state/sessions/v2/" + copy->id + "/log.jsonl").contains("\"old\""));
}

// A child session is recovered with its parent under a new id, and the copy's record of it points
// to that id.
TEST_F(DamageTest, RecoveryBringsChildrenAlong) {
    const std::string kid = "kid";
    {
        // The block ends the child's session before its files are copied.
        auto child = OpenSession::create_or_open(
            {.id = kid, .workspace = "/project", .parent = id_, .host = Surface::subagent});
        ASSERT_TRUE(child);
        ASSERT_TRUE((*child)->begin_turn({.text = "the child's work"}, false));
    }
    ASSERT_TRUE(session_->note_child({.id = kid, .work_id = "w", .spawn_data = "{}"}));
    // A second note on the same id completes the first: loading gives one child with its outcome.
    ASSERT_TRUE(session_->note_child({.id = kid, .work_id = "w", .outcome = "ok"}));
    ASSERT_TRUE(session_->close());
    std::string log = read_log();
    log[synced_ / 2] ^= 1;
    write_log(log);
    auto copy = recover_session(*SessionStore::of_home(), id_, "/");
    ASSERT_TRUE(copy) << copy.error().name;
    auto session = OpenSession::create_or_open({.kind = SessionSelector::Kind::by_id, .id = copy->id});
    ASSERT_TRUE(session);
    const auto children = (*session)->load()->children;
    ASSERT_EQ(children.size(), 1u);
    EXPECT_NE(children[0].id, kid);
    EXPECT_EQ(children[0].outcome, "ok");
    auto child = OpenSession::create_or_open(
        {.kind = SessionSelector::Kind::by_id, .id = children[0].id, .parent = copy->id});
    ASSERT_TRUE(child) << child.error().name;
    EXPECT_EQ(std::get<Turn>(*(*child)->load()->history.front()).user.text, "the child's work");
}

// A blob is named by the digest of its bytes, so changed contents are noticed as well as a missing
// file. The picture's entry stays in the turn, without bytes, and the ended turns keep their
// texts.
TEST_F(DamageTest, ALostPictureCostsThatPicture) {
    ASSERT_TRUE(session_->close());
    const std::string blob = home_ / folder() + "/blobs/" + sha256_hex("pixels");
    ASSERT_TRUE(std::filesystem::exists(blob));
    // "pixelz" has the right length and wrong bytes; "gone" is no content but stands for no file.
    for (std::string_view left : {"", "pixelz", "gone"}) {
        std::filesystem::remove(blob);
        if (left != "gone") home_.write(folder() + "/blobs/" + sha256_hex("pixels"), std::string(left));
        EXPECT_TRUE(open().starts_with(kEnded)) << left;
        const auto& images = std::get<Turn>(*history_.front()).user.images;
        ASSERT_EQ(images.size(), 1u);
        EXPECT_EQ(images[0].bytes, nullptr);
        EXPECT_EQ(damage_, "1 picture or long text of this session can't be read any more.");
    }
}

// Like a picture, a long output lives in a blob: without it the session opens and goes on, and the
// damage message says so.
TEST_F(DamageTest, ALostOutputIsTold) {
    ToolResult result{.call_id = "call", .tool_name = "read_file", .output = std::string(5000, 'o')};
    ASSERT_TRUE(save_result([&](std::string_view bytes) { return session_->put_blob(bytes); }, result));
    // The handle has the digest behind its last hyphen; a SHA-256 in hex has 64 digits.
    const std::string blob = result.output_handle.substr(result.output_handle.rfind('-') + 1, 64);
    ToolCall call{.id = "call", .name = "read_file", .arguments_json = "{}"};
    running_.execution.tool_steps.push_back({{.tool_calls = {call}}, {result}});
    ASSERT_TRUE(session_->record(running_));
    ASSERT_TRUE(session_->close());
    ASSERT_TRUE(open().starts_with(kEnded));
    EXPECT_EQ(damage_, "");
    ASSERT_TRUE(std::filesystem::remove(home_ / folder() + "/blobs/" + blob));
    EXPECT_TRUE(open().starts_with(kEnded));
    EXPECT_EQ(damage_, "1 picture or long text of this session can't be read any more.");
}

// Whoever copies files back gives them the modes of the day.
TEST_F(DamageTest, AStoreFromABackupIsUsedAsBefore) {
    ASSERT_TRUE(session_->close());
    for (const auto& entry : std::filesystem::recursive_directory_iterator(home_ / "state"))
        std::filesystem::permissions(entry.path(),
                                     std::filesystem::perms(entry.is_directory() ? 0755 : 0644));
    EXPECT_EQ(listed(), 1u);
    EXPECT_TRUE(open().starts_with(kEnded));
    EXPECT_EQ(std::filesystem::status(home_ / folder()).permissions(), std::filesystem::perms::owner_all);
    SessionStore& store = *SessionStore::of_home();
    test::settle_index(store);
    // Three turns from the start and the one that open() added.
    EXPECT_EQ(load_index(store)->find(id_)->turns, 4u) << "the index goes on too";
    EXPECT_TRUE(delete_session(store, id_));
}

// Somebody's own backup, made in the store itself, is newer than what it is a copy of.
TEST_F(DamageTest, ACopyBesideASessionHidesNothing) {
    ASSERT_TRUE(session_->close());
    std::filesystem::copy(home_ / folder(), home_ / "state/sessions/v2/backup",
                          std::filesystem::copy_options::recursive);
    EXPECT_EQ(listed(), 1u);
    EXPECT_EQ(latest_session(*SessionStore::of_home(), "/project"), id_);
    std::filesystem::remove_all(home_ / folder());
    auto page = list_sessions_page(*SessionStore::of_home(), {}, {}, 10);
    ASSERT_TRUE(page);
    EXPECT_EQ(page->skipped_invalid, 1u) << "now it is all that there is";
}

// A turn would only find out at its end that it can't be saved.
TEST_F(DamageTest, ASessionWithoutAPlaceForOutputsIsNotGoneOnWith) {
    ASSERT_TRUE(session_->close());
    std::filesystem::rename(home_ / folder() + "/blobs", home_ / "elsewhere");
    std::filesystem::create_symlink(home_ / "elsewhere", home_ / folder() + "/blobs");
    auto opened = OpenSession::create_or_open({.kind = SessionSelector::Kind::by_id, .id = id_});
    ASSERT_FALSE(opened);
    EXPECT_TRUE(opened.error().text.contains("blobs can't be opened")) << opened.error().text;
}

// The latest session of a workspace, if damaged, must give an error and not an older session in
// its place: the person would go on with the wrong one.
TEST_F(DamageTest, TheLastSessionIsNoOlderOne) {
    ASSERT_TRUE(session_->close());
    auto other = *OpenSession::create_or_open({.workspace = "/project"});
    ASSERT_TRUE(other->begin_turn({.text = "older"}, false));
    ASSERT_TRUE(other->close());
    // Writes to the first session again, which makes it the latest.
    ASSERT_TRUE(open().starts_with(kEnded));
    const auto last =
        SessionSelector{.kind = SessionSelector::Kind::latest_in_workspace, .workspace = "/project"};
    EXPECT_EQ((*OpenSession::create_or_open(last))->id(), id_);
    std::string log = read_log();
    log[synced_ / 2] ^= 1;
    write_log(log + "{");
    auto opened = OpenSession::create_or_open(last);
    EXPECT_EQ(opened.error(), "LastSessionDamaged");
    EXPECT_TRUE(opened.error().text.contains("zelk session recover " + id_)) << opened.error().text;
    std::filesystem::remove(home_ / folder() + "/log.jsonl");  // nothing to rescue
    opened = OpenSession::create_or_open(last);
    EXPECT_TRUE(opened.error().text.contains("zelk doctor sessions")) << opened.error().text;
}

// The list has to come from the logs when the index can't be used, and a session with a broken log
// is then counted as skipped, not listed.
TEST_F(DamageTest, TheIndexIsOnlyACache) {
    ASSERT_TRUE(session_->close());
    const std::string index = home_ / "state/sessions/v2/index.jsonl", log = read_log();
    test::settle_index(*SessionStore::of_home());
    std::filesystem::remove(index);
    // A folder by that name can be neither read nor written as a file.
    std::filesystem::create_directory(index);
    EXPECT_EQ(listed(), 1u);
    write_log("{" + log);  // and nobody knew the session before
    auto page = list_sessions_page(*SessionStore::of_home(), {}, {}, 10);
    ASSERT_TRUE(page);
    EXPECT_EQ(page->entries.size(), 0u);
    EXPECT_EQ(page->skipped_invalid, 1u);
    EXPECT_EQ(latest_session(*SessionStore::of_home(), "/project").error(), "NoReadableSessions");
}

// A session with every kind of record, picture and output, and each of its files damaged in turn. What is
// missing then is what was damaged: its words stand in the line or the blob, or its digest names the blob.
class WholeSessionTest : public testing::Test {
protected:
    // Copies the folder before pieces() opens the session, as opening may write to it.
    WholeSessionTest() {
        auto session = test::write_sample_session();
        id_ = session->id();
        EXPECT_TRUE(session->close());
        session.reset();
        std::filesystem::copy(folder(), home_ / "whole", std::filesystem::copy_options::recursive);
        all_ = pieces(id_);
        EXPECT_GT(all_.size(), 40u);
    }
    std::string folder() const { return home_ / "state/sessions/v2/" + id_; }
    void restore() const {
        std::filesystem::remove_all(folder());
        std::filesystem::copy(home_ / "whole", folder(), std::filesystem::copy_options::recursive);
    }
    // `error_` and `damage_` describe the latest call. A session that can't be opened or loaded
    // gives no pieces and leaves the error's name.
    test::Pieces pieces(const std::string& id) {
        auto session = OpenSession::create_or_open({.kind = SessionSelector::Kind::by_id, .id = id});
        auto loaded = session ? (*session)->load() : std::unexpected(session.error());
        error_ = loaded ? "" : std::string(loaded.error().name);
        damage_ = loaded ? loaded->damage : "";
        return loaded ? test::pieces_of(*loaded) : test::Pieces();
    }
    // What is there no more, but for what the damaged bytes held.
    std::string lost_besides(const test::Pieces& left, const std::string& damaged, std::string_view name) {
        // A piece may be missing if the damaged bytes contain it or if it is the damaged blob's
        // own name. Whatever else is missing gets into the result, so an empty one means that no
        // more was lost.
        std::string lost;
        for (const std::string& piece : all_)
            if (!left.contains(piece) && piece != name && !damaged.contains(piece)) lost += piece + "; ";
        return lost;
    }

    test::TempFolder home_;
    test::TempEnvironment zelk_home_{"ZELK_HOME", (home_ / "state").c_str()};
    std::string id_, error_, damage_;
    test::Pieces all_;
};

// Damages each blob in five ways. The session has to open each time, lose at most what the blob
// held, and say so if it lost something.
TEST_F(WholeSessionTest, LosesWithABlobWhatThatHeld) {
    std::vector<std::string> blobs;
    for (const auto& blob : std::filesystem::directory_iterator(home_ / "whole/blobs"))
        blobs.push_back(blob.path().filename());
    ASSERT_GT(blobs.size(), 8u);
    size_t told = 0;
    for (const std::string& blob : blobs) {
        const std::string bytes = home_.read("whole/blobs/" + blob), path = folder() + "/blobs/" + blob;
        for (std::string_view how : {"gone", "empty", "cut", "changed", "a folder"}) {
            SCOPED_TRACE(blob + " " + std::string(how) + ": " + bytes.substr(0, 60));
            restore();
            std::filesystem::remove(path);
            if (how == "a folder") std::filesystem::create_directory(path);
            std::string left = how == "cut"       ? bytes.substr(0, bytes.size() / 2)
                               : how == "changed" ? bytes
                                                  : "";
            // A blob without bytes has none to flip and stays as it is.
            if (how == "changed" && !left.empty()) left[left.size() / 2] ^= 1;
            if (how != "gone" && how != "a folder") std::ofstream(path) << left;
            const test::Pieces there = pieces(id_);
            EXPECT_EQ(error_, "");
            EXPECT_EQ(lost_besides(there, bytes, blob), "");
            const bool lost = !std::ranges::includes(there, all_);
            EXPECT_TRUE(!lost || !damage_.empty());
            told += lost;
        }
    }
    // Without this the test would also pass if no damage had any effect.
    EXPECT_GT(told, 10u);
}

// Takes every third line, and compares either what opens or, where the session is refused, its
// recovered copy.
TEST_F(WholeSessionTest, LosesWithALineWhatThatSaid) {
    const std::string log = home_.read("whole/log.jsonl");
    size_t refused = 0;
    const auto lines = lines_with(log, "");
    for (size_t number = 0; number < lines.size(); number += 3) {  // the others differ little
        auto [start, end] = lines[number];
        const std::string line = log.substr(start, end - start);
        SCOPED_TRACE(line.substr(0, 120));
        restore();
        std::string damaged = log;
        if (number % 2)
            damaged[(start + end) / 2] ^= 1;
        else
            damaged.erase(start, end - start);
        std::ofstream(folder() + "/log.jsonl") << damaged;
        test::Pieces there = pieces(id_);
        if (!error_.empty()) {
            ++refused;
            EXPECT_EQ(error_, "InvalidSessionFormat");
            std::ifstream file(folder() + "/log.jsonl");
            EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), damaged) << "it stays";
            auto copy = recover_session(*SessionStore::of_home(), id_, "/");
            ASSERT_TRUE(copy) << copy.error().name;
            there = pieces(copy->id);
            EXPECT_EQ(error_, "");
            // These two may be missing from a copy, so they are put in and don't count as lost.
            there.insert("kid ok");         // whose session isn't there
            there.insert("still waiting");  // it may have been delivered: no prompt runs twice
            EXPECT_TRUE(delete_session(*SessionStore::of_home(), copy->id));
        }
        // A result goes with its call, and a long text with the line that leads to it.
        std::string gone = line;
        // The key with its quotes has 7 characters, then come a colon and a quote, so the digest
        // begins 9 on and has 64 digits.
        if (const size_t blob = line.find("\"$blob\""); blob != line.npos)
            gone += home_.read("whole/blobs/" + line.substr(blob + 9, 64));
        if (line.contains("\"tool_call\"")) {
            const size_t id = line.find("\"call_id\"");
            // The text from "call_id" up to the next comma, which finds the call's other lines as
            // well.
            const std::string call = line.substr(id, line.find(',', id) - id);
            for (auto [from, to] : lines_with(log, call)) gone += log.substr(from, to - from);
        }
        EXPECT_EQ(lost_besides(there, gone, ""), "");
    }
    EXPECT_GT(refused, 10u);
}

}  // namespace
}  // namespace zelk::sessions
