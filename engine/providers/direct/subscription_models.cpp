/*
 * Fetches the model lists of a ChatGPT or Grok plan and turns them into ModelInfo; one malformed
 * entry among those it reads spoils the whole list. The fetch functions settle the addresses, get
 * the text through get_list() and hand it to the parsers, which need no network. Both formats
 * share the small readers for arrays, words, levels and limits. Whether a Grok model sees images
 * comes from a second list, joined by id, and losing that list costs only this knowledge.
 */
#include "engine/providers/direct/subscription_models.h"

#include <algorithm>
#include <limits>
#include <map>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/providers/direct/service_address.h"
#include "engine/providers/model_rules.h"

namespace zelk::providers {
namespace {

// Bounds on models in a list, effort levels of a model, words in a list and bytes in a level's
// name. The bound itself is still allowed: 128 models pass, 129 are malformed.
constexpr size_t kMostModels = 128, kMostLevels = 16, kMostWords = 32, kLongestLevel = 64;

// One name for all faults of form, whichever reader finds them.
std::unexpected<Error> malformed() { return fail("ModelListMalformed"); }

Result<std::string> get_list(const std::string& url, http::Headers headers, const Secret& token,
                             size_t most_bytes, Deadline deadline, const Cancel& cancel) {
    http::Request request;
    request.url = TRY(Url::parse(url));
    request.headers = std::move(headers);
    request.headers.push_back({"Authorization", "Bearer " + std::string(token.reveal())});
    request.limits.total = deadline;
    request.limits.body_bytes = most_bytes;
    auto response = http::Client::shared().send(request, cancel);
    // A body over most_bytes is reported as a fault of the list, like any other bad content, and
    // not as one of the network.
    if (!response && response.error().error == "BodyTooLarge") return malformed();
    if (!response) return std::unexpected(std::move(response).error().error);
    // Other successful statuses fail too; a 403 becomes HttpStatus with the text "403".
    if (response->status != 200) return fail("HttpStatus", std::to_string(response->status));
    return std::move(response->body);
}

Result<json::Value> array_of(const Result<json::Document>& document, const char* member) {
    // Text that isn't JSON yields an empty value here, so it ends in the same error as a missing
    // member. An empty array passes.
    const json::Value list = document ? document->root()[member] : json::Value();
    if (!list.is(json::Kind::array) || list.size() > kMostModels) return malformed();
    return list;
}

// A list of words, or nothing at all.
Result<bool> has_word_in(json::Value words, std::string_view wanted) {
    // A missing list means no and isn't a fault.
    if (!words) return false;
    if (!words.is(json::Kind::array) || words.size() > kMostWords) return malformed();
    // The loop doesn't stop at a match, so that a bad word behind it is still noticed: ["image",
    // 7] is malformed, not true.
    bool found = false;
    for (json::Value word : words.items()) {
        if (!word.string()) return malformed();
        found |= word.text() == wanted;
    }
    return found;
}

// `member` says where a level keeps its name: "effort" for Codex, "value" for Grok. The order of
// the list is kept, and an empty array gives no efforts.
Result<std::vector<Effort>> levels_of(json::Value levels, const char* member) {
    std::vector<Effort> efforts;
    if (!levels.is(json::Kind::array) || levels.size() > kMostLevels) return malformed();
    for (json::Value level : levels.items()) {
        const std::string_view word = level[member].text();
        if (word.empty() || word.size() > kLongestLevel) return malformed();
        efforts.emplace_back(word);
    }
    return efforts;
}

// Absent where the member may be: null, or not there.
Result<std::optional<uint32_t>> limit_in(json::Value value, uint64_t least) {
    if (!value || value.is(json::Kind::null)) return std::nullopt;
    const auto limit = value.unsigned_();
    // A value that is there must be good: 4294967296 is refused, not capped. `least` settles what
    // 0 means: with 1 it is malformed, with 0 it passes and the next line turns it into none.
    if (!limit || *limit < least || *limit > std::numeric_limits<uint32_t>::max()) return malformed();
    return *limit ? std::optional(static_cast<uint32_t>(*limit)) : std::nullopt;
}

Result<std::map<std::string, bool, std::less<>>> read_modalities(std::string text) {
    const auto document = json::Document::parse(std::move(text));
    const json::Value models = TRY(array_of(document, "models"));
    std::map<std::string, bool, std::less<>> sees;
    for (json::Value model : models.items()) {
        // One bad id spoils the whole map, and then no Grok model counts as seeing images.
        if (!is_subscription_model(model["id"].text())) return malformed();
        // Of two entries with one id the first counts, but the words of the second must be well
        // formed too, as they are read before the insertion.
        sees.try_emplace(std::string(model["id"].text()),
                         TRY(has_word_in(model["input_modalities"], "image")));
    }
    return sees;
}

Result<ModelInfo> read_grok_model(json::Value model) {
    const auto reasons = model["supports_reasoning_effort"].boolean();
    if (!is_subscription_model(model["model"].text()) || !reasons) return malformed();
    ModelInfo info{.id = std::string(model["model"].text())};
    // The array must be there even for a model without reasoning, which then brings an empty one.
    info.efforts = TRY(levels_of(model["reasoning_efforts"], "value"));
    // Sorting puts equal levels side by side, so adjacent_find sees each duplicate. It is done on
    // a copy because info.efforts keeps the order of the service.
    std::vector<Effort> sorted = info.efforts;
    std::ranges::sort(sorted);
    // The flag and the levels must agree: true with an empty list makes both sides true and is
    // malformed, and so is false with levels in it.
    if (std::ranges::adjacent_find(sorted) != sorted.end() || *reasons == info.efforts.empty())
        return malformed();
    // Passing 1 refuses a window of 0 and the next check refuses a missing one. The output limit
    // below may be absent.
    info.context_window = TRY(limit_in(model["context_window"], 1));
    if (!info.context_window) return malformed();
    info.max_output_tokens = TRY(limit_in(model["max_completion_tokens"], 1));
    // The same for each Grok model, whatever its entry says. vision is left to
    // parse_grok_models(), which holds the second list.
    info.tools = info.fast = true;
    info.ultrafast = false;
    return info;
}

// More lenient than the reader for Grok: the levels may be missing, and a context window of 0 or
// none at all stays unknown.
Result<ModelInfo> read_codex_model(json::Value model) {
    if (!is_subscription_model(model["slug"].text())) return malformed();
    ModelInfo info{.id = std::string(model["slug"].text())};
    if (json::Value levels = model["supported_reasoning_levels"])
        info.efforts = TRY(levels_of(levels, "effort"));
    info.context_window = TRY(limit_in(model["context_window"], 0));
    info.vision = TRY(has_word_in(model["input_modalities"], "image"));
    info.fast = TRY(has_word_in(model["additional_speed_tiers"], "fast"));
    info.tools = true;
    info.ultrafast = false;
    return info;
}

}  // namespace

Result<std::vector<ModelInfo>> parse_grok_models(std::string list, std::string modalities) {
    const auto document = json::Document::parse(std::move(list));
    const json::Value data = TRY(array_of(document, "data"));
    // Kept without TRY on purpose: when this list is unusable the models are still returned.
    auto sees = read_modalities(std::move(modalities));
    if (!sees) trace("provider", "which of Grok's models see images is not known: {}", sees.error().name);
    std::vector<ModelInfo> models;
    for (json::Value one : data.items()) {
        const std::string_view backend = one["api_backend"].text();
        // An entry that names no backend is a fault, while one with another backend is skipped
        // without a look at the rest of it.
        if (backend.empty()) return malformed();
        if (backend != "responses") continue;
        ModelInfo info = TRY(read_grok_model(one));
        const bool known = sees && sees->contains(info.id);
        // The lookup is reached only if the map exists and holds the id, so find() can't give
        // end() here.
        info.vision = known && sees->find(info.id)->second;
        models.push_back(std::move(info));
    }
    return models;
}

// An empty list fails at the end, and so does one in which the title model is hidden or not usable
// through the API.
Result<std::vector<ModelInfo>> parse_codex_models(std::string list) {
    const auto document = json::Document::parse(std::move(list));
    const json::Value listed = TRY(array_of(document, "models"));
    std::vector<ModelInfo> models;
    for (json::Value one : listed.items()) {
        const auto usable = one["supported_in_api"].boolean();
        // Both members must be present in skipped entries too; the rest of those is never read.
        if (one["visibility"].text().empty() || !usable) return malformed();
        if (*usable && one["visibility"].text() == "list") models.push_back(TRY(read_codex_model(one)));
    }
    // A list without the small model that titles are made with is not the account's.
    if (!contains(models, kCodexTitleModel, &ModelInfo::id)) return malformed();
    return models;
}

Result<std::vector<ModelInfo>> fetch_codex_models(const Secret& token, const std::string& account,
                                                  const Cancel& cancel) {
    std::string url = TRY(service_address(TestSwitch::codex_models_url, config::kChatGptOrigin,
                                          "/backend-api/codex/models", "InvalidE2EOpenAICodexEndpoint"));
    // A test's address is used as it stands and may already have a query, in which case another
    // "?" would be wrong.
    url.append(url.contains('?') ? "&" : "?").append("client_version=0.175.0");
    http::Headers headers{
        {"chatgpt-account-id", account}, {"originator", "zelk"}, {"accept", "application/json"}};
    // 4 << 20 is 4194304 bytes, four times what a Grok list may take.
    std::string list =
        TRY(get_list(url, std::move(headers), token, 4 << 20, Deadline::in_ms(30'000), cancel));
    return parse_codex_models(std::move(list));
}

Result<std::vector<ModelInfo>> fetch_grok_models(const Secret& token, const std::string& account,
                                                 const Cancel& cancel) {
    constexpr std::string_view kBad = "InvalidE2EXaiGrokEndpoint";
    constexpr size_t kMostBytes = 1 << 20;
    // Both addresses are settled before the first request, so a bad one fails with nothing sent.
    const std::string url =
        TRY(service_address(TestSwitch::grok_models_url, config::kGrokProxy, "/models", kBad));
    const std::string modalities_url = TRY(
        service_address(TestSwitch::grok_modalities_url, config::kXaiOrigin, "/v1/language-models", kBad));
    // Shared by both requests: if the first takes 20 s, the second has 10 s left.
    const Deadline deadline = Deadline::in_ms(30'000);
    std::string list = TRY(get_list(url,
                                    {{"accept", "application/json"},
                                     {"X-XAI-Token-Auth", "xai-grok-cli"},
                                     {"x-userid", account},
                                     {"x-grok-client-version", std::string(kGrokClientVersion)},
                                     {"x-grok-client-identifier", "zelk"}},
                                    token, kMostBytes, deadline, cancel));
    // Sent only once the main list has arrived, since this one is of no use alone.
    auto modalities =
        get_list(modalities_url, {{"accept", "application/json"}}, token, kMostBytes, deadline, cancel);
    // A cancel must end the call and not pass for a missing second list. Any other failure here is
    // tolerated, and the models come back without vision.
    if (!modalities && modalities.error() == "Cancelled") return fail("Cancelled");
    return parse_grok_models(std::move(list), modalities.value_or(""));
}

}  // namespace zelk::providers
