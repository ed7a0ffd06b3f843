#include "engine/config/themes/colours.h"

#include <algorithm>
#include <iterator>

#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/take_start.h"

namespace zelk::config::themes {
namespace {

constexpr Shipped kShipped[] = {
    {"didiv", "grays and teal, only colors from the Didiv palette"},
    {"breadbin", "light blue and lavender, like an 8-bit home computer"},
    {"dotmatrix", "olive greens, like a handheld game screen"},
    {"beige", "cream, brown, and olive, like a beige PC"},
};

// One look in words: a colour of the terminal's 256 or "#RRGGBB", "bold", "italic", "inverse", and "bg"
// before the colour of the background.
using Looks = std::string_view[11];
enum Column { own_dark, own_light, off, first_shipped };  // then a dark and a light one for each of kShipped

struct Row {
    Slot slot;
    Looks looks;
};
constexpr Row kRows[] = {
    {{.key = "divider", .about = "Rules and separators in menus and review screens."},
     {"240", "250", "8", "#878787", "#A8A8A8", "#828296", "#A8A9BE", "#748373", "#A0B09F", "#8B836F",
      "#A39A86"}},
    {{.key = "hint",
      .about = "Hint text, such as the welcome message and the note after a cancelled tool call."},
     {"255", "235", "", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {{.key = "statusline", .about = "The status line and detail rows in approval panels."},
     {"245", "241", "8", "#A1A1A1", "#7D7D7D", "#ACACAC", "#68677A", "#A9AF9B", "#686A64", "#BAB09C",
      "#746B58"}},
    {{.key = "tag", .about = "Titles in approval panels. Bold by default."},
     {"255 bold", "235 bold", "bold", "#EDEDED bold", "#171717 bold", "#EDEDFC bold", "#1E1E29 bold",
      "#E7F2E6 bold", "#1A2219 bold", "#F3EEE3 bold", "#2E2A22 bold"}},
    {{.key = "subtitle", .about = "Subtitles in menus. Bold by default."},
     {"255 bold", "235 bold", "bold", "#EDEDED bold", "#171717 bold", "#D8D7E6 bold", "#3C3B47 bold",
      "#D6DACC bold", "#3C3F33 bold", "#DDD7C9 bold", "#544F43 bold"}},
    {{.key = "system_notice_label", .about = "The label of a system notice. Bold by default."},
     {"252 bold", "238 bold", "bold", "#0AC7B4 bold", "#067A6E bold", "#B9B8FE bold", "#53499F bold",
      "#A9CB2D bold", "#4E6100 bold", "#FCA67A bold", "#9C4A1A bold"}},
    {{.key = "system_notice_text", .about = "The text of a system notice."},
     {"250", "241", "", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {{.key = "dim", .about = "Secondary text, such as unchanged lines in a diff."},
     {"245", "247", "8", "#A1A1A1", "#7D7D7D", "#A5A5A5", "#737285", "#9FA692", "#73766F", "#ADA490",
      "#918875"}},
    {{.key = "warning", .about = "Warnings, and cancelled or deferred tool calls."},
     {"252", "238", "3", "#F2A20D", "#A35200", "#E8CC6A", "#6A5600", "#F2CC60", "#6C5503", "#F2CC60",
      "#744C00"}},
    {{.key = "green", .about = "Success notices."},
     {"252", "238", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {{.key = "red", .about = "Error notices."},
     {"252", "238", "1", "#FF6166", "#CB2A2F", "#FC9288", "#CF222E", "#FC9288", "#CF222E", "#FC9288",
      "#CF222E"}},
    {{.key = "diff_added", .about = "The text of added lines in a diff."},
     {"252", "238", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {{.key = "diff_removed", .about = "The text of removed lines in a diff."},
     {"252", "238", "1", "#FF6166", "#CB2A2F", "#FC9288", "#CF222E", "#FC9288", "#CF222E", "#FC9288",
      "#CF222E"}},
    {{.key = "diff_added_word",
      .about = "The changed part of an added line that pairs with a removed one. Left out, the whole line "
               "keeps its diff color."},
     {"", "", "2 bold", "bg #12361B", "bg #DAF6DA", "bg #325D35", "bg #C2E1C5", "bg #325D35", "bg #C2E1C5",
      "bg #325D35", "bg #C2E1C5"}},
    {{.key = "diff_removed_word",
      .about = "The changed part of a removed line that pairs with an added one. Left out, the whole line "
               "keeps its diff color."},
     {"", "", "1 bold", "bg #2A1314", "bg #FFEBEB", "bg #5C2622", "bg #FFE6E4", "bg #5C2622", "bg #FFE6E4",
      "bg #5C2622", "bg #FFE6E4"}},
    {{.key = "approval_button_inactive",
      .about = "The highlight behind the selected row in pickers, such as the @ file finder."},
     {"255 bg 239", "237 bg 251", "inverse", "#EDEDED bg #454545", "#171717 bg #CCE6FF", "#EDEDFC bg #4D4D71",
      "#1E1E29 bg #D4D5FE", "#E7F2E6 bg #3D5A3C", "#1A2219 bg #C2E4C0", "#F3EEE3 bg #614E28",
      "#2E2A22 bg #EFDCB9"}},
    {{.key = "selected_completion", .about = "The selected entry in a menu. Bold by default."},
     {"255 bold", "235 bold", "bold", "#0AC7B4 bold", "#067A6E bold", "#B9B8FE bold", "#53499F bold",
      "#A9CB2D bold", "#4E6100 bold", "#FCA67A bold", "#9C4A1A bold"}},
    {{.key = "permission_auto", .about = "The auto permission mode in the status line."},
     {"252", "238", "6", "#0AC7B4", "#067A6E", "#B9B8FE", "#53499F", "#A9CB2D", "#4E6100", "#FCA67A",
      "#9C4A1A"}},
    {{.key = "accent",
      .about = "The activity marker while zelk works. Follows permission_auto when a theme sets that slot "
               "and not this one."},
     {"252", "238", "6", "#0AC7B4", "#067A6E", "#B9B8FE", "#53499F", "#A9CB2D", "#4E6100", "#FCA67A",
      "#9C4A1A"}},
    {{.key = "user_card_marker", .about = "The rail beside your prompts in the transcript."},
     {"255", "235", "", "#0AC7B4", "#067A6E", "#B9B8FE", "#53499F", "#A9CB2D", "#4E6100", "#FCA67A",
      "#9C4A1A"}},
    {{.key = "user_card_accent", .about = "Accents in your prompt cards."},
     {"252", "238", "6", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {{.key = "inline_code", .about = "Inline code in replies."},
     {"255", "235", "6", "#A1A1A1", "#4C4C4C", "#ACACAC", "#68677A", "#A9AF9B", "#686A64", "#BAB09C",
      "#746B58"}},
    {{.key = "task_completed", .about = "The marker on completed task-list items in replies."},
     {"252", "238", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {{.key = "heading",
      .about = "Markdown headings in replies. Left out, headings keep the text color in bold."},
     {"", "", "bold", "#EDEDED bold", "#171717 bold", "#D8D7E6 bold", "#3C3B47 bold", "#D6DACC bold",
      "#3C3F33 bold", "#DDD7C9 bold", "#544F43 bold"}},
    {{.key = "quote", .about = "The rail of a quote in replies."},
     {"", "", "8", "#878787", "#A8A8A8", "#828296", "#A8A9BE", "#748373", "#A0B09F", "#8B836F", "#A39A86"}},
    {{.key = "list_marker", .about = "List markers in replies."},
     {"", "", "8", "#A1A1A1", "#7D7D7D", "#A5A5A5", "#737285", "#9FA692", "#73766F", "#ADA490", "#918875"}},
    {{.key = "rule", .about = "Horizontal rules in replies."},
     {"", "", "8", "#878787", "#A8A8A8", "#828296", "#A8A9BE", "#748373", "#A0B09F", "#8B836F", "#A39A86"}},
    {{.key = "tool_stdout", .about = "Standard output lines in expanded command output."},
     {"245", "245", "8", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {{.key = "tool_stderr", .about = "Standard error lines in expanded command output."},
     {"252", "252", "1", "#F2A20D", "#A35200", "#E8CC6A", "#6A5600", "#F2CC60", "#6C5503", "#F2CC60",
      "#744C00"}},
    {{.key = "link", .about = "Links in replies."},
     {"75", "25", "4", "#52A8FF", "#0068D6", "#92C7D5", "#2D606D", "#A9CB2D", "#4E6100", "#88C7EB",
      "#2B6A8A"}},
    {{.key = "agent_1", .about = "The first of six colors that tell agents apart, picked by agent name."},
     {"", "", "1", "#52A8FF", "#0068D6", "#92C7D5", "#2D606D", "#A9CB2D", "#4E6100", "#A9B8FF", "#2B67AD"}},
    {{.key = "agent_2", .about = "The second of six agent colors."},
     {"", "", "2", "#BF7AF0", "#7820BC", "#B9B8FE", "#53499F", "#21ECF6", "#005636", "#29D5BD", "#B03A6E"}},
    {{.key = "agent_3", .about = "The third of six agent colors."},
     {"", "", "3", "#F75F8F", "#BD2864", "#4CD698", "#005636", "#4CD698", "#024D73", "#83D072", "#0B7365"}},
    {{.key = "agent_4", .about = "The fourth of six agent colors."},
     {"", "", "4", "#0AC7B4", "#067A6E", "#D4BF36", "#524802", "#71C6FF", "#0E7176", "#D4BF36", "#1C560B"}},
    {{.key = "agent_5", .about = "The fifth of six agent colors."},
     {"", "", "5", "#F2A20D", "#A35200", "#FDC495", "#925000", "#FDC495", "#6F4FA1", "#FCA8A8", "#3D3C86"}},
    {{.key = "agent_6", .about = "The sixth of six agent colors."},
     {"", "", "6", "#62C073", "#297A3A", "#FFBBCF", "#9C3E60", "#FEA4C0", "#9C3E60", "#FDC495", "#6F285C"}},
    {{.key = "diff_added_marker",
      .about = "The line numbers and signs of added lines. One hex color, with no bg, bold, or italic. Shown "
               "only when a theme is selected.",
      .single = true},
     {"#30A46C", "#30A46C", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {{.key = "diff_removed_marker",
      .about = "The line numbers and signs of removed lines. One hex color, with no bg, bold, or italic. "
               "Shown only when a theme is selected.",
      .single = true},
     {"#E5484D", "#E5484D", "1", "#FF6166", "#CB2A2F", "#FC9288", "#CF222E", "#FC9288", "#CF222E", "#FC9288",
      "#CF222E"}},
    {{.key = "keyword", .about = "Language keywords.", .code = true},
     {"252", "238", "5", "#BF7AF0", "#7820BC", "#B9B8FE bold", "#53499F bold", "#A9CB2D bold", "#4E6100 bold",
      "#FCA67A", "#9C4A1A"}},
    {{.key = "string", .about = "Strings.", .code = true},
     {"250", "241", "2", "#62C073", "#297A3A", "#8DF695", "#116329", "#8DF695", "#116329", "#8DF695",
      "#116329"}},
    {{.key = "number", .about = "Numbers.", .code = true},
     {"250", "241", "3", "#F2A20D", "#A35200", "#E8CC6A", "#6A5600", "#F2CC60", "#6C5503", "#F2CC60",
      "#744C00"}},
    {{.key = "comment", .about = "Comments.", .code = true},
     {"245", "243", "8", "#A1A1A1 italic", "#7D7D7D italic", "#A5A5A5 italic", "#737285 italic",
      "#9FA692 italic", "#73766F italic", "#ADA490 italic", "#918875 italic"}},
    {{.key = "function", .about = "Command names in shell commands, and names called in code.", .code = true},
     {"252", "238", "4", "#52A8FF", "#0068D6", "#92C7D5", "#2D606D", "#71C6FF", "#024D73", "#88C7EB",
      "#2B6A8A"}},
    {{.key = "variable", .about = "$VAR, ${VAR}, and ~ in shell commands.", .code = true},
     {"252", "238", "", "#EDEDED", "#171717", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {{.key = "operator", .about = "&&, redirects, pipes, and glob stars in shell commands.", .code = true},
     {"252", "238", "", "#EDEDED", "#4C4C4C", "#D8D7E6", "#3C3B47", "#D6DACC", "#3C3F33", "#DDD7C9",
      "#544F43"}},
    {{.key = "constant",
      .about = "Literals such as true, null, and None. Follows number when the theme sets that and not this.",
      .code = true},
     {"250", "241", "3", "#F2A20D", "#A35200", "#E8CC6A", "#6A5600", "#F2CC60", "#6C5503", "#F2CC60",
      "#744C00"}},
    {{.key = "type", .about = "PascalCase names in code, which most languages use for types.", .code = true},
     {"", "", "6", "#0AC7B4", "#067A6E", "#FFBBCF", "#9C3E60", "#4CD698", "#0E7176", "#D4BF36", "#1C560B"}},
    {{.key = "punctuation", .about = "Brackets, commas, semicolons, dots, and colons in code.", .code = true},
     {"", "", "", "#A1A1A1", "#7D7D7D", "#ACACAC", "#68677A", "#A9AF9B", "#686A64", "#BAB09C", "#746B58"}},
};
static_assert(std::size(kRows) == kSlots);

constexpr auto kAllSlots = [] {
    std::array<Slot, kSlots> slots;
    for (size_t i = 0; i < kSlots; ++i) slots[i] = kRows[i].slot;
    return slots;
}();

Paint read_paint(std::string_view word) {
    const bool exact = take_start(word, "#");
    const unsigned number = read_number<unsigned>(word, exact ? 16 : 10).value_or(0);
    auto byte = [&](int shift) { return static_cast<uint8_t>(number >> shift); };
    if (exact) return {.kind = Paint::Kind::exact, .r = byte(16), .g = byte(8), .b = byte(0)};
    return {.kind = Paint::Kind::palette, .r = byte(0)};
}

Look read_look(std::string_view look) {
    Look read;
    bool background = false;
    while (!look.empty()) {
        const std::string_view word = look.substr(0, look.find(' '));
        look.remove_prefix(std::min(word.size() + 1, look.size()));
        if (word == "bold")
            read.bold = true;
        else if (word == "italic")
            read.italic = true;
        else if (word == "inverse")
            read.inverse = true;
        else if (word == "bg")
            background = true;
        else
            (background ? read.background : read.text) = read_paint(word);
    }
    return read;
}

Colours read_column(std::string_view name, int column, bool light) {
    Colours colours{
        .name = std::string(name), .light = light, .foreground = {}, .background = {}, .called = {}};
    for (size_t i = 0; i < kSlots; ++i) colours.looks[i] = read_look(kRows[i].looks[column]);
    if (column >= off) colours.called = colours.looks[*find_slot("function", true)];
    return colours;
}

}  // namespace

std::span<const Slot, kSlots> all_slots() { return kAllSlots; }

std::optional<size_t> find_slot(std::string_view key, bool code) {
    const auto found = std::ranges::find_if(
        kAllSlots, [&](const Slot& slot) { return slot.code == code && slot.key == key; });
    if (found == kAllSlots.end()) return std::nullopt;
    return static_cast<size_t>(found - kAllSlots.begin());
}

const Colours& own_colours(bool light) {
    static const Colours themes[] = {read_column("zelk-dark", own_dark, false),
                                     read_column("zelk-light", own_light, true)};
    return themes[light];
}

Colours terminal_colours(bool light) { return read_column("off", off, light); }

std::span<const Shipped> shipped_themes() { return kShipped; }

std::optional<Colours> shipped_colours(std::string_view name, bool light) {
    const auto* found = std::ranges::find(kShipped, name, &Shipped::name);
    if (found == std::end(kShipped)) return std::nullopt;
    return read_column(name, static_cast<int>(first_shipped + 2 * (found - kShipped) + light), light);
}

std::string_view reserved_word(std::string_view name) {
    for (std::string_view word : {"off", "zelk", "light", "dark"})
        if (equal_ignoring_case(name, word)) return word;
    return {};
}

std::string other_mode(std::string_view name, bool light) {
    constexpr size_t kDark = 5, kLight = 6;
    auto ends = [&](std::string_view word) {
        return name.size() > word.size() &&
               (name[name.size() - word.size()] == '-' || name[name.size() - word.size()] == '_') &&
               equal_ignoring_case(name.substr(name.size() - word.size() + 1), word.substr(1));
    };
    const size_t size = ends("-dark") ? kDark : ends("-light") ? kLight : 0;
    if (!size || (size == kLight) == light) return {};
    const char first = name[name.size() - size + 1];
    const bool capital = first >= 'A' && first <= 'Z';
    std::string other(name.substr(0, name.size() - size + 1));
    return other + (light ? capital ? "Light" : "light" : capital ? "Dark" : "dark");
}

}  // namespace zelk::config::themes
