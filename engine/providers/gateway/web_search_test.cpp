/*
 * Runs gateway web searches against a local model server and compares the whole outcome, flattened
 * to one string, with what is expected. `search` points the gateway's address at that server,
 * selects a gateway and passes the report or the error to `shown`. The tests look at the request
 * that goes out, at the problems reported for odd answers and, without a server, at how links are
 * read out of a result.
 */
#include "engine/providers/gateway/web_search.h"

#include <gtest/gtest.h>

#include "engine/config/active_settings.h"
#include "engine/providers/gateway/gateway.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"

namespace zelk::providers {
namespace {

using test::ModelAnswer;
using test::ModelServer;

// An error becomes its bare name, so one string comparison serves success and failure alike. An
// item reads label, bar, text, bar, then title=url and a blank for each source.
std::string shown(const Result<WebSearchReport>& report) {
    if (!report) return std::string(report.error().name);
    std::string text;
    for (const WebSearchReport::Item& item : report->items) {
        text += item.label + "|" + item.text + "|";
        for (const WebSource& source : item.sources) text += source.title + "=" + source.url + " ";
    }
    return text;
}

std::string search(const ModelServer& server, const WebSearchQuery& query) {
    // Lives until the function returns, so it covers both the choice of the gateway and the
    // request itself.
    test::TempEnvironment url("ZELK_GATEWAY_BASE_URL", server.url().c_str());
    const auto gateway =
        select_gateway(std::make_shared<config::ActiveSettings>(config::LoadedSettings{}, "/w"));
    const ResolvedCredential key{.source = CredentialSource::sorvane_api_key, .token = Secret("hush")};
    return shown(search_web(*gateway, key, query, Cancel::never()));
}

TEST(GatewaySearch, AsksAModelThatMustSearch) {
    ModelServer server(test::tiny_model);
    EXPECT_EQ(search(server, {.text = "cats", .allowed_domains = {"e.org"}, .blocked_domains = {}}),
              "exa_search||cats=https://example.org/found ");
    // Read right after the one search here that succeeds, so the last request is the one it sent.
    const std::string body = server.requests().back().http.body;
    // Compared as raw text, so the order of the keys matters too. With no blocked domains, nothing
    // stands between includeDomains and contents.
    EXPECT_TRUE(body.contains(
        R"("tools":[{"type":"provider","id":"gateway.exa_search","name":"exa_search","args":{"numResults":10,)"
        R"("includeDomains":["e.org"],"contents":{"highlights":true}}}],"toolChoice":{"type":"required"},)"
        R"("maxOutputTokens":4096)"))
        << body;
    EXPECT_EQ(search(server, {.text = "x", .allowed_domains = {"a"}, .blocked_domains = {"b"}}),
              "ConflictingDomainFilters");
    // Shows that 16,300 bytes are too many, not where the limit lies.
    EXPECT_EQ(
        search(server, {.text = std::string(16'300, 'x'), .allowed_domains = {}, .blocked_domains = {}}),
        "WebSearchRequestTooLarge");
    // Stays set to the end of the test, so a search added below would fail the same way.
    test::TempEnvironment backend("ZELK_WEB_SEARCH_BACKEND", "exa");
    EXPECT_EQ(search(server, {.text = "x", .allowed_domains = {}, .blocked_domains = {}}),
              "InvalidWebSearchBackend");
}

TEST(GatewaySearch, SaysWhatIsOddAboutAnAnswer) {
    // A proper result without hits: what the cases below report comes from the number of calls or
    // the finish, not from the payload.
    const test::ModelCall found{.name = "exa_search", .result = "{\"results\":[]}"};
    struct Case {
        ModelAnswer answer;
        std::string report;
    };
    // A problem without a label starts with a bar. In the content-filter case the call's own item
    // comes first, then one labelled with the finish reason; the 403 gives an error instead of a
    // report.
    for (const Case& c : {
             Case{{.text = "Cats are fine."}, "|private worker returned no provider search call|"},
             Case{{.calls = {found, found}}, "|private worker returned multiple provider search calls|"},
             Case{{.calls = {{.name = "shell"}}}, "|private worker returned an unexpected tool call|"},
             Case{{.calls = {{.name = "exa_search"}}},
                  "|provider search result identity is malformed (missing_result)|"},
             Case{
                 {.calls = {found}, .finish = "content-filter"},
                 "exa_search||content-filter|private web search worker reported an unsuccessful completion|"},
             Case{{.status = 403}, "GatewayRequestFailed"},
         }) {
        ModelServer server({c.answer});
        EXPECT_EQ(search(server, {.text = "cats", .allowed_domains = {}, .blocked_domains = {}}), c.report);
    }
}

TEST(GatewaySearch, FindsSourcesInAnyShape) {
    auto read = [](std::string_view payload) {
        auto sources = read_web_sources(payload, 2);
        std::string text;
        if (!sources) return std::string(sources.error().name);
        for (const WebSource& source : *sources) text += source.title + "=" + source.url + " ";
        return text;
    };
    EXPECT_EQ(read(R"({"response":{"data":[{"link":"https://a.org/","name":"A"}]}})"), "A=https://a.org/ ");
    // Five of the eight entries are passed over: a user name in the address, no host, a blank, a
    // number as url and a bare number. Of the three good ones the limit of 2 keeps the first two,
    // and the address stands in for the missing title.
    EXPECT_EQ(
        read(R"([{"url":"https://me@a.org/"},{"url":"http://"},{"url":"https://a.org/x y"},{"url":1},5,)"
             R"({"url":"http://1.org"},{"url":"http://2.org"},{"url":"http://3.org"}])"),
        "http://1.org=http://1.org http://2.org=http://2.org ");
    EXPECT_EQ(read("no json"), "SyntaxError");
}

}  // namespace
}  // namespace zelk::providers
