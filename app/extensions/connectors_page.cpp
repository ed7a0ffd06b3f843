/*
 * Builds the settings page of services that can be connected, grouped by category and filtered by
 * a search. The table gives the rows, and the server list in ExtensionsMemory decides whether each
 * shows its progress, its state or a button. A click adds the server or starts its sign-in through
 * the shared functions for extensions, which change that memory; the page shows the result when it
 * is built again. The list is read when the page comes into sight.
 */
#include <algorithm>

#include "app/extensions/extensions.h"
#include "app/parts/blocks.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Services with an MCP server of their own that anybody can sign in to.
struct Connector {
    // The id is also the name under which the server is added and later found in the server list,
    // and it picks the brand's picture. Changing one would make a server that was already added
    // look as if it were not.
    std::string_view name, id;
    Phrase category;
    std::string_view endpoint;
};
// Entries of one category must stay next to each other, since the page makes a section of each
// unbroken run; a stray entry would repeat the heading.
constexpr Connector kConnectors[] = {
    {"GitHub", "github", "Developer"_t, "https://api.githubcopilot.com/mcp/"},
    {"Linear", "linear", "Developer"_t, "https://mcp.linear.app/mcp"},
    {"Atlassian", "atlassian", "Developer"_t, "https://mcp.atlassian.com/v2/mcp"},
    {"Sentry", "sentry", "Developer"_t, "https://mcp.sentry.dev/mcp"},
    {"Cloudflare", "cloudflare", "Developer"_t, "https://bindings.mcp.cloudflare.com/mcp"},
    {"Figma", "figma", "Design"_t, "https://mcp.figma.com/mcp"},
    {"Canva", "canva", "Design"_t, "https://mcp.canva.com/mcp"},
    {"Webflow", "webflow", "Design"_t, "https://mcp.webflow.com/mcp"},
    {"Slack", "slack", "Communication"_t, "https://mcp.slack.com/mcp"},
    {"Intercom", "intercom", "Communication"_t, "https://mcp.intercom.com/mcp"},
    {"Stripe", "stripe", "Business and operations"_t, "https://mcp.stripe.com"},
    {"HubSpot", "hubspot", "Business and operations"_t, "https://mcp.hubspot.com/anthropic"},
    {"Asana", "asana", "Business and operations"_t, "https://mcp.asana.com/v2/mcp"},
    {"Supabase", "supabase", "Data"_t, "https://mcp.supabase.com/mcp"},
    {"Notion", "notion", "Productivity"_t, "https://mcp.notion.com/mcp"}};

Element state_of(Cx& cx, const ExtensionsMemory& memory, const Connector& connector) {
    const Theme& theme = cx.theme();
    auto words = [&](Phrase text) {
        return ui::text(translate(text)).text_size(12.5f, 18).colour(theme.text_muted);
    };
    // Both names are compared because the two actions mark themselves differently: adding sets
    // busy to the name, such as "GitHub", while signing in sets it to the id, "github".
    if (memory.busy == connector.name || memory.busy == connector.id) return words("Connecting"_t);
    // The order of the cases matters: a listed server that isn't connected offers sign-in, and
    // only one that isn't listed offers to be added.
    const auto server = std::ranges::find(memory.servers, connector.id, &McpServerRow::name);
    if (server != memory.servers.end() && server->is_connected()) return words("Connected"_t);
    if (server != memory.servers.end())
        return ui::row()
            .gap(10)
            .align(ui::Align::center)
            .child(words("Sign in required"_t))
            .child(
                ui::text_button("conn-login-" + std::string(connector.id), translate("Connect"), false, theme)
                    .on_click(cx.listen([id = std::string(connector.id)](MainWindow& in, Cx& now) {
                        sign_in_to_server(in, now, id);
                    })));
    // The handler may keep a reference to the connector because it points into the constant table,
    // which lasts as long as the program.
    return ui::text_button("conn-" + std::string(connector.id), translate("Connect"), false, theme)
        .on_click(cx.listen([&connector](MainWindow& in, Cx& now) {
            change_extensions(in, now, std::string(connector.name),
                              words_to_add(std::string(connector.id),
                                           {.url = std::string(connector.endpoint), .command = {}}),
                              "Server added"_t);
        }));
}

}  // namespace

Element connectors_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<ExtensionsMemory>();
    // An empty search is contained in every name, so it shows everything. Categories aren't
    // searched: "design" finds nothing, though there is a section of that name.
    const std::string words = lower_letters(trim(memory.connector_search->text()));
    if (comes_into_sight(cx, "ext-connectors")) read_servers(window, cx);
    Element page =
        ui::column()
            .id("ext-connectors")
            .child(settings_header("Connectors"_t,
                                   "Services that agents can work with, once you have signed in."_t, theme));
    page.add(settings_search("connector-search", memory.connector_search, cx).margin(ui::Edges{0, 0, 0, 22}));
    // The number of children before any result is added; if it is the same at the end, nothing
    // matched.
    const size_t above = page.children.size();
    // The card's word has to contain the search, not the reverse: "tele" shows the card, "telegram
    // bot" hides it.
    if (std::string_view("telegram").contains(words)) page.add(telegram_card(window, cx));
    // The inner loop moves the index on, past hidden rows too. It starts at 0 and stops at 5,
    // where Developer gives way to Design, and the outer loop goes on from there. The first entry
    // of a run matches its own category, so each round advances.
    for (size_t i = 0; i < std::size(kConnectors);) {
        const Phrase category = kConnectors[i].category;
        std::vector<Element> rows;
        for (; i < std::size(kConnectors) && kConnectors[i].category.english == category.english; ++i)
            if (lower_letters(kConnectors[i].name).contains(words))
                rows.push_back(settings_icon_row("brands/" + std::string(kConnectors[i].id),
                                                 std::string(kConnectors[i].name), {}, "",
                                                 state_of(cx, memory, kConnectors[i]), theme));
        // A category whose rows were all filtered out gets no heading.
        if (!rows.empty()) page.add(settings_section(category, std::move(rows), theme));
    }
    if (page.children.size() == above) page.add(settings_hint(translate("Nothing matches"), theme));
    return page;
}

}  // namespace zelk::app
