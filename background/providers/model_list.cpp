#include "background/providers/model_list.h"

#include <algorithm>

#include "background/engine/engine_files.h"
#include "background/providers/providers.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/net/http_client.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/take_start.h"
#include "engine/config/agent_bridge.h"
#include "engine/config/provider_keys.h"
#include "engine/config/service.h"
#include "engine/config/write_settings.h"

namespace zelk::background {
namespace {

constexpr std::chrono::milliseconds kLongest{6'000}, kLongestCatalogue{8'000};
constexpr size_t kMostBytes = 16 << 20, kMostModels = 10'000, kLongestId = 256;
constexpr std::string_view kOllamaCatalogue = "https://ollama.com/api/tags";

// Parts of names that no chat model has.
constexpr std::string_view kOtherKinds[] = {"embed",   "-tts",       "tts-",       "-image",
                                            "whisper", "dall-e",     "moderation", "realtime",
                                            "audio",   "transcribe", "imagen",     "veo"};

bool answers_text(json::Value model) {
    const json::Value kinds = model["architecture"]["output_modalities"];
    if (!kinds.is(json::Kind::array)) return true;
    for (const json::Value kind : kinds.items())
        if (kind.text() == "text") return true;
    return false;
}

std::string_view id_of(json::Value model) {
    for (const char* name : {"id", "name", "model"})
        if (model[name].string()) {
            std::string_view id = model[name].text();
            take_start(id, "models/");
            return id;
        }
    return {};
}

// Nothing: there came no answer.
std::optional<http::Response> ask(std::string_view address, std::string_view key, bool messages,
                                  std::chrono::milliseconds longest, const Cancel& cancel) {
    auto url = Url::parse(address);
    if (!url) return {};
    http::Request request;
    request.url = *std::move(url);
    request.allow_address = config::bridge_rule(address);
    request.headers = {{"Accept", "application/json"}};
    request.limits.total = Deadline::in(longest);
    request.limits.body_bytes = kMostBytes;
    if (messages) request.headers.push_back({"anthropic-version", "2023-06-01"});
    if (!key.empty())
        request.headers.push_back(messages ? http::Header{"x-api-key", std::string(key)}
                                           : http::Header{"Authorization", "Bearer " + std::string(key)});
    auto answer = http::Client::shared().send(request, cancel);
    return answer ? std::optional(*std::move(answer)) : std::nullopt;
}

// Some call a wrong key a bad request. A 403 may mean only that it may not see the list.
bool refuses_key(const http::Response& answer) {
    return answer.status == 401 ||
           (answer.status == 400 && lower_ascii(answer.body).find("api key") != std::string::npos);
}

json::Document fetch(std::string_view address, std::string_view key, bool messages,
                     std::chrono::milliseconds longest, const Cancel& cancel) {
    auto answer = ask(address, key, messages, longest, cancel);
    if (!answer || !answer->ok()) return {};
    auto document = json::Document::parse(std::move(answer->body));
    return document ? *std::move(document) : json::Document();
}

bool by_messages(const ModelQuery& query) {
    return query.protocol == "anthropic-messages" ||
           query.base_url.contains(known_provider("anthropic")->base_url);
}

// Ollama's own servers are asked for a model by another name than the one they list.
std::string cloud_name(const std::string& id) { return id + (id.contains(':') ? "-cloud" : ":cloud"); }

}  // namespace

std::vector<std::string> model_ids(json::Value list) {
    const json::Value models = list["data"].is(json::Kind::array) ? list["data"] : list["models"];
    std::vector<std::string> ids;
    if (!models.is(json::Kind::array)) return ids;
    for (const json::Value model : models.items()) {
        const std::string_view id = id_of(model);
        // What can't be shown as it is, is no name of a model.
        if (id.empty() || id.size() > kLongestId || printable(id) != id || !answers_text(model)) continue;
        const std::string name = lower_ascii(id);
        if (std::ranges::any_of(kOtherKinds, [&](std::string_view part) { return name.contains(part); }))
            continue;
        if (ids.empty() || ids.back() != id) ids.emplace_back(id);
        if (ids.size() == kMostModels) break;
    }
    return ids;
}

ListedModels list_models(const ModelQuery& query, const Cancel& cancel) {
    ListedModels found;
    if (query.provider == "ollama-cloud") {
        const json::Document list = fetch(kOllamaCatalogue, "", false, kLongestCatalogue, cancel);
        found.ids = model_ids(list.root());
        std::ranges::transform(found.ids, found.ids.begin(), cloud_name);
        return found;
    }
    const std::string base = without_slashes(query.base_url);
    const auto url = Url::parse(base);
    found.is_local = url && (is_loopback_host(url->host) || url->host == "0.0.0.0");
    const json::Document list = fetch(base + "/models", query.key, by_messages(query), kLongest, cancel);
    found.ids = model_ids(list.root());
    if (!found.ids.empty() || !found.is_local) return found;
    std::string_view server = base;
    while (server.ends_with("/v1")) server.remove_suffix(3);
    const json::Document tags = fetch(std::string(server) + "/api/tags", "", false, kLongest, cancel);
    found.ids = model_ids(tags.root());
    return found;
}

static ModelQuery query_for(const std::string& id, json::Value settings) {
    const json::Value entry = settings["providers"][id];
    return {.provider = id,
            .protocol = std::string(entry["protocol"].text()),
            .base_url = std::string(entry["base_url"].text()),
            .key = {}};
}

config::KeyCheck try_key(std::string_view provider, std::string_view key, const Cancel& cancel) {
    using enum config::KeyCheck;
    const json::Document settings = read_engine_settings();
    ModelQuery query = query_for(std::string(provider), settings.root());
    if (provider == "gateway") {
        if (settings["gateway_endpoint"]) return accepted;  // one on this machine is never asked
        query.base_url = std::string(config::kGatewayOrigin) + "/coding-agent/v1";
    }
    // OpenRouter has a request for it; others list their models only for a key.
    const std::string address =
        without_slashes(query.base_url) + (provider == "openrouter" ? "/key" : "/models");
    const auto answer = ask(address, key, by_messages(query), kLongest, cancel);
    if (answer && refuses_key(*answer)) return refused;
    if (!answer || !answer->ok()) return unknown;
    const auto without = ask(address, "", by_messages(query), kLongest, cancel);
    return without && !without->ok() ? accepted : unknown;  // who answers everybody looks at no key
}

FirstModel choose_first_model(std::string_view provider, const Cancel& cancel) {
    const std::string id(provider);
    ModelQuery query;
    {
        const json::Document settings = read_engine_settings();
        if (!settings["providers"][id] || !trim(settings["models"][id].text()).empty())
            return FirstModel::had_one;
        query = query_for(id, settings.root());
    }
    if (const Secret key = config::stored_provider_key(id); key.reveal() != config::kSignedIn)
        query.key = key.reveal();
    const ListedModels models = list_models(query, cancel);
    if (models.ids.empty()) return FirstModel::none_listed;
    auto written = config::write_settings(config::FileChange{[&](json::Editor& file) -> Result<bool> {
        // Somebody may have chosen one meanwhile, or removed the provider.
        const json::Value entry = file.root()["providers"][id];
        if (cancel.requested() || !entry || !trim(file.root()["models"][id].text()).empty()) return false;
        const std::string model = models.ids.front(), abilities(entry["model_defaults"].raw());
        TRY(file.set({"models", id}, json::quoted(model)));
        // By this, tasks of other providers offer it, too.
        if (!abilities.empty()) TRY(file.set({"providers", id, "model_metadata", model}, abilities));
        if (!file.root()["providers"][id]["reviewer_model"] && !config::is_agent_bridge(query.base_url))
            TRY(file.set({"providers", id, "reviewer_model"}, json::quoted(model)));
        return true;
    }});
    return written ? FirstModel::chosen : FirstModel::none_listed;
}

}  // namespace zelk::background
