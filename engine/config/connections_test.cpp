/*
 * Checks how connections are read from JSON, how errors are named and placed, and which changes a
 * bound provider tolerates. The helpers build a small valid entry in which one part is varied, so
 * that a failure points to that part. For bindings, a provider is bound to one list of connections
 * and then bound again to a changed one. Some digests are written out as literals, because stored
 * ones must go on matching.
 */
#include "engine/config/connections.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "engine/config/connection_checks.h"

namespace zelk::config {
namespace {

// Malformed test JSON is flagged here, apart from a connection that is refused. No mod is passed,
// so entries are read as if they came from the settings. The document ends with this function,
// while the Connection has its own copies of the strings.
Result<Connection> parse(const std::string& json, std::string_view id = "local") {
    auto document = json::Document::parse(json);
    EXPECT_TRUE(document) << json;
    return parse_connection(id, document->root());
}

// An entry that is good but for what `more` adds to it.
std::string entry(const std::string& more, const std::string& url = "https://host/v1",
                  const std::string& protocol = "openai-chat-completions",
                  const std::string& auth = R"({"type": "none"})") {
    // The protocol and the URL are put between quotes, but `auth` and `more` go in as raw JSON.
    // The comma is added only if something follows it, since JSON allows none before the closing
    // brace.
    return R"({"protocol": ")" + protocol + R"(", "base_url": ")" + url + R"(", "auth": )" + auth +
           (more.empty() ? "" : ", " + more) + "}";
}

TEST(Connections, EveryFieldIsRead) {
    auto connection = parse(R"({"protocol": "openai-responses", "base_url": "https://host:443/v1/",
        "auth": {"type": "command", "command": ["get-token", "-x"]}, "tool_choice_mode": "send",
        "fetch_models": true, "title_model": "small", "headers": {"X-Team": {"env": "TEAM"}},
        "timeouts": {"stall_ms": 5}, "model_defaults": {"context_window": 200000, "supports_vision": false},
        "model_metadata": {"big": {"supports_vision": true, "request": {"seed": [1, {"a": 2.50}]},
                                   "reasoning_efforts": {"x-high": {"think": "lots"}}}}})");
    ASSERT_TRUE(connection) << connection.error().text;
    EXPECT_EQ(connection->base_url, "https://host:443/v1");
    EXPECT_EQ(connection->command, (std::vector<std::string>{"get-token", "-x"}));
    EXPECT_TRUE(connection->send_tool_choice && connection->fetch_models);
    EXPECT_EQ(connection->headers.at(0).variable, "TEAM");
    EXPECT_EQ(connection->stall_ms, 5u);
    // Only stall_ms was given, and each timeout is set independently of the others.
    EXPECT_FALSE(connection->connect_ms);

    // Ids are case-sensitive: "big" has an entry of its own, while "Big" has none and is answered
    // from the defaults under the name that was asked for.
    auto big = model_metadata(*connection, "big"), other = model_metadata(*connection, "Big");
    ASSERT_TRUE(big && other);
    // The context window comes from the defaults, but the entry's own `true` for vision wins over
    // the default `false`.
    EXPECT_EQ(big->context_window, 200000u);
    EXPECT_EQ(big->vision, true);
    // The field is kept as JSON text without spaces, and 2.50 keeps its final zero: numbers are
    // not converted on the way.
    EXPECT_EQ(big->request->at(0).json, "[1,{\"a\":2.50}]");
    EXPECT_EQ(big->efforts.at(0).name, "x-high");
    EXPECT_EQ(other->model, "Big");
    EXPECT_EQ(other->vision, false);
    // Without defaults, nothing is known about a model that has no entry.
    connection->model_defaults.reset();
    EXPECT_FALSE(model_metadata(*connection, "Big"));
}

TEST(Connections, AnErrorSaysWhereAndWhat) {
    struct Case {
        std::string json;
        std::string_view error, where;
    };
    // Each of these two varies a single argument of entry() and keeps the others valid, so the
    // expected error can have only one cause.
    auto auth = [](const std::string& text) { return entry("", "https://host", "openai-responses", text); };
    auto url = [](const std::string& text) { return entry("", text); };
    // Each turn adds one pair of brackets around the last, which makes 17 nested arrays for the
    // case with request field "a" below.
    std::string deep;
    for (int i = 0; i < 17; ++i) deep = "[" + deep + "]";
    // In a place, a key that contains a dot or a space is quoted, as in "m.1", so that the dots
    // between levels stay unambiguous. The URL with 2048 letters has 2056 bytes; it gives
    // LimitExceeded because the size is checked before the host, whose single label would be too
    // long as well.
    for (const Case& c : {
             Case{"{}", "MissingField", "local.protocol"},
             Case{entry(R"("Protocol": 1)"), "UnknownField", "local.Protocol"},
             Case{entry("", "https://host", "OpenAI-Responses"), "InvalidProtocol", "local.protocol"},
             Case{url("https://host:0"), "InvalidBaseUrl", "local.base_url"},
             Case{url("https://me@host"), "InvalidBaseUrl", "local.base_url"},
             Case{url("https://host?q"), "InvalidBaseUrl", "local.base_url"},
             Case{url("https://host./"), "InvalidBaseUrl", "local.base_url"},
             Case{url("ftp://host"), "InsecureBaseUrl", "local.base_url"},
             Case{url("http://localhost.example"), "InsecureBaseUrl", "local.base_url"},
             Case{url("https://" + std::string(2048, 'a')), "LimitExceeded", "local.base_url"},
             Case{auth(R"({"type": "none", "env": "A"})"), "InvalidAuth", "local.auth"},
             Case{auth(R"({"type": "bearer"})"), "MissingField", "local.auth.env"},
             Case{auth(R"({"type": "bearer", "env": "1A"})"), "InvalidEnvironmentName", "local.auth.env"},
             Case{auth(R"({"type": "command", "command": ["bin/tool"]})"), "InvalidAuth",
                  "local.auth.command"},
             Case{entry(R"("headers": {"X-A": {"env": "A"}, "x-a": {"env": "B"}})"), "DuplicateField",
                  "local.headers.x-a"},
             Case{entry(R"("headers": {"Authorization": {"env": "A"}})"), "ReservedHeader",
                  "local.headers.Authorization"},
             Case{entry(R"("headers": {"my header": {"env": "A"}})"), "InvalidHeaderName",
                  "local.headers.\"my header\""},
             Case{entry(R"("headers": {"X-A": "secret"})"), "InvalidHeader", "local.headers.X-A"},
             Case{entry(R"("timeouts": {"connect_ms": 0})"), "InvalidTimeout", "local.timeouts.connect_ms"},
             Case{entry(R"("title_model": " x")"), "InvalidModelId", "local.title_model"},
             Case{entry(R"("model_defaults": {"context_window": 9, "max_output_tokens": 9})"),
                  "InvalidModelMetadata", "local.model_defaults.max_output_tokens"},
             Case{entry(R"("model_metadata": {"m.1": {"request": {"stream": false}}})"),
                  "ReservedRequestField", "local.model_metadata.\"m.1\".request.stream"},
             Case{entry(R"("model_defaults": {"request": {"a": )" + deep + "}}"), "InvalidRequestFields",
                  "local.model_defaults.request.a"},
             Case{entry(R"("model_defaults": {"reasoning_efforts": {"Auto": {}}})"), "InvalidEffortLevel",
                  "local.model_defaults.reasoning_efforts.Auto"},
         }) {
        // An assertion and not an expectation, because the lines after it read the error, which
        // exists only if parsing failed.
        auto connection = parse(c.json);
        ASSERT_FALSE(connection) << c.json;
        EXPECT_EQ(connection.error().name, c.error) << c.json;
        // Compares the full text, so both the place and the wording that belongs to the error name
        // are checked.
        EXPECT_EQ(connection.error().text,
                  std::string(c.where) + ": " + std::string(connection_error_text(c.error)));
    }
    // Accepted edge cases: http to this machine by name, IPv4 and IPv6, a scheme and host in
    // capitals, an escaped space, and a hyphen inside a label.
    for (std::string good :
         {"http://127.0.0.1:80/a%20b", "HTTP://LOCALHOST", "http://[::1]:1", "https://a-b.c"})
        EXPECT_TRUE(parse(url(good))) << good;
    // The entry itself is valid, so these errors come from the id alone. A reserved id is
    // recognised in capitals too.
    EXPECT_EQ(parse(url("https://a"), "GROK").error(), "ReservedProviderId");
    EXPECT_EQ(parse(url("https://a"), "9a").error(), "InvalidProviderId");
}

TEST(Connections, ABoundProviderNoticesWhereItsRequestsWouldGo) {
    std::vector<Connection> connections{
        *parse(entry("", "https://host", "openai-responses", R"({"type": "bearer", "env": "K"})"))};
    // The empty last member means not yet bound; bind_provider returns a reference that carries
    // the digest.
    ProviderRef local{ProviderKind::connection, "local", {}};
    auto bound = bind_provider(local, connections);
    ASSERT_TRUE(bound);
    // Sessions store it: it must stay the same in later versions.
    EXPECT_EQ(hex(*bound->binding), "48018c8a0669b24abd7f083560c751720c51fdcb0aa31fa839fb52f7f790963a");

    // A header changes neither where requests go nor how they authenticate in the sense of the
    // binding, so the provider remains bound.
    connections[0].headers.push_back({"X-A", "A"});
    EXPECT_TRUE(bind_provider(*bound, connections));
    connections[0].base_url = "https://other";
    EXPECT_EQ(bind_provider(*bound, connections).error(), "ConfiguredProviderChanged");
    // The connection is missing in both calls. The error depends on whether the reference was
    // bound before: removed if it was, unknown if it was not.
    EXPECT_EQ(bind_provider(*bound, {}).error(), "ConfiguredProviderRemoved");
    EXPECT_EQ(bind_provider(local, {}).error(), "UnknownConfiguredProvider");
}

// What changes by itself must not lock a conversation: a server finds its port taken, an update moves the
// program, a key comes from us and no longer from a variable.
TEST(Connections, ABindingOutlivesPortsPathsAndWhereTheKeyComesFrom) {
    auto connection = [](const std::string& url, const std::string& auth) {
        return std::vector{*parse(entry("", url, "openai-chat-completions", auth))};
    };
    // A helper command whose program, in the cases below, is zelk itself under two paths, or
    // another tool that is treated differently.
    auto ours = [](const std::string& program, const std::string& word = "provider-key") {
        return R"({"type": "command", "command": [")" + program + R"(", ")" + word + R"(", "local"]})";
    };
    const std::string variable = R"({"type": "bearer", "env": "LOCAL_API_KEY"})",
                      none = R"({"type": "none"})";
    struct Case {
        std::string url, auth, other_url, other_auth;
        bool same;
    };
    // On a loopback address the port may change or be dropped, but the path may not; on another
    // host the port counts too. The path of the zelk program is ignored, while that of another
    // tool counts. A key from zelk's own "provider-key" equals one from LOCAL_API_KEY, yet having
    // a token at all differs from having none.
    for (const Case& c : {
             Case{"http://127.0.0.1:80/v1", none, "http://127.0.0.1:8091/v1", none, true},
             Case{"http://[::1]:80/v1", none, "http://[::1]/v1", none, true},
             Case{"http://127.0.0.1:80/v1", none, "http://127.0.0.1:80/v2", none, false},
             Case{"https://host:80", none, "https://host:81", none, false},
             Case{"https://host", ours("/old/zelk"), "https://host", ours("/new/zelk"), true},
             Case{"https://host", ours("/old/zelk"), "https://host", variable, true},
             Case{"https://host", ours("/old/zelk", "kimi-token"), "https://host",
                  ours("/new/zelk", "kimi-token"), true},
             Case{"https://host", ours("/old/tool", "token"), "https://host", ours("/new/tool", "token"),
                  false},
             Case{"https://host", variable, "https://host", none, false},
         }) {
        // Binds to the first connection, then offers that binding to the second; a value means
        // that the change was tolerated.
        auto bound = *bind_provider({ProviderKind::connection, "local", {}}, connection(c.url, c.auth));
        EXPECT_EQ(bind_provider(bound, connection(c.other_url, c.other_auth)).has_value(), c.same)
            << c.url << c.auth << " " << c.other_url << c.other_auth;
    }

    // Conversations that an earlier version bound to http://127.0.0.1:8091/v1, LOCAL_API_KEY.
    ProviderRef stored{ProviderKind::connection, "local",
                       digest_from_hex("33ff5810423a6707a434c3306b2f0942b7a72726a7baab099343d2c60091f9f4")};
    // The port is now 9000 and not 8091, and the key may come from either source. The stored
    // digest is still accepted, but the result carries a different one in its place.
    for (const std::string& auth : {variable, ours("/new/zelk")}) {
        auto bound = bind_provider(stored, connection("http://127.0.0.1:9000/v1", auth));
        ASSERT_TRUE(bound) << auth;
        EXPECT_NE(bound->binding, stored.binding) << "bound anew";
    }
    // Port and variable are those of the stored binding; the changed path alone is enough to
    // refuse it.
    EXPECT_FALSE(bind_provider(stored, connection("http://127.0.0.1:8091/v2", variable)));
}

}  // namespace
}  // namespace zelk::config
