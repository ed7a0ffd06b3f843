/*
 * Translates between the words that people write in settings and the values that the program works
 * with, and checks the form of names. The parsers return an empty optional for a text they don't
 * take and leave the error message to the caller, except parse_tool_placement_override, which says
 * what was wrong. Modes, credential sources, providers and channels go through word tables that
 * serve both directions. Nothing here keeps state; place_tool alone changes something, the
 * Settings it is given.
 */
#include "engine/config/words.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "engine/config/connection_checks.h"
#include "engine/conversation/tool_facts.h"
#include "engine/conversation/words.h"

namespace zelk::config {

namespace {

// also lists the signs allowed besides letters and digits. An empty text is no word, so callers
// may look at the first character once this has passed.
bool is_word(std::string_view text, size_t longest, std::string_view also) {
    return !text.empty() && text.size() <= longest && std::ranges::all_of(text, [&](char c) {
        return is_letter(c) || is_digit(c) || also.find(c) != also.npos;
    });
}
bool means_one_of(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return equal_ignoring_case(text, word); });
}

constexpr auto kModes = enum_words<PermissionMode>({{PermissionMode::ask, "ask"},
                                                    {PermissionMode::auto_, "auto"},
                                                    {PermissionMode::full_access, "full-access"}});
constexpr auto kCredentialSources =
    enum_words<CredentialSource>({{CredentialSource::brantel_oidc_token, "brantel_oidc_token"},
                                  {CredentialSource::sorvane_api_key, "sorvane_api_key"},
                                  {CredentialSource::zelk_login, "zelk_login"},
                                  {CredentialSource::stored_key, "stored_key"},
                                  {CredentialSource::chatgpt_subscription, "chatgpt_subscription"},
                                  {CredentialSource::grok_subscription, "grok_subscription"},
                                  {CredentialSource::gemini_api_key, "gemini_api_key"},
                                  {CredentialSource::google_subscription, "google_subscription"},
                                  {CredentialSource::host_managed, "host_managed"},
                                  {CredentialSource::configured, "configured"}});

}  // namespace

// The spellings here are taken as input only; "full-access" comes from the table, which is also
// what permission_mode_word writes back.
std::optional<PermissionMode> parse_permission_mode(std::string_view text) {
    if (means_one_of(text, {"full access", "yolo"})) return PermissionMode::full_access;
    return kModes.find(text, equal_ignoring_case);
}

std::string_view permission_mode_word(PermissionMode mode) { return kModes[mode]; }
std::string_view permission_mode_label(PermissionMode mode) {
    return mode == PermissionMode::full_access ? "full access" : kModes[mode];
}

// Three words mean auto and are stored as "auto" whatever their capitals. Another word is checked
// for its form alone and kept as typed, so an effort that no model knows passes here.
std::optional<Effort> parse_effort(std::string_view text) {
    if (means_one_of(text, {"auto", "adaptive", "default"})) return "auto";
    if (is_word(text, 64, "-._")) return Effort(text);
    return std::nullopt;
}

// The built-in words are tried first, so a connection with the name of a built-in provider can't
// be reached by that name.
std::optional<ProviderRef> parse_provider(std::string_view text) {
    if (auto kind = kProviderWords.find(text, equal_ignoring_case)) return ProviderRef{*kind, {}, {}};
    if (!check_connection_name(text)) return std::nullopt;
    return ProviderRef{ProviderKind::connection, std::string(text), {}};
}

std::string provider_word(const ProviderRef& provider) {
    if (provider.kind == ProviderKind::connection) return provider.connection;
    return std::string(kProviderWords[provider.kind]);
}

// An empty list passes. At most 8 slugs are taken, and each is searched for only among those
// before it, so a, b, a fails at the second a.
bool is_provider_order(const std::vector<std::string_view>& slugs) {
    if (slugs.size() > 8) return false;
    for (auto slug = slugs.begin(); slug != slugs.end(); ++slug)
        if (!is_word(*slug, 64, "-") || slug->front() == '-' || std::find(slugs.begin(), slug, *slug) != slug)
            return false;
    return true;
}

// Blank text is a valid empty order, but text with nothing except commas is refused. Stray commas
// between slugs are dropped: "a,,b" gives a and b.
std::optional<std::vector<std::string>> parse_provider_order(std::string_view text) {
    if (trim(text).empty()) return std::vector<std::string>{};
    std::vector<std::string_view> slugs;
    for (std::string_view piece : split(text, ','))
        if (piece = trim(piece); !piece.empty()) slugs.push_back(piece);
    if (slugs.empty() || !is_provider_order(slugs)) return std::nullopt;
    return std::vector<std::string>(slugs.begin(), slugs.end());
}

std::optional<CredentialSource> parse_credential_source(std::string_view text) {
    auto source = kCredentialSources.find(text);
    // An empty optional compares as less than any value, so an unknown word passes this test and
    // is returned empty below. The test catches host_managed and each enumerator after it, so a
    // source that people may name has to stand before it in the enum.
    if (source >= CredentialSource::host_managed)
        return std::nullopt;  // a host or a connection decides those
    return source;
}

std::string_view credential_source_word(CredentialSource source) { return kCredentialSources[source]; }

std::optional<Settings::Channel> parse_update_channel(std::string_view text) {
    return kChannelWords.find(text, equal_ignoring_case);
}

std::optional<bool> parse_switch(std::string_view text) {
    if (means_one_of(text, {"1", "on", "yes", "true"})) return true;
    if (means_one_of(text, {"0", "no", "off", "false"})) return false;
    return std::nullopt;
}

// Underscores may stand between digits, so 1_000 is 1000, but not at either end. A sign, a space
// or a point makes the text no count.
std::optional<uint64_t> parse_count(std::string_view text) {
    if (text.empty() || text.front() == '_' || text.back() == '_') return std::nullopt;
    std::string digits;
    for (char c : text) {
        if (is_digit(c))
            digits += c;
        else if (c != '_')
            return std::nullopt;
    }
    return read_number<uint64_t>(digits);
}

std::optional<int> parse_auto_compact_percent(std::string_view text) {
    auto percent = parse_count(text);
    if (!percent || *percent < 10 || *percent > 80) return std::nullopt;
    return int(*percent);
}

bool is_model_id(std::string_view text) { return check_model_id(text).has_value(); }

// The signs allowed would let . and .. through, so these two are refused by name; a slash fails in
// is_word.
bool is_sandbox_name(std::string_view text) {
    return is_word(text, 100, "-._") && text != "." && text != "..";
}
bool is_theme_name(std::string_view text) { return is_word(text, 64, "-._") && text != "." && text != ".."; }

// Looks at the text only, not at the disk: the path must be absolute, and a NUL inside would end
// it early for calls that take C strings.
bool is_directory_text(std::string_view text) {
    return !text.empty() && text.size() <= 4096 && text.front() == '/' && text.find('\0') == text.npos &&
           is_utf8(text);
}

std::vector<std::string> movable_tools() {
    std::vector<std::string> names;
    for (const ToolFacts& tool : tool_facts())
        if (tool.movable) names.emplace_back(tool.name);
    return names;
}

// A name that has no facts counts as not movable, so unknown tools are refused along with fixed
// ones.
bool is_movable_tool(std::string_view name) {
    const ToolFacts* tool = facts_of(name);
    return tool && tool->movable;
}

std::vector<std::string> first_tools_on_demand() {
    std::vector<std::string> names;
    for (const ToolFacts& tool : tool_facts())
        if (tool.on_demand) names.emplace_back(tool.name);
    return names;
}

// direct and toolbox mean the same as always and on_demand, and older_word lets a caller tell that
// they were used.
std::optional<ToolPlacement> parse_tool_placement(std::string_view word) {
    if (equal_ignoring_case(word, "always")) return ToolPlacement{};
    if (equal_ignoring_case(word, "on_demand")) return ToolPlacement{.on_demand = true};
    if (equal_ignoring_case(word, "direct")) return ToolPlacement{.older_word = true};
    if (equal_ignoring_case(word, "toolbox")) return ToolPlacement{.on_demand = true, .older_word = true};
    return std::nullopt;
}

// Splits at the first equals sign and trims both sides, so " x = always " works if x is a movable
// tool. A later equals sign stays in the word and makes it invalid.
Result<ToolPlacementOverride> parse_tool_placement_override(std::string_view text) {
    size_t equals = text.find('=');
    if (equals == text.npos) return fail("InvalidToolPlacementOverride");
    std::string_view tool = trim(text.substr(0, equals)), word = trim(text.substr(equals + 1));
    if (tool.empty() || word.empty()) return fail("InvalidToolPlacementOverride");
    if (!is_movable_tool(tool)) return fail("UnknownToolPlacementTool");
    auto placement = parse_tool_placement(word);
    if (!placement) return fail("InvalidToolPlacementValue");
    return ToolPlacementOverride{tool, *placement};
}

bool is_on_demand(const Settings& settings, std::string_view tool) {
    return contains(settings.tools_on_demand, tool);
}

// Erasing first keeps a tool from being listed twice. A tool placed on demand again therefore
// moves to the end of the list.
void place_tool(Settings& settings, std::string_view tool, bool on_demand) {
    std::erase(settings.tools_on_demand, tool);
    if (on_demand) settings.tools_on_demand.emplace_back(tool);
}

// Counts through the enumerators by number, so they must run from 0 without gaps and be as many as
// ContextLimits has entries.
std::optional<ContextLimitName> parse_context_limit_name(std::string_view text) {
    for (size_t i = 0; i < ContextLimits().size(); ++i)
        if (context_limit_word(ContextLimitName(i)) == text) return ContextLimitName(i);
    return std::nullopt;
}

// off and 0 are different results: off sets the flag, while 0 is a limit of zero bytes.
std::optional<ContextLimit> parse_context_limit(std::string_view text) {
    if (equal_ignoring_case(text, "off")) return ContextLimit{.off = true};
    auto bytes = parse_count(text);
    if (!bytes) return std::nullopt;
    return ContextLimit{.bytes = *bytes};
}

}  // namespace zelk::config
