/*
 * Turns two web catalogues into lists of MarketItem: a listing whose pages are read as HTML, and a
 * registry that answers in JSON. A fetching function gets the text within limits of time and size
 * and hands it to a reader that touches no network, so the readers work on any text. How a server
 * is started isn't part of the lists; find_server asks for that later, for one item. Icons go
 * their own way: they are stored as files whose names are made from their addresses, and whoever
 * draws them works out the same name.
 */
#include "app/extensions/market.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <unordered_map>
#include <unordered_set>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/image_type.h"
#include "base/json/writer.h"
#include "base/net/http_client.h"
#include "base/net/redirect.h"
#include "base/sync/at_once.h"
#include "base/test_switches.h"
#include "base/text/ascii.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/plain_name.h"
#include "base/text/utf8.h"
#include "engine/config/service.h"

namespace zelk::app {
namespace {

using std::chrono::seconds;

constexpr size_t kMostPage = 6'000'000, kMostIcon = 512'000, kMostIcons = 24, kWorkers = 6;
constexpr uint32_t kWidestIcon = 2048;
// A page shows some dozens; what has more, or longer texts, is none.
constexpr size_t kMostItems = 400, kLongestCard = 64 << 10, kLongestText = 600;
// Indexed by MarketKind, so the order must be that of the enum: servers, then skills. The words
// are part of the site's addresses too.
constexpr std::string_view kWords[] = {"mcp", "skills"};

// Below this address a test plays all of them.
std::string place(std::string_view origin, std::string_view name) {
    const std::string_view test = test_switch(TestSwitch::market_origin);
    return test.starts_with("http://127.0.0.1:") ? fmt::format("{}/{}", test, name) : std::string(origin);
}
std::string listing() { return place(config::kListingOrigin, "listing"); }
std::string plugins() { return place(config::kPluginOrigin, "plugins"); }
std::string registry() { return place(config::kRegistryOrigin, "registry"); }
// The closing slash matters where beginnings are compared: without it a longer host name that
// starts alike would pass as GitHub.
std::string repositories() { return std::string(config::kGitHubOrigin) + "/"; }

// A bad address, a failed transfer and a status that isn't ok all end as none, so callers can't
// tell them apart.
std::optional<std::string> fetch(const std::string& address, seconds longest, size_t most,
                                 std::string_view accept, std::string_view agent, const Cancel& stop) {
    auto url = Url::parse(address);
    if (!url) return std::nullopt;
    http::Request request;
    request.url = *std::move(url);
    request.headers = {{"Accept", std::string(accept)}, {"User-Agent", std::string(agent)}};
    request.limits.total = Deadline::in(longest);
    request.limits.body_bytes = most;
    auto response = http::send_following(
        http::Client::shared(), request, [](const Url&, Url&) -> Result<void> { return {}; }, stop);
    if (!response || !response->ok()) return std::nullopt;
    return std::move(response->body);
}

std::optional<json::Document> fetch_json(const std::string& address, seconds longest, const Cancel& stop) {
    auto text = fetch(address, longest, kMostPage, "application/json", "Zelk/1.0", stop);
    auto document = text ? json::Document::parse(*std::move(text)) : fail("NoAnswer");
    return document ? std::optional(*std::move(document)) : std::nullopt;
}

// Reading the listing

std::string decoded(std::string text) {
    constexpr std::pair<std::string_view, std::string_view> kEntities[] = {
        {"&amp;", "&"}, {"&lt;", "<"},   {"&gt;", ">"},  {"&quot;", "\""},
        {"&#39;", "'"}, {"&#x27;", "'"}, {"&nbsp;", " "}};
    for (const auto& [entity, letter] : kEntities) {
        std::string read;
        size_t at = 0;
        for (size_t next; (next = text.find(entity, at)) != text.npos; at = next + entity.size())
            read.append(text, at, next - at).append(letter);
        // at is still 0 when the entity didn't occur, and then the text stays as it is. Otherwise
        // the rest behind the last one is added.
        if (at > 0) text = read.append(text, at);
    }
    return text;
}

std::string shown(std::string_view text) {
    return std::string(first_characters(trim_white_space(text), kLongestText));
}

bool is_slug(std::string_view text, size_t shortest) {
    return text.size() >= shortest && is_plain_name(text, 139, "-.");
}

// Data of the page names repositories a little before the card that they belong to.
std::unordered_map<std::string, std::string> repositories_in(std::string_view html) {
    constexpr size_t kWindow = 220, kShortest = 22;
    // A backslash and a quote, as the quotes in this data are escaped. The 2 in the sums below is
    // the length of this.
    constexpr std::string_view kQuote = "\\\"";
    std::unordered_map<std::string, std::string> found;
    const std::string start = repositories();
    for (size_t at = 0; (at = html.find(start, at)) != html.npos;) {
        // The address ends at the first character that can't belong to it. Where none follows, the
        // count is too large and substr stops at the end of the page.
        const std::string_view token = html.substr(at, html.find_first_of("\t\n\r \",<>\\}", at) - at);
        // Moved on before the checks, so that each way through the loop makes progress.
        at += token.size();
        if (token.size() < kShortest || token.ends_with(".png") || token.ends_with(".jpg")) continue;
        const std::string_view near = html.substr(at, kWindow);
        // Without a first quote close is npos as well, so the one check below covers both.
        const size_t open = near.find(kQuote), close = open == near.npos ? open : near.find(kQuote, open + 2);
        if (close == near.npos) continue;
        const std::string_view slug = near.substr(open + 2, close - open - 2);
        // A slug that turns up again keeps the repository that was found first.
        if (is_slug(slug, 4) && slug.contains('-')) found.try_emplace(std::string(slug), token);
    }
    return found;
}

// Takes the first src of the card and gives an empty text unless that is an https address that
// looks like a picture. Later pictures of the card aren't tried.
std::string icon_in(std::string_view card) {
    constexpr std::string_view kSource = "src=\"";
    const size_t at = card.find(kSource);
    if (at == card.npos) return {};
    const std::string_view from = card.substr(at + kSource.size());
    std::string url = decoded(std::string(from.substr(0, from.find('"'))));
    const std::string host(config::kGitHubOrigin.substr(8));
    const bool known = url.contains(host) || url.contains("lobe") || url.contains("avatar") ||
                       url.ends_with(".png") || url.ends_with(".jpg") || url.ends_with(".webp");
    return url.size() > 8 && url.starts_with("https://") && known ? url : std::string();
}

bool is_badge(std::string_view text) {
    constexpr std::string_view kMonths = "Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec ";
    if (is_one_of(text, {"A", "B", "C", "D", "F", "npm", "pypi", "GitHub", "Github", "docker", "Hosted",
                         "PREMIUM", "Featured", "Local Service", "Remote Service"}))
        return true;
    // A date such as "Jan 5, 2025": its first four bytes, "Jan ", are in the list above. As the
    // fourth must be a space, only a whole month fits, and "Janet" doesn't.
    if (text.size() <= 16 && text.size() > 4 && text[3] == ' ' && kMonths.contains(text.substr(0, 4)))
        return true;
    // html_texts ends a tag at the first >, so one inside an attribute leaves the rest of that tag
    // behind as text. This catches such remains.
    if (text.contains("data-discover") || text.ends_with("\">")) return true;
    return text.size() <= 2 && std::ranges::all_of(text, [](char c) { return c >= 'A' && c <= 'Z'; });
}

// "35", "1.2k" and "12M" are counts; a lone "k" or "." isn't, since a digit is asked for. "4.8" is
// one too, which is why sort_texts asks is_rating first.
bool is_count(std::string_view text) {
    if (text.size() > 8) return false;
    if (text.ends_with('M') || text.ends_with('k')) text.remove_suffix(1);
    return text.find_first_not_of("0123456789.") == text.npos &&
           text.find_first_of("0123456789") != text.npos;
}

bool is_rating(std::string_view text) {
    return text.size() == 3 && is_digit(text[0]) && text[1] == '.' && is_digit(text[2]);
}

// What each text of a card is, by its form: cards name nothing.
void sort_texts(MarketItem& item, const std::vector<std::string>& texts) {
    // Texts come in the order of the page, and each goes to the first field that is still empty
    // and whose form it has. So the order of the branches below decides what a text becomes.
    std::vector<std::string> counts;
    for (const std::string& text : texts) {
        // The texts are those of the whole card, so its heading is among them again.
        if (text == item.name || is_badge(text)) continue;
        if (item.rating_text.empty() && is_rating(text)) {
            item.rating_text = text;
            item.rating = static_cast<float>(text[0] - '0') + static_cast<float>(text[2] - '0') / 10;
        } else if (is_count(text)) {
            // Once a rating is set, a second one such as "4.5" lands here, as it also has the form
            // of a count.
            counts.push_back(text);
        } else if (item.description.empty() && text.size() >= 36) {
            item.description = shown(text);
        } else if (item.author.empty() && text.size() >= 2 && text.size() <= 36) {
            item.author = text;
        } else if (item.category.empty() && text.size() >= 4 && text.size() <= 32 && text != item.author) {
            // A text of 4 to 32 bytes gets this far only when the author is already set. So the
            // first short text is the author and the next different one the category.
            item.category = text;
        }
    }
    // With "1.2k" and then "35" the stars are "35", kept as text. A single count leaves them
    // empty.
    if (counts.size() > 1) item.stars = counts[1];  // the first says how often it is used
}

// What a person would see.
std::vector<std::string> html_texts(std::string_view html) {
    // Goes in turns: the text up to the next <, then the tag up to its >. Each turn takes away at
    // least one byte, so the loop ends on any input.
    std::vector<std::string> texts;
    bool in_picture = false;
    while (!html.empty()) {
        const size_t open = std::min(html.find('<'), html.size());
        if (!in_picture)
            if (const auto text = trim_white_space(html.substr(0, open)); !text.empty())
                texts.push_back(decoded(std::string(text)));
        html.remove_prefix(open);
        if (html.starts_with("<svg")) in_picture = true;
        if (html.starts_with("</svg")) in_picture = false;
        const size_t close = html.find('>');
        // A tag that isn't closed takes the rest of the text with it.
        html.remove_prefix(close == html.npos ? html.size() : close + 1);
    }
    return texts;
}

std::string heading_in(std::string_view card) {
    // A find that starts at npos finds nothing, so one absent part makes the later ones npos too.
    const size_t heading = card.find("<h2"), open = card.find('>', heading), close = card.find("</h2>", open);
    if (heading == card.npos || open == card.npos || close == card.npos) return {};
    return shown(join(html_texts(card.substr(open + 1, close - open - 1)), " "));
}

std::string encoded(std::string_view text) { return percent_encode(text); }

// May come out empty, which find_server refuses. is_installed in market_view.cpp makes its name
// from the id in the same way, with the same 40, so change both together.
std::string server_name(const MarketItem& item) {
    std::string name = normalized_name(item.id);
    if (name.empty()) name = normalized_name(item.name);
    return name.substr(0, 40);
}

std::optional<ServerDefinition> definition_at(const std::string& address, int longest, const Cancel& stop) {
    const auto manifest = fetch_json(address, seconds(longest), stop);
    return manifest ? find_definition(manifest->root()) : std::nullopt;
}

// Nobody could say yes to what is longer.
bool is_readable(const ServerDefinition& definition) {
    // In bytes, with one more for each word of the command: "npx" and "-y" count as 4 + 3 = 7.
    constexpr size_t kLongest = 4000;
    size_t size = definition.url.size();
    for (const std::string& word : definition.command) size += word.size() + 1;
    return size <= kLongest;
}

std::optional<ServerDefinition> fetch_definition(const MarketItem& item, const Cancel& stop) {
    if (item.from_registry) {
        std::vector<std::string> parts;
        // An id such as "@acme/search" is encoded part by part, so that its slash still separates
        // parts of the path.
        for (std::string_view part : split(item.id, '/')) parts.push_back(encoded(part));
        auto found = definition_at(fmt::format("{}/servers/{}", registry(), join(parts, "/")), 10, stop);
        if (found) return found;
        // Without a manifest the command line tool of Smithery is to run the server, so this
        // branch never ends as none. The id is a word of its own here and needs no encoding.
        return ServerDefinition{.url = {}, .command = {"npx", "-y", "@smithery/cli@latest", "run", item.id}};
    }
    const std::string id = encoded(item.id);
    for (const char* end : {"/manifest", ""})
        if (auto found = definition_at(fmt::format("{}/api/v1/plugins/{}{}", plugins(), id, end), 10, stop))
            return found;
    return definition_at(fmt::format("{}/servers/{}", registry(), id), 8, stop);
}

// "web-search_tool" is "Web Search Tool"
std::string humanized(std::string_view slug) {
    std::string name, words(slug);
    std::ranges::replace_if(words, [](char c) { return c == '-' || c == '_' || c == '.'; }, ' ');
    words = collapse_white_space(words);
    for (std::string_view word : split(words, ' '))
        if (!word.empty()) name += (name.empty() ? "" : " ") + capitalized(word);
    return name.empty() ? std::string(slug) : name;  // "---"
}

}  // namespace

std::vector<MarketItem> read_listing(std::string_view html, MarketKind kind) {
    const std::string_view word = kWords[static_cast<size_t>(kind)];
    const std::string needle = fmt::format("href=\"/{}/", word);
    const auto known = repositories_in(html);
    std::vector<MarketItem> items;
    std::unordered_set<std::string> seen;
    for (size_t at = 0; (at = html.find(needle, at)) != html.npos;) {
        at += needle.size();
        const std::string_view name = html.substr(at, 140);
        const std::string slug(name.substr(0, name.find('"')));
        if (!is_slug(slug, 3) || seen.contains(slug)) continue;
        const size_t open = html.find('>', at + slug.size()), close = html.find("</a>", open);
        // Ends the loop instead of passing over the link: when no </a> follows here, none follows
        // a later link either.
        if (open == html.npos || close == html.npos || items.size() == kMostItems) break;
        seen.insert(slug);
        const std::string_view card = html.substr(open + 1, std::min(close - open - 1, kLongestCard));
        // Goes on behind the </a>, which has 4 bytes, so links inside this card don't start cards
        // of their own.
        at = close + 4;
        MarketItem item{.id = slug, .name = heading_in(card), .icon_url = icon_in(card)};
        if (item.name.empty()) item.name = humanized(slug);
        const std::vector<std::string> texts = html_texts(card);
        // Looked for here because sort_texts passes over this word as a badge.
        item.featured = std::ranges::find(texts, "Featured") != texts.end();
        sort_texts(item, texts);
        if (item.author.empty()) item.author = slug.substr(0, slug.find('-'));
        if (item.description.empty())
            item.description = (kind == MarketKind::servers ? "MCP server" : "Reusable skill playbook") +
                               fmt::format(" maintained by {}.", item.author);
        const auto repository = known.find(slug);
        // Without a known repository this is the author's page, so items of the listing always
        // have a github_url.
        item.github_url = repository == known.end() ? repositories() + item.author : repository->second;
        item.page_url = fmt::format("{}/{}/{}", config::kListingOrigin, word, slug);
        items.push_back(std::move(item));
    }
    return items;
}

std::vector<MarketItem> read_registry(json::Value answer) {
    std::vector<MarketItem> items;
    for (json::Value server : answer["servers"].items()) {
        if (items.size() == kMostItems) break;
        const json::Value id = server["qualifiedName"].string() ? server["qualifiedName"] : server["id"];
        MarketItem item{
            .id = shown(id.text()),
            .name = shown(server["displayName"].text()),
            .description =
                shown(server["description"].string().value_or("MCP server from Smithery registry.")),
            .category =
                std::string(server["remote"].boolean().value_or(false) ? "Remote"_t.english : "Smithery"),
            .from_registry = true};
        if (item.id.empty()) continue;
        if (item.name.empty()) item.name = humanized(item.id);
        item.author = item.id.substr(0, item.id.find('/'));
        // "@acme/search" has become "@acme" above and is "acme" after this. An id without a slash
        // is taken whole.
        item.author.erase(0, item.author.find_first_not_of('@'));
        if (server["iconUrl"].text().starts_with("https://")) item.icon_url = server["iconUrl"].text();
        if (server["homepage"].text().starts_with(repositories()))
            item.github_url = server["homepage"].text();
        item.page_url = fmt::format("{}/server/{}", config::kRegistryPage, item.id);
        item.deployment_url = remote_server_url(server["deploymentUrl"].text());
        item.featured = server["verified"].boolean().value_or(false);
        // Not a measured value: 4.8 lets verified servers through the tag "Top rated", which asks
        // for 4, and 0 keeps the others out. rating_text stays empty, so no number is shown.
        item.rating = item.featured ? 4.8f : 0;
        items.push_back(std::move(item));
    }
    return items;
}

std::vector<MarketItem> starter_skills() {
    struct Starter {
        std::string_view name;
        Phrase category;
        std::string_view description;
    };
    constexpr Starter kStarters[] = {
        {"release-review", "Developer"_t,
         "Compare the current diff to the changelog, flag migration risks and missing tests. Report findings "
         "by file and line without publishing."},
        {"trace-a-bug", "Debugging"_t,
         "Find a minimal reproduction, trace inputs through the failing path, add a focused regression test, "
         "and apply the smallest fix."},
        {"brief-me", "Research"_t,
         "Read the supplied documents and summarize decisions, owners, and open questions. Cite the source "
         "for each claim and flag contradictions."},
        {"accessibility-review", Phrase("UI & UX"),
         "Check keyboard navigation, focus order, accessible names, contrast, and reduced motion. Separate "
         "verified failures from untested cases."},
        {"cost-audit", "Performance"_t,
         "Trace model requests and retries to separate cached tokens, fresh input, and output. Identify "
         "duplicate context and unnecessary spend."},
        {"handover", "Documentation"_t,
         "Summarize changed files, tests, known risks, and remaining work cleanly without modifying files or "
         "exposing private paths."}};
    std::vector<MarketItem> items;
    // The id is the name by which has_skill looks for an installed one. Rating 5 sorts these above
    // the 4.8 of a verified server, and built_in sends install to write_starter_skill.
    for (const Starter& starter : kStarters)
        items.push_back({.id = std::string(starter.name),
                         .name = std::string(starter.name),
                         .author = "zelk",
                         .description = std::string(starter.description),
                         .category = std::string(starter.category.english),
                         .github_url = std::string(config::kSourcePage),
                         .rating = 5,
                         .featured = true,
                         .built_in = true});
    return items;
}

std::optional<std::vector<MarketItem>> fetch_listing(MarketKind kind, size_t page, const Cancel& stop) {
    const auto html = fetch(fmt::format("{}/{}?page={}", listing(), kWords[static_cast<size_t>(kind)], page),
                            seconds(12), kMostPage, "text/html", "Mozilla/5.0", stop);
    // A page that isn't valid UTF-8 is refused as a whole. One without cards is an empty list and
    // not none.
    if (!html || !is_utf8(*html)) return std::nullopt;
    return read_listing(*html, kind);
}

std::optional<std::vector<MarketItem>> search_registry(std::string_view query, const Cancel& stop) {
    query = trim_white_space(query);
    const std::string words = query.empty() ? "" : "q=" + encoded(query) + "&";
    // With nothing typed, q is left out altogether. 24 is also kMostIcons, so the icons of such an
    // answer fit into one call of fetch_market_icons.
    const auto answer =
        fetch_json(fmt::format("{}/servers?{}pageSize=24", registry(), words), seconds(10), stop);
    // An answer of another shape counts as a failure, while an empty array is a search that found
    // nothing.
    if (!answer || !(*answer)["servers"].is(json::Kind::array)) return std::nullopt;
    return read_registry(answer->root());
}

Result<NamedServer> find_server(const MarketItem& item, const Cancel& stop) {
    NamedServer server{.name = server_name(item), .definition = {}};
    if (server.name.empty()) return fail("BadItem", translate("Invalid MCP server identifier"));
    if (item.deployment_url) {
        server.definition.url = *item.deployment_url;
        return server;
    }
    // A definition too long to read is treated as if none had been found.
    if (auto definition = fetch_definition(item, stop); definition && is_readable(*definition)) {
        server.definition = *std::move(definition);
        return server;
    }
    return fail("NoManifest",
                translate("Could not fetch install manifest for {name}", {{"name", item.name}}));
}

std::string market_icon_path(std::string_view url) {
    uint64_t hash = 0xcbf29ce484222325;
    // FNV-1a in 64 bits. The cast matters for bytes above 127: a signed char would be widened with
    // ones, and the same address would get another file name on another platform.
    for (char c : url) hash = (hash ^ static_cast<unsigned char>(c)) * 0x100000001b3;
    // The ending follows the address and not the content: "a.jpeg" is kept as jpg, and
    // "a.jpg?s=64", which ends in none of these, as png.
    const std::string_view ending = url.ends_with(".jpg") || url.ends_with(".jpeg") ? "jpg"
                                    : url.ends_with(".webp")                        ? "webp"
                                                                                    : "png";
    return state_path(fmt::format("cache/avatars/{:016x}.{}", hash, ending));
}

void fetch_market_icons(const std::vector<std::string>& urls, const Cancel& stop) {
    std::vector<std::string> wanted;
    for (const std::string& url : urls)
        if (!url.empty() && wanted.size() < kMostIcons && !read_file(market_icon_path(url), kMostIcon))
            wanted.push_back(url);
    // The workers share this index. Each takes the next number, so no two of them fetch the same
    // entry.
    std::atomic<size_t> next = 0;
    auto work = [&](size_t) {
        for (size_t i; (i = next++) < wanted.size() && !stop.requested();) {
            const std::string path = market_icon_path(wanted[i]);
            const auto icon = fetch(wanted[i], seconds(3), kMostIcon, "image/*", "Zelk/1.0", stop);
            const auto size = icon ? image_size(*icon) : std::nullopt;
            // Nothing is written for such an icon, so a later call tries it again.
            if (!size || std::max(size->width, size->height) > kWidestIcon)
                continue;  // a bomb, or no picture
            make_folders_above(path, 0700);
            (void)replace_user_file(path, *icon);
        }
    };
    // No more workers than icons. work refers to wanted and next on this stack, so all of them
    // must be done before the function returns.
    at_once(std::min(kWorkers, wanted.size()), "icons", work);
}

}  // namespace zelk::app
