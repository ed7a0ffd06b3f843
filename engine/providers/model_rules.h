#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

// What a model's id alone tells about it. Ids read "anthropic/claude-opus-4.6" at the gateway, and without
// the maker elsewhere.
namespace zelk::providers {

struct ModelVersion {
    uint32_t major{}, minor{};
    auto operator<=>(const ModelVersion&) const = default;
};

// In an id in small letters: "o3" as a word of its own; "gpt-" with a number from `least` on.
bool has_word(std::string_view lower_id, std::string_view word);
bool has_numbered_name(std::string_view lower_id, std::string_view name, uint32_t least);

std::optional<uint32_t> context_window_of(std::string_view gateway_id);
bool is_recent_claude_or_gpt(std::string_view id);  // Claude from 4.6 on, GPT after 5
bool is_gpt_after_5(std::string_view gateway_id);
bool is_anthropic_or_openai_model(std::string_view id);

// 1 to 1024 bytes, none of them a blank or a control byte.
bool is_subscription_model(std::string_view id);

// In which form the model takes marks in a prompt up to which it may be cached.
enum class CacheMarks { none, anthropic, openai, bedrock };
CacheMarks cache_marks_of(std::string_view gateway_id);

}  // namespace zelk::providers
