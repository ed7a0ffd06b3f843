/*
 * Checks the merged model list on fixed data, and the search for live models against a local model
 * server. The second test sets the environment and the files in a temporary home before it starts
 * the search, which reads its connections from there.
 */
#include "app/chat/offered_models.h"

#include <gtest/gtest.h>

#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"

namespace zelk::app {
namespace {

// One string holds values, groups and order, so a single comparison checks the three.
std::string written(const std::vector<ConfigChoice>& models) {
    std::string all;
    for (const ConfigChoice& model : models) all += model.value + " (" + model.group + ") ";
    return all;
}

TEST(OfferedModels, AreThoseThatAreServedNow) {
    const ConfigOption option{.id = "model",
                              .name = "Model",
                              .category = "model",
                              .current_value = "mine/old",
                              .choices = {{"gateway/a", "a", "Gateway", {}},
                                          {"mine/b", "b", "Mine", std::vector<EffortLevel>{{"high", "High"}}},
                                          {"mine/gone", "gone", "Mine", {}},
                                          {"asleep/c", "c", "asleep", {}}}};
    background::LiveModels live{.by_provider = {{"mine", {"b", "new"}}, {"other", {"x/y"}}},
                                .silent = {"asleep"}};
    // No list came for gateway, so its choice stays. At mine/b the live list of mine goes in, led
    // by the current mine/old; mine/gone is dropped with it, and asleep/c as its provider is
    // silent.
    const std::vector<ConfigChoice> models = offered_models(option, live);
    EXPECT_EQ(written(models),
              "gateway/a (Gateway) mine/old (Mine) mine/b (Mine) mine/new (Mine) other/x/y (other) ");
    EXPECT_TRUE(models[2].efforts) << "what the engine knows of it";
    // Without live lists the four choices of the engine stay, and mine/old isn't added.
    EXPECT_EQ(offered_models(option, {}).size(), 4u);
}

TEST(OfferedModels, ComeFromEachConnectionThatHasItsKey) {
    test::TempFolder home;
    test::TempEnvironment home_variable{"HOME", home.path().c_str()}, state_variable{"ZELK_HOME", nullptr},
        key{"MODELS_KEY", "k-1"};
    test::ModelServer model{std::vector<test::ModelAnswer>()};
    std::string asked_with;
    model.serve("/v1/models", [&](const http::ServerRequest& request, http::Responder& response) {
        asked_with = request.header("authorization");
        response.reply(200, {}, R"({"data":[{"id":"b"},{"id":"a"},{"id":"text-embed"}]})");
    });
    auto connection = [&](std::string_view id, std::string_view url, std::string_view auth) {
        return "\"" + std::string(id) + R"(":{"base_url":")" + std::string(url) + R"(","auth":)" +
               std::string(auth) + "}";
    };
    // The slashes after /v1 must not hinder the request to /v1/models.
    home.write(".zelk/settings.json",
               "{\"providers\":{" +
                   connection("keyed", model.url("/v1///"), R"({"type":"bearer","env":"MODELS_KEY"})") + "," +
                   connection("blank", model.url("/v1"), R"({"type":"bearer","env":"MODELS_KEY"})") + "," +
                   connection("silent", "http://127.0.0.1:1/v1", R"({"type":"none"})") + "}}");
    // A stored key of blanks leaves this connection out of both lists, though MODELS_KEY is set.
    home.write(".zelk/keys.json", R"({"blank":"  "})");
    const background::LiveModels live = background::find_live_models(Cancel::never());
    ASSERT_EQ(live.by_provider.size(), 1u);
    // The ids come sorted, and without text-embed.
    EXPECT_EQ(live.by_provider.at("keyed"), (std::vector<std::string>{"a", "b"}));
    EXPECT_EQ(live.silent, std::vector<std::string>{"silent"});
    EXPECT_EQ(asked_with, "Bearer k-1");
}

}  // namespace
}  // namespace zelk::app
