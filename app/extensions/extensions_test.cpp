/*
 * Checks the extension features from plain parsing up to the whole window. The parsing tests call
 * read_typed_server, find_definition and read_listing on texts written here, and the skills test
 * runs the installer twice in a temporary home. The window test goes further: a local HTTP server
 * plays the catalogue, and clicks lead from its card through the proposal to the written mcp.json
 * and back to an empty list. kListing feeds both the card test and that server, so a change to it
 * touches both.
 */
#include "app/extensions/extensions.h"

#include "app/config/own_skills.h"
#include "app/extensions/managed_skills.h"
#include "app/extensions/market.h"
#include "app/state/page.h"
#include "app/window/window_test.h"

namespace zelk::app {
namespace {

TEST(ManagedSkills, ThoseThatWereRemovedStayAway) {
    test::TempFolder home;
    const test::TempEnvironment at{"HOME", home.path().c_str()};
    install_managed_skills();
    const std::string text = home.read(".zelk/skills/zelk-ui-audit/SKILL.md");
    EXPECT_TRUE(text.starts_with("---\nname: zelk-ui-audit\n"));
    EXPECT_EQ(own_skills().size(), 11U);
    // An older marker makes the second run write the text again, so "old" gives way to what the
    // first run installed. The skill moved to the trash stays in the record of names given out, so
    // it is not put back and 11 skills become 10.
    home.write(".zelk/skills/zelk-ui-audit/.zelk-managed-version", "1.0.0\n");
    home.write(".zelk/skills/zelk-ui-audit/SKILL.md", "old");
    ASSERT_TRUE(move_to_trash(home / ".zelk/skills/zelk-icon-craft"));
    install_managed_skills();
    EXPECT_EQ(home.read(".zelk/skills/zelk-ui-audit/SKILL.md"), text);
    EXPECT_EQ(own_skills().size(), 10U);
}

TEST(TypedServers, AreAddressesRepositoriesPackagesAndCommands) {
    struct Case {
        std::string_view text, name, definition;
    };
    // The name is drawn from the text: api.acme.io gives acme, a repository loses its final slash
    // and .git, a package its scope, and some-server its dash. Where nothing usable is left, as in
    // ---, the name is mcpserver.
    for (const Case& c :
         {Case{"https://api.acme.io/mcp", "acme", "https://api.acme.io/mcp"},
          Case{"https://mcp.api.www", "mcp", "https://mcp.api.www"},
          Case{"github.com/owner/repo.git/", "repo", "npx -y github:owner/repo"},
          Case{"uvx some-server --flag", "someserver", "uvx some-server --flag"},
          Case{"@scope/pkg", "pkg", "npx -y @scope/pkg"}, Case{"---", "mcpserver", "npx -y ---"}}) {
        const auto server = read_typed_server(c.text);
        ASSERT_TRUE(server) << c.text;
        EXPECT_EQ(server->name, c.name);
        // The address comes first and the command's words follow with blanks between, so one
        // string can be compared for either kind of server.
        std::string words = server->definition.url;
        for (const std::string& word : server->definition.command) words += (words.empty() ? "" : " ") + word;
        EXPECT_EQ(words, c.definition);
    }
    EXPECT_FALSE(read_typed_server("https://"));
    EXPECT_FALSE(read_typed_server("github.com/"));
}

TEST(Manifests, SayHowAServerIsReached) {
    auto find = [](std::string_view text) {
        const auto manifest = json::Document::parse(std::string(text));
        const auto found = find_definition(manifest->root());
        // Each command word gets a bar before it to show where words end: |npx|-y|pkg is three
        // words, while |npx -y|a|b keeps "npx -y" as one.
        std::string words = found ? found->url : "none";
        for (const std::string& word : found ? found->command : std::vector<std::string>())
            words += "|" + word;
        return words;
    };
    // A command without args is split at its blanks. One with args is kept whole, and an argument
    // that is no string, here 1, is left out.
    EXPECT_EQ(find(R"({"data":{"config":{"command":" npx -y pkg "}}})"), "|npx|-y|pkg");
    EXPECT_EQ(find(R"({"command":"npx -y","args":["a",1,"b"]})"), "|npx -y|a|b");
    // The repository address comes first in the text, yet the endpoint is the one to reach.
    EXPECT_EQ(find(R"({"url":"https://github.com/a/b","endpoint":"https://a.io/mcp"})"), "https://a.io/mcp");
    EXPECT_EQ(find(R"({"deploymentOptions":[{"installationMethod":"PyPI","packageName":"p"}]})"), "|uvx|p");
    EXPECT_EQ(find(R"-({"url":"javascript:alert(1)","command":"  "})-"), "none");
}

// One full card, then an empty second link to the same item, a link with no words, and one cut off
// inside its tag; just the first may become an item. In the picture's address &amp; is decoded,
// while the bare &avatar must stay.
constexpr std::string_view kListing =
    R"(<script>\"https://github.com/acme/web-tools\",\"id\":\"x\"</script><a href="/mcp/acme-web_tools.v2">)"
    R"(<img src="https://a.io/x.png?a=1&amp;b=2&avatar"><svg><text>no</text></svg><span>Acme &amp; Sons</span>)"
    R"(<p>Featured</p><p>4.5</p><p>12.5k</p><p>340</p><p>7</p><p>Reads every page of the web and sums it up</p>)"
    R"(<i>Developer</i></a><a href="/mcp/acme-web_tools.v2"></a><a href="/mcp/x"></a><a href="/mcp/cut)";

TEST(Listing, CardsAreReadAndWhatIsBrokenIsLeftOut) {
    const std::vector<MarketItem> items = read_listing(kListing, MarketKind::servers);
    ASSERT_EQ(items.size(), 1);
    const MarketItem& item = items[0];
    EXPECT_EQ(item.name, "Acme Web Tools V2");
    EXPECT_EQ(item.author, "Acme & Sons");
    EXPECT_EQ(item.description, "Reads every page of the web and sums it up");
    EXPECT_EQ(item.category, "Developer");
    EXPECT_EQ(item.stars, "340");
    EXPECT_EQ(item.icon_url, "https://a.io/x.png?a=1&b=2&avatar");
    EXPECT_TRUE(item.featured);
    EXPECT_FLOAT_EQ(item.rating, 4.5f);
}

// As large as a page may be. Once such ones took minutes.
TEST(Listing, NonsenseIsReadAtOnce) {
    // Grows by whole parts until the size is reached: the 18 bytes of the first link make 333,334
    // copies. Work that starts over at each copy would show in the time.
    auto repeated = [](std::string_view start, std::string_view part, std::string_view end) {
        std::string text(start);
        while (text.size() < 6'000'000) text += part;
        return text.append(end);
    };
    // One limit for both readings together.
    const Deadline soon = Deadline::in_ms(20'000);
    EXPECT_EQ(read_listing(repeated("", R"(<a href="/mcp/!!">)", "</a>"), MarketKind::servers).size(), 0U);
    const auto items =
        read_listing(repeated(R"(<a href="/mcp/an-item"><p>)", "&amp;", "</p></a>"), MarketKind::servers);
    ASSERT_EQ(items.size(), 1U);
    EXPECT_LE(items[0].description.size(), 600U);
    EXPECT_FALSE(soon.passed());
}

class ExtensionsTest : public MainWindowTest {
protected:
    void open_page(std::string_view word) {
        main.update([&](MainWindow& in, Cx& cx) {
            show_page(in.app, {Page::Kind::settings, std::string(word)});
            cx.notify();
        });
    }
    // Plays the catalogues.
    std::unique_ptr<http::Server> market =
        *http::Server::start([](const http::ServerRequest& request, http::Responder& out) {
            if (request.target == "/listing/mcp?page=1")
                out.reply(200, {}, std::string(kListing));
            else if (request.target.starts_with("/plugins/"))
                out.reply(200, {}, R"({"manifest":{"command":"echo","args":["hello","to\u202e you"]}})");
            else
                out.reply(404, {}, "");
        });
    // Must stand after `market`: members are made in the order they are declared, and the origin
    // needs the server's port.
    test::TempEnvironment program{"ZELK_BIN", std::getenv("ZELK_PROGRAM")},
        origin{"ZELK_TEST_MARKET_ORIGIN", ("http://127.0.0.1:" + std::to_string(market->port())).c_str()};
};

TEST_F(ExtensionsTest, WhatACatalogueNamesRunsOnlyAfterAYes) {
    connect_provider();
    home.write("work/a", "");
    open();
    open_page("servers");
    ASSERT_TRUE(sees("settings-page", "Acme Web Tools V2"));
    ASSERT_TRUE(window->click("mkt-inst-0/0"));
    ASSERT_TRUE(sees("mcp-proposal", "echo hello 'to\\u{202e} you'"));
    // Checked before the click on purpose: the proposal is in sight, but nothing may be written
    // until the yes.
    EXPECT_EQ(home.read(".zelk/mcp.json"), "");
    ASSERT_TRUE(window->click("mcp-proposal-add"));
    ASSERT_TRUE(sees("settings-notice", "Server added"));
    EXPECT_TRUE(home.read(".zelk/mcp.json").contains("acmewebtoolsv2"));
    ASSERT_TRUE(window->click("ext-subtab-0-1"));
    ASSERT_TRUE(sees("settings-page", "Global · idle"));
    ASSERT_TRUE(window->click("srv-rm/0"));
    EXPECT_TRUE(sees("settings-page", "No MCP servers configured yet"));
}

}  // namespace
}  // namespace zelk::app
