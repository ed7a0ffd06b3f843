/*
 * Pins the JSON text of conversation turns and checks that what the reader takes from it writes
 * the same JSON again. A turn filled with unlike values goes through the current schema and
 * through the form for the first versions; a sparse one covers interruptions. Comparisons are
 * mostly made on JSON, so a round trip means write, read, write again. Picture bytes travel
 * outside the turn's own members: writer and reader must be given matching places for them, or the
 * picture comes back without bytes. Hand-written records of older schemas test the reader alone.
 */
#include "engine/sessions/records/turn_json.h"

#include <gtest/gtest.h>

#include "base/crypto/hash.h"

namespace zelk::sessions {
namespace {

// Sixteen bytes, eight of them the PNG signature; the `inline_size` expected further down depends
// on this length. The signature's first byte isn't valid UTF-8, so the picture can't stand in JSON
// as plain text.
const std::string kPng = "\x89PNG\r\n\x1a\n picture";

// Shared by the test of the current schema and that of the first versions' form. Both compare with
// literal JSON, so a changed value here has to be changed in both expected texts where it appears.
Turn whole_turn() {
    // The lone 0xFF makes the output invalid UTF-8. The current schema keeps it by writing an
    // object, {"encoding":"base64","data":"ZG9uZf8="}, in place of a string. `partial` comes out
    // as "truncated":true.
    ToolResult edited{.call_id = "c1",
                      .tool_name = "edit_file",
                      .output = "done\xff",
                      .preview = "done",
                      .output_handle = "result-1.txt",
                      .output_bytes = 5,
                      .stored_bytes = 5,
                      .completeness = ToolResult::Completeness::partial,
                      .created_at_ms = 7,
                      .permission_feedback = {"go on"}};
    // No call id is given here: the `lifecycle_id` in the JSON pairs this turn_id 3 with the
    // call_id "c1" of the result that holds the file.
    edited.file = std::make_shared<const CommittedFilePresentation>(CommittedFilePresentation{
        .path = "a.c",
        .lines = {{.text = "new", .new_line = 12, .kind = DiffLine::Kind::addition}},
        .additions = 1,
        .turn_id = 3});
    // The counterpart to the first result: it failed, has no output and no file, but has a picture
    // and both endings. The two endings differ in value, -1 and 2, so mixing them up would show.
    // Its picture is a tool's, which is written as base64 under `tool_images`, a member that the
    // result without pictures doesn't get.
    ToolResult ran{
        .call_id = "c2",
        .tool_name = "shell",
        .failed = true,
        .images = {{.media_type = "image/png", .base64 = std::make_shared<const std::string>("iVBO")}},
        .process = ActionEnd{.value = -1},
        .terminal_action = ActionEnd{.kind = ActionEnd::Kind::exited, .value = 2},
        .command_replay = {.handle = "r", .framed_bytes = 9}};
    // The digest is computed from the same bytes that the picture holds, since the test later
    // offers the picture by that digest.
    Turn turn{.user = {.text = "fix it",
                       .work_id = "w",
                       .images = {{.id = 1,
                                   .path = "/p.png",
                                   .media_type = "image/png",
                                   .snapshot_sha256 = sha256_hex(kPng),
                                   .bytes = std::make_shared<const std::string>(kPng)}}},
              .assistant = {.text = "Fixed."}};
    TurnRecord& record = turn.execution;
    // Results stand in the order of their calls, c1 then c2. The second call sets no arguments,
    // which the JSON shows as "{}" and not as null or an empty string.
    record.tool_steps.push_back(
        {{.text = "Looking.",
          .tool_calls = {{.id = "c1", .name = "edit_file", .arguments_json = R"({"path":"a.c"})"},
                         {.id = "c2", .name = "shell", .provider_result = "x"}},
          .replay =
              ProviderReplay{.provider = {.kind = ProviderKind::grok}, .model = "m", .parts_json = "[]"}},
         {edited, ran}});
    record.files = {{.path = "a.c",
                     .tool_call_id = "c1",
                     .tool_name = "edit_file",
                     .action = TurnFileEntry::Action::edit}};
    // With one tool step in the record, 1 is the highest count the reader takes: the message came
    // after that step. A 2 would be refused as out of order.
    record.steering = {{.text = "also b.c", .assistant_prefix = "Well", .after_tool_step_count = 1}};
    // The stamp is 2^63 = 9223372036854775808, one more than a signed 64-bit integer holds, so a
    // detour through a signed type or a double would risk changing it.
    record.context_notes = {
        {.text = "note", .after_tool_step_count = 1, .sources = {{"AGENTS.md", 1ull << 63}}}};
    record.runtime_context = {"today"};
    record.toolbox_menu = "menu";
    // Text and hash are two fields here but one object in the JSON, `toolbox_menu` with `text` and
    // `entries_hash`.
    record.toolbox_menu_hash = 5;
    // `turn_effort` stays unset and is written as null. One of the two efforts is enough for
    // schema 14, which is refused when both are null.
    record.effort_update = "high";
    // The durations are fields of their own and aren't worked out from the times: 1 to 2 still
    // gives "turn_duration_ms":0.
    record.turn_summary = TurnSummary{.started_at_ms = 1, .completed_at_ms = 2, .token_progress = {10, 20}};
    return turn;
}

// The source is taken by value because the reader needs one it can change, and so that `next`
// starts at 0 for each call. The parsed document ends with this function while the entry lives on
// in the caller. A parse error is passed on as it is.
Result<HistoryEntry> read(const std::string& json, PictureSource source = {}) {
    const auto document = json::Document::parse(json);
    if (!document) return std::unexpected(document.error());
    return read_history_entry(document->root(), source);
}

TEST(TurnJson, HoldsAWholeTurn) {
    const Turn turn = whole_turn();
    std::vector<Shared> beside;
    // The picture's bytes go into `beside`, and the JSON has their index there, "inline_blob":0.
    // The same vector has to be handed to the reader below.
    const auto json = history_entry_json(turn, {.beside = &beside});
    ASSERT_TRUE(json) << json.error().text;
    // Reader and writer share their description: a wrong name would show only here.
    EXPECT_EQ(
        *json,
        R"({"kind":"assistant","user":{"text":"fix it","images":[{"id":1,"path":"/p.png",)"
        R"("media_type":"image/png","snapshot_path":null,"snapshot_sha256":")" +
            sha256_hex(kPng) +
            R"(","inline_blob":0}],"work_id":"w"},"assistant":"Fixed.","provider_replay":null,)"
            R"("execution":{"schema_version":14,"tool_steps":[{"assistant":"Looking.","provider_replay":)"
            R"({"source":{"provider":"grok","model":"m"},"parts_json":"[]"},"tool_calls":[{"id":"c1",)"
            R"("name":"edit_file","arguments_json":"{\"path\":\"a.c\"}","provider_result":null},{"id":"c2",)"
            R"("name":"shell","arguments_json":"{}","provider_result":"x"}],"tool_results":[{"tool_call_id":"c1",)"
            R"("tool_name":"edit_file","status":"success","output":{"encoding":"base64","data":"ZG9uZf8="},)"
            R"("output_handle":"result-1.txt","preview":"done","output_bytes":5,"stored_output_bytes":5,)"
            R"("truncated":true,"provider_native":false,"review_feedback":false,"created_at_ms":7,)"
            R"("permission_feedback":["go on"],"committed_file_presentation":{"path":"a.c","kind":"edited",)"
            R"("lines":[{"kind":"addition","old_line":null,"new_line":12,"text":"new"}],"additions":1,)"
            R"("deletions":0,"truncated":false,"previous_content":null,"after_content":null,)"
            R"("lifecycle_id":{"turn_id":3,"call_id":"c1"}},"command_output_replay":null,)"
            R"("command_process_presentation":null,"terminal_action_presentation":null},{"tool_call_id":"c2",)"
            R"("tool_name":"shell","status":"failure","output":"","output_handle":null,"preview":null,)"
            R"("output_bytes":0,"stored_output_bytes":0,"truncated":false,"provider_native":false,)"
            R"("review_feedback":false,"created_at_ms":0,"permission_feedback":[],)"
            R"("committed_file_presentation":null,"command_output_replay":{"kind":"available","handle":"r",)"
            R"("framed_bytes":9},"command_process_presentation":{"kind":"exit_code","value":-1},)"
            R"("terminal_action_presentation":{"kind":"returned","outcome":{"kind":"exited","value":2}},)"
            R"("tool_images":[{"type":"image","mimeType":"image/png","data":"iVBO"}]}]}],"files":[{"path":"a.c",)"
            R"("new_path":null,"tool_call_id":"c1","tool_name":"edit_file","action":"edit","status":"success",)"
            R"("model_view_covers_full_file":false,"stale":false}],"steering":[{"text":"also b.c",)"
            R"("assistant_prefix":"Well","after_tool_step_count":1}],"context_notes":[{"text":"note",)"
            R"("after_tool_step_count":1,"sources":[{"path":"AGENTS.md","stamp":9223372036854775808}]}],)"
            R"("runtime_context":["today"],"toolbox_menu":{"text":"menu","entries_hash":5},"toolbox_noted":null,)"
            R"("turn_effort":null,"effort_update":"high","turn_summary":{"started_at_ms":1,"completed_at_ms":2,)"
            R"("thinking_duration_ms":0,"turn_duration_ms":0,"token_progress":{"input_tokens":10,)"
            R"("output_tokens":20,"input_exact":true,"output_exact":true}}}})");

    const auto back = read(*json, {.beside = &beside});
    ASSERT_TRUE(back) << back.error().text;
    // Written without `known` or `beside`, so the bytes that were read from `beside` must be in
    // the turn itself for the two texts to match.
    const auto again = history_entry_json(*back);
    ASSERT_TRUE(again);
    EXPECT_EQ(*again, *history_entry_json(turn));  // with the picture inside, as base64

    // Whoever has the picture gets its name.
    const std::set<std::string, std::less<>> known = {sha256_hex(kPng)};
    const auto by_name = *history_entry_json(turn, {.known = &known});
    EXPECT_NE(by_name.find(R"("inline_ref":")" + *known.begin() + R"(","inline_size":16})"), by_name.npos);
    // The callback answers with the picture whatever digest it is asked for; what counts is that
    // the bytes it returns end up in the image.
    const auto fetched =
        read(by_name, {.read = [](std::string_view) -> Result<std::string> { return kPng; }});
    EXPECT_EQ(*std::get<Turn>(*fetched).user.images[0].bytes, kPng);
    // With no callback and nothing beside, the turn is still read, and its image has a null
    // `bytes`.
    EXPECT_FALSE(std::get<Turn>(*read(by_name)).user.images[0].bytes);
}

TEST(TurnJson, HasAFormForTheFirstVersions) {
    TurnRecord record = whole_turn().execution;
    // Call c2 and its result are taken out together, so that the step that is left has one result
    // for its one call.
    record.tool_steps[0].tool_results.pop_back();
    record.tool_steps[0].assistant.tool_calls.pop_back();
    // Steps, files and steering are left; replay, notes, menu, efforts and summary are dropped.
    // This form has output as plain text, so the 0xFF becomes U+FFFD and the byte is lost.
    const auto json = first_schema_turn_json(record);
    ASSERT_TRUE(json);
    EXPECT_EQ(
        *json,
        R"({"schema_version":3,"tool_steps":[{"assistant":"Looking.","tool_calls":[{"id":"c1",)"
        R"("name":"edit_file","arguments_json":"{\"path\":\"a.c\"}","provider_result":null}],)"
        R"("tool_results":[{"tool_call_id":"c1","tool_name":"edit_file","status":"success",)"
        "\"output\":\"done\uFFFD\","
        R"("output_handle":"result-1.txt","preview":"done","output_bytes":5,"stored_output_bytes":5,)"
        R"("truncated":true,"provider_native":false,"created_at_ms":7,"permission_feedback":["go on"],)"
        R"("committed_file_presentation":{"path":"a.c","kind":"edited","lines":[{"kind":"addition",)"
        R"("old_line":null,"new_line":12,"text":"new"}],"additions":1,"deletions":0,"truncated":false,)"
        R"("previous_content":null,"after_content":null,"lifecycle_id":{"turn_id":3,"call_id":"c1"},)"
        R"("content_handle":null}}]}],"files":[{"path":"a.c","new_path":null,"tool_call_id":"c1",)"
        R"("tool_name":"edit_file","action":"edit","status":"success","model_view_covers_full_file":false,)"
        R"("stale":false}],"steering":[{"text":"also b.c","assistant_prefix":"Well",)"
        R"("after_tool_step_count":1}]})");
    const auto document = json::Document::parse(*json);
    PictureSource none;
    // `true` selects the rules for the first versions' session files. Since the output has already
    // lost a byte, the check below compares the two JSON texts and not the records.
    const auto back = read_turn(document->root(), none, true);
    ASSERT_TRUE(back) << back.error().text;
    EXPECT_EQ(*first_schema_turn_json(*back), *json);
}

TEST(TurnJson, KeepsHowATurnWasInterrupted) {
    // An interruption with nothing else to tell: the JSON has no `execution` at all, and neither
    // `cancellation_origin` nor `cancelled_command`.
    Turn turn{.user = {.text = "go"}, .interruption = Interruption{.failed = true}};
    EXPECT_EQ(*history_entry_json(turn),
              R"({"kind":"interrupted","user":{"text":"go","images":[]},"assistant":null,"tool_call":null,)"
              R"("completed_tool_names":[],"terminal_reason":"failed"})");
    // Replaces the whole interruption, so `failed` is false again and the reason changes from
    // "failed" to "cancelled". The unavailable replay is written inside `cancelled_command`.
    turn.interruption = Interruption{.by_compaction = true,
                                     .tool_call = ToolCall{.id = "c", .name = "shell"},
                                     .completed_tools = {"read_file"},
                                     .command_replay = {.unavailable = true},
                                     .cancelled_command = "c"};
    // Something in the record besides its defaults, which makes the writer add `execution`.
    turn.execution.turn_effort = "auto";
    const std::string json = *history_entry_json(turn);
    EXPECT_NE(json.find(R"("terminal_reason":"cancelled","cancellation_origin":"compaction","execution":{)"),
              json.npos);
    EXPECT_TRUE(json.ends_with(
        R"("cancelled_command":{"output_replay":{"kind":"unavailable"},"command_artifact_handle":null}})"));
    const auto back = read(json);
    ASSERT_TRUE(back) << back.error().text;
    // Compares the turns themselves, which also covers fields that the two searches in the text
    // above pass over.
    EXPECT_EQ(std::get<Turn>(*back), turn);
}

TEST(TurnJson, ReadsEachSchemaWithExactlyItsMembers) {
    const std::string steps =
        R"("tool_steps":[{"assistant":null,"tool_calls":[],"tool_results":[]}],"files":[])";
    // Differs from the older step in having `provider_replay`, and text where that one has null.
    const std::string newer =
        R"("tool_steps":[{"assistant":"a","tool_calls":[],"tool_results":[],"provider_replay":null}],"files":[])";
    struct Case {
        std::string json, refused;
    };
    // Left open after the colon: a case adds the count and closes the brackets. Both steps above
    // make a list of one, so 1 is accepted and 2 is not.
    const std::string steered =
        R"(,"steering":[{"text":"t","assistant_prefix":null,"after_tool_step_count":)";
    // Neighbouring cases mark where a member comes in. Schema 4 refuses the `turn_summary` that 5
    // takes; steering is plain strings in 6 and objects in 7. Schema 9 misses a member when given
    // the older step, while 10 takes the newer one. 15 is one past the last known schema.
    for (const Case& c : {
             Case{R"({"schema_version":1,)" + steps + "}", ""},
             Case{R"({"schema_version":4,)" + steps + R"(,"turn_summary":null})", "UnknownField"},
             Case{R"({"schema_version":5,)" + steps + R"(,"turn_summary":null})", ""},
             Case{R"({"schema_version":6,)" + steps + R"(,"steering":["t"],"turn_summary":null})", ""},
             Case{R"({"schema_version":7,)" + steps + steered + R"(1}],"turn_summary":null})", ""},
             Case{R"({"schema_version":7,)" + steps + steered + R"(2}],"turn_summary":null})",
                  "out of order"},
             Case{R"({"schema_version":9,)" + steps + R"(,"steering":[],"turn_summary":null})",
                  "MissingField"},
             Case{R"({"schema_version":10,)" + newer + R"(,"steering":[],"turn_summary":null})", ""},
             Case{R"({"schema_version":14,)" + newer +
                      R"(,"steering":[],"turn_summary":null,"context_notes":[],"runtime_context":null,)"
                      R"("toolbox_menu":null,"toolbox_noted":null,"turn_effort":null,"effort_update":null})",
                  "no effort"},
             Case{R"({"schema_version":15,)" + newer + "}", "unknown schema"},
         }) {
        const auto document = json::Document::parse(c.json);
        ASSERT_TRUE(document) << c.json;
        PictureSource none;
        const auto turn = read_turn(document->root(), none);
        // An empty `refused` means that the record must be read; otherwise it is a piece of the
        // expected error text, so a refusal for another reason fails too.
        EXPECT_EQ(turn.has_value(), c.refused.empty()) << c.json << (turn ? "" : turn.error().text);
        if (!turn) {
            EXPECT_NE(turn.error().text.find(c.refused), std::string::npos) << turn.error().text;
        }
    }
}

}  // namespace
}  // namespace zelk::sessions
