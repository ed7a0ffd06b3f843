#include "background/providers/model_abilities.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "base/text/cut.h"

namespace zelk::background {
namespace {

// How a request asks for an effort.
enum class Ask { never, by_name, thinking, thinking_tokens, adaptive };

struct Abilities {
    std::string_view id;  // a provider's, or a model's
    int context, output;
    bool vision;
    Ask ask = Ask::never;
    std::string_view efforts = "low medium high";
};

constexpr std::string_view kFour = "low medium high xhigh", kAll = "low medium high xhigh max",
                           kWithoutExtra = "low medium high max";

constexpr Abilities kProviders[] = {
    {"xai", 256'000, 16'384, true, Ask::by_name},
    {"gemini", 1'000'000, 65'536, true, Ask::by_name},
    {"openai", 128'000, 16'384, true, Ask::by_name, kFour},
    {"copilot", 128'000, 16'384, true, Ask::by_name, kFour},
    {"openrouter", 128'000, 16'384, true, Ask::by_name, kFour},
    {"qwen", 131'072, 16'384, true, Ask::by_name},
    {"moonshot", 131'072, 16'384, true, Ask::by_name},
    {"kimi-code", 131'072, 16'384, true, Ask::by_name},
    {"lmstudio", 131'072, 8'192, true, Ask::by_name},
    {"ollama-local", 131'072, 8'192, true, Ask::by_name},
    {"ollama-cloud", 131'072, 8'192, true, Ask::by_name},
    {"deepseek", 131'072, 8'192, false, Ask::thinking},
    {"anthropic", 200'000, 64'000, true, Ask::adaptive, kAll},
};
constexpr Abilities kMessages{"", 200'000, 16'384, true, Ask::thinking_tokens, kWithoutExtra};
constexpr Abilities kDeepSeek[] = {
    {"deepseek-flash", 1'000'000, 65'536, false, Ask::thinking},
    {"deepseek-v4-pro", 1'000'000, 65'536, false, Ask::thinking},
    {"deepseek-chat", 131'072, 8'192, false, Ask::thinking},
    {"deepseek-reasoner", 131'072, 65'536, false, Ask::thinking},
};
constexpr Abilities kAnthropic[] = {
    {"claude-fable-5-2", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-opus-5-6", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-opus-5-5", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-opus-5", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-opus-4-8", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-opus-4-7", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-sonnet-5-6", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-sonnet-5-5", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-sonnet-5", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-haiku-5-5", 1'000'000, 64'000, true, Ask::adaptive, kAll},
    {"claude-opus-4-6", 1'000'000, 64'000, true, Ask::adaptive, kWithoutExtra},
    {"claude-sonnet-4-6", 1'000'000, 64'000, true, Ask::adaptive, kWithoutExtra},
    {"claude-haiku-4-5", 200'000, 64'000, true, Ask::thinking_tokens, kWithoutExtra},
    {"claude-haiku-4-5-20251001", 200'000, 64'000, true, Ask::thinking_tokens, kWithoutExtra},
};

constexpr Abilities kAgentProgram{"", 200'000, 16'384, true, Ask::by_name, kFour};
constexpr Abilities kOthers{"", 128'000, 8'192, false};

const Abilities& abilities_of(std::string_view provider, std::string_view protocol) {
    auto known = std::ranges::find(kProviders, provider, &Abilities::id);
    if (known != std::end(kProviders)) return *known;
    if (protocol == "anthropic-messages") return kMessages;
    return provider == "claude-code" || provider == "antigravity" ? kAgentProgram : kOthers;
}

void write_thinking(json::Writer& out, Ask ask, std::string_view effort) {
    out.key("thinking").begin_object();
    out.key("type").value(ask == Ask::adaptive ? "adaptive" : "enabled");
    if (ask == Ask::adaptive) out.key("display").value("summarized");
    if (ask == Ask::thinking_tokens)
        out.key("budget_tokens")
            .value(effort == "low"      ? 2'048
                   : effort == "medium" ? 8'192
                   : effort == "high"   ? 16'384
                                        : 32'768);
    out.end_object();
}

void write(json::Writer& out, const Abilities& does) {
    out.begin_object();
    out.key("context_window").value(does.context);
    out.key("max_output_tokens").value(does.output);
    out.key("supports_tool_use").value(true);
    out.key("supports_vision").value(does.vision);
    if (does.ask != Ask::never) {
        out.key("reasoning_efforts").begin_object();
        for (std::string_view effort : split(does.efforts, ' ')) {
            out.key(effort).begin_object();
            if (does.ask == Ask::by_name) {
                out.key("reasoning_effort").value(effort);
            } else {
                write_thinking(out, does.ask, effort);
            }
            if (does.ask == Ask::adaptive) {
                out.key("output_config").begin_object();
                out.key("effort").value(effort);
                out.end_object();
            }
            out.end_object();
        }
        out.end_object();
    }
    out.end_object();
}

}  // namespace

void write_model_abilities(json::Writer& out, std::string_view provider, std::string_view protocol,
                           std::string_view chosen) {
    const Abilities& usual = abilities_of(provider, protocol);
    out.key("model_defaults");
    write(out, usual);
    std::span<const Abilities> models;
    if (provider == "deepseek") models = kDeepSeek;
    if (provider == "anthropic") models = kAnthropic;
    const bool adds = !chosen.empty() && std::ranges::find(models, chosen, &Abilities::id) == models.end();
    if (models.empty() && !adds) return;
    out.key("model_metadata").begin_object();
    for (const Abilities& model : models) {
        out.key(model.id);
        write(out, model);
    }
    if (adds) {
        out.key(chosen);
        write(out, usual);
    }
    out.end_object();
}

}  // namespace zelk::background
