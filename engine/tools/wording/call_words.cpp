/*
 * Turns calls into the short English phrases shown to people. Web searches go through read_search,
 * which splits a query into the sites it is aimed at and the remaining words; web_search_words and
 * deed both build on it. deed words a group of calls for one header, taking its tense from whether
 * the calls have ended and singular or plural from a separate count. The rest words single calls,
 * page addresses and numbers, and no function here keeps state between calls.
 */
#include "engine/tools/wording/call_words.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/net/url.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/url.h"
#include "engine/tools/wording/titles.h"

namespace zelk::tools {
namespace {

// An empty keyword, as for PyPI and npm, means that the site is known by its domain but not by a
// bare word in the query.
struct Site {
    std::string_view domain, keyword, label;
};
constexpr Site kSites[] = {{"github.com", "github", "GitHub"},
                           {"gitlab.com", "gitlab", "GitLab"},
                           {"stackoverflow.com", "stackoverflow", "Stack Overflow"},
                           {"reddit.com", "reddit", "Reddit"},
                           {"wikipedia.org", "wikipedia", "Wikipedia"},
                           {"youtube.com", "youtube", "YouTube"},
                           {"arxiv.org", "arxiv", "arXiv"},
                           {"news.ycombinator.com", "hackernews", "Hacker News"},
                           {"pypi.org", "", "PyPI"},
                           {"npmjs.com", "", "npm"}};

const Site* site_of(std::string_view domain) {
    if (equal_ignoring_case(domain.substr(0, 4), "www.")) domain.remove_prefix(4);
    auto site =
        std::ranges::find_if(kSites, [&](const Site& s) { return equal_ignoring_case(s.domain, domain); });
    return site == std::end(kSites) ? nullptr : &*site;
}

// Gives "github.com" for "site:github.com/", and for a word without the operator an empty view,
// which matches no entry in kSites.
std::string_view site_operator(std::string_view word) {
    return equal_ignoring_case(word.substr(0, 5), "site:") ? without_trailing_slashes(word.substr(5))
                                                           : std::string_view();
}

struct Search {
    std::vector<std::string> words;
    std::vector<const Site*> sites;
};

// Sites come from the strongest hint present: the tool's domain list, then a site: word, then a
// bare name such as "github". The later steps take effect just while no site is found.
Search read_search(const ShownCall& card) {
    Search search;
    std::string query = card.subject.text;
    for (std::string_view quote : {"\"", "“", "”"})
        for (size_t at; (at = query.find(quote)) != std::string::npos;) query.erase(at, quote.size());
    query = collapse_white_space(query);
    for (std::string_view word : split(query, ' '))
        if (!word.empty()) search.words.emplace_back(word);

    auto arguments = json::Document::parse(card.call.arguments_json, {.max_depth = 64});
    const std::string_view list = card.call.name == "web_search"   ? "allowed_domains"
                                  : card.call.name == "exa_search" ? "include_domains"
                                                                   : "";
    auto add = [&](const Site* site) {
        if (site && !contains(search.sites, site)) search.sites.push_back(site);
    };
    if (arguments && !list.empty())
        for (json::Value domain : (*arguments)[list].items()) add(site_of(domain.text()));
    // Adding a site ends this step, so the first site: word with a known domain is the one taken.
    for (const std::string& word : search.words)
        if (search.sites.empty()) add(site_of(site_operator(word)));
    for (const std::string& word : search.words)
        for (const Site& site : kSites)
            if (search.sites.empty() && !site.keyword.empty() && equal_ignoring_case(word, site.keyword))
                add(&site);

    // Words that the label already tells are dropped, and so are operators: "github parsers"
    // leaves "parsers" beside GitHub. OR and AND count just in capitals, and site: words go even
    // when their domain is unknown.
    std::erase_if(search.words, [&](const std::string& word) {
        return word == "OR" || word == "AND" ||
               equal_ignoring_case(std::string_view(word).substr(0, 5), "site:") ||
               std::ranges::any_of(search.sites, [&](const Site* site) {
                   return equal_ignoring_case(word, site->domain) || equal_ignoring_case(word, site->keyword);
               });
    });
    return search;
}

// count picks the singular or plural and is not printed: "ran" with 3 gives "ran commands".
std::string some(std::string_view verb, std::string_view one, std::string_view many, size_t count) {
    return fmt::format("{} {}", verb, count == 1 ? one : many);
}

}  // namespace

// False for no calls and for a placement that has no words. The test for emptiness comes first
// because calls[0] is read next.
bool placed_together(std::span<const ShownCall> calls) {
    return !calls.empty() && !place_words(calls[0].placement).empty() &&
           std::ranges::all_of(calls,
                               [&](const ShownCall& call) { return call.placement == calls[0].placement; });
}

std::string ordinal(uint64_t number) {
    const uint64_t tens = number % 100, ones = number % 10;
    // 11, 12 and 13 take "th" in every hundred: 112 leaves 12 here and gives "112th", while 22
    // gives "22nd".
    const bool plain = tens >= 11 && tens <= 13;
    return fmt::format("{}{}", number,
                       plain       ? "th"
                       : ones == 1 ? "st"
                       : ones == 2 ? "nd"
                       : ones == 3 ? "rd"
                                   : "th");
}

std::string web_search_words(const ShownCall& card) {
    const Search search = read_search(card);
    std::string text = card.ended ? "Searched " : "Searching ";
    if (search.sites.empty()) text += "the web";
    for (const Site* site : search.sites) {
        if (site != search.sites.front()) text += ", ";
        text += site->label;
    }
    if (!search.words.empty()) text += " for " + printable(join(search.words, " "));
    return text;
}

std::string web_search_summary(json::Value arguments) {
    constexpr size_t kMostDomains = 3;
    const std::string_view query = trim(arguments["query"].text());
    std::string line = one_line(query.empty() ? "web" : query, 120);
    for (std::string_view label : {"allowed", "blocked"}) {
        const json::Value domains = arguments[std::string(label) + "_domains"];
        if (!domains.is(json::Kind::array) || domains.size() == 0) continue;
        line.append(" | ").append(label).append(": ");
        // Five allowed domains show as the first three and " +2"; an entry that is not a string
        // keeps its place as "?".
        for (size_t i = 0; i < std::min(domains.size(), kMostDomains); ++i) {
            const auto domain = domains[i].string();
            line += (i ? ", " : "") + (domain ? one_line(*domain, 48) : "?");
        }
        if (domains.size() > kMostDomains) line += fmt::format(" +{}", domains.size() - kMostDomains);
    }
    return line;
}

std::string page_host(std::string_view url) {
    auto parsed = Url::parse(url);
    return parsed ? parsed->host : std::string();
}

std::string page_label(std::string_view url) { return one_line(url_label(url), 200); }

// stop is tested before types, so a call that does both reads as stopping. ran matters just for an
// ended call without input.
std::string_view terminal_verb(const ShownCall& card) {
    const bool ended = card.ended;
    if (card.subject.action == "stop") return ended ? "Stopped" : "Stopping";
    if (card.subject.types) return ended ? "Wrote to" : "Writing to";
    if (!ended) return "Waiting for";
    return card.ran ? "Ran" : "Waited for";
}

std::string deed(CallKind kind, std::span<const ShownCall> calls, size_t count) {
    // The two flags differ for a mixed group: with one call over and one still going on, any_runs
    // is true and all_run is false, so changes read "editing" but commands read "ran".
    const bool any_runs = std::ranges::any_of(calls, [](auto& card) { return !card.ended; });
    const bool all_run = std::ranges::none_of(calls, &ShownCall::ended);
    switch (kind) {
        case CallKind::change: {
            const bool writes =
                std::ranges::all_of(calls, [](auto& card) { return card.call.name == "write_file"; });
            const std::string_view verb = writes     ? any_runs ? "writing" : "wrote"
                                          : any_runs ? "editing"
                                                     : "edited";
            return some(verb, "a file", "files", count);
        }
        case CallKind::subagent: {
            auto having = [&](std::string_view action, bool started) {
                return std::ranges::count_if(calls, [&](auto& card) {
                    return card.subject.action == action && card.started == started;
                });
            };
            // One message that started a subagent settles the phrase, and the number of such calls
            // replaces count in the choice of singular or plural.
            const auto started = static_cast<size_t>(having("message", true)),
                       told = static_cast<size_t>(having("message", false));
            if (started) return some("started", "a subagent", "subagents", started);
            if (told) return some(any_runs ? "messaging" : "messaged", "a subagent", "subagents", told);
            // Waiting is said just when every call waits; a single call with another action turns
            // the group into "used".
            const bool waits = having("wait", false) == std::ssize(calls);
            return some(waits ? any_runs ? "waiting for" : "waited for" : "used", "a subagent", "subagents",
                        count);
        }
        case CallKind::command: {
            const std::string text = some(all_run ? "running" : "ran", "a command", "commands", count);
            return placed_together(calls) ? text + " " + std::string(place_words(calls[0].placement)) : text;
        }
        case CallKind::terminal: return some("checked", "a shell session", "shell sessions", count);
        case CallKind::mcp: return some("used", "an MCP tool", "MCP tools", count);
        case CallKind::page: return some("read", "a web page", "web pages", count);
        case CallKind::web_search: {
            // calls[0] is read here and below, so a group of web searches needs at least one call.
            // Queries that differ are not listed: three of them give "searched the web · 3
            // queries".
            const bool same = std::ranges::all_of(
                calls, [&](auto& card) { return card.subject.text == calls[0].subject.text; });
            const std::string words = join(read_search(calls[0]).words, " ");
            std::string text = any_runs ? "searching " : "searched ";
            text += same && !words.empty() ? printable(words) : "the web";
            return count > 1 ? text + fmt::format(" · {} queries", count) : text;
        }
        case CallKind::tool_opened: return some(all_run ? "opening" : "opened", "a tool", "tools", count);
        case CallKind::skill_opened: return some(all_run ? "opening" : "opened", "a skill", "skills", count);
        case CallKind::catalogue: return "searched skills and tools";
        case CallKind::read: return some("read", "a file", "files", count);
        case CallKind::more_output: return "read more output";
        case CallKind::search: return "searched";
        default: return some("used", "a tool", "tools", count);
    }
}

}  // namespace zelk::tools
