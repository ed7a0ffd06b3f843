/*
 * Runs one web search by having the gateway's small model call a single search tool that the
 * provider executes. search_web() checks the size of the query, picks the backend, writes the tool
 * and the body, and lets ask_worker() send the request, repeating it after passing failures. A
 * reply goes to read_report(), where fault_of() must find nothing wrong before the tool's result
 * is read as sources. An odd reply therefore ends as items in the report, while a request that
 * fails or can't be built ends as an error.
 */
#include "engine/providers/gateway/web_search.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <set>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/providers/gateway/body.h"

namespace zelk::providers {
namespace {

constexpr std::string_view kInstruction =
    "Research the user's query with the web_search tool and preserve sources for citation.";
// Counted in bytes, as the sum of string sizes; the JSON around them isn't included.
constexpr size_t kLongestRequest = 16'384;  // the instruction, the query and all domains
// Used twice: as the output limit of the model and as maxTokens of the perplexity_search tool.
constexpr uint32_t kMostTokens = 4096;
constexpr uint64_t kMostExcerpts = 100'000;
constexpr size_t kMostSources = 10;
// Spans all tries and the pauses between them, because the deadline is set once in search_web().
constexpr std::chrono::seconds kLongestSearch{30};
constexpr int kTries = 3;
constexpr int64_t kPauseMs = 500;

struct Backend {
    std::string_view id, tool;
};
// The first entry is the default when the environment names none, so the order matters. `id` is
// what the environment variable must say, `tool` the name that the request and the returned call
// carry.
constexpr Backend kBackends[]{{"sorvane_exa_search", "exa_search"},
                              {"sorvane_perplexity_search", "perplexity_search"},
                              {"sorvane_parallel_search", "parallel_search"}};

Result<Backend> find_backend(std::string_view id) {
    const auto found = std::ranges::find(kBackends, id, &Backend::id);
    if (found == std::end(kBackends)) return fail("InvalidWebSearchBackend");
    return *found;
}

using Found = WebSearchReport::Item;
Found error_item(std::string text) { return {.kind = Found::Kind::error, .text = std::move(text)}; }

constexpr auto kDefects = enum_words<ProviderResultDefect>(
    {{ProviderResultDefect::absent, "absent"},
     {ProviderResultDefect::empty, "empty"},
     {ProviderResultDefect::wrong_type, "wrong_type"},
     {ProviderResultDefect::unmatched, "unmatched"},
     {ProviderResultDefect::ambiguous, "ambiguous"},
     {ProviderResultDefect::missing_result, "missing_result"},
     {ProviderResultDefect::incomplete_streamed_input, "incomplete_streamed_input"},
     {ProviderResultDefect::invalid_tool_input, "invalid_tool_input"},
     {ProviderResultDefect::conflicting_tool_name, "conflicting_tool_name"},
     {ProviderResultDefect::malformed_provider_executed, "malformed_provider_executed"},
     {ProviderResultDefect::provenance_contradiction, "provenance_contradiction"},
     {ProviderResultDefect::malformed_preliminary, "malformed_preliminary"},
     {ProviderResultDefect::duplicate_result, "duplicate_result"}});

// Why the calls can't be taken for one search; empty: they can.
std::string fault_of(const ModelReply& reply, std::string_view tool) {
    const std::vector<ToolCall>& calls = reply.message.tool_calls;
    // A defect found while streaming comes first, since calls put together from such a stream may
    // be paired wrongly.
    if (reply.result_defect)
        return fmt::format("provider search result identity is malformed ({})",
                           kDefects[*reply.result_defect]);
    // Holds views into the reply's calls, which outlive it.
    std::set<std::string_view> ids;
    for (const ToolCall& call : calls) {
        if (call.id.empty()) return "provider search tool identity is malformed (empty)";
        if (call.argument_integrity != ToolCall::Arguments::valid)
            return "provider search tool arguments are malformed";
        if (!ids.insert(call.id).second) return "provider search tool identity is duplicated";
        // read_report() reads the result of the first call without asking whether it is there;
        // this test and is_search() below make that hold.
        if (call.provider_executed && !call.provider_result)
            return "provider search result identity is malformed (missing_result)";
    }
    auto is_search = [&](const ToolCall& call) { return call.provider_executed && call.name == tool; };
    if (calls.empty()) return "private worker returned no provider search call";
    if (!is_search(calls[0])) return "private worker returned an unexpected tool call";
    // Exactly one search passes. With two calls, the second decides the text: another search means
    // too many, anything else an unexpected call.
    if (calls.size() == 1) return {};
    return is_search(calls[1]) ? "private worker returned multiple provider search calls"
                               : "private worker returned an unexpected tool call";
}

// The first item holds either the sources or one error. An incomplete item may follow it, so
// sources that were found survive a bad ending.
WebSearchReport read_report(const ModelReply& reply, std::string_view tool) {
    WebSearchReport report;
    if (std::string fault = fault_of(reply, tool); !fault.empty()) {
        report.items.push_back(error_item(std::move(fault)));
    } else if (auto sources = read_web_sources(*reply.message.tool_calls[0].provider_result, kMostSources)) {
        report.items.push_back({.kind = Found::Kind::sources,
                                .label = std::string(tool),
                                .text = {},
                                .sources = *std::move(sources)});
    } else {
        report.items.push_back(
            error_item(fmt::format("provider search result decode failed: {}", sources.error().name)));
    }
    auto incomplete = [&](std::string_view why, std::string_view text) {
        report.items.push_back(
            {.kind = Found::Kind::incomplete, .label = std::string(why), .text = std::string(text)});
    };
    using Stop = ModelReply::Stop;
    // A missing stop reason means that the answer broke off. Stop reasons other than the two
    // tested below add nothing.
    if (!reply.stop_reason)
        incomplete("missing_provider_finish", "private web search worker stopped before completion");
    else if (*reply.stop_reason == Stop::content_filter || *reply.stop_reason == Stop::provider_error)
        incomplete(*reply.stop_reason == Stop::content_filter ? "content-filter" : "error",
                   "private web search worker reported an unsuccessful completion");
    return report;
}

// Asks again where it may help: a search is quickly repeated.
ModelResult ask_worker(Provider& gateway, const ResolvedCredential& credential, const ModelRequest& request,
                       const Cancel& cancel) {
    // Needs request.deadline to be set, as it is read without a test. The loop ends with a reply,
    // a failure that asking again won't mend, the third try, a cancellation or the passed
    // deadline.
    for (int tries = 1;; ++tries) {
        auto reply = gateway.send_chat(request, credential, [](const StreamEvent&) {}, cancel);
        if (reply || tries == kTries || cancel.requested() || request.deadline->passed()) return reply;
        // A failure without a status counts as 0 and is repeated only if the transport failed.
        // With a status, 429 and 503 are tried again, while 400 returns at once.
        const uint32_t status = reply.error().http_status.value_or(0);
        const bool may_help =
            reply.error().transport != ModelFailure::Transport::none || status == 429 || status >= 500;
        if (!may_help) return reply;
        trace("web", "the search is asked for again: {}", reply.error().error.name);
        // The pause is cut short by the deadline: with 200 ms left it lasts 200 ms, not 500.
        cancel.wait(Deadline::in_ms(kPauseMs).or_earlier(*request.deadline));
    }
}

// Goes down through objects until it meets an array, trying the names in the order given. In
// {"response": {"results": [...]}} the first three names lead nowhere, then "response" leads to
// the inner list. A string or number under a name yields nothing, and the search goes on.
json::Value find_results(json::Value value) {
    if (!value.is(json::Kind::object)) return value.is(json::Kind::array) ? value : json::Value();
    for (std::string_view name : {"results", "sources", "data", "response"})
        if (json::Value found = find_results(value[name])) return found;
    return {};
}

// One that people can follow, without a sign-in in it.
bool is_web_address(std::string_view url) {
    for (std::string_view scheme : {"https://", "http://"}) {
        if (!url.starts_with(scheme)) continue;
        const std::string_view rest = url.substr(scheme.size());
        const std::string_view authority = rest.substr(0, rest.find_first_of("/?#"));
        return !authority.empty() && !authority.contains('@') && std::ranges::none_of(rest, [](char c) {
            // The cast matters where char is signed: bytes from 0x80 up would be negative there
            // and be refused as if they were control characters.
            return static_cast<unsigned char>(c) <= ' ' || c == 0x7f;
        });
    }
    return false;
}

// The backend's tool as it stands in a request, between its brackets.
Result<std::string> write_search_tool(std::string_view backend, const WebSearchQuery& query) {
    const Texts &allowed = query.allowed_domains, &blocked = query.blocked_domains;
    // The lines below write a single list under a single key, so both filters at once can't be
    // expressed.
    if (!allowed.empty() && !blocked.empty()) return fail("ConflictingDomainFilters");
    const Backend found = TRY(find_backend(backend));
    // With both lists empty this picks the blocked one, which does no harm, as the branches below
    // write a list only if it has domains.
    const Texts& domains = allowed.empty() ? blocked : allowed;
    const std::string_view key = allowed.empty() ? "excludeDomains" : "includeDomains";
    std::string text;
    json::Writer json(text);
    // `before` goes in front of each domain. perplexity_search has one list for both purposes, so
    // a blocked example.com is written as -example.com and an allowed one as it is.
    auto list = [&](std::string_view name, std::string_view before) {
        json.key(name).begin_array();
        for (const std::string& domain : domains) json.value(std::string(before) + domain);
        json.end_array();
    };
    json.begin_object().member("type", "provider");
    json.member("id", "gateway." + std::string(found.tool)).member("name", found.tool);
    json.key("args").begin_object();
    if (found.tool == "exa_search") {
        json.member("numResults", kMostSources);
        if (!domains.empty()) list(key, "");
        json.key("contents").begin_object().member("highlights", true).end_object();
    } else if (found.tool == "perplexity_search") {
        json.member("maxResults", kMostSources).member("maxTokens", kMostTokens);
        if (!domains.empty()) list("searchDomainFilter", allowed.empty() ? "-" : "");
    } else {
        // Takes whatever the two tests above leave, today parallel_search; another entry in
        // kBackends would need a branch of its own.
        json.member("mode", "one-shot").member("maxResults", kMostSources);
        if (!domains.empty()) {
            json.key("sourcePolicy").begin_object();
            list(key, "");
            json.end_object();
        }
        json.key("excerpts").begin_object().member("maxCharsTotal", kMostExcerpts).end_object();
    }
    json.end_object().end_object();
    return text;
}

}  // namespace

size_t WebSearchReport::found() const {
    size_t count = 0;
    for (const Found& item : items) count += item.sources.size();
    return count;
}

Result<std::vector<WebSource>> read_web_sources(std::string_view payload, size_t most) {
    // The document must live through the loop, since the values, and the url and title taken from
    // them, refer to it; what is kept is copied into strings.
    const auto document = TRY(json::Document::parse(std::string(payload)));
    std::vector<WebSource> sources;
    for (json::Value item : find_results(document.root()).items()) {
        // Counts accepted sources, so entries skipped for a bad address don't use up the limit.
        if (sources.size() == most) break;
        // "link" steps in when "url" is missing or no text. The title falls back in the same way
        // on "name", and at last on the address itself.
        const auto url = item["url"].string() ? item["url"].string() : item["link"].string();
        if (!url || !is_web_address(*url)) continue;
        const auto title = item["title"].string() ? item["title"].string() : item["name"].string();
        sources.emplace_back(std::string(title.value_or(*url)), std::string(*url));
    }
    return sources;
}

Result<WebSearchReport> search_web(Provider& gateway, const ResolvedCredential& credential,
                                   const WebSearchQuery& query, const Cancel& cancel) {
    if (cancel.requested()) return fail("Cancelled");
    size_t size = kInstruction.size() + query.text.size();
    for (const Texts* domains : {&query.allowed_domains, &query.blocked_domains})
        for (const std::string& domain : *domains) size += domain.size();
    if (size > kLongestRequest) return fail("WebSearchRequestTooLarge");

    // An empty variable counts as unset. An unknown name is an error and doesn't fall back on the
    // default.
    const char* chosen = std::getenv("ZELK_WEB_SEARCH_BACKEND");
    const Backend backend = TRY(find_backend(chosen && *chosen ? chosen : kBackends[0].id));
    // The tool choice is required, because an answer without a search call is of no use:
    // fault_of() would turn it into an error item.
    ModelRequest request{.model = gateway.identity().title_model,
                         .tool_choice = ModelRequest::ToolChoice::required,
                         .max_output_tokens = kMostTokens,
                         .deadline = Deadline::in(kLongestSearch)};
    request.system.push_back({.text = std::string(kInstruction)});
    UserMessage message;
    message.content.text = query.text;
    request.messages.emplace_back(std::move(message));
    const std::string tool = TRY(write_search_tool(backend.id, query));
    // Comes after the model, messages and limits are filled in, because the body is written from
    // the request as it stands here.
    request.body = TRY(write_gateway_body(request, {}, tool));
    const ModelResult reply = ask_worker(gateway, credential, request, cancel);
    if (reply) return read_report(*reply, backend.tool);
    // The order decides what the caller hears: a cancellation outranks the deadline, and both
    // outrank the failure they may have caused.
    if (cancel.requested()) return fail("Cancelled");
    if (request.deadline->passed()) return fail("Timeout");
    trace("web", "the search failed: {} {}", reply.error().error.name, reply.error().details);
    // A failure with an HTTP status gets one common name, its details going to the trace; without
    // a status the original error is passed on.
    return reply.error().http_status ? fail("GatewayRequestFailed") : std::unexpected(reply.error().error);
}

}  // namespace zelk::providers
