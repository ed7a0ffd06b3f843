#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "engine/config/themes/colours.h"

// What a theme file says: one of ours, or the colour theme of a code editor.
namespace zelk::config::themes {

struct Finding {
    enum class Fault : uint8_t {
        not_json,
        not_an_object,
        bad_type,
        bad_name,
        colors_not_an_object,
        syntax_not_an_object,
        not_a_color,
        color_has_alpha,
        style_needs_color,
        bad_style_field,
        color_only,
        not_a_plain_color,
        unknown_key  // the only one that a theme may have
    } fault{};
    std::string key;  // "colors.tag.fg"; empty: the document itself
    std::optional<std::string> value;
    bool is_error() const { return fault != Fault::unknown_key; }
};
std::string_view fault_word(Finding::Fault fault);  // "bad_type", for programs
std::string_view fault_text(Finding::Fault fault);  // "must be …", for people

struct Findings {
    static constexpr size_t kMost = 200;

    std::vector<Finding> listed;
    size_t left_out{}, errors_left_out{};  // errors take the places of what is ignored

    void add(Finding::Fault fault, std::string key, std::optional<std::string> value = {});
    size_t errors() const;
    size_t warnings() const;
    std::string first_error() const;  // `colors.tag "#12" is not a color: …`, 200 bytes at most
};

struct ThemeFile {
    std::optional<Colours> colours;  // none: it has errors
    Findings findings;
};
// `name` is the theme's where the text gives none.
ThemeFile read_theme(std::string_view text, std::string_view name);

struct HexColour {
    Paint paint;
    uint8_t alpha = 255;
};
std::optional<HexColour> read_hex_colour(std::string_view text);  // "#RGB", "#RRGGBB" or "#RRGGBBAA"

// The colours of a code editor's theme, and whether the document is one.
bool is_editor_theme(const json::Value& root);
std::optional<Colours> read_editor_theme(const json::Value& root, Findings& findings);

}  // namespace zelk::config::themes
