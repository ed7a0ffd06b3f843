/*
 * Feeds updates as JSON text through apply_update and checks what becomes of the thread. The
 * helper chunk writes the JSON for a piece of a message, take parses and applies it, and shown
 * turns the items into one short string, so that a test compares a whole transcript at once. A
 * test hands one thread a series of updates, and their order is part of what it checks.
 */
#include "app/state/transcript.h"

#include <gtest/gtest.h>

#include "base/sync/deadline.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

// ASSERT_TRUE leaves this helper alone: after an update that doesn't parse, the test goes on with
// the failure noted and the thread unchanged.
void take(ThreadState& thread, std::string_view update) {
    auto document = json::Document::parse(std::string(update));
    ASSERT_TRUE(document) << update;
    apply_update(thread, document->root());
}

// A finished thought gets a small t, one still open a capital T. A kind that no branch names gives
// N without its words, so a test that cares about a notice's title has to read the item itself.
std::string text_of(const TranscriptItem& item) {
    if (auto* user = std::get_if<UserMessage>(&item)) return "U:" + user->text;
    if (auto* agent = std::get_if<AgentMessage>(&item)) return "A:" + agent->text;
    if (auto* thought = std::get_if<Thought>(&item)) return (thought->finished ? "t:" : "T:") + thought->text;
    if (auto* call = std::get_if<ToolCallItem>(&item)) return "C:" + call->title + "=" + call->output_text;
    if (auto* plan = std::get_if<PlanItem>(&item)) return "P:" + std::to_string(plan->entries.size());
    return "N";
}
std::string shown(const ThreadState& thread) {
    std::string all;
    for (const TranscriptItem& item : thread.items) all += text_of(item) + "|";
    return all;
}

// The text goes into the JSON as it is, so callers escape it themselves. An empty id leaves
// messageId out altogether instead of sending an empty one.
std::string chunk(std::string_view kind, std::string_view text, std::string_view id = "") {
    return R"({"sessionUpdate":")" + std::string(kind) + R"(","content":{"type":"text","text":")" +
           std::string(text) + R"("})" + (id.empty() ? "" : R"(,"messageId":")" + std::string(id) + "\"") +
           "}";
}

TEST(Transcript, JoinsTheChunksOfAMessage) {
    ThreadState thread;
    take(thread, chunk("agent_thought_chunk", "hm"));
    take(thread, chunk("agent_thought_chunk", " yes"));
    take(thread, chunk("agent_message_chunk", "one"));
    // A piece with an id still joins the one before it that had none. The next id, b, differs from
    // a and begins an item.
    take(thread, chunk("agent_message_chunk", " two", "a"));
    take(thread, chunk("agent_message_chunk", " 3", "b"));
    take(thread, R"({"sessionUpdate":"tool_call","toolCallId":"c","title":"Run"})");
    // White space alone after a call begins no item, hence no A between C and T below.
    take(thread, chunk("agent_message_chunk", " \\n"));
    take(thread, chunk("agent_thought_chunk", "more"));
    EXPECT_EQ(shown(thread), "t:hm yes|A:one two|A: 3|C:Run=|T:more|");
}

TEST(Transcript, NamesThePicturesOfAnEarlierMessage) {
    ThreadState thread;
    const std::string_view image =
        R"({"sessionUpdate":"user_message_chunk","messageId":"a","content":{"type":"image","data":"AA=="}})";
    take(thread, chunk("user_message_chunk", R"(what is this?\n[Image #1])", "a"));
    // The marker in the text and the picture itself count as one: the expected text has a single
    // picture line.
    take(thread, image);
    take(thread, chunk("agent_message_chunk", "A cat.", "b"));
    // The id is that of the first message, but an answer stands between them, so the picture
    // becomes an item of its own.
    take(thread, image);
    EXPECT_EQ(shown(thread), "U:what is this?\n📎 Image|A:A cat.|U:📎 Image|");
    // A session keeps only its newest pictures.
    thread = {};
    take(thread, chunk("user_message_chunk", R"([Image #1]\n[Image #2]\nwhat?)", "a"));
    // Under the id of the message with the pictures this sentence is dropped, and the one picture
    // that does come adds no third line to the two markers.
    take(thread, chunk("user_message_chunk", "Image #1 unavailable", "a"));
    take(thread, image);
    take(thread, chunk("user_message_chunk", "Image #1 unavailable", "b"));  // somebody's words
    EXPECT_EQ(shown(thread), "U:📎 Image\n📎 Image\nwhat?|U:Image #1 unavailable|");
}

TEST(Transcript, TellsHowAnEarlierTurnEnded) {
    ThreadState thread;
    take(thread, chunk("agent_message_chunk", "Half"));
    // Without an id the word becomes a notice, N, and doesn't grow the text "Half".
    take(thread, chunk("agent_message_chunk", "Cancelled"));
    thread.loaded = true;
    take(thread, chunk("agent_message_chunk", "Cancelled", "a"));  // the agent says so
    EXPECT_EQ(shown(thread), "A:Half|N|A:Cancelled|");

    // "Failed" and the reason are separate entries: the title is translated in two parts around
    // the colon.
    set_interface_language("de", R"({"Failed":"Fehlgeschlagen","No such model":"Kein solches Modell"})");
    thread = {};
    take(thread, chunk("agent_message_chunk", "Failed: No such model"));
    // The language outlives the test, so it is set back before at or get can throw and leave later
    // tests in German.
    set_interface_language("en", "");
    EXPECT_EQ(std::get<Notice>(thread.items.at(0)).title, "Fehlgeschlagen: Kein solches Modell");
}

TEST(Transcript, SaysThatItWaitsUntilTheWaitIsOver) {
    ThreadState thread;
    for (std::string_view over : {R"({"state":"recovered","attempt":2})", "null"}) {
        auto hear = [&](std::string_view what) {
            take(thread,
                 R"({"sessionUpdate":"session_info_update","_meta":{"zelk":{"modelResponseRecovery":)" +
                     std::string(what) + "}}}");
            return thread.recovery_message;
        };
        EXPECT_EQ(hear(R"({"state":"retrying","message":"Offline · retrying"})"), "Offline · retrying");
        // An update that doesn't mention the recovery must leave the message standing; the word
        // recovered or a null ends it.
        take(thread, R"({"sessionUpdate":"session_info_update","title":"A shed"})");
        EXPECT_EQ(thread.recovery_message, "Offline · retrying");
        EXPECT_EQ(hear(over), "") << over;
    }
}

TEST(Transcript, ShowsAPromptOnceAndWhatSteersIt) {
    ThreadState thread;
    // The prompt is in the thread before the engine repeats it, so the echo must add nothing while
    // the turn runs. The second "go" carries a steering mark and counts as a new message despite
    // the equal text.
    add_item(thread, UserMessage{.text = "go"});
    thread.running = true;
    take(thread, chunk("user_message_chunk", "go", "a"));
    take(thread,
         R"({"sessionUpdate":"user_message_chunk","content":{"type":"text","text":"go"},"messageId":"b",)"
         R"("_meta":{"zelk":{"steering":{"requestId":3}}}})");
    EXPECT_EQ(shown(thread), "U:go|U:go|");
    take(thread, chunk("agent_message_chunk", "x"));
    // The reminder block and the blank line after it are cut away, which leaves "now".
    take(
        thread,
        chunk(
            "user_message_chunk",
            R"(<system-reminder>\nThe user changed files with Undo or Redo. a.\n</system-reminder>\n\nnow)"));
    EXPECT_EQ(shown(thread), "U:go|U:go|A:x|U:now|");
}

TEST(Transcript, KeepsACallInItsPlace) {
    ThreadState thread;
    take(
        thread,
        R"({"sessionUpdate":"tool_call","toolCallId":"c","name":"shell","rawInput":{"command":["git","status"]}})");
    take(thread, R"({"sessionUpdate":"tool_call"})");
    // The rest is spliced in behind the id, so it has to begin with a comma.
    auto update = [&](std::string_view rest) {
        take(thread, R"({"sessionUpdate":"tool_call_update","toolCallId":"c")" + std::string(rest) + "}");
    };
    constexpr std::string_view kText = R"(,"content":[{"type":"content","content":{"type":"text","text":")";
    update(R"(,"status":"in_progress","_meta":{"zelk":{"agentWorks":true}})" + std::string(kText) +
           R"(a"}}])");
    // New text replaces the old: "a" and then "a\nb" give "a\nb", not "aa\nb".
    update(std::string(kText) + R"(a\nb"}}])");
    // Content that holds just a diff keeps the text from before, and the empty list after it
    // clears neither.
    update(
        R"(,"status":"completed","content":[{"type":"diff","path":"/x","oldText":null,"newText":"n"}],"locations":[{"path":"/x","line":3}])");
    update(R"(,"content":[])");
    take(thread, R"({"sessionUpdate":"tool_call_update","toolCallId":"unknown","title":"no"})");
    ASSERT_EQ(thread.items.size(), 2u);
    const auto& call = std::get<ToolCallItem>(thread.items[0]);
    EXPECT_EQ(call.output_text, "a\nb");
    EXPECT_TRUE(call.agent_works);
    EXPECT_EQ(call.locations, std::vector<std::string>{"/x"});
    ASSERT_EQ(call.diffs.size(), 1u);
    EXPECT_FALSE(call.diffs[0].old_text);
    EXPECT_EQ(tool_call_subject(call), "git status");
    // A call without an id still gets an item, under an id made up for it. An update for an
    // unknown id adds none.
    EXPECT_EQ(std::get<ToolCallItem>(thread.items[1]).id, "tool-1");
}

TEST(Transcript, HasOneChecklistForATurn) {
    ThreadState thread;
    const std::string one = R"({"sessionUpdate":"plan","entries":[{"content":"a"}]})",
                      two = R"({"sessionUpdate":"plan","entries":[{"content":"a","status":"completed"},{}]})";
    take(thread, one);
    take(thread, chunk("agent_message_chunk", "x"));
    // Changes the turn's checklist where it stands, above the answer, and the empty entry counts
    // as well: P:2. After the next user message the same update begins a new item.
    take(thread, two);
    take(thread, chunk("user_message_chunk", "next"));
    take(thread, one);
    EXPECT_EQ(shown(thread), "P:2|A:x|U:next|P:1|");
    EXPECT_EQ(thread.plan[0].status, "pending");
}

TEST(Transcript, ReadsWhatASessionOffers) {
    ThreadState thread;
    take(thread,
         R"({"sessionUpdate":"config_option_update","configOptions":[{"id":"m","category":"model",)"
         R"("currentValue":"x/1","options":[{"name":"Fast","options":[{"value":"x/1","_meta":{"zelk":)"
         R"({"efforts":[{"value":"low"}]}}}]},{"value":"y"}]},{"id":"p","category":"mode"}]})");
    // An empty list doesn't wipe the options that are known.
    take(thread, R"({"sessionUpdate":"config_option_update","configOptions":[]})");
    // Finds the option by its category, mode, although its id is p.
    take(thread, R"({"sessionUpdate":"current_mode_update","currentModeId":"ask"})");
    ASSERT_EQ(thread.config_options.size(), 2u);
    const ConfigChoice& choice = thread.config_options[0].choices.at(0);
    // A choice or an effort without a name is called by its value, and the choice keeps the name
    // of its group: "x/1", "Fast" and "low".
    EXPECT_EQ(choice.name + choice.group + choice.efforts->at(0).name, "x/1Fastlow");
    EXPECT_EQ(find_option(thread.config_options, "mode")->current_value, "ask");
    // 1.5 is no whole number, so the usage stays unset.
    take(thread, R"({"sessionUpdate":"usage_update","used":1.5,"size":3})");
    EXPECT_FALSE(thread.usage);
}

}  // namespace
}  // namespace zelk::app
