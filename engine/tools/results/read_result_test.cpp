/*
 * Runs the tool end to end against a real session in a temporary home folder. Each test saves
 * outputs or compaction records, calls the tool with JSON arguments as a model would, and compares
 * the text that comes back. The expected strings pin the exact format, including byte counts, so a
 * change of wording or labels in the tool has to be made here as well.
 */
#include "engine/tools/results/read_result.h"

#include <gtest/gtest.h>

#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

// The member order counts: the folder exists before ZELK_HOME points to it, and the session,
// declared last, is destroyed first, while both are still there.
class ReadResult : public testing::Test {
protected:
    // The session is opened here, when the environment already leads to the temporary folder.
    void SetUp() override {
        session_ = sessions::OpenSession::create_or_open({.workspace = "/work"}).value();
        ASSERT_TRUE(session_->begin_turn({.text = "hello"}, false));
    }
    std::string save(std::string_view text) { return session_->save_output("call", text).value(); }
    std::string run(const std::string& arguments) {
        return test::run_tool(read_tool_result_tool(), "/work", arguments, session_.get()).result.output;
    }
    // Handles differ with what was saved, so the first one shown is replaced by H to keep the
    // expected text fixed. `rest` is spliced into the JSON object and so begins with a comma.
    std::string read(const std::string& handle, const std::string& rest = "") {
        std::string shown = run(R"({"handle":")" + handle + "\"" + rest + "}");
        size_t at = shown.find(handle);
        return at == shown.npos ? shown : shown.replace(at, handle.size(), "H");
    }

    test::TempFolder home_;
    test::TempEnvironment zelk_home_{"ZELK_HOME", home_.path().c_str()};
    std::unique_ptr<sessions::OpenSession> session_;
};

// The text has 1 + 2 + 3 + 1 = 7 bytes. The cases are the whole of it, a window too narrow for 日,
// one that just holds it, and a start behind the end. The narrow one also carries an empty query,
// which must still mean a range.
TEST_F(ReadResult, ShowsARangeInWholeCharacters) {
    std::string handle = save("aé日b");
    for (auto [rest, shown] : {
             std::pair{"", R"(start_byte="1" end_byte="7" total_bytes="7">)"
                           "\naé日b"},
             std::pair{R"(,"start_byte":3,"byte_count":3,"query":"")",
                       R"(start_byte="4" end_byte="3" total_bytes="7">)"
                       "\n"},
             std::pair{R"(,"start_byte":3,"byte_count":4)", R"(start_byte="4" end_byte="6" total_bytes="7">)"
                                                            "\n日"},
             std::pair{R"(,"start_byte":99)", R"(start_byte="8" end_byte="7" total_bytes="7">)"
                                              "\n"},
         })
        EXPECT_EQ(read(handle, rest), "<tool_result handle=\"H\" " + std::string(shown) + "\n</tool_result>")
            << rest;
    // Drops ".txt". With blanks around the handle and the "request" wrapper, the answer must be
    // the same as for the full handle given directly.
    std::string bare = handle.substr(0, handle.size() - 4);
    EXPECT_EQ(run(R"({"request":{"handle":" )" + bare + R"(\n"}})"), run(R"({"handle":")" + handle + "\"}"));
}

TEST_F(ReadResult, FindsLinesAndImages) {
    std::string handle = save("one\ntwo\nONE one\n");
    EXPECT_EQ(read(handle, R"(,"query":" one ")"),
              "<tool_result_query handle=\"H\">\nquery: \"one\"\n1|one\n3|ONE one\n</tool_result_query>");
    EXPECT_EQ(read(handle, R"(,"query":"four")"),
              "<tool_result_query handle=\"H\">\nquery: \"four\"\n(no matches)\n</tool_result_query>");

    // A saved handle starts with "result-", so this prefix makes it an image handle for the tool.
    std::string images = "image-" + save(R"([{"type":"image","mimeType":"image/png","data":"QUJD"}])");
    auto output =
        test::run_tool(read_tool_result_tool(), "/work", R"({"handle":")" + images + "\"}", session_.get());
    ASSERT_EQ(output.result.images.size(), 1u);
    EXPECT_EQ(*output.result.images[0].base64, "QUJD");
    EXPECT_EQ(read(images, R"(,"query":"x")"),
              "Stored images are read as complete images. Use the handle without a query or byte offset.");
}

TEST_F(ReadResult, ShowsWhatACommandPrinted) {
    // One byte for the stream, then the length: its lowest byte and seven zeros. This is enough
    // for the short texts used here.
    auto frame = [](char stream, std::string text) {
        return std::string(1, stream) + static_cast<char>(text.size()) + std::string(7, '\0') + text;
    };
    std::string replay =
        "ZKRPLY01" + frame(0, "a\n") + frame(0, "b\x1b") + frame(1, "oops") + frame(0, "end");
    // Builds a replay handle around the 64 characters that follow "result-" in the saved one; the
    // store must find the same bytes by it.
    auto handle_of = [&](const std::string& bytes) {
        return "zelk-command-replay-0123456789ab-" + save(bytes).substr(7, 64) + ".bin";
    };
    // The six bytes of "ZKRPLY" are fewer than the header's eight, and yet the error is about the
    // header, not a truncated frame. The second case loses the last byte of "end".
    for (auto [broken, error] : {std::pair{std::string("ZKRPLY"), "InvalidReplayHeader"},
                                 std::pair{replay.substr(0, replay.size() - 1), "TruncatedReplayFrame"},
                                 std::pair{"ZKRPLY01" + frame(2, "x"), "InvalidReplayStream"},
                                 std::pair{"ZKRPLY01" + frame(0, ""), "EmptyReplayFrame"}})
        EXPECT_NE(read(handle_of(broken)).find(error), std::string::npos) << error;

    std::string handle = handle_of(replay);
    // The first two frames are both stdout and share one label. The escape byte is shown as the
    // four characters \x1b, and the runs take 27, 24 and 23 bytes, which makes 74.
    EXPECT_EQ(read(handle),
              "<command_output handle=\"H\" start_byte=\"1\" end_byte=\"74\" total_bytes=\"74\">\n"
              "[stdout]\na\nb\\x1b\n[/stdout]\n[stderr]\noops\n[/stderr]\n[stdout]\nend\n[/stdout]\n"
              "</command_output>");
    EXPECT_EQ(read(handle, R"(,"query":"oops")"),
              "<command_output_query handle=\"H\">\nquery: "
              "\"oops\"\n[stderr]\noops\n[/stderr]\n</command_output_query>");
    // Offsets count in the labelled text, not in the raw output: "[stdout]" and its line break
    // take bytes 1 to 9, so "a" is byte 10.
    EXPECT_EQ(read(handle, R"(,"start_byte":10,"byte_count":2)"),
              "<command_output handle=\"H\" start_byte=\"10\" end_byte=\"11\" "
              "total_bytes=\"74\">\na\n</command_output>");
}

TEST_F(ReadResult, FindsWhatCompactionsPutAway) {
    // The phrase stands between 400 lines on either side, so T1 is too long to be shown whole and
    // its excerpt must be taken from the middle.
    std::string log = "ordinary line\n";
    for (int i = 0; i < 400; ++i) log += "ordinary line " + std::to_string(i) + "\n";
    log += "the flaky parser broke\n";
    for (int i = 400; i < 800; ++i) log += "ordinary line " + std::to_string(i) + "\n";
    ASSERT_TRUE(session_->save_records(
        {{"compacted-T1.txt", "T1 shell: make test\n" + log},
         {"compacted-T12.txt", "T12 shell: make lint\nNothing wrong.\n"},
         {"compacted-M2.txt", "M2 turn: Fix the parsers\nUser 2:\nFix the flaky parsers, please.\n\n"},
         {"compacted-L1.txt", "L1 earlier compaction\nordinary\n"},
         {"compacted-P1.txt", "P1 part\nflaky parser\n"}}));

    // M2 says "parsers" and matches because a plural s is dropped. P1 holds the words too but must
    // not be counted, as parts aren't searched. M2, being much shorter, comes before T1.
    const std::string found = run(R"({"search":["flaky Parser","zebra"]})");
    EXPECT_TRUE(
        found.starts_with("<saved_search query=[\"flaky Parser\",\"zebra\"] matches=\"2\">\n"
                          "Every word of \"flaky Parser\" is in 1 turn (M2), 1 tool call (T1).\n"
                          "Every word of \"zebra\" is in no saved record.\n"
                          "IDs count up in time order: a lower number came earlier.\n\n"
                          "[1] M2 turn: Fix the parsers\nUser 2:\nFix the flaky parsers, please.\n\n"
                          "[2] T1 shell: make test\n(bytes "))
        << found;
    EXPECT_TRUE(found.contains("; open T1 for all of it)\nordinary line "))
        << "from a line's start: " << found;
    EXPECT_TRUE(found.contains("\nthe flaky parser broke\n"));
    // One excerpt of at most 3000 bytes, the short M2 and the lines around them must fit.
    EXPECT_LT(found.size(), 4500u);
    EXPECT_TRUE(run(R"({"search":"ordinary"})").contains("1 tool call (T1), 1 earlier compaction (L1)"));
    // There is no letter or digit to search for, which is an error and not an empty result.
    EXPECT_EQ(run(R"({"search":"?!"})"),
              "Searching saved turns, tool calls and earlier compactions failed: EmptySearch");
    EXPECT_TRUE(run(R"({"handle":"T12"})").contains("Nothing wrong."));
}

TEST_F(ReadResult, SaysWhatToDoInstead) {
    // For {} both the missing field and the empty handle would be refused; the model must get the
    // message on the missing field. The t1_2 case shows that an error names the normalized file,
    // not the handle as typed.
    for (auto [arguments, answer] : {
             std::pair{R"({})", R"(read_tool_result requires string field "handle")"},
             std::pair{R"({"handle":" "})", R"(read_tool_result field "handle" must not be empty)"},
             std::pair{R"({"handle":"x","start_byte":0})",
                       R"(read_tool_result field "start_byte" must be a positive integer)"},
             std::pair{R"({"search":["a","b","c","d"]})",
                       R"(read_tool_result field "search" must be 1 to 3 non-empty strings)"},
             std::pair{R"({"search":"a","handle":""})",
                       "read_tool_result: search finds saved turns and takes no handle; to find text "
                       "in this handle's output, pass query instead"},
             std::pair{R"({"handle":"../<x>"})",
                       "read_tool_result failed for handle ../&lt;x&gt;: InvalidHandle"},
             std::pair{R"({"handle":"t1_2"})",
                       "read_tool_result failed for handle compacted-T12.txt: ResultHandleNotFound. No exact "
                       "match exists in the active tool-result store; handles are session-scoped and must be "
                       "copied exactly from the tool result preview."},
             std::pair{R"({"search":"old thing"})",
                       "<saved_search query=[\"old thing\"] matches=\"0\">\nEvery word of \"old "
                       "thing\" is in no saved record.\n(no saved turns or tool calls "
                       "match)\n</saved_search>\n"},
         })
        EXPECT_EQ(run(arguments), answer);
    // Without a session the tool must answer with a message of its own and not touch the store.
    session_ = nullptr;
    EXPECT_EQ(run(R"({"handle":"result-1"})"), "No active session tool-result store is available.");
}

}  // namespace
}  // namespace zelk::tools
