/*
 * Tells facts about a model from the text of its id: context window, maker, whether it is recent
 * and which cache marks it takes. Two readers turn the text after a family name into a version,
 * which the public functions compare with fixed limits. A version that can't be read is an empty
 * optional, which compares as less than any version, so such a model counts as old.
 */
#include "engine/providers/model_rules.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/number.h"

namespace zelk::providers {
namespace {

// Capitals don't count as part of a word, so ids must be in small letters before they are
// searched.
bool is_word(char c) { return is_digit(c) || (c >= 'a' && c <= 'z'); }

}  // namespace

bool has_word(std::string_view lower, std::string_view word) {
    // Goes on one character after a miss, so a hit inside a word doesn't hide a later one: in
    // "foo3-o3" the first "o3" fails and the second counts.
    for (size_t at = lower.find(word); at != lower.npos; at = lower.find(word, at + 1)) {
        size_t end = at + word.size();
        if ((at == 0 || !is_word(lower[at - 1])) && (end == lower.size() || !is_word(lower[end])))
            return true;
    }
    return false;
}

bool has_numbered_name(std::string_view lower, std::string_view name, uint32_t least) {
    for (size_t at = lower.find(name); at != lower.npos; at = lower.find(name, at + 1)) {
        std::string_view rest = lower.substr(at + name.size());
        // Counted before `take_number` moves `rest` on. Digits without a number then mean one that
        // doesn't fit, while no digits at all is no match.
        size_t digits = std::min(rest.find_first_not_of("0123456789"), rest.size());
        auto number = take_number<uint32_t>(rest);
        if (digits > 0 && (!number || *number >= least)) return true;  // too long to read: surely greater
    }
    return false;
}

namespace {

// "5.6-luna": 5.6.
std::optional<ModelVersion> dotted_version(std::string_view text) {
    auto major = take_number<uint32_t>(text);
    if (!major) return {};
    if (!text.starts_with('.')) return ModelVersion{*major, 0};
    text.remove_prefix(1);
    auto minor = take_number<uint32_t>(text);
    // "5" is 5.0, but a dot without a number after it makes the version unreadable.
    if (!minor) return {};
    return ModelVersion{*major, *minor};
}

// As it follows "claude-": "opus-4-6" and "4.6" are 4.6, "sonnet-4-20250929" is 4.0.
std::optional<ModelVersion> dashed_version(std::string_view text) {
    auto parts = split(text, '-');
    auto first = std::ranges::find_if(
        parts, [](std::string_view part) { return !part.empty() && is_digit(part.front()); });
    if (first == parts.end()) return {};
    // A part such as "4.6" holds its whole version; one of digits only, as in "opus-4-6", may have
    // the minor number in the next part.
    if (!std::ranges::all_of(*first, is_digit)) return dotted_version(*first);
    auto major = take_number<uint32_t>(*first);
    if (!major) return {};
    if (++first == parts.end()) return ModelVersion{*major, 0};
    size_t digits = std::min(first->find_first_not_of("0123456789"), first->size());
    if (digits == 0 || digits > 2) return ModelVersion{*major, 0};  // a date is no version
    // One or two digits fit in any case, so the result can be read without a test.
    return ModelVersion{*major, *take_number<uint32_t>(*first)};
}

bool has_long_window(std::string_view id) {
    for (std::string_view family :
         {"anthropic/claude-opus-", "anthropic/claude-sonnet-", "anthropic/claude-fable-"}) {
        // The version must follow the family directly, so ids with a word there, or with the
        // version before the family, get the shorter window.
        if (!id.starts_with(family) || id.size() == family.size() || !is_digit(id[family.size()])) continue;
        return dashed_version(id.substr(family.size())) >= ModelVersion{4, 6};
    }
    return false;
}

}  // namespace

std::optional<uint32_t> context_window_of(std::string_view id) {
    if (id.starts_with("anthropic/")) return has_long_window(id) ? 1'000'000 : 200'000;
    if (id.starts_with("openai/")) {
        std::string lower = lower_ascii(id);
        // Asked before the o-names, so a GPT from 5 on keeps its larger window. "gpt-4o" reads as
        // 4 and ends up at 128,000.
        if (has_numbered_name(lower, "gpt-", 5)) return 256'000;
        if (has_word(lower, "o3") || has_word(lower, "o4") || has_word(lower, "o1")) return 200'000;
        return 128'000;
    }
    if (id.starts_with("xai/")) return 131'072;
    if (id.starts_with("google/")) return 1'000'000;
    // Empty for other makers, and for ids without a maker.
    return {};
}

bool is_recent_claude_or_gpt(std::string_view id) {
    // Cuts off only the maker, so "anthropic/claude-opus-4.6" and "claude-opus-4.6" take the same
    // path below.
    for (std::string_view maker : {"anthropic/claude-", "openai/gpt-"})
        if (id.starts_with(maker)) id.remove_prefix(maker.find('/') + 1);
    if (id.starts_with("claude-")) return dashed_version(id.substr(7)) >= ModelVersion{4, 6};
    if (!id.starts_with("gpt-")) return false;
    auto version = dotted_version(id.substr(4));
    // Only the major number counts: 5.6 is not recent, 6 is.
    return version && version->major > 5;
}

bool is_gpt_after_5(std::string_view id) {
    return id.starts_with("openai/gpt-") && is_recent_claude_or_gpt(id);
}

bool is_anthropic_or_openai_model(std::string_view id) {
    std::string lower = lower_ascii(id);
    if (lower.starts_with("anthropic/") || lower.starts_with("openai/")) return true;
    // Without a slash `rfind` gives npos, and adding 1 wraps to 0, so the whole id is the name.
    std::string_view name = std::string_view(lower).substr(lower.rfind('/') + 1);
    if (name.contains("anthropic.")) return true;
    for (std::string_view start : {"claude", "gpt-", "chatgpt-", "codex-"})
        if (name.starts_with(start)) return true;
    return name.size() > 1 && name[0] == 'o' && is_digit(name[1]);
}

bool is_subscription_model(std::string_view id) {
    // As unsigned, bytes from 128 on pass; where char is signed they would be negative and be
    // refused as control bytes.
    return !id.empty() && id.size() <= 1024 &&
           std::ranges::none_of(id, [](unsigned char c) { return c <= ' ' || c == 127; });
}

CacheMarks cache_marks_of(std::string_view id) {
    if (id.starts_with("anthropic/")) return CacheMarks::anthropic;
    // 11 is the length of "openai/gpt-". "5.6-luna" reads as 5.6 and takes marks, 5.5 doesn't.
    if (id.starts_with("openai/gpt-") && dotted_version(id.substr(11)) >= ModelVersion{5, 6})
        return CacheMarks::openai;
    for (std::string_view bedrock :
         {"amazon/nova-micro", "amazon/nova-lite", "amazon/nova-pro", "amazon/nova-2-lite"})
        if (id == bedrock) return CacheMarks::bedrock;
    return CacheMarks::none;
}

}  // namespace zelk::providers
