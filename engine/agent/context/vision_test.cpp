/*
 * Runs whole prompts against a scripted provider and checks what each model request contained, so
 * the tool, the lists of images and the second chance for bad answers are tested from outside. The
 * fixture's run replays the steps in order and records the requests, so the request at an index is
 * the one answered by the step at that index, whether it came from the turn's model or from the
 * one that sees. Session and history last for a whole test, and later runs build on earlier ones,
 * while the recorded requests start empty each time. The last test needs no session and calls
 * read_evidence directly.
 */
#include "engine/agent/context/vision.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "base/text/cut.h"
#include "engine/agent/context/vision_evidence.h"
#include "engine/conversation/image.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

using test::ModelStep;

// The length 24 has to be given because the literal contains zero bytes, at the first of which the
// string would otherwise end. With the padding it makes 64 bytes.
std::string tiny_png() {
    return std::string("\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x0a\0\0\0\x0a", 24) + std::string(40, '\0');
}

// Builds an answer that read_evidence can take, with the records in the order of the ids. The
// summary goes in unescaped, so it must not contain quotes or backslashes.
std::string seen(std::vector<uint64_t> ids, const std::string& summary = "A cat") {
    std::string answer;
    for (uint64_t id : ids)
        answer += (answer.empty() ? "" : ",") + (R"({"image_id":)" + std::to_string(id)) +
                  R"(,"status":"ok","summary":")" + summary + R"(","visible_text":[],"details":["sits"]})";
    return R"({"images":[)" + answer + "]}";
}

// The identity is a public member so that run can take the seeing model away before the turn
// starts.
struct Provider : test::ScriptedProvider {
    explicit Provider(std::vector<ModelStep> steps) : ScriptedProvider(std::move(steps)) {}
    const providers::ProviderIdentity& identity() const override { return who; }
    providers::ProviderIdentity who{.vision_model = "seer"};
};

// A model without eyes; another one of its provider sees.
struct Vision : testing::Test {
    Vision() {
        test::use_local_model(session);
        session.setup.workspace_root = folder.path();
        session.workshop = tools::make_workshop(session.settings);
        session.setup.tools = tools::built_in_tools(session.workshop);
        info.vision = false;
    }
    // Tests set info and sees first, since both are applied to a new provider here. A before hook
    // that a step already has is replaced by the one that records.
    TurnEnd run(std::vector<ModelStep> steps, std::vector<uint64_t> images = {}) {
        for (ModelStep& step : steps)
            step.before = [this](const providers::ModelRequest& request) { requests.push_back(request); };
        model = std::make_shared<Provider>(std::move(steps));
        model->info = info;
        // Each new provider starts with "seer", so the name has to be cleared on every run in
        // which nobody sees.
        if (!sees) model->who.vision_model.clear();
        session.route.provider = model;
        requests.clear();
        PromptBegun begun;
        begun.prompt.text = "what is it?";
        // The label in the text and the attached image carry the same id. Ids are chosen by the
        // test, so a later run that adds an image must pick a fitting one.
        for (uint64_t id : images) {
            begun.prompt.text += " " + conversation::image_label(id);
            begun.prompt.images.push_back({.id = id,
                                           .media_type = "image/png",
                                           .bytes = std::make_shared<const std::string>(tiny_png())});
        }
        return run_prompt(session, begun, host, Cancel::never());
    }
    static ModelStep look(std::string arguments) {
        return test::call_tool("vision", "v", std::move(arguments));
    }
    // The last message is what the model was told just before this step: the prompt or the result
    // of a tool. at() throws if there were fewer requests, instead of reading past the end.
    std::string last_of(size_t request) const { return test::text_of(requests.at(request).messages.back()); }
    bool offers(size_t request) const {
        return std::ranges::any_of(requests.at(request).tools,
                                   [](const ToolDefinition& tool) { return tool.name == "vision"; });
    }

    // Declared before the session, so the folder is destroyed after it.
    test::TempFolder folder;
    AgentSession session;
    test::ScriptedHost host;
    providers::ModelInfo info{.id = "tiny", .fast = true};
    bool sees = true;
    std::shared_ptr<Provider> model;
    std::vector<providers::ModelRequest> requests;
};

// Of the six requests, 0, 1 and 5 go to the turn's model and 2 to 4 to the seeing one. Nine images
// are split into eight and one. The first answer leaves out image 8, which becomes a missing
// record; the second is about image 1 where 9 was asked for, so the same question is put again.
TEST_F(Vision, DescribesWhatTheModelCannotSee) {
    run({test::call_tool("folder_tree", "f"),  // not before it has looked
         look(R"({"image_ids":[1,2,3,4,5,6,7,8,9],"focus":"animals"})"),
         {.text = "```json\n" + seen({1, 2, 3, 4, 5, 6, 7}) + "\n```"},
         {.text = seen({1})},  // not what was asked for
         {.text = seen({9}, "A dog")},
         {.text = "Cats and a dog."}},
        {1, 2, 3, 4, 5, 6, 7, 8, 9});
    ASSERT_EQ(requests.size(), 6u);
    EXPECT_TRUE(offers(0));
    EXPECT_TRUE(last_of(0).contains("\n\n<available_images>\n[Image #1]\n[Image #2]")) << last_of(0);
    EXPECT_TRUE(std::get<UserMessage>(requests[0].messages.back()).content.images.empty());
    // The call of folder_tree is answered with a refusal, and the turn goes on.
    EXPECT_TRUE(last_of(1).contains("Only Vision can be called while attached images are pending."));
    EXPECT_EQ(requests[2].model, "seer");
    EXPECT_EQ(std::get<UserMessage>(requests[2].messages.back()).content.images.size(), 8u);
    EXPECT_TRUE(last_of(3).ends_with("Requested images:\n- image_id=9 media_type=image/png\n"));
    EXPECT_EQ(last_of(4), last_of(3)) << "a wrong answer gets a second chance";
    const std::string evidence = last_of(5);
    EXPECT_TRUE(evidence.contains(R"({"image_id":1,"status":"ok","summary":"A cat","visible_text":[],)"));
    EXPECT_TRUE(
        evidence.contains(R"({"image_id":8,"status":"failed","error":{"code":"missing_provider_record")"));
    EXPECT_TRUE(evidence.contains("A dog"));

    // The same session continues with a model that takes images, while its history still holds the
    // descriptions from the first run.
    info.vision = true;
    run({{.text = "Yes."}});
    EXPECT_FALSE(offers(0));
    // The comparison minds case: the earlier reply "Cats and a dog." stays in the history and
    // doesn't match "A dog".
    for (const ModelMessage& message : requests[0].messages)
        EXPECT_FALSE(test::text_of(message).contains("A dog")) << "it sees for itself";
}

TEST_F(Vision, StaysWithinThePlanThatPaysForTheModel) {
    const test::TempEnvironment key("SORVANE_API_KEY", "any"),
        url("ZELK_GATEWAY_BASE_URL", "http://127.0.0.1:1"), home("HOME", folder.path().c_str()),
        state("ZELK_HOME", nullptr);
    info = {.id = "zai/glm-5.3-flash", .vision = false, .in_plan = true};
    session.route.model = {.provider = {}, .model = info.id};
    session.settings = test::with_settings();
    // When the plan covers the model, the looking request names the turn's own model id, otherwise
    // a different one. Neither is the fixture's "seer".
    for (const bool covered : {true, false}) {
        info.in_plan = covered;
        run({look(R"({"image_ids":[1],"focus":"x"})"), {.text = seen({1})}, {.text = "Done."}}, {1});
        ASSERT_EQ(requests.size(), 3u);
        EXPECT_EQ(requests[1].model, covered ? "zai/glm-5.3-flash" : "google/gemini-2.5-flash");
    }
}

TEST_F(Vision, LooksOnlyAtWhatThereIsAndMayBeRead) {
    folder.write("a.png", tiny_png());
    folder.write("b.txt", "no picture");
    struct Case {
        std::string arguments, says;
        int looks = 0;
    };
    // Rows without looks have to be refused before the seeing model is asked, so no answer is
    // scripted for them. Paths are compared by the file they lead to, which makes "a.png" and
    // "./a.png" duplicates.
    for (const Case& c : {
             Case{R"({"paths":["a.png"],"focus":"x"})", "A cat", 1},
             Case{R"({"paths":["b.txt"],"focus":"x"})", R"("error":"UnsupportedImageType")"},
             Case{R"({"paths":["none.png"],"focus":"x"})", R"("error":"FileNotFound")"},
             Case{R"({"paths":["a.png","./a.png"],"focus":"x"})", "two paths resolve to the same file"},
             Case{R"({"image_ids":[3],"focus":"x"})", "rejected before image access: UnauthorizedImageId"},
             Case{R"({"image_ids":[3],"paths":["a.png"],"focus":"x"})",
                  "are invalid: InvalidVisionRequest. Send"},
             Case{R"({"image_ids":[3,3],"focus":"x"})", "DuplicateImageId. List each image once."},
             Case{R"({"image_ids":[0],"focus":"x"})", "InvalidImageId. Image ids are positive integers."},
             Case{R"({"image_ids":[3],"focus":" "})", "EmptyFocus. Say what to look for in focus."},
         }) {
        std::vector<ModelStep> steps{look(c.arguments)};
        // The picture read from a path gets an id too. No image has been in this session yet, so
        // it is 1, and the scripted answer has to name it.
        if (c.looks) steps.push_back({.text = seen({1})});
        steps.push_back({.text = "Done."});
        run(std::move(steps));
        // The tool's result is in the last request: index 2 if there was a look, index 1 if not.
        EXPECT_TRUE(last_of(requests.size() - 1).contains(c.says)) << last_of(requests.size() - 1);
    }

    config::Settings settings = session.settings->now()->settings;
    settings.permission_rules = {{"read", "a.png", policy::PermissionRule::Decision::deny}};
    session.settings = test::with_settings(std::move(settings));
    // Made after the settings are replaced, because it is built from them and has to know the new
    // rule.
    session.access = std::make_shared<policy::Access>(session.settings, PermissionMode::ask);
    run({look(R"({"paths":["a.png"],"focus":"x"})"), {.text = "Done."}});
    // Both requests come from the turn's model: the call, and the reply to its refusal.
    EXPECT_EQ(requests.size(), 2u) << "the picture doesn't leave the machine";
}

TEST_F(Vision, SaysSoWhereNobodySees) {
    sees = false;
    run({{.text = "I can't."}}, {1});
    EXPECT_FALSE(offers(0));
    EXPECT_TRUE(
        last_of(0).contains("[Image #1 was not sent with this request: this model does not accept inline"));
    const std::string told =
        "1 image wasn't sent to the model. By its \"supports_vision\" in settings.json this "
        "model takes no images.";
    EXPECT_EQ(std::ranges::count(host.heard, told), 1) << join(host.heard, "\n");
    // Image 1 is still in the history and is left out again, but the count stays at 1. This works
    // because run doesn't clear what the host heard.
    run({look("{}"), {.text = "Still not."}});
    EXPECT_EQ(std::ranges::count(host.heard, told), 1) << "once for each image";

    sees = true;
    // A provider's failure is not asked about again, unlike an invalid answer: one failed step is
    // scripted, and the next request is already the turn's model reading the result.
    ModelStep down;
    down.failure = providers::ModelFailure{.error = {"ProviderError", {}}};
    run({look(R"({"image_ids":[2],"focus":"x"})"), down, {.text = "Sorry."}}, {2});
    EXPECT_TRUE(last_of(2).contains(R"("code":"vision_unavailable")")) << last_of(2);
    EXPECT_TRUE(last_of(2).contains("None of the requested images were read by Vision."));
}

TEST_F(Vision, KnowsImagesOfCompactedTurns) {
    // With an image pending, a reply without a call of the tool ends the turn with an error.
    const TurnEnd guessed = run({{.text = "A cat, I guess."}}, {1});
    EXPECT_TRUE(guessed.error && *guessed.error == "RequiredVisionToolCallMissing") << "it hasn't looked";
    CompactedSummary summary{.summary = "Somebody showed [Image #1].", .compaction_count = 1};
    // The summary replaces the whole history, so of the image only its label in the text is left
    // there.
    session.dialogue.history = {std::make_shared<const HistoryEntry>(summary)};
    // The label counts as a used id: the highest is 1, so the next is 2 and a new image can't take
    // over the old number.
    EXPECT_EQ(conversation::next_image_id(session.dialogue.history), 2u);
    // No image is attached this time, so the tool has to find image 1 elsewhere than in the
    // history.
    run({look(R"({"image_ids":[1],"focus":"x"})"), {.text = seen({1})}, {.text = "Done."}});
    EXPECT_TRUE(test::text_of(requests[0].messages.front())
                    .ends_with("<available_images>\n[Image #1]\n</available_images>"));
    EXPECT_TRUE(last_of(2).contains("A cat"));
}

// An empty error means the answer is accepted. Some rows break two rules and fix which is
// reported: id 0 isn't among those asked but fails as invalid, and nine records fail by their
// number before the unasked 1 and 2 are noticed. A lone opening fence isn't stripped and fails as
// JSON.
TEST(VisionEvidence, TakesOnlyWhatWasAskedFor) {
    const std::vector<uint64_t> asked{3, 7};
    struct Case {
        std::string answer, error;
    };
    for (const Case& c : {
             Case{seen({7, 3}), ""},
             Case{"\n```json\r\n" + seen({3}) + "\n``` ", ""},
             Case{R"({"images":[{"image_id":3,"status":"failed","error":"vision_unavailable"}]})", ""},
             Case{"```json", "InvalidVisionJson"},
             Case{R"({"images":[]})", "InvalidVisionResult"},
             Case{R"({"images":[{"image_id":3,"status":"failed","error":"tired"}]})", "InvalidVisionResult"},
             Case{seen({3}, " "), "InvalidVisionResult"},
             Case{seen({3, 3}), "DuplicateImageId"},
             Case{seen({0}), "InvalidImageId"},
             Case{seen({4}), "unauthorized_image_id"},
             Case{seen({1, 2, 3, 4, 5, 6, 7, 8, 9}), "TooManyProviderImages"},
         }) {
        auto evidence = read_evidence(c.answer, asked);
        EXPECT_EQ(evidence ? "" : evidence.error().name, c.error) << c.answer;
    }
}

}  // namespace
}  // namespace zelk::agent
