/*
 * Describes Gemini models, from a fixed table and from the list that Google returns for a key, and
 * checks reasoning efforts against that table. For the list, fetch_google_models gets page after
 * page under one deadline, read_model drops what can't chat and turns the rest into ModelInfo, and
 * the result is sorted by the table's order. A model found in the table takes its limits and
 * abilities from there, whatever the list says. The table is constant and nothing is cached, so
 * each call to fetch_google_models asks again.
 */
#include "engine/providers/direct/google_models.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <limits>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/providers/direct/service_address.h"

namespace zelk::providers {
namespace {

// Given to each known model, and to a listed one whose own limit is missing or zero.
constexpr uint32_t kInputLimit = 1'048'576, kOutputLimit = 65'536;
// The table below refers to these words by position, so a change of order changes what the models
// offer.
constexpr std::array<std::string_view, 5> kLevels{"minimal", "low", "medium", "high", "xhigh"};

// other_id is a second id for the same model and may be empty. Both level bounds are positions in
// kLevels and are inclusive: 1 to 3 means low, medium and high.
struct KnownModel {
    std::string_view id, other_id, name;
    size_t first_level, last_level;
};
// In the order in which they are offered.
constexpr KnownModel kKnown[] = {
    {"gemini-4-hydrogen", {}, "Gemini 4 Hydrogen", 1, 4},
    {"gemini-4-neon", {}, "Gemini 4 Neon", 1, 4},
    {"gemini-4-carbon", {}, "Gemini 4 Carbon", 1, 3},
    {"gemini-3.5-flash-lite", "gemini-flash-lite-latest", "Gemini 3.5 Flash-Lite", 0, 3}};

const KnownModel* find_known(std::string_view id) {
    // Most entries have an empty other_id. Without the check for an empty id, such an id would
    // match the first of them.
    const KnownModel* found = std::ranges::find_if(
        kKnown, [&](const KnownModel& one) { return id == one.id || (!id.empty() && id == one.other_id); });
    return found == std::end(kKnown) ? nullptr : found;
}

// Keeps the id that was asked for, so a model found by its other_id goes on being addressed by
// that one.
ModelInfo describe_known(const KnownModel& known, std::string_view id) {
    ModelInfo info{.id = std::string(id),
                   .name = std::string(known.name),
                   .context_window = kInputLimit,
                   .max_output_tokens = kOutputLimit};
    for (size_t level = known.first_level; level <= known.last_level; ++level)
        info.efforts.emplace_back(kLevels[level]);
    info.tools = info.vision = true;
    info.fast = info.ultrafast = false;
    return info;
}

// ---- the list that a key gets

bool is_chat_model(std::string_view id) {
    // These words rule a model out wherever they stand in its id, not only at the end.
    constexpr std::array kOthers{"-tts",          "-image",      "nano-banana",  "lyria",        "transcribe",
                                 "embedding",     "-live",       "native-audio", "computer-use", "robotics",
                                 "deep-research", "antigravity", "genie"};
    return !id.empty() && id.size() <= 1024 && !id.starts_with("gemini-2.5-") &&
           std::ranges::all_of(
               id, [](char c) { return is_lower(c) || is_digit(c) || c == '-' || c == '.' || c == '_'; }) &&
           std::ranges::none_of(kOthers, [&](const char* word) { return id.contains(word); });
}

// Gives an empty string for a name that is too long or has a byte outside printable ASCII, so "é"
// rejects the whole name. read_model then falls back to the table's name or the id.
std::string usable_name(std::string_view name) {
    name = trim(name, " ");
    const bool usable =
        name.size() <= 128 && std::ranges::all_of(name, [](char c) { return c >= 32 && c <= 126; });
    return std::string(usable ? name : std::string_view());
}

// Zero counts as not given. Larger values are capped before the cast: 5'000'000'000 becomes
// 4'294'967'295, where a bare cast would wrap to 705'032'704.
uint32_t limit_of(json::Value value, uint32_t usual) {
    const uint64_t limit = value.unsigned_().value_or(0);
    return limit ? static_cast<uint32_t>(std::min<uint64_t>(limit, std::numeric_limits<uint32_t>::max()))
                 : usual;
}

std::optional<ModelInfo> read_model(json::Value model) {
    constexpr std::string_view kStart = "models/";
    std::string_view id = model["name"].text();
    bool writes = false;
    for (json::Value method : model["supportedGenerationMethods"].items())
        writes |= method.text() == "generateContent";
    // The prefix must be checked before substr, which throws when the text is shorter than the
    // offset.
    if (!writes || !id.starts_with(kStart) || !is_chat_model(id.substr(kStart.size()))) return {};
    id.remove_prefix(kStart.size());
    std::string name = usable_name(model["displayName"].text());
    if (const KnownModel* known = find_known(id)) {
        ModelInfo info = describe_known(*known, id);
        // Under its main id a model keeps the table's name. Under other_id the list's name wins,
        // if it is usable.
        if (id != known->id && !name.empty()) info.name = std::move(name);
        return info;
    }
    ModelInfo info{.id = std::string(id), .name = name.empty() ? std::string(id) : std::move(name)};
    info.context_window = limit_of(model["inputTokenLimit"], kInputLimit);
    info.max_output_tokens = limit_of(model["outputTokenLimit"], kOutputLimit);
    // The list entry isn't asked about these, so an unknown model is taken to have tools but no
    // vision. It gets no efforts either.
    info.tools = true;
    info.vision = info.fast = info.ultrafast = false;
    return info;
}

Result<json::Document> fetch_page(const std::string& base, const std::string& token, const Secret& key,
                                  Deadline deadline, const Cancel& cancel) {
    constexpr size_t kMostBytes = 1 << 20;
    http::Request request;
    std::string url = base + "/v1beta/models?pageSize=1000";
    // The token is Google's text and goes into a query, where an unescaped "&" or "#" would change
    // the request.
    if (!token.empty()) url += "&pageToken=" + percent_encode(token);
    request.url = TRY(Url::parse(url));
    request.headers = {{"accept", "application/json"}, {"x-goog-api-key", std::string(key.reveal())}};
    // The caller passes the same deadline for each page, so a later page gets only the time that
    // is left.
    request.limits.total = deadline;
    request.limits.body_bytes = kMostBytes;
    auto response = http::Client::shared().send(request, cancel);
    if (!response && response.error().error == "BodyTooLarge") return fail("GoogleModelListTooLarge");
    if (!response) return std::unexpected(std::move(response).error().error);
    // Parsed before the status is looked at, because a refusal's body is read too. A body that
    // isn't JSON is an error in itself only with status 200.
    auto document = json::Document::parse(std::move(response->body));
    if (response->status == 200)
        return document && document->root().is(json::Kind::object) ? std::move(document)
                                                                   : fail("GoogleModelListMalformed");
    const std::string_view status =
        document ? document->root()["error"]["status"].text() : std::string_view();
    // Only a short word in capitals and underscores, such as PERMISSION_DENIED, gets into the
    // error. Anything else Google puts there is reported as "unknown".
    const bool plain = !status.empty() && status.size() <= 64 &&
                       std::ranges::all_of(status, [](char c) { return is_upper(c) || c == '_'; });
    return fail("GoogleModelListRefused",
                fmt::format("HTTP {} {}", response->status, plain ? status : std::string_view("unknown")));
}

size_t rank(const ModelInfo& model) {
    // With four entries this is 3, so unknown models share the rank of the last known one. Among
    // equals the order of Google's list decides.
    const size_t kLast = std::size(kKnown) - 1;  // with those that we don't know
    const KnownModel* known = find_known(model.id);
    return known ? std::min(static_cast<size_t>(known - kKnown), kLast) : kLast;
}

}  // namespace

std::vector<ModelInfo> known_google_models() {
    std::vector<ModelInfo> models;
    for (const KnownModel& known : kKnown) models.push_back(describe_known(known, known.id));
    return models;
}

// For an id outside the table only the id is filled in and the two speed flags are cleared; no
// limits are guessed, unlike in read_model.
ModelInfo google_model(std::string_view id) {
    if (const KnownModel* known = find_known(id)) return describe_known(*known, id);
    ModelInfo info{.id = std::string(id)};
    info.fast = info.ultrafast = false;
    return info;
}

// An empty optional inside a successful result means that no level is to be sent. Asking for
// "minimal" on gemini-4-neon fails, since its levels begin at low.
Result<std::optional<std::string_view>> thinking_level(std::string_view model,
                                                       const std::optional<Effort>& effort) {
    if (!effort || equal_ignoring_case(*effort, "auto") || equal_ignoring_case(*effort, "adaptive") ||
        equal_ignoring_case(*effort, "default"))
        return std::nullopt;
    const std::vector<Effort> offered = google_model(model).efforts;
    // The view returned points into kLevels and not into effort or offered, so it outlives both.
    // The search finds its word because offered is filled from kLevels.
    if (contains(offered, *effort)) return *std::ranges::find(kLevels, *effort);
    std::string text = fmt::format("{} does not support reasoning effort \"{}\"; ", model, *effort);
    text +=
        offered.empty() ? "model has no known thinking levels" : "supported levels: " + join(offered, ", ");
    trace("gateway", "{}", text);
    return fail("UnsupportedGoogleThinkingLevel", std::move(text));
}

Result<std::string> gemini_base_url() {
    constexpr std::string_view kBad = "InvalidE2EGeminiBaseUrl";
    std::string base = TRY(service_address(TestSwitch::gemini_base_url, config::kGeminiOrigin, "", kBad));
    // fetch_page appends a path and a query to this address. After a "?" or "#" they would end up
    // in the wrong part of the URL.
    if (base.find_first_of("?#") != base.npos) return fail(kBad);
    return without_slashes(std::move(base));
}

Result<std::vector<ModelInfo>> fetch_google_models(const Secret& key, const Cancel& cancel) {
    constexpr int64_t kLimitMs = 5000;
    constexpr size_t kMostPages = 4, kMostModels = 512;
    const std::string base = TRY(gemini_base_url());
    const Deadline deadline = Deadline::in_ms(kLimitMs);
    std::vector<ModelInfo> models;
    std::string token;
    size_t read = 0, page = 0;
    do {
        // Four pages are fetched at most. A token for a fifth fails the whole call, and the models
        // read so far are dropped.
        if (page++ == kMostPages) return fail("GoogleModelListTooManyPages");
        const json::Document document = TRY(fetch_page(base, token, key, deadline, cancel));
        const json::Value listed = document.root()["models"];
        // Counts the entries as listed, including those that are filtered out or repeated. 512 in
        // all still pass, 513 don't.
        read += listed.size();
        if (read > kMostModels) return fail("GoogleModelListTooLarge");
        // When an id comes twice, the first entry stays.
        for (json::Value one : listed.items())
            if (auto model = read_model(one); model && !contains(models, model->id, &ModelInfo::id))
                models.push_back(std::move(*model));
        // Copied into a string that outlives the loop body, since the document it is read from
        // ends with this round.
        token = document.root()["nextPageToken"].text();
    } while (!token.empty());
    if (models.empty()) return fail("GoogleModelListEmpty");
    // Must be stable, or models of equal rank could lose the order in which Google listed them.
    std::ranges::stable_sort(models, {}, rank);
    return models;
}

}  // namespace zelk::providers
