/*
 * Checks how theme files are read, found by name and listed. The ThemeFile tests pass JSON text
 * straight to read_theme and look at its findings or colours. The FoundThemes tests write real
 * files below a temporary ZELK_HOME and ask find_theme, list_themes and choices about them.
 * Expected texts are compared whole, so a changed word, order or shipped theme shows up here.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "base/files/file.h"
#include "engine/config/themes/find_theme.h"
#include "tests/temp_folder.h"

namespace zelk::config::themes {
namespace {

using Outcome = NamedTheme::Outcome;

// Gives each finding as word@key and a space, in the order found, so the expected strings end in a
// space and an empty one means no findings at all.
std::string faults(std::string_view text) {
    std::string all;
    for (const Finding& finding : read_theme(text, "mine").findings.listed)
        all += std::string(fault_word(finding.fault)) + "@" + finding.key + " ";
    return all;
}

// Reads file.colours without a test, so a caller has to be sure that the theme loaded, as
// ASSERT_TRUE does below.
Look look(const ThemeFile& file, std::string_view key, bool code = false) {
    return file.colours->looks[*find_slot(key, code)];
}

// Takes the colour as 0xRRGGBB; the casts cut off the higher bytes, so 0xF2A20D becomes F2, A2 and
// 0D.
Paint exact(unsigned rgb) {
    return {Paint::Kind::exact, uint8_t(rgb >> 16), uint8_t(rgb >> 8), uint8_t(rgb)};
}

TEST(ThemeFile, NamesWhatItCantUse) {
    struct Case {
        std::string_view text, faults;
    };
    // Findings come in the order in which Reader looks, not in that of the text: type, name,
    // background, colors, syntax, and only then the unknown keys of the top level.
    for (const Case& c :
         {Case{"{}", ""}, Case{"{", "not_json@ "}, Case{"[]", "not_an_object@ "},
          Case{R"({"type": "dim", "name": "", "background": "#12", "colours": 1})",
               "bad_type@type bad_name@name not_a_plain_color@background unknown_key@colours "},
          Case{R"({"colors": {"tag": {"bold": true}, "dim": {"fg": 3}, "hint": "#12345678", "red": 5}})",
               "style_needs_color@colors.tag bad_style_field@colors.dim.fg color_has_alpha@colors.hint "
               "not_a_color@colors.red "},
          Case{R"({"colors": {"foreground": {"fg": "#fff", "bold": true}, "dividr": "#fff"}, "syntax": 1})",
               "color_only@colors.foreground unknown_key@colors.dividr syntax_not_an_object@syntax "}})
        EXPECT_EQ(faults(c.text), c.faults) << c.text;
    EXPECT_EQ(read_theme(R"({"colors": {"tag": "#12"}})", "a").findings.first_error(),
              "colors.tag \"#12\" is not a color: use \"#RGB\", \"#RRGGBB\", or {\"fg\", \"bg\", \"bold\", "
              "\"italic\"}");
    // Goes past the limit of 200. The 251 unknown keys are x and k0 to k249. syntax is looked at
    // before them and takes the first place, so 199 of them are listed and 52 only counted, and
    // both totals must still come out exact.
    std::string many = "{\"x\": 0";
    for (int i = 0; i < 250; ++i) many += ", \"k" + std::to_string(i) + "\": 0";
    const ThemeFile full = read_theme(many + ", \"syntax\": 1}", "a");
    EXPECT_FALSE(full.colours);
    EXPECT_EQ(full.findings.errors(), 1u);
    EXPECT_EQ(full.findings.warnings(), 251u);
}

TEST(ThemeFile, GivesTheRestFromTheProgramsOwn) {
    // Each odd spelling here has to be accepted: a type in capitals, an alpha part of ff, and a
    // style that gives fg and bg.
    const ThemeFile file = read_theme(
        R"({"type": "LIGHT", "background": "#FAFAFAff", "colors": {"tag": "#ededed", "permission_auto": "#0AC7B4",
            "approval_button_inactive": {"fg": "#fff", "bg": "#000"}}, "syntax": {"number": "#F2A20D"}})",
        "mine");
    ASSERT_TRUE(file.colours);
    EXPECT_TRUE(file.colours->light);
    EXPECT_EQ(file.colours->name, "mine");
    EXPECT_EQ(file.colours->background, exact(0xFAFAFA));
    EXPECT_FALSE(look(file, "tag").bold) << "a plain colour is nothing more";
    // The file names no accent and no constant, so they must follow permission_auto and number,
    // while red, which nothing touches, stays the program's own.
    EXPECT_EQ(look(file, "accent"), look(file, "permission_auto"));
    EXPECT_EQ(look(file, "constant", true).text, exact(0xF2A20D));
    EXPECT_EQ(look(file, "red"), own_colours(true).looks[*find_slot("red", false)]);
    EXPECT_FALSE(read_theme(R"({"syntax": false})", "a").colours->shows_code);
}

TEST(ThemeFile, TakesAnEditorsTheme) {
    const ThemeFile file = read_theme(
        R"({"colors": {"editor.foreground": "#ffffff80", "editorLineNumber.foreground": "#0b0b0b",
                       "terminal.ansiGreen": "#00ff00"},
            "tokenColors": [{"scope": "keyword.control", "settings": {"foreground": "#ff0000"}},
                            {"scope": ["storage", "keyword , x"], "settings": {"foreground": "#0000ff",
                                                                              "fontStyle": "italic bold"}},
                            {"scope": "source.js keyword", "settings": {"foreground": "#123456"}}]})",
        "mine");
    ASSERT_TRUE(file.colours);
    EXPECT_FALSE(file.colours->light);
    // Alpha 0x80 is 128 of 255, so white over black comes to 255 * 128 / 255 = 128, which is 0x80
    // in each channel.
    EXPECT_EQ(look(file, "hint").text, exact(0x808080)) << "what shines through is the background";
    EXPECT_EQ(look(file, "dim").text, exact(0x808080)) << "the first one could hardly be seen";
    EXPECT_EQ(look(file, "diff_added").text, exact(0x00FF00));
    // Three rules mention keyword. The one that names it by itself, inside a list and beside a
    // comma, must win over the narrower keyword.control before it and over "source.js keyword"
    // after it.
    const Look keyword = look(file, "keyword", true);
    EXPECT_EQ(keyword.text, exact(0x0000FF));
    EXPECT_TRUE(keyword.bold && keyword.italic);
    EXPECT_EQ(faults(R"({"tokenColors": [], "type": "hc-black"})"), "bad_type@type ");
}

class FoundThemes : public testing::Test {
protected:
    void write(const std::string& name, std::string_view text) {
        home_.write("themes/" + name + ".json", std::string(text));
    }
    // Declared before environment_, which takes its path from here; the members are also destroyed
    // in reverse, so the variable goes before the folder does.
    const test::TempFolder home_;
    const test::TempEnvironment environment_{"ZELK_HOME", home_.path().c_str()};
};

TEST_F(FoundThemes, FitTheTerminal) {
    write("nord-dark", "{}");
    write("nord-light", R"({"type": "light"})");
    write("lone", R"({"type": "light"})");
    write("wall", R"({"type": "light", "background": "#fff"})");
    write("torn", "{");
    write("beige", R"({"colors": {"red": "#111111"}})");
    struct Case {
        std::string_view name;
        bool light{};
        Outcome outcome{};
        bool shown_light{};
    };
    // nord-dark on a light terminal must give its light sibling. lone has no sibling and no
    // background, so it is refused on a dark terminal, while wall brings its own background and is
    // shown as light there. Didiv against didiv shows that capitals count.
    for (const Case& c :
         {Case{"nord-dark", false, Outcome::found}, Case{"nord-dark", true, Outcome::found, true},
          Case{"lone", false, Outcome::other_mode}, Case{"wall", false, Outcome::found, true},
          Case{"torn", false, Outcome::problem}, Case{"gone", false, Outcome::missing},
          Case{"../x", false, Outcome::missing}, Case{"didiv", true, Outcome::found, true},
          Case{"Didiv", true, Outcome::missing}}) {
        const NamedTheme theme = find_theme(c.name, c.light);
        EXPECT_EQ(theme.outcome, c.outcome) << c.name;
        EXPECT_EQ(theme.colours && theme.colours->light, c.shown_light) << c.name;
    }
    EXPECT_EQ(find_theme("beige", false).colours->looks[*find_slot("red", false)].text, exact(0x111111))
        << "the person's file hides what the program ships";
}

// Each file stands for one case: Dark is a reserved name in spite of its capital, "a b" has a
// space, torn is broken JSON and link points nowhere. notes.txt must not appear at all, as it
// isn't a .json file.
TEST_F(FoundThemes, AreListedWithWhatIsWrong) {
    write("Zeta", "{}");
    write("alpha", R"({"type": "light", "x": 1})");
    write("Dark", "{}");
    write("a b", "{}");
    write("torn", "{");
    home_.write("themes/notes.txt", "");
    std::filesystem::create_symlink("/nowhere", home_ / "themes/link.json");
    std::string all;
    Catalogue catalogue = list_themes();
    for (const Listed& theme : catalogue.themes) all += theme.name + ": " + theme.about + "\n";
    // Files that load come in an order that ignores capitals, so alpha stands before Zeta although
    // Z is the smaller byte. Those that don't load follow in an order of their own.
    EXPECT_EQ(all,
              "off: the terminal's own colors\n"
              "zelk: zelk's own colors, the default\n"
              "didiv: grays and teal, only colors from the Didiv palette\n"
              "breadbin: light blue and lavender, like an 8-bit home computer\n"
              "dotmatrix: olive greens, like a handheld game screen\n"
              "beige: cream, brown, and olive, like a beige PC\n"
              "alpha: your file, light\n"
              "Zeta: your file, dark\n"
              "a b: your file has a name /theme can't take\n"
              "Dark: your file has a name zelk keeps for its own values\n"
              "link: your file is not a file\n"
              "torn: your file is not valid JSON\n");
    // light and dark can be chosen though the list has no rows for them, and the four files that
    // don't load are left out.
    EXPECT_EQ(choices(catalogue),
              "off, zelk, light, dark, didiv, breadbin, dotmatrix, beige, alpha, or Zeta");
    // The file now loads and so leaves the end of the list, where link becomes the last.
    write("torn", "{} ");
    EXPECT_EQ(list_themes(catalogue).themes.back().name, "link") << "what has changed is read again";
}

}  // namespace
}  // namespace zelk::config::themes
