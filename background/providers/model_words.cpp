#include "background/providers/model_words.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/letters.h"

namespace zelk::background {
namespace {

// Servers of others' models: there the maker says more than the host.
constexpr std::string_view kHosts[] = {
    "gateway",  "requesty",  "kilo",     "poe",         "nano-gpt",    "wandb",         "digitalocean",
    "scaleway", "ovhcloud",  "friendli", "featherless", "parasail",    "nvidia",        "hyperbolic",
    "vllm",     "llama-cpp", "jan",      "ollama",      "openrouter",  "together",      "fireworks",
    "groq",     "cerebras",  "lmstudio", "github",      "huggingface", "deepseek-proxy"};

struct Maker {
    std::string_view word;       // in the name of a provider or a model
    std::string_view icon = {};  // empty: the word itself
    bool first = false;          // the name begins with it
};
// The first that fits. "-": we carry none, though a later one would fit.
constexpr Maker kMakers[] = {{"llama-cpp", "-"},
                             {"llama.cpp", "-"},
                             {"volcengine", "-"},
                             {"byteplus", "bytedance"},
                             {"tencent"},
                             {"baidu"},
                             {"hyperbolic"},
                             {"upstage"},
                             {"replicate"},
                             {"cloudflare"},
                             {"bytedance"},
                             {"alibaba", "-"},
                             {"ai21"},
                             {"siliconflow", "siliconcloud"},
                             {"baseten", "-"},
                             {"chutes", "-"},
                             {"novita"},
                             {"venice", "-"},
                             {"inception"},
                             {"codex", "openai"},
                             {"chatgpt", "openai"},
                             {"openai"},
                             {"gpt", "openai", true},
                             {"o3", "openai", true},
                             {"o4", "openai", true},
                             {"grok"},
                             {"xai", "grok"},
                             {"claude"},
                             {"anthropic", "claude"},
                             {"gemini"},
                             {"google", "gemini"},
                             {"deepseek"},
                             {"ollama"},
                             {"openrouter"},
                             {"qwen"},
                             {"llama", "meta"},
                             {"meta"},
                             {"mistral"},
                             {"codestral", "mistral"},
                             {"groq"},
                             {"opencode", "-"},
                             {"kimi"},
                             {"moonshot", "kimi"},
                             {"glm", "zai"},
                             {"zai"},
                             {"zhipu", "zai"},
                             {"cerebras"},
                             {"together"},
                             {"fireworks"},
                             {"copilot", "githubcopilot"},
                             {"github"},
                             {"lmstudio"},
                             {"lm-studio", "lmstudio"},
                             {"minimax"},
                             {"perplexity"},
                             {"sonar", "perplexity"},
                             {"cohere"},
                             {"command-", "cohere"},
                             {"huggingface"},
                             {"apple", "-"},
                             {"mimo", "xiaomimimo"},
                             {"xiaomi", "xiaomimimo"},
                             {"nebius", "-"},
                             {"sambanova"},
                             {"deepinfra"},
                             {"nvidia"},
                             {"nemotron", "nvidia"}};

std::string icon_of(std::string_view name) {
    for (const Maker& maker : kMakers) {
        if (!(maker.first ? name.starts_with(maker.word) : name.contains(maker.word))) continue;
        if (maker.icon == "-") return {};
        return std::string("providers/").append(maker.icon.empty() ? maker.word : maker.icon);
    }
    return {};
}

std::string shown_word(std::string_view written) {
    constexpr std::pair<std::string_view, std::string_view> kWords[] = {
        {"ai", "AI"}, {"gpt", "GPT"}, {"glm", "GLM"}, {"openai", "OpenAI"}, {"deepseek", "DeepSeek"}};
    const std::string word = lower_letters(written);
    for (auto [own, shown] : kWords)
        if (word == own) return std::string(shown);
    const std::string_view size(word.data(), word.size() - 1);  // of "70b", "1.5b"
    const bool is_size = word.ends_with('b') && !size.empty() &&
                         std::ranges::all_of(size, [](char c) { return is_digit(c) || c == '.'; });
    if (is_size || is_one_of(word, {"r1", "v3", "o3", "o4"})) return upper_letters(word);
    if (is_digit(word[0])) return word;
    return capitalized(word);
}

}  // namespace

std::string model_display_name(std::string_view id) {
    std::string words(id.substr(id.rfind('/') + 1)), shown;
    for (char& c : words)
        if (c == '_' || c == ':' || c == ' ') c = '-';
    for (std::string_view piece : split(words, '-')) {
        if (piece.empty()) continue;
        const bool joined = is_digit(piece[0]) && (shown == "GPT" || shown.ends_with(" GPT"));
        if (!shown.empty()) shown += joined ? '-' : ' ';
        shown += shown_word(piece);
    }
    return shown;
}

std::string shown_model_name(std::string_view name) {
    return name.contains(' ') ? std::string(name) : model_display_name(name);
}

std::string maker_icon(std::string_view provider, std::string_view model) {
    const std::string server = lower_letters(provider), name = lower_letters(model);
    const bool is_host =
        std::ranges::any_of(kHosts, [&](std::string_view host) { return server.contains(host); });
    std::string icon = icon_of(is_host ? name : server);
    return icon.empty() ? icon_of(is_host ? server : name) : icon;
}

}  // namespace zelk::background
