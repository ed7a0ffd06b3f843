/*
 * Checks what stands in a request after begin_request and prepare_request_items, within one turn
 * and across turns of the same session. The fixture does the work of a turn's loop: begin() starts
 * a turn and logs its prompt, the tests push further messages to the log, and end() records them
 * and puts the turn into the history that the next begin() replays. Where a test goes on from one
 * request to another, the order of these calls is part of what it checks.
 */
#include "engine/agent/conversation/request_items.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/text/base64.h"
#include "engine/agent/context/request_images.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/providers/errors.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

// The reference points into the message and holds only until the list changes. A system message
// would make std::get throw; in a request they have become user messages by then.
const std::string& text_of(const ModelMessage& message) {
    if (auto* user = std::get_if<UserMessage>(&message)) return user->content.text;
    if (auto* result = std::get_if<ToolResult>(&message)) return result->output;
    return std::get<AssistantMessage>(message).text;
}
bool has(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// A PNG as far as its size goes.
std::string png(uint32_t width, uint32_t height, size_t bytes = 64) {
    // The length is given because the literal contains zero bytes: 8 of signature, 4 of chunk
    // length and 4 of chunk name. Width and height follow with the high byte first, so 9000
    // becomes 00 00 23 28. Padding never cuts below these 24 bytes.
    std::string image("\x89PNG\r\n\x1a\n\0\0\0\rIHDR", 16);
    for (uint32_t number : {width, height})
        for (int shift = 24; shift >= 0; shift -= 8) image += static_cast<char>(number >> shift);
    image.resize(std::max(bytes, image.size()));
    return image;
}

struct RequestItems : testing::Test {
    test::TempFolder home;
    // The variables are members, so they are set before the constructor's body makes the settings.
    test::TempEnvironment home_variable{"HOME", home.path().c_str()};
    test::TempEnvironment state_variable{"ZELK_HOME", nullptr};
    AgentSession session;
    test::ScriptedHost host;
    Cancel cancel;

    RequestItems() {
        home.write("project/main.c", "int main;");
        session.setup.workspace_root = home / "project";
        session.setup.surface = Surface::interactive;
        session.settings = test::with_settings();
        session.access = std::make_shared<policy::Access>(session.settings, PermissionMode::ask);
        session.route.model = {.provider = {ProviderKind::codex}, .model = "m"};
    }
    // The prompt is logged after begin_request, as the loop of a turn would have it, and counts as
    // recorded at once: end() stores it as the record's user content, not among the steps. The
    // turn refers to the fixture's session, host and cancel, so it must not outlive them.
    RunningTurn begin(std::string prompt) {
        RunningTurn turn{.session = session, .host = host, .cancel = cancel};
        turn.model.provider = std::make_shared<test::ScriptedProvider>(std::vector<test::ModelStep>());
        turn.draft.request.model = "m";
        turn.order.prompt.text = std::move(prompt);
        turn.model.info.vision = true;
        begin_request(turn, false);
        turn.log.messages.push_back(UserMessage{.content = turn.order.prompt});
        turn.log.recorded = 1;
        return turn;
    }
    // Only what lies behind `recorded` becomes steps and notes. A test that has recorded some of
    // it already must have moved that mark, or the steps would be in the record twice.
    void end(RunningTurn& turn) {
        turn.log.record.user = turn.order.prompt;
        (void)add_to_record(turn.log.record.execution,
                            std::span(turn.log.messages).subspan(turn.log.recorded));
        turn.log.record.assistant.text = "Done.";
        session.dialogue.history.push_back(std::make_shared<const HistoryEntry>(turn.log.record));
    }
    static void add_image(RunningTurn& turn, uint64_t id, std::string bytes) {
        UserMessage message{.kind = UserMessage::Kind::note};
        message.kind = UserMessage::Kind::prompt;
        message.content.images.push_back({.id = id,
                                          .path = "/pictures/" + std::to_string(id) + ".png",
                                          .media_type = "image/png",
                                          .bytes = std::make_shared<const std::string>(std::move(bytes))});
        turn.log.messages.push_back(std::move(message));
    }
};

TEST_F(RequestItems, WhatChangedIsToldWhereItIsNoticed) {
    home.write("project/AGENTS.md", "Tabs.");
    RunningTurn turn = begin("Hi.");
    ASSERT_TRUE(prepare_request_items(turn));
    const auto& system = turn.draft.request.system;
    EXPECT_TRUE(system.front().text.starts_with("<zelk-turn-context>\n"));
    EXPECT_TRUE(has(system.front().text, "\nworkspace_root: " + home / "project" + "\n"));
    EXPECT_TRUE(has(system.back().text, "\nTabs.\n</project-rules>"));
    EXPECT_TRUE(system.back().cache_breakpoint);
    // Nothing is appended to the first prompt, since the system texts have just told all there is.
    EXPECT_EQ(text_of(turn.draft.request.messages.back()), "Hi.");
    end(turn);

    session.route.model.model = "other";
    // The model has changed, but the system texts are still built from the context that the first
    // turn recorded. The change is told behind the new prompt.
    RunningTurn next = begin("And now?");
    EXPECT_EQ(next.draft.request.system, system) << "the provider has it in its cache";
    ASSERT_TRUE(prepare_request_items(next));
    const std::string& told = text_of(next.draft.request.messages.back());
    EXPECT_TRUE(told.starts_with("And now?\n\n<zelk-context-update>\n"));
    EXPECT_TRUE(has(told, "\nmodel: other\n"));
    end(next);

    RunningTurn third = begin("Go.");
    ASSERT_TRUE(prepare_request_items(third));
    EXPECT_EQ(text_of(third.draft.request.messages.back()), "Go.") << "told once";
    // Place 2 is the second prompt, after the first prompt and its answer. There it was a live
    // message with a note, here it is replayed from the record, and the two must be equal.
    EXPECT_EQ(third.draft.request.messages[2], next.draft.request.messages[2]) << "and read again as it was";
}

TEST_F(RequestItems, RulesOfAFolderFollowTheFirstFileOfIt) {
    home.write("project/src/AGENTS.md", "Only here.");
    RunningTurn turn = begin("Hi.");
    ASSERT_TRUE(prepare_request_items(turn));
    auto read_file = [&](std::string id) {
        ToolCall call{.id = id, .name = "read_file", .arguments_json = R"({"path":"src/AGENTS.md"})"};
        ToolResult result{.call_id = id, .tool_name = "read_file"};
        result.output = "Only here. </scoped-rules>";
        turn.log.messages.push_back(AssistantMessage{.tool_calls = {call}});
        turn.log.messages.push_back(result);
        ASSERT_TRUE(add_to_record(turn.log.record.execution,
                                  std::span(turn.log.messages).subspan(turn.log.recorded)));
        // Moved on before the request is prepared: new rules are then inserted behind the result
        // that called for them, and the next round records them.
        turn.log.recorded = turn.log.messages.size();
        ASSERT_TRUE(prepare_request_items(turn));
    };
    read_file("1");
    // The closing tag in the file's output is escaped, while the tags around the rules are not, so
    // the output can't pass for the end of them.
    EXPECT_EQ(text_of(turn.draft.request.messages.back()),
              "Only here. &lt;/scoped-rules>\n\n<scoped-rules from=\"src/AGENTS.md\" scope=\"src\">\nOnly "
              "here.\n</scoped-rules>");
    // Unchanged rules aren't repeated, although the file was read again.
    read_file("2");
    EXPECT_EQ(text_of(turn.draft.request.messages.back()), "Only here. &lt;/scoped-rules>");
    home.write("project/src/AGENTS.md", "Changed.");
    read_file("3");
    EXPECT_TRUE(has(text_of(turn.draft.request.messages.back()),
                    "\n\nThe rules below replace the earlier copy from the same file.\n\n<scoped-rules "));
}

TEST_F(RequestItems, ImagesThatCannotGoGiveWayToANote) {
    RunningTurn turn = begin("Look.");
    add_image(turn, 1, png(9000, 10));
    // Base64 makes 4 bytes of every 3: 3,932,160 bytes become 5,242,880, exactly the 5 MiB
    // allowed. The next image has one byte more and becomes 5,242,884, which is too much.
    add_image(turn, 2, png(10, 10, 3'932'160));
    add_image(turn, 3, png(10, 10, 3'932'161));
    add_image(turn, 4, "BM no such thing");
    ASSERT_TRUE(prepare_request_items(turn));
    auto note = [&](size_t i) { return text_of(turn.draft.request.messages[i]); };
    EXPECT_TRUE(note(1).starts_with(
        "[Image #1 not sent: image/png is 9000x10 pixels. This request permits at most 8000 per side "
        "and 5 MiB encoded per image. The original is saved at /pictures/1.png. Use an available image "
        "tool to save a smaller copy to a new file ending in .png, then read_file the copy."));
    EXPECT_EQ(note(2), "[Image #2 (image/png) is saved at \"/pictures/2.png\".]\n");
    EXPECT_TRUE(note(3).starts_with("[Image #3 not sent: image/png is 10x10"));
    EXPECT_TRUE(note(4).starts_with("[Image #4 not sent: its dimensions could not be verified."));

    // Big ones together: the oldest give way.
    for (uint64_t id = 10; id < 16; ++id) add_image(turn, id, png(10, 10, 3'900'000));
    // Each of the six encodes to 5,200,000 bytes and may go by itself. With #2 they come to about
    // 36 million, and the oldest has to leave.
    ASSERT_TRUE(prepare_request_items(turn));
    EXPECT_TRUE(
        note(2).starts_with("[Image #2 not sent to keep the request under the provider's size limit. The "
                            "original is saved at /pictures/2.png; read_file it to see it again.]\n"));
    // Place 5 is #10, behind the prompt and the four earlier images. It stays, so the loss of #2
    // was enough.
    EXPECT_FALSE(std::get<UserMessage>(turn.draft.request.messages[5]).content.images.empty());

    RunningTurn blind = begin("Look.");
    // Images are settled in prepare_request_items, so it is early enough to take vision away after
    // begin().
    blind.model.info.vision = false;
    add_image(blind, 1, png(10, 10));
    ASSERT_TRUE(prepare_request_items(blind));
    EXPECT_TRUE(
        has(text_of(blind.draft.request.messages.back()), "this model does not accept inline images"));
}

TEST_F(RequestItems, ImagesLeaveInBlocks) {
    RunningTurn turn = begin("Look.");
    auto shown = [&] {
        size_t images = 0;
        for (const ModelMessage& message : turn.draft.request.messages)
            if (auto* user = std::get_if<UserMessage>(&message)) images += user->content.images.size();
        return images;
    };
    for (uint64_t id = 1; id <= 100; ++id) add_image(turn, id, png(10, 10));
    ASSERT_TRUE(prepare_request_items(turn));
    EXPECT_EQ(shown(), 100u);
    // Marks the first hundred as answered before another one comes, as after a real reply.
    remember_answered_images(turn, turn.draft);
    add_image(turn, 101, png(10, 10));
    ASSERT_TRUE(prepare_request_items(turn));
    // One too many makes 24 leave, not one: 101 - 77. There is room for 23 more before the hundred
    // is full again, and until then the earlier messages stay as they are.
    EXPECT_EQ(shown(), 77u) << "the next ones change nothing that the provider has in its cache";
}

TEST_F(RequestItems, RefusedImagesStayOut) {
    auto image = std::make_shared<const std::string>(base64(png(10, 10)));
    ToolResult shown{.call_id = "1", .tool_name = "read_file"};
    shown.output = "an image";
    shown.images = {{.media_type = "image/png", .base64 = image},
                    {.media_type = "image/png", .base64 = image}};
    RunningTurn turn = begin("Look.");
    turn.log.messages.push_back(AssistantMessage{.tool_calls = {{.id = "1", .name = "read_file"}}});
    turn.log.messages.push_back(shown);
    ASSERT_TRUE(prepare_request_items(turn));
    EXPECT_EQ(std::get<ToolResult>(turn.draft.request.messages.back()).images.size(), 2u);

    // Both images came since the last answer, so both are withheld. One note at the start of the
    // result counts them, and the host hears of it once, not once for each.
    EXPECT_TRUE(has_new_images(turn, turn.draft));
    withhold_new_images(turn, turn.draft);
    EXPECT_EQ(
        text_of(turn.draft.request.messages.back()),
        "[2 images from this result not sent: the provider refused a request that carried them.]\nan image");
    EXPECT_EQ(host.heard.size(), 1u);
    remember_answered_images(turn, turn.draft);
    end(turn);

    RunningTurn next = begin("And?");
    ASSERT_TRUE(prepare_request_items(next));
    // The refusal outlasts the turn: replayed from the history, the result at place 2 comes
    // without its images, and nothing is left that would count as new.
    EXPECT_TRUE(std::get<ToolResult>(next.draft.request.messages[2]).images.empty());
    EXPECT_FALSE(has_new_images(next, next.draft));
}

}  // namespace
}  // namespace zelk::agent
