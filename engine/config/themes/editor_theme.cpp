/*
 * Turns the parsed JSON of a code editor's color theme into the colours the terminal face uses.
 * is_editor_theme tells such a file by its shape; read_editor_theme settles light or dark, starts
 * from a copy of the program's own colours and lays the theme's over it. Interface keys go through
 * kEditorRows first, then dim is made readable, then token rules go through kScopes. Borrowing
 * between slots comes last, because it compares the result with the program's own colours to see
 * what the theme left alone.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "base/text/cut.h"
#include "engine/config/themes/theme_file.h"

namespace zelk::config::themes {
namespace {

using json::Value;
using std::string_view;

using Keys = std::array<string_view, 3>;  // the first that has a colour counts
// Keys stand in order of preference. Where a row lists fewer than three, the first empty one ends
// the search.
struct EditorRow {
    string_view slot;
    Keys text, background{};
    bool bold{};
};
constexpr string_view kText = "editor.foreground", kAnyText = "foreground";
// Slots named here must be text slots that find_slot knows, since its result is used unchecked.
constexpr EditorRow kEditorRows[] = {
    {"divider", {"editorLineNumber.foreground", "panel.border"}},
    {"hint", {kText, kAnyText}},
    {"statusline", {"statusBar.foreground", kText, kAnyText}},
    {"tag", {kText, kAnyText}, {}, true},
    {"subtitle", {kText, kAnyText}, {}, true},
    {"system_notice_label", {kText, kAnyText}, {}, true},
    {"system_notice_text", {kText, kAnyText}},
    {"dim", {"editorLineNumber.foreground", kText, kAnyText}},
    {"link", {"textLink.foreground"}},
    {"warning", {"editorWarning.foreground", "terminal.ansiYellow"}},
    {"green", {"terminal.ansiGreen"}},
    {"red", {"terminal.ansiRed"}},
    {"diff_added", {"editorGutter.addedBackground", "terminal.ansiGreen"}},
    {"diff_removed", {"editorGutter.deletedBackground", "terminal.ansiRed"}},
    {"diff_added_marker", {"editorGutter.addedBackground", "terminal.ansiGreen"}},
    {"diff_removed_marker", {"editorGutter.deletedBackground", "terminal.ansiRed"}},
    {"approval_button_inactive", {kText, kAnyText}, {"editor.lineHighlightBackground"}},
    {"selected_completion", {kText, kAnyText}, {}, true},
    {"permission_auto", {kText, kAnyText}},
    {"user_card_marker", {kText, kAnyText}},
    {"user_card_accent", {kText, kAnyText}},
    {"inline_code", {"terminal.ansiCyan", kText, kAnyText}},
    {"task_completed", {"terminal.ansiGreen", kText, kAnyText}},
    {"tool_stdout", {"terminal.foreground", kText, kAnyText}},
    {"tool_stderr", {"editorWarning.foreground", "terminal.foreground", kText}},
    {"accent", {"focusBorder", "button.background"}},
    {"diff_added_word", {}, {"diffEditor.insertedTextBackground", "diffEditor.insertedLineBackground"}},
    {"diff_removed_word", {}, {"diffEditor.removedTextBackground", "diffEditor.removedLineBackground"}},
    {"agent_1", {"terminal.ansiBlue"}},
    {"agent_2", {"terminal.ansiMagenta"}},
    {"agent_3", {"terminal.ansiCyan"}},
    {"agent_4", {"terminal.ansiYellow"}},
    {"agent_5", {"terminal.ansiGreen"}},
    {"agent_6", {"terminal.ansiRed"}},
};

// code picks the half of the slots that find_slot searches: headings, quotes and list markers are
// token scopes in an editor but text slots here.
struct Scope {
    string_view slot, scope;
    bool code = true;
};
constexpr Scope kScopes[] = {
    {"keyword", "keyword"},
    {"string", "string"},
    {"number", "constant.numeric"},
    {"comment", "comment"},
    {"function", "entity.name.function"},
    {"variable", "variable"},
    {"operator", "keyword.operator"},
    {"constant", "constant.language"},
    {"type", "entity.name.type"},
    {"punctuation", "punctuation"},
    {"heading", "markup.heading", false},
    {"quote", "markup.quote", false},
    {"list_marker", "punctuation.definition.list", false},
};

constexpr Paint kBlack{.kind = Paint::Kind::exact}, kWhite{Paint::Kind::exact, 255, 255, 255};

// Blends a translucent colour into what lies behind it, since a Paint has no alpha. The 127 rounds
// to the nearest: 255 over 0 at alpha 128 gives (32640 + 127) / 255 = 128. behind must be exact,
// as its r, g and b are read whatever its kind.
std::optional<Paint> paint_of(const Value& value, const Paint& behind) {
    const auto read = value.string() ? read_hex_colour(*value.string()) : std::nullopt;
    if (!read) return std::nullopt;
    auto mix = [&](uint8_t colour, uint8_t ground) {
        return static_cast<uint8_t>((colour * read->alpha + ground * (255 - read->alpha) + 127) / 255);
    };
    return Paint{Paint::Kind::exact, mix(read->paint.r, behind.r), mix(read->paint.g, behind.g),
                 mix(read->paint.b, behind.b)};
}

// Relative luminance as WCAG reckons it, from 0 for black to 1 for white. Each channel is made
// linear before it is weighted.
double light_of(const Paint& paint) {
    auto part = [](uint8_t value) {
        const double share = value / 255.0;
        return share <= 0.04045 ? share / 12.92 : std::pow((share + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * part(paint.r) + 0.7152 * part(paint.g) + 0.0722 * part(paint.b);
}

// From 1 for equal colours to 21 for black on white, in either order. The 0.05 also keeps black
// from causing a division by zero.
double contrast(const Paint& paint, const Paint& ground) {
    const auto [low, high] = std::minmax({light_of(paint), light_of(ground)});
    return (high + 0.05) / (low + 0.05);
}

// Editors draw many of their colours on other grounds than text stands on here.
bool can_be_seen(const Paint& paint, const Paint& ground) { return contrast(paint, ground) >= 1.5; }

// Between the two, as near to the first one as it can be read. What editors number their lines with is less
// than a sentence needs.
Paint readable(Paint quiet, const Paint& text, const Paint& ground) {
    auto nearer = [](uint8_t from, uint8_t to) { return static_cast<uint8_t>((from * 7 + to + 4) / 8); };
    // Each step goes an eighth of the way: 80 towards 240 gives (560 + 240 + 4) / 8 = 100. The cap
    // ends the loop where text itself has a contrast under 3, which can_be_seen lets through from
    // 1.5 on.
    for (int steps = 0; steps < 16 && contrast(quiet, ground) < 3; ++steps)
        quiet = {Paint::Kind::exact, nearer(quiet.r, text.r), nearer(quiet.g, text.g),
                 nearer(quiet.b, text.b)};
    return quiet;
}

// 2: exactly that scope; 1: a part of it; 0: another one.
int fit(string_view selector, string_view scope) {
    int best = 0;
    while (!selector.empty()) {
        const size_t comma = std::min(selector.find(','), selector.size());
        string_view part = selector.substr(0, comma);
        selector.remove_prefix(std::min(comma + 1, selector.size()));
        while (!part.empty() && is_one_of(part.substr(0, 1), {" ", "\t"})) part.remove_prefix(1);
        while (!part.empty() && is_one_of(part.substr(part.size() - 1), {" ", "\t"})) part.remove_suffix(1);
        if (part == scope) return 2;
        // The dot lets "keyword.control" count as a part of "keyword" but not "keywords". A
        // selector with a space names one scope inside another, so it isn't taken for a part.
        if (!part.contains(' ') && part.starts_with(scope) && part.substr(scope.size()).starts_with('.'))
            best = 1;
    }
    return best;
}

std::optional<Look> token_look(const Value& rules, string_view scope, const Paint& ground) {
    std::optional<Look> found;
    // Starting at 1 shuts out rules that don't fit at all. At an equal fit the later rule wins,
    // and an exact one gives way only to another exact one.
    int best = 1;
    for (const Value rule : rules.items()) {
        const Value settings = rule["settings"], named = rule["scope"];
        const auto text = paint_of(settings["foreground"], ground);
        // Passed over before it is weighed, so a rule that only sets a font style can't displace a
        // colour found earlier.
        if (!text) continue;
        int here = fit(named.text(), scope);
        if (named.is(json::Kind::array))
            for (const Value one : named.items()) here = std::max(here, fit(one.text(), scope));
        if (here < best) continue;
        best = here;
        const string_view style = settings["fontStyle"].text();
        found = Look{.text = *text,
                     .background = {},
                     .bold = style.contains("bold"),
                     .italic = style.contains("italic")};
    }
    // Only the winner is tested. If it is too faint the slot keeps what it had, and no less exact
    // rule is tried instead.
    if (found && !can_be_seen(found->text, ground)) return std::nullopt;
    return found;
}

}  // namespace

bool is_editor_theme(const Value& root) {
    if (root["tokenColors"].is(json::Kind::array)) return true;
    for (auto [key, value] : root["colors"].members())
        if (key.contains('.')) return true;
    return false;
}

std::optional<Colours> read_editor_theme(const Value& root, Findings& findings) {
    const Value colors = root["colors"], rules = root["tokenColors"];
    // A translucent background is laid on black, as light or dark isn't settled yet.
    const auto backdrop = paint_of(colors["editor.background"], kBlack);
    bool light = false;
    if (const Value type = root["type"]) {
        light = equal_ignoring_case(type.text(), "light") || equal_ignoring_case(type.text(), "hc-light");
        if (!light && !equal_ignoring_case(type.text(), "dark") && !equal_ignoring_case(type.text(), "hc")) {
            findings.add(Finding::Fault::bad_type, "type",
                         type.string() ? std::optional(std::string(*type.string())) : std::nullopt);
            return std::nullopt;
        }
    } else if (backdrop) {
        // The weights add up to 1000, so a grey of 128 gives 128000 and is light, while 127 is
        // dark. With neither type nor background the theme counts as dark.
        light = 299 * backdrop->r + 587 * backdrop->g + 114 * backdrop->b >= 128'000;
    }
    // Serves blending and contrast only: the editor's background isn't put into colours, which
    // keep the program's own.
    const Paint ground = backdrop.value_or(light ? kWhite : kBlack);
    const Colours& own = own_colours(light);
    Colours colours = own;
    colours.name = root["name"].text();

    auto first = [&](const Keys& keys, const Paint* behind) -> std::optional<Paint> {
        for (string_view key : keys) {
            if (key.empty()) break;
            const auto paint = paint_of(colors[key], ground);
            // A colour too faint to see gives way to the next key. Row backgrounds come with a
            // null behind and skip that test.
            if (paint && (!behind || can_be_seen(*paint, *behind))) return paint;
        }
        return std::nullopt;
    };
    for (const EditorRow& row : kEditorRows) {
        const auto background = first(row.background, nullptr);
        const auto text = first(row.text, background ? &*background : &ground);
        if (!text && !background) continue;
        Look& look = colours.looks[*find_slot(row.slot, false)];
        // Replaces the whole look, so a row that finds only text also drops the background and
        // italics of the program's own look.
        look = {.text = text.value_or(Paint()), .background = background.value_or(Paint()), .bold = row.bold};
    }
    Paint& dim = colours.looks[*find_slot("dim", false)].text;
    // Blending needs real r, g and b, so a dim from the palette, or none, is left alone. This must
    // follow the rows, which may have set dim to the line number colour.
    if (const auto text = first({kText, kAnyText}, &ground); text && dim.kind == Paint::Kind::exact)
        dim = readable(dim, *text, ground);
    for (const Scope& scope : kScopes)
        if (const auto look = token_look(rules, scope.scope, ground))
            colours.looks[*find_slot(scope.slot, scope.code)] = *look;

    // What follows another one where the theme has no word for it.
    auto follow = [&](string_view slot, string_view other, bool code) {
        const size_t at = *find_slot(slot, code), to = *find_slot(other, code);
        // Compared by value, so a theme that names the very look the program has counts as silent
        // on it.
        if (colours.looks[at] == own.looks[at] && colours.looks[to] != own.looks[to])
            colours.looks[at] = colours.looks[to];
    };
    follow("constant", "number", true);
    follow("accent", "permission_auto", false);
    const size_t function = *find_slot("function", true);
    // called has no slot that a table could fill, so it takes the look of function once the theme
    // has changed that.
    if (colours.looks[function] != own.looks[function]) colours.called = colours.looks[function];
    return colours;
}

}  // namespace zelk::config::themes
