/*
 * Turns the gateway's JSON model list into ModelInfo records, sorted with the models to prefer
 * first. Both ways in build the address with models_url and go through fetch_models, which sends
 * the request and hands the body to parse_gateway_models. load_gateway_models wraps that step in a
 * closure for listed_models, while ask_gateway_models sends the request itself under the caller's
 * cancel. The parser holds a release number beside each record until the sort by place is done,
 * then lets it go.
 */
#include "engine/providers/gateway/catalogue.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/take_start.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/gateway/endpoint.h"
#include "engine/providers/model_catalogue.h"
#include "engine/providers/model_rules.h"

namespace zelk::providers {
namespace {

bool has(json::Value list, std::string_view word) {
    for (json::Value item : list.items())
        if (equal_ignoring_case(item.text(), word)) return true;
    return false;
}

// Zero, and a number that doesn't fit 32 bits, count as not given, so the caller can fall back to
// another source.
std::optional<uint32_t> count(json::Value value) {
    auto number = value.unsigned_();
    if (!number || *number == 0 || *number > UINT32_MAX) return {};
    return static_cast<uint32_t>(*number);
}

// Of one token; a text as well as a number.
double price(json::Value value) {
    // The result is dollars for a million tokens: "0.000003" becomes 3. Text that is no number, a
    // negative and an infinite value all become 0.
    double dollars = value.number().value_or(0);
    if (auto text = value.string()) dollars = read_number<double>(*text).value_or(0);
    return std::isfinite(dollars) && dollars > 0 ? dollars * 1e6 : 0;
}

// One side above zero is enough: input 3 with output 0 is kept, while 0 and 0 gives no price at
// all.
std::optional<ModelPrice> price_of(json::Value pricing) {
    const ModelPrice found{price(pricing["input"]), price(pricing["output"])};
    if (found.input <= 0 && found.output <= 0) return {};
    return found;
}

// Levels are words, or objects that hold one; at most 16 count.
std::vector<Effort> efforts_of(json::Value options) {
    std::vector<Effort> efforts;
    for (json::Value option : options.items()) {
        if (efforts.size() == 16) break;
        // The first usable word wins, so an option gives one level at most. Options without one
        // are skipped and don't count towards the 16.
        for (json::Value word : {option, option["effort"], option["value"], option["id"]})
            if (!word.text().empty() && word.text().size() <= 64) {
                efforts.emplace_back(word.text());
                break;
            }
    }
    return efforts;
}

// The place in kBest, or 3 for an id that isn't there; tier relies on that 3. The prefix is cut
// from a local view, so the caller's id stays whole.
int gemini_rank(std::string_view id) {
    take_start(id, "google/");
    constexpr std::string_view kBest[] = {"gemini-4-neon", "gemini-4-carbon", "gemini-4-hydrogen"};
    return static_cast<int>(std::ranges::find(kBest, id) - std::begin(kBest));
}

// An id of no listed family gets 8, one past the last place, and so sorts behind the listed ones.
int family_rank(std::string_view id) {
    constexpr std::string_view kFamilies[] = {"anthropic/", "openai/", "google/",  "xai/",
                                              "deepseek/",  "meta/",   "mistral/", "alibaba/"};
    return static_cast<int>(
        std::ranges::find_if(kFamilies, [&](std::string_view family) { return id.starts_with(family); }) -
        std::begin(kFamilies));
}

// The strongest first; previews last, whatever they promise.
int tier(std::string_view id) {
    // The order of the tests decides. "gpt-5-mini" leaves with 3 at the "mini" test before its
    // number is looked at, and an opus preview gets 4, not 0. A plain search for "mini" would also
    // hit "gemini", hence has_word there.
    std::string lower = lower_ascii(id);
    auto contains = [&](std::string_view part) { return lower.find(part) != lower.npos; };
    if (gemini_rank(id) < 3) return 0;
    if (contains("preview") || has_word(lower, "beta")) return 4;
    if (contains("haiku") || has_word(lower, "mini") || has_word(lower, "lite")) return 3;
    if (contains("flash")) return 2;
    if (contains("opus") || contains("sonnet") || has_numbered_name(lower, "gpt-", 5) ||
        has_numbered_name(lower, "grok-", 4))
        return 0;
    for (std::string_view word : {"o1", "o3", "o4", "pro"})
        if (has_word(lower, word)) return 0;
    return 1;
}

// A model with its sort key for age, which is needed only until the list is in order.
struct Listed {
    ModelInfo info;
    int64_t released{};
};

// The sort key, smallest first. false comes before true, so models with tools lead; the negated
// release puts newer ones first; the id settles what is still equal, which keeps the order the
// same from run to run. The last element is a view into the model, so a key must not outlive it.
auto place(const Listed& model) {
    const std::string& id = model.info.id;
    return std::tuple(!model.info.tools.value_or(false), tier(id), family_rank(id), gemini_rank(id),
                      -model.released, std::string_view(id));
}

Result<std::vector<ModelInfo>> fetch_models(const std::string& url, const Secret& token,
                                            const Cancel& cancel = Cancel::never()) {
    http::Request request;
    request.url = TRY(Url::parse(url));
    request.headers = {{"Accept", "application/json"}};
    if (!token.empty()) request.headers.push_back({"Authorization", "Bearer " + std::string(token.reveal())});
    // The whole exchange gets 30 seconds and the body 16 MiB.
    request.limits.total = Deadline::in_ms(30'000);
    request.limits.body_bytes = 16 << 20;
    auto response = http::Client::shared().send(request, cancel);
    if (!response) return std::unexpected(std::move(response).error().error);
    if (response->status != 200) return fail("HttpStatus", std::to_string(response->status));
    return parse_gateway_models(std::move(response->body));
}

Result<std::string> models_url(const ResolvedCredential& credential, const config::Settings& settings) {
    std::string url = TRY(gateway_models_url(settings));
    // The id goes before the slug, and either is sent as teamId. The address from
    // gateway_models_url must not have a query yet, since one is started here.
    const std::string& team = credential.team_id.empty() ? credential.team_slug : credential.team_id;
    return team.empty() ? url : url + "?teamId=" + percent_encode(team);
}

}  // namespace

Result<std::vector<ModelInfo>> parse_gateway_models(std::string body) {
    auto document = json::Document::parse(std::move(body));
    // A body that doesn't parse gives an empty value, so the one check below covers broken JSON as
    // well as a missing or odd "data".
    json::Value data = document ? document->root()["data"] : json::Value();
    if (!data.is(json::Kind::array)) return fail("MalformedModelList");
    std::vector<Listed> listed;
    for (json::Value model : data.items()) {
        // A model without a type is taken as a language model; only a type that says otherwise
        // drops it.
        if (model["id"].text().empty() || (model["type"] && model["type"].text() != "language")) continue;
        ModelInfo info{.id = std::string(model["id"].text()), .name = std::string(model["name"].text())};
        json::Value levels = model["reasoning_options"];
        // Once reasoning_options is there it decides alone, even if no level can be read from it.
        info.efforts = efforts_of(levels ? levels : model["reasoning_efforts"]);
        info.context_window = count(model["context_window"]);
        if (!info.context_window) info.context_window = context_window_of(info.id);
        info.max_output_tokens = count(model["max_tokens"]);
        info.tools = has(model["tags"], "tool-use");
        // Without tags, vision stays unset, which is not the same as false. tools is set either
        // way.
        if (model["tags"]) info.vision = has(model["tags"], "vision");
        info.fast = model["fast_options"].size() > 0 || has(model["service_tiers"], "fast");
        // A boolean in the model itself outweighs the service tiers, also when it is false.
        info.ultrafast = model["ultrafast"].boolean().value_or(has(model["service_tiers"], "ultrafast"));
        // Either true or an object of any content puts the model in the plan.
        info.in_plan = model["quillet"].boolean().value_or(model["quillet"].is(json::Kind::object));
        info.price = price_of(model["pricing"]);
        listed.push_back({std::move(info), model["released"].integer().value_or(0)});
    }
    std::ranges::sort(listed, {}, place);
    std::vector<ModelInfo> models;
    for (Listed& one : listed) models.push_back(std::move(one.info));
    return models;
}

Result<std::vector<ModelInfo>> load_gateway_models(const ResolvedCredential& credential,
                                                   const config::Settings& settings, const Cancel& cancel,
                                                   Deadline deadline) {
    const std::string url = TRY(models_url(credential, settings));
    // The closure holds its own copies of the address and the credential, so it doesn't depend on
    // the caller's references. It passes no cancel to fetch_models: the caller's cancel and
    // deadline go to listed_models alone.
    auto fetch = [url, credential]() -> Result<std::vector<ModelInfo>> {
        auto models = fetch_models(url, credential.token);
        // One model of the plan in a list that was fetched is enough for the note.
        if (models && contains(*models, true, &ModelInfo::in_plan)) note_plan_models(credential);
        return models;
    };
    return listed_models(url, credential, fetch, cancel, deadline);
}

Result<std::vector<ModelInfo>> ask_gateway_models(const ResolvedCredential& credential,
                                                  const config::Settings& settings, const Cancel& cancel) {
    const std::string url = TRY(models_url(credential, settings));
    // Here the caller's cancel reaches the request itself, and no plan note is made.
    return fetch_models(url, credential.token, cancel);
}

}  // namespace zelk::providers
