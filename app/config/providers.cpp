#include "app/config/providers.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "app/config/engine_files.h"
#include "base/error_words.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/config/write_settings.h"

namespace zelk::app {
namespace {

constexpr KnownProvider kKnown[] = {
    {"openrouter", "OpenRouter", "https://openrouter.ai/api/v1", "openrouter/auto"},
    {"anthropic", "Anthropic", "https://api.anthropic.com/v1", "claude-sonnet-5-6", true},
    {"gemini", "Google AI Studio", "https://generativelanguage.googleapis.com/v1beta/openai",
     "gemini-3.8-flash"},
    {"deepseek", "DeepSeek", "https://api.deepseek.com/v1", "deepseek-flash"},
    {"mistral", "Mistral", "https://api.mistral.ai/v1", "mistral-large-latest"},
    {"xai", "xAI", "https://api.x.ai/v1", ""},
    {"groq", "Groq", "https://api.groq.com/openai/v1", ""},
    {"cerebras", "Cerebras", "https://api.cerebras.ai/v1", ""},
    {"together", "Together", "https://api.together.xyz/v1", ""},
    {"fireworks", "Fireworks", "https://api.fireworks.ai/inference/v1", ""},
    {"moonshot", "Moonshot Kimi", "https://api.moonshot.ai/v1", ""},
    {"zai", "Z.ai GLM", "https://api.z.ai/api/paas/v4", "glm-5.4"},
    {"qwen", "Alibaba Qwen", "https://dashscope-intl.aliyuncs.com/compatible-mode/v1", "qwen4-max"},
    {"minimax", "MiniMax", "https://api.minimax.io/v1", "MiniMax-M4"},
    {"perplexity", "Perplexity", "https://api.perplexity.ai", "sonar-pro"},
    {"ollama-local", "Ollama", "http://127.0.0.1:11434/v1", "", false, false},
    {"lmstudio", "LM Studio", "http://127.0.0.1:1234/v1", "", false, false},
    {"llama-cpp", "llama.cpp", "http://127.0.0.1:9931/v1", "", false, false},
    {"vllm", "vLLM", "http://127.0.0.1:8000/v1", "", false, false},
    {"jan", "Jan", "http://127.0.0.1:1337/v1", "", false, false},
};

// What its models can do, where the provider doesn't say.
struct Abilities {
    std::string_view id;
    int context, output;
    bool vision;
    std::string_view efforts;  // words for the "reasoning_effort" of a request
};
constexpr Abilities kAbilities[] = {{"xai", 256000, 16384, true, "low medium high"},
                                    {"gemini", 1000000, 65536, true, "low medium high"},
                                    {"openrouter", 128000, 16384, true, "low medium high xhigh"},
                                    {"qwen", 131072, 16384, true, "low medium high"},
                                    {"moonshot", 131072, 16384, true, "low medium high"},
                                    {"lmstudio", 131072, 8192, true, "low medium high"},
                                    {"ollama-local", 131072, 8192, true, "low medium high"},
                                    {"deepseek", 131072, 8192, false, ""},
                                    {"anthropic", 200000, 64000, true, "low medium high xhigh max"}};

void write_abilities(json::Writer& out, const NewProvider& provider) {
    Abilities does{"", 128000, 8192, false, ""};
    if (provider.messages) does = {"", 200000, 16384, true, ""};
    if (auto known = std::ranges::find(kAbilities, provider.id, &Abilities::id);
        known != std::end(kAbilities))
        does = *known;
    out.begin_object();
    out.key("context_window").value(does.context);
    out.key("max_output_tokens").value(does.output);
    out.key("supports_tool_use").value(true);
    out.key("supports_vision").value(does.vision);
    if (!does.efforts.empty()) {
        out.key("reasoning_efforts").begin_object();
        for (std::string_view effort : split(does.efforts, ' ')) {
            out.key(effort).begin_object();
            if (provider.messages) {
                out.key("thinking").begin_object();
                out.key("type").value("adaptive");
                out.key("display").value("summarized");
                out.end_object();
                out.key("output_config").begin_object();
                out.key("effort").value(effort);
                out.end_object();
            } else {
                out.key("reasoning_effort").value(effort);
            }
            out.end_object();
        }
        out.end_object();
    }
    out.end_object();
}

// A copy that packs itself up lies elsewhere at each start.
std::string own_program_path() {
    if (const char* packed = std::getenv("APPIMAGE"); packed && *packed) return packed;
    char path[4096];
    ssize_t size = readlink("/proc/self/exe", path, sizeof path);
    return size > 0 ? std::string(path, static_cast<size_t>(size)) : "zelk";
}

std::string connection_json(const NewProvider& provider) {
    std::string json;
    json::Writer out(json);
    out.begin_object();
    out.key("protocol").value(provider.messages ? "anthropic-messages" : "openai-chat-completions");
    out.key("base_url").value(trim(provider.base_url));
    out.key("auth").begin_object();
    if (provider.key.empty()) {
        out.key("type").value("none");
    } else {  // the engine asks this program for the key that it keeps
        out.key("type").value("command");
        out.key("command").begin_array();
        out.value(own_program_path());
        out.value("provider-key");
        out.value(provider.id);
        out.end_array();
    }
    out.end_object();
    out.key("fetch_models").value(true);
    out.key("model_defaults");
    write_abilities(out, provider);
    if (!provider.messages) out.key("tool_choice_mode").value("send");
    out.end_object();
    return json;
}

Result<void> save(const config::ConnectionChange& change) {
    auto written = config::write_settings(change);
    if (written) return {};
    return fail(written.error().name,
                "The settings could not be saved: " + error_reason(written.error().name));
}

}  // namespace

std::span<const KnownProvider> known_providers() { return kKnown; }

std::vector<ConfiguredProvider> configured_providers() {
    std::vector<ConfiguredProvider> found;
    const json::Document settings = read_engine_settings(), keys = read_provider_keys();
    for (auto [id, entry] : settings["providers"].members()) {
        ConfiguredProvider provider{.id = std::string(id), .label = std::string(id)};
        if (auto known = std::ranges::find(kKnown, id, &KnownProvider::id); known != std::end(kKnown))
            provider.label = known->label;
        provider.base_url = entry["base_url"].text();
        provider.model = settings["models"][id].text();
        if (std::string_view key = keys[id].text(); !key.empty())
            provider.key_hint = "…" + std::string(utf8_suffix(key, 4));
        provider.chosen = settings["provider"].text() == id;
        found.push_back(std::move(provider));
    }
    return found;
}

bool has_provider() {
    const char* key = std::getenv("SORVANE_API_KEY");
    return (key && *key) || read_engine_settings()["providers"].size() > 0;
}

Result<void> add_provider(const NewProvider& provider) {
    NewProvider known = provider;
    known.id = trim(provider.id);
    known.key = trim(provider.key);
    auto good = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '.' ||
               c == '-' || c == '_';
    };
    if (known.id.empty() || known.id.size() > 40 || !std::ranges::all_of(known.id, good) ||
        std::string_view("._-").contains(known.id[0]))
        return fail("InvalidProviderId", "Use letters, numbers, dot, dash or underscore for the name");
    std::string_view url = trim(known.base_url);
    if (!url.starts_with("http://") && !url.starts_with("https://"))
        return fail("InvalidBaseUrl", "The base URL must start with http:// or https://");
    if (!known.key.empty()) TRY(store_provider_key(known.id, known.key));
    return save({.id = known.id,
                 .connection = connection_json(known),
                 .model = std::string(trim(known.model)),
                 .choose = true});
}

Result<void> remove_provider(std::string_view id) {
    TRY(save({.id = std::string(id)}));
    return remove_provider_key(id);
}

}  // namespace zelk::app
