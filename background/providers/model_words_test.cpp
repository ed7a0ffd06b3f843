#include "background/providers/model_words.h"

#include <gtest/gtest.h>

namespace zelk::background {
namespace {

TEST(ModelWords, NameModelsAsPeopleDo) {
    for (auto [id, name] : {std::pair("openai/gpt-4o-mini", "GPT-4o Mini"),
                            {"deepseek-reasoner", "DeepSeek Reasoner"},
                            {"llama-3.1-70b-instruct", "Llama 3.1 70B Instruct"},
                            {"o3-mini", "O3 Mini"},
                            {"claude_opus:4", "Claude Opus 4"},
                            {"gpt4", "Gpt4"},
                            {"éclair", "Éclair"},
                            {"--", ""},
                            {"a/", ""}})
        EXPECT_EQ(model_display_name(id), name) << id;
}

TEST(ModelWords, ShowWhoMadeAModel) {
    struct Case {
        std::string_view provider, model, icon;
    };
    for (const Case& each :
         {Case{"openrouter", "anthropic/claude-sonnet-4", "claude"}, Case{"anthropic", "gpt-4", "claude"},
          Case{"OLLAMA", "qwen3", "qwen"}, Case{"copilot", "", "githubcopilot"}, Case{"llama-cpp", "", ""},
          Case{"mine", "o3-mini", "openai"}, Case{"mine", "pro3", ""}})
        EXPECT_EQ(maker_icon(each.provider, each.model),
                  each.icon.empty() ? "" : "providers/" + std::string(each.icon))
            << each.provider << " " << each.model;
}

}  // namespace
}  // namespace zelk::background
