/*
 * Checks how providers are chosen, how model lists are read and fetched, and when a new key
 * replaces an old one. The tests that store settings point ZELK_HOME at a temporary folder, so
 * they work on a state of their own. The tests that need the network ask a local
 * test::ModelServer, where each path is given the answer that one kind of server would send. What
 * a provider's server says is then compared with what the provider code makes of it.
 */
#include "background/providers/providers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "background/providers/connect.h"
#include "background/providers/model_list.h"
#include "base/net/url.h"
#include "engine/config/provider_keys.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

// The second member of what insert returns is false for an id that is in the set already, so a
// duplicate fails under its own id. "gateway" is the one entry whose base address needn't parse.
TEST(ProviderCatalogue, HasEachProviderOnceAndWhereItIs) {
    std::set<std::string_view> ids;
    for (const KnownProvider& known : known_providers()) {
        EXPECT_TRUE(ids.insert(known.id).second) << known.id;
        EXPECT_TRUE(known.id == "gateway" || Url::parse(known.base_url)) << known.id;
    }
}

// A server that doesn't run is connected first: nothing can begin with it, and the next provider is used.
TEST(Providers, GiveWayWhileTheyHaveNoModel) {
    test::TempFolder home;
    test::TempEnvironment state("ZELK_HOME", home.path().c_str()), chosen("ZELK_PROVIDER", nullptr),
        model("ZELK_MODEL", nullptr);
    ASSERT_TRUE(add_known_provider("ollama-local"));
    EXPECT_FALSE(has_provider());
    EXPECT_TRUE(configured_providers().back().lacks_model());
    {
        // The model named by the environment is enough to make the same server usable. The braces
        // end that before the next provider is added, so what follows is judged without it.
        test::TempEnvironment named("ZELK_MODEL", "llama3");
        EXPECT_TRUE(has_provider());
    }
    ASSERT_TRUE(add_known_provider("anthropic"));
    ASSERT_TRUE(save_key("anthropic", "sk-12345678"));
    EXPECT_TRUE(has_provider());
    // Added last and without a key, so it must not take the choice away from "anthropic", which
    // has one.
    ASSERT_TRUE(add_known_provider("deepseek"));
    const auto all = configured_providers();
    EXPECT_EQ(std::ranges::find(all, true, &ConfiguredProvider::chosen)->id, "anthropic");
}

TEST(ModelList, HoldsChatModelsAlone) {
    struct Case {
        std::string_view list;
        std::vector<std::string> ids;
    };
    // In order: only neighbouring duplicates are folded, so a, a, b, a gives a, b, a. The prefix
    // "models/" is cut off, a name with nothing behind it is dropped, and an id that is a number
    // gives way to "model". An empty "data" still wins over "models". Kinds that don't chat are
    // left out whatever their case, while the others keep their spelling. A model must be able to
    // put out text. An id with an escape character is dropped, and a list without an object around
    // it gives nothing.
    const Case cases[] = {
        {R"({"data":[{"id":"a"},{"id":"a"},{"id":"b"},{"id":"a"}]})", {"a", "b", "a"}},
        {R"({"models":[{"name":"models/gemini-x"},{"name":"models/"},{"id":5,"model":"qwen3"}]})",
         {"gemini-x", "qwen3"}},
        {R"({"data":[],"models":[{"id":"a"}]})", {}},
        {R"({"data":[{"id":"Text-Embedding-3"},{"id":"gpt-realtime"},{"id":"Veo-3"},{"id":"GPT-5"}]})",
         {"GPT-5"}},
        {R"({"data":[{"id":"a","architecture":{"output_modalities":["image"]}},)"
         R"({"id":"b","architecture":{"output_modalities":["text","image"]}}]})",
         {"b"}},
        {"{\"data\":[{\"id\":\"a\\u001b[2J\"}]}", {}},
        {R"(["a"])", {}}};
    for (const Case& each : cases)
        EXPECT_EQ(model_ids(json::Document::parse(std::string(each.list))->root()), each.ids) << each.list;
}

TEST(ModelList, IsAskedForWhereverAServerHasIt) {
    test::ModelServer server{std::vector<test::ModelAnswer>()};
    auto serve = [&](std::string path, std::string body) {
        // The handler owns the body, as it may be called after this lambda has returned.
        server.serve(std::move(path),
                     [body = std::move(body)](const http::ServerRequest&, http::Responder& out) {
                         out.reply(200, {}, body);
                     });
    };
    // A page of HTML with status 200 is no list: the status alone must not count.
    serve("/page/models", "<html>Sign in</html>");
    // An error sent with status 200 must not end the search. From "/old/v1/v1" both "/v1" have to
    // go before "/api/tags" is added, or the list at "/old/api/tags" isn't found.
    serve("/old/v1/v1/models", R"({"error":"unknown"})");
    serve("/old/api/tags", R"({"models":[{"name":"llama3"}]})");
    auto ids = [&](std::string_view path) {
        ModelQuery query;
        query.base_url = server.url(path);
        return list_models(query, Cancel::never()).ids;
    };
    // Nothing is set for this path above: the list is the test server's own, and the slash at the
    // end must not get in the way.
    EXPECT_FALSE(ids("/v1/").empty());
    EXPECT_TRUE(ids("/page").empty());
    EXPECT_EQ(ids("/old/v1/v1"), std::vector<std::string>{"llama3"});
}

TEST(Keys, AreKeptUnlessTheirProviderRefusesThem) {
    test::ModelServer server{std::vector<test::ModelAnswer>()};
    auto serve = [&](std::string path, int status, std::string body) {
        server.serve(std::move(path), [=](const http::ServerRequest& request, http::Responder& out) {
            // The right key gets 200 on each of these paths; another key gets the status and text
            // that the path was given.
            const bool right = request.header("authorization") == "Bearer right";
            out.reply(right ? 200 : status, {}, right ? "{}" : body);
        });
    };
    serve("/strict/models", 401, "{}");
    // Status 400 counts as a refusal only if the text speaks of the key; compare "/odd" below,
    // which has the same status.
    serve("/polite/models", 400, R"({"error":"Incorrect API key provided"})");
    // A wrong key gets 200 here too, so a list that arrives doesn't prove the key: the result is
    // unknown, not accepted.
    serve("/open/models", 200, "{}");
    serve("/odd/models", 400, R"({"error":"Which page?"})");
    serve("/v1/key", 401, "{}");  // OpenRouter's list is open to everybody
    using enum config::KeyCheck;
    struct Case {
        std::string_view id, path;
        std::string key;
        config::KeyCheck said;
    };
    for (const Case& each :
         {Case{"strict", "/strict", "wrong", refused}, Case{"strict", "/strict", "right", accepted},
          Case{"polite", "/polite", "wrong", refused}, Case{"open", "/open", "wrong", unknown},
          Case{"odd", "/odd", "wrong", unknown}, Case{"none", "/none", "wrong", unknown},
          Case{"openrouter", "/v1", "wrong", refused}}) {
        // A new home for each case, as "strict" is added twice and must begin with the key "old"
        // both times.
        test::TempFolder home;
        const test::TempEnvironment state("ZELK_HOME", home.path().c_str());
        ASSERT_TRUE(
            add_provider({.id = std::string(each.id), .base_url = server.url(each.path), .key = "old"}));
        const auto said = take_key(each.id, each.key, Cancel::never());
        // A take_key that fails is counted as refused, and then "old" must still be stored. With
        // accepted and unknown the new key has replaced it.
        EXPECT_EQ(said ? *said : refused, each.said) << each.path;
        EXPECT_EQ(config::stored_provider_key(each.id).reveal(), said ? each.key : "old") << each.path;
    }
}

}  // namespace
}  // namespace zelk::background
