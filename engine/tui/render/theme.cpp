#include "engine/tui/render/theme.h"

#include <algorithm>
#include <charconv>
#include <iterator>

namespace zelk::tui {
namespace {

constexpr ThemeName kNames[] = {
    {"didiv", "grays and teal, only colors from the Didiv palette"},
    {"breadbin", "light blue and lavender, like an 8-bit home computer"},
    {"dotmatrix", "olive greens, like a handheld game screen"},
    {"beige", "cream, brown, and olive, like a beige PC"},
};

// One look in words: a colour of the terminal's 256 or "#RRGGBB", "bold", "italic", "inverse", and "bg"
// before the colour of the background.
using Looks = std::string_view[11];
enum Column { own_dark, own_light, off, first_named };  // then a dark and a light one for each of kNames

struct Row {
    Style Theme::* style;
    Looks looks;
};
constexpr Row kRows[] = {
    {&Theme::link,
     {"75", "25", "4", "#52A8FF", "#0068D6", "#92C7D5", "#2D606D", "#A9CB2D", "#4E6100", "#88C7EB",
      "#2B6A8A"}},
    {&Theme::code,
     {"255", "235", "6", "#A1A1A1", "#4C4C4C", "#ACACAC", "#68677A", "#A9AF9B", "#686A64", "#BAB09C",
      "#746B58"}},
    {&Theme::dim,
     {"245", "247", "8", "#A1A1A1", "#7D7D7D", "#A5A5A5", "#737285", "#9FA692", "#73766F", "#ADA490",
      "#918875"}},
    {&Theme::hint,
     {"255", "235", "", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {&Theme::statusline,
     {"245", "241", "8", "#A1A1A1", "#7D7D7D", "#ACACAC", "#68677A", "#A9AF9B", "#686A64", "#BAB09C",
      "#746B58"}},
    {&Theme::border,
     {"240", "250", "8", "#878787", "#A8A8A8", "#828296", "#A8A9BE", "#748373", "#A0B09F", "#8B836F",
      "#A39A86"}},
    {&Theme::tag,
     {"255 bold", "235 bold", "bold", "#EDEDED bold", "#171717 bold", "#EDEDFC bold", "#1E1E29 bold",
      "#E7F2E6 bold", "#1A2219 bold", "#F3EEE3 bold", "#2E2A22 bold"}},
    {&Theme::subtitle,
     {"255 bold", "235 bold", "bold", "#EDEDED bold", "#171717 bold", "#D8D7E6 bold", "#3C3B47 bold",
      "#D6DACC bold", "#3C3F33 bold", "#DDD7C9 bold", "#544F43 bold"}},
    {&Theme::selected_completion,
     {"255 bold", "235 bold", "bold", "#0AC7B4 bold", "#067A6E bold", "#B9B8FE bold", "#53499F bold",
      "#A9CB2D bold", "#4E6100 bold", "#FCA67A bold", "#9C4A1A bold"}},
    {&Theme::selection,
     {"255 bg 239", "237 bg 251", "inverse", "#EDEDED bg #454545", "#171717 bg #CCE6FF", "#EDEDFC bg #4D4D71",
      "#1E1E29 bg #D4D5FE", "#E7F2E6 bg #3D5A3C", "#1A2219 bg #C2E4C0", "#F3EEE3 bg #614E28",
      "#2E2A22 bg #EFDCB9"}},
    {&Theme::notice_label,
     {"252 bold", "238 bold", "bold", "#0AC7B4 bold", "#067A6E bold", "#B9B8FE bold", "#53499F bold",
      "#A9CB2D bold", "#4E6100 bold", "#FCA67A bold", "#9C4A1A bold"}},
    {&Theme::notice_text,
     {"250", "241", "", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {&Theme::warning,
     {"252", "238", "3", "#F2A20D", "#A35200", "#E8CC6A", "#6A5600", "#F2CC60", "#6C5503", "#F2CC60",
      "#744C00"}},
    {&Theme::success,
     {"252", "238", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {&Theme::error,
     {"252", "238", "1", "#FF6166", "#CB2A2F", "#FC9288", "#CF222E", "#FC9288", "#CF222E", "#FC9288",
      "#CF222E"}},
    {&Theme::added,
     {"252", "238", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {&Theme::removed,
     {"252", "238", "1", "#FF6166", "#CB2A2F", "#FC9288", "#CF222E", "#FC9288", "#CF222E", "#FC9288",
      "#CF222E"}},
    {&Theme::added_marker,
     {"#30A46C", "#30A46C", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {&Theme::removed_marker,
     {"#E5484D", "#E5484D", "1", "#FF6166", "#CB2A2F", "#FC9288", "#CF222E", "#FC9288", "#CF222E", "#FC9288",
      "#CF222E"}},
    {&Theme::added_word,
     {"", "", "2 bold", "bg #12361B", "bg #DAF6DA", "bg #325D35", "bg #C2E1C5", "bg #325D35", "bg #C2E1C5",
      "bg #325D35", "bg #C2E1C5"}},
    {&Theme::removed_word,
     {"", "", "1 bold", "bg #2A1314", "bg #FFEBEB", "bg #5C2622", "bg #FFE6E4", "bg #5C2622", "bg #FFE6E4",
      "bg #5C2622", "bg #FFE6E4"}},
    {&Theme::permission_auto,
     {"252", "238", "6", "#0AC7B4", "#067A6E", "#B9B8FE", "#53499F", "#A9CB2D", "#4E6100", "#FCA67A",
      "#9C4A1A"}},
    {&Theme::card_marker,
     {"255", "235", "", "#0AC7B4", "#067A6E", "#B9B8FE", "#53499F", "#A9CB2D", "#4E6100", "#FCA67A",
      "#9C4A1A"}},
    {&Theme::card_accent,
     {"252", "238", "6", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {&Theme::task_completed,
     {"252", "238", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {&Theme::tool_stdout,
     {"245", "245", "8", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {&Theme::tool_stderr,
     {"252", "252", "1", "#F2A20D", "#A35200", "#E8CC6A", "#6A5600", "#F2CC60", "#6C5503", "#F2CC60",
      "#744C00"}},
    {&Theme::accent,
     {"252", "238", "6", "#0AC7B4", "#067A6E", "#B9B8FE", "#53499F", "#A9CB2D", "#4E6100", "#FCA67A",
      "#9C4A1A"}},
    {&Theme::heading,
     {"", "", "bold", "#EDEDED bold", "#171717 bold", "#D8D7E6 bold", "#3C3B47 bold", "#D6DACC bold",
      "#3C3F33 bold", "#DDD7C9 bold", "#544F43 bold"}},
    {&Theme::quote,
     {"", "", "8", "#878787", "#A8A8A8", "#828296", "#A8A9BE", "#748373", "#A0B09F", "#8B836F", "#A39A86"}},
    {&Theme::list_marker,
     {"", "", "8", "#A1A1A1", "#7D7D7D", "#A5A5A5", "#737285", "#9FA692", "#73766F", "#ADA490", "#918875"}},
    {&Theme::rule,
     {"", "", "8", "#878787", "#A8A8A8", "#828296", "#A8A9BE", "#748373", "#A0B09F", "#8B836F", "#A39A86"}},
    {&Theme::syntax_keyword,
     {"252", "238", "5", "#BF7AF0", "#7820BC", "#B9B8FE bold", "#53499F bold", "#A9CB2D bold", "#4E6100 bold",
      "#FCA67A", "#9C4A1A"}},
    {&Theme::syntax_string,
     {"250", "241", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {&Theme::syntax_number,
     {"250", "241", "3", "#F2A20D", "#A35200", "#E8CC6A", "#6A5600", "#F2CC60", "#6C5503", "#F2CC60",
      "#744C00"}},
    {&Theme::syntax_comment,
     {"245", "243", "8", "#A1A1A1 italic", "#7D7D7D italic", "#A5A5A5 italic", "#737285 italic",
      "#9FA692 italic", "#73766F italic", "#ADA490 italic", "#918875 italic"}},
    {&Theme::syntax_function,
     {"252", "238", "4", "#52A8FF", "#0068D6", "#92C7D5", "#2D606D", "#71C6FF", "#024D73", "#88C7EB",
      "#2B6A8A"}},
    {&Theme::syntax_variable,
     {"252", "238", "", "#EDEDED", "#171717", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {&Theme::syntax_operator,
     {"252", "238", "", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {&Theme::syntax_type,
     {"", "", "6", "#0AC7B4", "#067A6E", "#FFBBCF", "#9C3E60", "#4CD698", "#0E7176", "#D4BF36", "#1C560B"}},
    {&Theme::syntax_constant,
     {"250", "241", "3", "#F2A20D", "#A35200", "#E8CC6A", "#6A5600", "#F2CC60", "#6C5503", "#F2CC60",
      "#744C00"}},
    {&Theme::syntax_punctuation,
     {"", "", "", "#A1A1A1", "#7D7D7D", "#ACACAC", "#68677A", "#A9AF9B", "#686A64", "#BAB09C", "#746B58"}},
    {&Theme::agent1,
     {"", "", "1", "#52A8FF", "#0068D6", "#92C7D5", "#2D606D", "#A9CB2D", "#4E6100", "#A9B8FF", "#2B67AD"}},
    {&Theme::agent2,
     {"", "", "2", "#BF7AF0", "#7820BC", "#B9B8FE", "#53499F", "#21ECF6", "#005636", "#29D5BD", "#B03A6E"}},
    {&Theme::agent3,
     {"", "", "3", "#F75F8F", "#BD2864", "#4CD698", "#005636", "#4CD698", "#024D73", "#83D072", "#0B7365"}},
    {&Theme::agent4,
     {"", "", "4", "#0AC7B4", "#067A6E", "#D4BF36", "#524802", "#71C6FF", "#0E7176", "#D4BF36", "#1C560B"}},
    {&Theme::agent5,
     {"", "", "5", "#F2A20D", "#A35200", "#FDC495", "#925000", "#FDC495", "#6F4FA1", "#FCA8A8", "#3D3C86"}},
    {&Theme::agent6,
     {"", "", "6", "#62C073", "#297A3A", "#FFBBCF", "#9C3E60", "#FEA4C0", "#9C3E60", "#FDC495", "#6F285C"}},
};

Colour read_colour(std::string_view word) {
    unsigned number = 0;
    bool exact = word.starts_with('#');
    if (exact) word.remove_prefix(1);
    std::from_chars(word.data(), word.data() + word.size(), number, exact ? 16 : 10);
    auto byte = [&](int shift) { return static_cast<uint8_t>(number >> shift); };
    if (exact) return {.kind = Colour::Kind::rgb, .r = byte(16), .g = byte(8), .b = byte(0)};
    return {.kind = Colour::Kind::indexed, .r = byte(0)};
}

Style read_look(std::string_view look) {
    Style style;
    bool background = false;
    while (!look.empty()) {
        std::string_view word = look.substr(0, look.find(' '));
        look.remove_prefix(std::min(word.size() + 1, look.size()));
        if (word == "bold")
            style.bold = true;
        else if (word == "italic")
            style.italic = true;
        else if (word == "inverse")
            style.inverse = true;
        else if (word == "bg")
            background = true;
        else
            (background ? style.background : style.text) = read_colour(word);
    }
    return style;
}

Theme read_theme(std::string_view name, int column, bool dark) {
    Theme theme{.name = name, .dark = dark};
    for (const Row& row : kRows) theme.*row.style = read_look(row.looks[column]);
    theme.card = read_look(dark ? "255 bg 236" : "235 bg 255");
    return theme;
}

bool same_word(std::string_view text, std::string_view lower_case) {
    return std::ranges::equal(text, lower_case, [](char a, char b) { return (a | 0x20) == b; });
}

}  // namespace

const Theme& built_in_theme(bool dark) {
    static const Theme themes[] = {read_theme("zelk-light", own_light, false),
                                   read_theme("zelk-dark", own_dark, true)};
    return themes[dark];
}

Theme find_theme(std::string_view setting, bool dark, Colour background) {
    if (same_word(setting, "off")) {
        Theme theme = read_theme("off", off, dark);
        theme.card = {};
        return theme;
    }
    if (same_word(setting, "dark")) dark = true;
    if (same_word(setting, "light")) dark = false;
    Theme theme = built_in_theme(dark);
    for (int i = 0; i < static_cast<int>(std::size(kNames)); ++i) {
        if (kNames[i].name == setting) {
            theme = read_theme(kNames[i].name, first_named + 2 * i + !dark, dark);
        }
    }
    if (background.kind == Colour::Kind::rgb) {
        auto shade = [&](int part) {
            return static_cast<uint8_t>(dark ? (part * 92 + 2040) / 100 : part * 95 / 100);
        };
        theme.card = {
            .background = {Colour::Kind::rgb, shade(background.r), shade(background.g), shade(background.b)}};
    }
    return theme;
}

std::span<const ThemeName> built_in_theme_names() { return kNames; }

}  // namespace zelk::tui
