/*
 * Drives the subscription providers through a local model server and feeds the model-list parsers
 * literal JSON. The fixture tests go through `send`, `error` or `load_models` and judge both the
 * result and, where it matters, the requests that the server recorded. The parser tests need no
 * server: `told` flattens a parsed list into one string, so a case is a JSON text and the string
 * expected of it.
 */
#include "engine/providers/direct/subscription.h"

#include <gtest/gtest.h>

#include "engine/providers/direct/subscription_models.h"
#include "tests/sign_in_server/signed_in_home.h"

namespace zelk::providers {
namespace {

struct SubscriptionTest : testing::Test {
    // Each kind gets the credential source that belongs to it, so passing the login of the other
    // kind is how a test makes a mismatch.
    static ResolvedCredential login(ProviderKind kind) {
        return {.source = kind == ProviderKind::codex ? CredentialSource::chatgpt_subscription
                                                      : CredentialSource::grok_subscription,
                .token = Secret("hush"),
                .account_id = "me"};
    }
    static ModelResult send(ProviderKind kind, const ModelRequest& request,
                            const ResolvedCredential& credential) {
        return make_subscription_provider(kind)->send_chat(request, credential, {}, Cancel::never());
    }
    // The name is copied into a string because `reply` ends with this function. Success gives
    // "none", so an unexpected success shows up as a plain mismatch.
    static std::string error(ProviderKind kind, const ModelRequest& request,
                             const ResolvedCredential& credential) {
        auto reply = send(kind, request, credential);
        return reply ? "none" : std::string(reply.error().error.name);
    }

    test::SignedInHome home;
};

// Three turns alternate between the kinds and leave replays with the ids 0, 1 and 2. A fourth
// send, to codex, then shows which of them travel.
TEST_F(SubscriptionTest, ConversationsMoveFromOneToTheOther) {
    ModelRequest request{.model = "a",
                         .messages = {UserMessage{.content = {.text = "run ls"}}},
                         .tools = {{"shell", "", "{}"}},
                         .session_id = "talk"};
    test::ModelServer& server = home.server;
    int step = 0;
    for (ProviderKind kind : {ProviderKind::codex, ProviderKind::grok, ProviderKind::codex}) {
        auto reply = send(kind, request, login(kind));
        // The assertion has to stop the test here, since the lines below read through `reply`.
        ASSERT_TRUE(reply) << reply.error().details;
        EXPECT_EQ(reply->message.text, "hi");
        const auto seen = server.requests().back().http;
        // The same session id goes out under a header that depends on the kind.
        EXPECT_EQ(seen.header(kind == ProviderKind::codex ? "session-id" : "x-grok-conv-id"), "talk");
        // Replaces whatever replay came back with one that bears the turn's number and kind, so
        // that it can be recognised in a later body.
        reply->message.replay = ProviderReplay{
            {.kind = kind}, "a", R"([{"type":"reasoning","id":")" + std::to_string(step++) + "\"}]"};
        // Each turn adds the answer and a new question: the history grows from one message to
        // seven over the three turns.
        request.messages.emplace_back(reply->message);
        request.messages.emplace_back(UserMessage{.content = {.text = "and now?"}});
    }
    // What Grok thought stays with Grok.
    ASSERT_TRUE(send(ProviderKind::codex, request, login(ProviderKind::codex)));
    const std::string body = server.requests().back().http.body;
    // The ids 0 and 2 came from codex turns, 1 from the turn between. The search is for compact
    // JSON, so a space after the colon would fail it.
    EXPECT_TRUE(body.contains(R"("id":"0")") && !body.contains(R"("id":"1")") && body.contains(R"("id":"2")"))
        << body;
}

TEST_F(SubscriptionTest, NameWhatIsWrong) {
    constexpr auto codex = ProviderKind::codex, grok = ProviderKind::grok;
    const ModelRequest request{.model = "m", .messages = {UserMessage{.content = {.text = "x"}}}};
    // The error is named after the provider that was asked, not after the credential that was
    // handed in.
    EXPECT_EQ(error(codex, request, login(grok)), "CodexSubscriptionCredentialRequired");
    EXPECT_EQ(error(grok, request, login(codex)), "GrokSubscriptionCredentialRequired");
    ResolvedCredential nobody = login(grok);
    nobody.account_id.clear();
    EXPECT_EQ(error(grok, request, nobody), "GrokSubscriptionAccountRequired");
    nobody.account_id = "a b";
    EXPECT_EQ(error(grok, request, nobody), "InvalidGrokSubscriptionAccount");
    EXPECT_EQ(error(grok, {.model = "a b"}, login(grok)), "InvalidXaiGrokModel");
    // The five refusals above must come before anything is sent. This has to stay ahead of the
    // handlers below, whose calls do reach the server.
    EXPECT_TRUE(home.server.requests().empty());

    home.server.serve("/grok/v1/responses", [](const http::ServerRequest&, http::Responder& responder) {
        // The body is long enough to pass the provider's limit, so the details must be the fixed
        // sentence instead of the body.
        responder.reply(500, {}, std::string(300'000, 'x'));
    });
    auto refused = send(grok, request, login(grok));
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().details, "xAI Grok error response exceeded the local limit");
    home.server.serve("/backend-api/codex/responses",
                      [](const http::ServerRequest&, http::Responder& responder) {
                          // A well-formed event and status 200, but the stream ends without a
                          // closing event, which must count as an error.
                          responder.reply(200, {}, "data: {\"type\":\"response.created\"}\n\n");
                      });
    EXPECT_EQ(error(codex, request, login(codex)), "OpenAICodexStreamIncomplete");
}

TEST_F(SubscriptionTest, ListTheModelsOfTheAccount) {
    // Writes the id, a plus for vision and a space for each model. A failure yields the error's
    // name, which the comparison then prints.
    auto listed = [&](ProviderKind kind) {
        std::string all;
        auto models = make_subscription_provider(kind)->load_models(login(kind), Cancel::never());
        if (!models) return std::string(models.error().name);
        for (const ModelInfo& model : *models) all += model.id + (model.vision == true ? "+" : "") + " ";
        return all;
    };
    EXPECT_EQ(listed(ProviderKind::codex), "gpt-5.6-luna+ ");
    EXPECT_EQ(listed(ProviderKind::grok), "tiny/model+ tiny/model-mini ");
}

std::string told(const Result<std::vector<ModelInfo>>& models) {
    if (!models) return std::string(models.error().name);
    std::string all;
    for (const ModelInfo& model : *models) {
        all += model.id;
        for (const Effort& effort : model.efforts) all += " " + effort;
        // A stored zero would print as " 0", so a case that expects no number proves that the
        // parser left the value unset.
        if (model.context_window) all += " " + std::to_string(*model.context_window);
        if (model.max_output_tokens) all += " " + std::to_string(*model.max_output_tokens);
        for (const auto& [word, able] : {std::pair(" fast", model.fast), {" sees", model.vision}})
            if (able == true) all += word;
        all += ";";
    }
    return all;
}

TEST(SubscriptionModels, ReadWhatTheBackendsSay) {
    // A good entry that precedes the one under test: it shows whether a bad neighbour is skipped
    // alone or spoils the whole list.
    const std::string luna = R"({"slug":"gpt-5.6-luna","visibility":"list","supported_in_api":true})";
    struct Case {
        std::string more, told;
    };
    // Hidden or unsupported entries are skipped, even without a slug. A missing visibility, a
    // control character in the slug or a window of 4294967296, one more than 32 bits hold, fails
    // the list. A window of 0 reads as unset.
    for (
        const Case& c :
        {Case{
             R"({"slug":"a","visibility":"list","supported_in_api":true,"supported_reasoning_levels":[{"effort":"low"}],)"
             R"("context_window":0,"input_modalities":["text","image"],"additional_speed_tiers":["fast"]})",
             "gpt-5.6-luna;a low fast sees;"},
         Case{R"({"visibility":"hidden","supported_in_api":true})", "gpt-5.6-luna;"},
         Case{R"({"visibility":"list","supported_in_api":false})", "gpt-5.6-luna;"},
         Case{R"({"slug":"a","supported_in_api":true})", "ModelListMalformed"},
         Case{R"({"slug":"\u001b[2J","visibility":"list","supported_in_api":true})", "ModelListMalformed"},
         Case{R"({"slug":"a","visibility":"list","supported_in_api":true,"context_window":4294967296})",
              "ModelListMalformed"}})
        EXPECT_EQ(told(parse_codex_models(R"({"models":[)" + luna + "," + c.more + "]}")), c.told) << c.more;
    EXPECT_EQ(told(parse_codex_models(R"({"models":[]})")), "ModelListMalformed");

    const std::string whole = R"("api_backend":"responses","model":"g","supports_reasoning_effort":true,)"
                              R"("reasoning_efforts":[{"value":"low"}],"context_window":9)";
    // The modalities come in a second document and are matched to the model by its id.
    const std::string sees = R"({"models":[{"id":"g","input_modalities":["image"]}]})";
    auto grok = [](const std::string& members, const std::string& modalities) {
        return told(parse_grok_models(R"({"data":[{)" + members + "}]}", modalities));
    };
    EXPECT_EQ(grok(whole + R"(,"max_completion_tokens":null)", sees), "g low 9 fast sees;");
    // An entry without an id costs the model its "sees" but is no error.
    EXPECT_EQ(grok(whole, R"({"models":[{}]})"), "g low 9 fast;");
    // Another backend drops the entry, and here an empty list is a valid result, unlike the empty
    // codex list above.
    EXPECT_EQ(grok(R"("api_backend":"chat")", sees), "");
    // In turn: no backend, a zero where null would pass, no efforts though they are said to be
    // supported, and the same effort twice.
    for (const std::string& bad :
         {std::string(R"("model":"g")"), whole + R"(,"max_completion_tokens":0)",
          std::string(R"("api_backend":"responses","model":"g","supports_reasoning_effort":true,)"
                      R"("reasoning_efforts":[],"context_window":9)"),
          std::string(R"("api_backend":"responses","model":"g","supports_reasoning_effort":true,)"
                      R"("reasoning_efforts":[{"value":"low"},{"value":"low"}],"context_window":9)")})
        EXPECT_EQ(grok(bad, sees), "ModelListMalformed") << bad;
}

}  // namespace
}  // namespace zelk::providers
