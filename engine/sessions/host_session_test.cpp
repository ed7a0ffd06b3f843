#include "engine/sessions/host_session.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <filesystem>

#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "engine/sessions/load/turn_builder.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

const std::string kGif = "GIF89a a picture";

// A program that keeps a session's record: from what it hears alone.
class Host : public RecordKeeper {
public:
    // A refused batch returns before anything is changed, so the same event must come again under
    // the same number. Only the first event is read: a batch of two would make the number check of
    // the next batch fail.
    Result<void> take(std::string_view batch) override {
        // With refusals at 1 the first call fails and leaves 0, and the next goes through. The
        // test for more than zero keeps the counter from going below it.
        if (refusals > 0 && refusals--) return fail("Refused");
        auto document = TRY(json::Document::parse(std::string(batch)));
        const json::Value event = document["events"][size_t{0}];
        EXPECT_EQ(event["seq"].unsigned_(), next.seq) << batch;
        EXPECT_EQ(event["turn"].unsigned_(), next.turn) << batch;
        ++next.seq;
        // The number was counted up just above, hence the minus one: this is the event that
        // wait_confirmed expects to be asked for.
        if (document["barrier"].boolean().value_or(false)) barrier = next.seq - 1;
        types += (types.empty() ? "" : " ") + std::string(event["type"].text());
        return hear(event["type"].text(), event);
    }

    // Confirms at once, or when silent not at all: the condition is constantly false, so only the
    // deadline or the cancel ends the wait. Mutex and condition are local because nobody is to
    // wake them.
    Result<void> wait_confirmed(uint64_t seq, Deadline until, const Cancel& cancel) override {
        EXPECT_EQ(seq, barrier);
        std::mutex mutex;
        std::condition_variable never;
        std::unique_lock lock(mutex);
        return silent ? wait_until(lock, never, until, cancel, [] { return false; }) : Result<void>();
    }

    // What it gives to the process that goes on.
    HostedSession record() const {
        HostedSession record{.id = "s", .workspace = "/w", .history = history, .cursor = next};
        if (open) {
            // The unfinished turn goes out as the last entry, marked as interrupted. It is a copy:
            // open itself stays as it was.
            Turn turn = *open;
            turn.interruption.emplace();
            record.history.push_back(std::make_shared<const HistoryEntry>(std::move(turn)));
        }
        return record;
    }

    int refusals = 0;
    bool silent = false;
    // What the next event must carry: seq goes up with each event, turn only with turn_committed.
    EventCursor next;
    uint64_t barrier = 0;
    std::string types;
    History history;
    std::optional<Turn> open;
    std::vector<std::string> waiting;  // accepted inputs

private:
    // Applies one event to the state. A type without a branch, such as turn_resumed or
    // tool_intent, changes nothing here, but take has already counted it.
    Result<void> hear(std::string_view type, json::Value event) {
        const json::Value data = event["data"];
        if (type == "turn_progress") {
            progress(event);
        } else if (type == "turn_committed") {
            // The event has the whole entry, so what progress gathered in open is dropped and not
            // merged into it.
            history.push_back(entry(data));
            open.reset();
            ++next.turn;
        } else if (type == "history_replaced") {
            // The items are the complete new history, so the old entries must go first. The turn
            // number goes on as before.
            history.clear();
            for (json::Value item : data.items()) history.push_back(entry(item));
        } else if (type == "input_accepted") {
            waiting.emplace_back(data["id"].text());
        } else if (type == "input_withdrawn") {
            std::erase(waiting, data["id"].text());
        }
        return {};
    }

    // Without a base the event starts the turn and brings its user; with one it has only what was
    // added since the event of that number.
    void progress(json::Value event) {
        const json::Value data = event["data"];
        const json::Value base = event["base"];
        if (!base) open.emplace().user = read_user(data["user"], pictures_).value();
        TurnRecord& so_far = open->execution;
        // Tells the reader how much of the turn is here already, since the event itself has only
        // the rest.
        const TurnPart had{so_far.tool_steps.size(), so_far.files.size(), so_far.steering.size()};
        auto more = read_turn(data["execution"], pictures_, false, had);
        // ASSERT_TRUE leaves the function on failure, which needs one that returns void; going on
        // would read a result that isn't there.
        ASSERT_TRUE(more) << more.error().text;
        if (base) {
            // The base is the last turn_progress and not simply the event before: an
            // input_accepted may have come between them.
            EXPECT_EQ(base.unsigned_(), last_progress_);
            // Joins into the new part, because that replaces so_far as a whole below. With b and c
            // here and d sent, more ends up with b, c, d, and "steps" must then be 3.
            auto join = [](auto& first, auto& rest) {
                first.insert(first.end(), rest.begin(), rest.end());
                rest = std::move(first);
            };
            join(so_far.tool_steps, more->tool_steps);
            join(so_far.files, more->files);
            join(so_far.steering, more->steering);
            EXPECT_EQ(event["steps"].unsigned_(), more->tool_steps.size());
        }
        so_far = *std::move(more);
        open->assistant.text = data["assistant_source"].text();
        last_progress_ = *event["seq"].unsigned_();
        // What the turn has read stops waiting. A turn_committed doesn't clear these, so without
        // this line the list wouldn't be empty after converse.
        for (json::Value input : event["inputs"].items()) std::erase(waiting, input.text());
        // Kept by digest, where pictures_ looks when a later entry names a picture without its
        // bytes.
        for (const ImageAttachment& image : open->user.images)
            if (image.bytes) bytes_[image.snapshot_sha256] = *image.bytes;
    }

    // An entry that can't be read fails the test but yields an empty one, so the events after it
    // are still applied.
    std::shared_ptr<const HistoryEntry> entry(json::Value stored) {
        auto read = read_history_entry(stored, pictures_);
        EXPECT_TRUE(read) << read.error().text << "\n" << stored.raw();
        return std::make_shared<const HistoryEntry>(std::move(read).value_or(HistoryEntry()));
    }

    uint64_t last_progress_ = 0;
    std::map<std::string, std::string, std::less<>> bytes_;
    // Captures this, so a Host must not be copied or moved; the tests hold it by shared_ptr.
    PictureSource pictures_{.read = [this](std::string_view digest) -> Result<std::string> {
        auto found = bytes_.find(digest);
        return found == bytes_.end() ? fail("NotFound") : Result<std::string>(found->second);
    }};
};

// Ids and times are fixed, so two runs of converse can give the same text.
ToolStep step(const std::string& id) {
    ToolResult result{.call_id = id, .tool_name = "shell", .output = "out " + id, .created_at_ms = 5};
    return {{.text = "Running " + id, .tool_calls = {{.id = id, .name = "shell"}}}, {std::move(result)}};
}

// Some days of a conversation.
void converse(OpenSession& session) {
    Turn first{.user = {.text = "look"}, .assistant = {.text = "Seen."}};
    first.user.images = {{.id = 1, .path = "p.gif", .media_type = "image/gif"}};
    first.user.images[0].bytes = std::make_shared<const std::string>(kGif);
    ASSERT_TRUE(session.begin_turn(first.user, false));
    first.execution.tool_steps = {step("a")};
    first.execution.runtime_context = {"today"};
    EXPECT_TRUE(session.record(first));
    ASSERT_TRUE(session.end_turn(first));

    const auto waits = session.accept_input({.text = "and then?"});
    ASSERT_TRUE(session.withdraw_input(*session.accept_input({.text = "no, don't"})));
    Turn second{.user = {.text = "and then?", .input_id = *waits}};
    ASSERT_TRUE(session.begin_turn(second.user, false));
    second.execution.tool_steps = {step("b"), step("c")};
    EXPECT_TRUE(session.record(second));
    const auto steered = session.accept_input({.text = "faster"});
    // It came after b and c, hence the 2; d is the first step behind it.
    second.execution.steering = {{.text = "faster", .after_tool_step_count = 2, .input_id = *steered}};
    second.execution.tool_steps.push_back(step("d"));
    EXPECT_TRUE(session.record(second));
    ASSERT_TRUE(
        session.compact({.summary = "It was seen.", .removed_turns = 1, .compaction_count = 1}, 1, 1, 0));
    // The session has just dropped the start of this running turn, so the test's own copy must be
    // cut alike before it is recorded again.
    second = without_start(second, 1, 0);
    second.execution.tool_steps.push_back(step("e"));
    EXPECT_TRUE(session.record(second));
    second.interruption.emplace().failed = true;
    second.assistant.text = "Almost";
    ASSERT_TRUE(session.end_turn(second));
}

// Without what only a log has: places of outputs.
std::string text_of(const History& history) {
    std::string text;
    for (const auto& entry : history) {
        // The entries are shared and const, so the fields are cleared in a copy.
        HistoryEntry plain = *entry;
        if (auto* turn = std::get_if<Turn>(&plain))
            for (ToolStep& step : turn->execution.tool_steps)
                for (ToolResult& result : step.tool_results) {
                    result.output_handle = result.preview = "";
                    result.stored_bytes = result.output_bytes = 0;
                }
        text += history_entry_json(plain).value_or("broken") + "\n";
    }
    return text;
}

// The hosted run comes first, since the logged one writes under the same home and the check is
// that no sessions folder exists yet.
TEST(HostedSession, ItsHostHasWhatTheLogWouldHold) {
    test::TempFolder home;
    test::TempEnvironment zelk_home("ZELK_HOME", home.path().c_str());
    auto host = std::make_shared<Host>();
    auto hosted = open_hosted_session(host, {.id = "s", .workspace = "/w"});
    converse(*hosted);
    EXPECT_FALSE(std::filesystem::exists(home / "sessions"));

    auto logged = *OpenSession::create_or_open({.workspace = "/w"});
    converse(*logged);
    const auto loaded = logged->load();
    ASSERT_TRUE(loaded) << loaded.error().name;
    EXPECT_EQ(text_of(host->history), text_of(loaded->history));
    EXPECT_TRUE(host->waiting.empty());
    EXPECT_FALSE(host->open);
}

TEST(HostedSession, WaitsForTheHostBeforeACallThatMatters) {
    auto host = std::make_shared<Host>();
    auto must_know = [](std::string_view tool) { return tool == "shell"; };
    auto session = open_hosted_session(host, {.id = "s", .must_know = must_know});
    Turn turn{.user = {.text = "go"}};
    ASSERT_TRUE(session->begin_turn(turn.user, false));
    turn.assistant.tool_calls = {{.id = "c", .name = "read_file"}};

    // Silent from here on: that the read_file call gets through shows that nobody waited for a
    // confirmation.
    host->silent = true;
    EXPECT_TRUE(session->record(turn)) << "looking needs nobody's leave";
    turn.assistant.tool_calls[0].name = "shell";
    Cancel cancelled;
    // Requested before the call, so the wait for a silent host ends at once with Cancelled.
    cancelled.request();
    EXPECT_EQ(session->record(turn, {}, cancelled).error(), "Cancelled");
    host->silent = false;

    host->refusals = 1;
    EXPECT_EQ(session->record(turn).error(), "Refused");
    EXPECT_TRUE(session->record(turn)) << "the same event again";
    EXPECT_TRUE(host->types.ends_with("turn_progress tool_intent")) << host->types;

    // What it refuses isn't lost: it comes before whatever is next.
    turn.assistant = {.text = "Done."};
    host->refusals = 1;
    EXPECT_EQ(session->end_turn(turn).error(), "Refused");
    ASSERT_TRUE(session->begin_turn({.text = "more"}, false));
    ASSERT_EQ(host->history.size(), 1u);
    EXPECT_EQ(std::get<Turn>(*host->history[0]).assistant.text, "Done.");
}

// The first session goes away with its turn still open, and the second knows only what record()
// gives it. Because the turn is resumed, the end is one entry with two steps and not two turns.
TEST(HostedSession, AnotherProcessGoesOn) {
    auto host = std::make_shared<Host>();
    Turn turn{.user = {.text = "go"}};
    {
        auto session = open_hosted_session(host, host->record());
        ASSERT_TRUE(session->begin_turn(turn.user, false));
        turn.execution.tool_steps = {step("a")};
        EXPECT_TRUE(session->record(turn));
        // The host takes the assistant's text from turn_progress alone, so finding it there shows
        // that the note went out as one, at the latest when the session closed.
        EXPECT_TRUE(session->note("assistant_running", R"({"text":"Half an"})"));
    }
    ASSERT_TRUE(host->open);
    EXPECT_EQ(host->open->assistant.text, "Half an");
    EXPECT_EQ(host->open->execution.tool_steps.size(), 1u);

    auto session = open_hosted_session(host, host->record());
    EXPECT_EQ(session->load()->history.size(), 1u);
    ASSERT_TRUE(session->begin_turn(turn.user, true));
    turn.execution.tool_steps.push_back(step("b"));
    EXPECT_TRUE(session->record(turn));
    turn.assistant.text = "Done.";
    EXPECT_TRUE(session->end_turn(turn));
    ASSERT_EQ(host->history.size(), 1u);
    EXPECT_EQ(std::get<Turn>(*host->history[0]).execution.tool_steps.size(), 2u);
    EXPECT_NE(host->types.find("turn_resumed turn_progress"), std::string::npos) << host->types;
}

}  // namespace
}  // namespace zelk::sessions
