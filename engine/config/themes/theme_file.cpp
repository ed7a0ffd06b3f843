/*
 * Turns the text of a theme into colours and names what it can't use. read_theme parses the JSON,
 * then hands an editor's theme to read_editor_theme and any other object to Reader, which starts
 * from the program's own light or dark colours and lays the file's slots over them. Faults in
 * single keys don't stop Reader: they gather in one Findings, so one pass can report several. At
 * the end read_theme drops the colours if there is an error among them, while unknown keys alone
 * leave the theme usable.
 */
#include "engine/config/themes/theme_file.h"

#include <algorithm>
#include <utility>

#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::config::themes {
namespace {

using Fault = Finding::Fault;
using json::Value;
using std::string, std::string_view;

// fault_word and fault_text index this by the enumerator's number, so the rows must stand in the
// order of Finding::Fault, and a new fault needs its row at the same place. A swapped pair would
// still compile and would name the wrong fault.
constexpr std::pair<string_view, string_view> kFaults[] = {
    {"not_json", "is not valid JSON"},
    {"not_an_object", "is not a JSON object"},
    {"bad_type", "must be \"dark\" or \"light\""},
    {"bad_name", "must be a string that is not empty"},
    {"colors_not_an_object", "must be an object of slots"},
    {"syntax_not_an_object", "must be an object of code slots, or false"},
    {"not_a_color", "is not a color: use \"#RGB\", \"#RRGGBB\", or {\"fg\", \"bg\", \"bold\", \"italic\"}"},
    {"color_has_alpha", "has an alpha part, which zelk's own format does not take"},
    {"style_needs_color", "needs \"fg\" or \"bg\""},
    {"bad_style_field", "must be a color for fg and bg, and true or false for bold and italic"},
    {"color_only", "takes one color and no other style"},
    {"not_a_plain_color", "is not a color: use \"#RGB\" or \"#RRGGBB\""},
    {"unknown_key", "is not a key zelk reads, so zelk ignores it"}};

std::optional<string> string_of(const Value& value) {
    return value.string() ? std::optional(string(*value.string())) : std::nullopt;
}

string below(string_view path, string_view key) { return string(path) + '.' + string(key); }

// Good for one read, which moves colours_ out at its end. root_ and findings_ refer to the
// caller's objects, which must outlive it.
class Reader {
public:
    Reader(const Value& root, ThemeFile& out) : root_(root), findings_(out.findings) {}

    Colours read(string_view name) {
        bool light = false;
        // Without a type, or with a wrong one, reading goes on as dark. The wrong one is also an
        // error, so read_theme drops what comes of it.
        if (const Value type = root_["type"]) {
            light = equal_ignoring_case(type.text(), "light");
            if (!light && !equal_ignoring_case(type.text(), "dark"))
                findings_.add(Fault::bad_type, "type", string_of(type));
        }
        // Must come before the name and the slots are read, since it replaces the whole of
        // colours_. What the file leaves out keeps these values.
        colours_ = own_colours(light);
        colours_.name = name;
        if (const Value own = root_["name"]) {
            if (own.text().empty())
                findings_.add(Fault::bad_name, "name");
            else
                colours_.name = own.text();
        }
        if (const Value background = root_["background"])
            if (auto paint = colour(background, "background", Fault::not_a_plain_color))
                colours_.background = *paint;
        read_text_slots(root_["colors"]);
        read_code_slots(root_["syntax"]);
        for (auto [key, value] : root_.members())
            if (!is_one_of(key, {"$schema", "type", "name", "background", "colors", "syntax"}))
                findings_.add(Fault::unknown_key, string(key));
        return std::move(colours_);
    }

private:
    std::optional<Paint> colour(const Value& value, const string& path, Fault fault) {
        const auto read = value.string() ? read_hex_colour(*value.string()) : std::nullopt;
        // Eight digits pass only when they are opaque: "#FAFAFAff" has alpha 255 and is taken,
        // "#12345678" has 0x78, or 120, and is refused.
        if (read && read->alpha == 255) return read->paint;
        findings_.add(read ? Fault::color_has_alpha : fault, path, string_of(value));
        return std::nullopt;
    }

    std::optional<Look> look(const Value& value, const string& path) {
        Look look;
        // A plain colour sets the text and nothing more, so it also takes away a bold or a
        // background that the program's own look has in that slot.
        if (value.string()) {
            const auto text = colour(value, path, Fault::not_a_color);
            if (!text) return std::nullopt;
            look.text = *text;
            return look;
        }
        if (!value.is(json::Kind::object)) {
            findings_.add(Fault::not_a_color, path);
            return std::nullopt;
        }
        // One bad field spoils the whole look, yet the loop goes on so that the other fields are
        // reported too. An unknown key leaves this alone, as it is no error.
        bool sound = true;
        for (auto [key, field] : value.members()) {
            const string place = below(path, key);
            if (key == "fg" || key == "bg") {
                std::optional<Paint> paint;
                if (field.string())
                    paint = colour(field, place, Fault::not_a_color);
                else
                    findings_.add(Fault::bad_style_field, place);
                if (paint) (key == "fg" ? look.text : look.background) = *paint;
                sound &= paint.has_value();
            } else if (key == "bold" || key == "italic") {
                if (field.boolean())
                    (key == "bold" ? look.bold : look.italic) = *field.boolean();
                else
                    findings_.add(Fault::bad_style_field, place);
                sound &= field.boolean().has_value();
            } else {
                findings_.add(Fault::unknown_key, place);
            }
        }
        if (!sound) return std::nullopt;
        // Paint() means that no colour was given, so {"bold": true} alone ends here.
        if (look.text == Paint() && look.background == Paint()) {
            findings_.add(Fault::style_needs_color, path);
            return std::nullopt;
        }
        return look;
    }

    void read_text_slots(const Value& colors) {
        if (!colors) return;
        if (!colors.is(json::Kind::object)) return findings_.add(Fault::colors_not_an_object, "colors");
        for (auto [key, value] : colors.members()) {
            const string path = below("colors", key);
            const auto slot = find_slot(key, false);
            // The foreground has no slot but a field of its own, so it passes here with slot
            // empty. The code below must test slot before it uses it.
            if (!slot && key != kForeground.key) {
                findings_.add(Fault::unknown_key, path);
                continue;
            }
            const auto read = look(value, path);
            if (!read) continue;
            if (!slot || all_slots()[*slot].single) {
                // Compares with a look of the same text and nothing else, so a background, bold or
                // italic makes them differ. A text still at Paint() means that only bg was given.
                if (*read != Look{.text = read->text, .background = {}} || read->text == Paint()) {
                    findings_.add(Fault::color_only, path);
                    continue;
                }
                if (!slot) {
                    colours_.foreground = read->text;
                    continue;
                }
            }
            colours_.looks[*slot] = *read;
        }
        // The mark of work follows the colour of the mode in which it goes on by itself.
        if (!colors["accent"] && colors["permission_auto"])
            colours_.looks[*find_slot("accent", false)] =
                colours_.looks[*find_slot("permission_auto", false)];
    }

    void read_code_slots(const Value& syntax) {
        if (!syntax) return;
        if (syntax.boolean()) {
            colours_.shows_code = *syntax.boolean();
            return;
        }
        if (!syntax.is(json::Kind::object)) return findings_.add(Fault::syntax_not_an_object, "syntax");
        for (auto [key, value] : syntax.members()) {
            const string path = below("syntax", key);
            if (const auto slot = find_slot(key, true)) {
                if (const auto read = look(value, path)) colours_.looks[*slot] = *read;
            } else {
                findings_.add(Fault::unknown_key, path);
            }
        }
        // Runs after the loop, when number and function are in place whatever their order in the
        // file. Comparing with the program's looks tells whether the file changed them: a number
        // of "#F2A20D" colours constant too unless the file names constant, while a number equal
        // to the program's own is not passed on.
        const Colours& own = own_colours(colours_.light);
        const size_t number = *find_slot("number", true), function = *find_slot("function", true);
        if (!syntax["constant"] && colours_.looks[number] != own.looks[number])
            colours_.looks[*find_slot("constant", true)] = colours_.looks[number];
        if (colours_.looks[function] != own.looks[function]) colours_.called = colours_.looks[function];
    }

    const Value& root_;
    Findings& findings_;
    Colours colours_;
};

}  // namespace

string_view fault_word(Fault fault) { return kFaults[static_cast<size_t>(fault)].first; }
string_view fault_text(Fault fault) { return kFaults[static_cast<size_t>(fault)].second; }

// On a full list an ignored key is only counted, while an error takes the place of the last
// ignored key listed. left_out grows either way, for the new finding or for the one pushed out;
// errors_left_out grows only when the list holds nothing but errors. After 200 ignored keys and
// one error, 199 keys and the error are listed and left_out is 1.
void Findings::add(Fault fault, string key, std::optional<string> value) {
    Finding finding{.fault = fault, .key = std::move(key), .value = std::move(value)};
    if (listed.size() >= kMost) {
        ++left_out;
        if (!finding.is_error()) return;
        const auto ignored =
            std::find_if(listed.rbegin(), listed.rend(), [](const Finding& one) { return !one.is_error(); });
        if (ignored == listed.rend()) {
            ++errors_left_out;
            return;
        }
        // base() of a reverse iterator points one past its element, so without the step by next
        // this would erase the wrong finding.
        listed.erase(std::next(ignored).base());
    }
    listed.push_back(std::move(finding));
}

size_t Findings::errors() const {
    return errors_left_out + static_cast<size_t>(std::ranges::count_if(listed, &Finding::is_error));
}

// left_out counts both sorts, so the errors in it come off first. With 199 ignored keys listed and
// 52 more left out, this gives 251.
size_t Findings::warnings() const {
    return left_out - errors_left_out +
           static_cast<size_t>(
               std::ranges::count_if(listed, [](const Finding& one) { return !one.is_error(); }));
}

// Passes over errors without a key, which concern the whole document, so a text that isn't JSON
// gives an empty string here.
string Findings::first_error() const {
    for (const Finding& finding : listed) {
        if (!finding.is_error() || finding.key.empty()) continue;
        string text = finding.key;
        if (finding.value) text += " \"" + *finding.value + '"';
        return string(utf8_prefix(text + " " + string(fault_text(finding.fault)), 200));
    }
    return {};
}

ThemeFile read_theme(string_view text, string_view name) {
    ThemeFile file;
    const auto document = json::Document::parse(string(text));
    const Value root = document ? document->root() : Value();
    if (!document) {
        file.findings.add(Fault::not_json, "");
    } else if (!root.is(json::Kind::object)) {
        file.findings.add(Fault::not_an_object, "");
    } else if (is_editor_theme(root)) {
        file.colours = read_editor_theme(root, file.findings);
        if (file.colours && file.colours->name.empty()) file.colours->name = name;
    } else {
        file.colours = Reader(root, file).read(name);
    }
    // Reader returns colours even after errors, so this is what makes a theme with errors come
    // back without any.
    if (file.findings.errors()) file.colours.reset();
    return file;
}

// The length tells the form: 4, 7 or 9 characters with the #. A short digit is doubled by * 17, so
// A gives 10 * 17 = 170, or 0xAA; in the longer forms two digits make a byte, so F2 gives 15 * 16
// + 2 = 242.
std::optional<HexColour> read_hex_colour(string_view text) {
    if (!text.starts_with('#') || (text.size() != 4 && text.size() != 7 && text.size() != 9))
        return std::nullopt;
    std::array<uint8_t, 8> digits{};
    for (size_t i = 1; i < text.size(); ++i) {
        // Setting bit 0x20 makes an ASCII capital small, so one range test takes A to F as well as
        // a to f.
        const char c = text[i], small = static_cast<char>(c | 0x20);
        if (c >= '0' && c <= '9')
            digits[i - 1] = static_cast<uint8_t>(c - '0');
        else if (small >= 'a' && small <= 'f')
            digits[i - 1] = static_cast<uint8_t>(small - 'a' + 10);
        else
            return std::nullopt;
    }
    auto byte = [&](size_t at) {
        return static_cast<uint8_t>(text.size() == 4 ? digits[at] * 17
                                                     : digits[2 * at] * 16 + digits[2 * at + 1]);
    };
    return HexColour{.paint = {.kind = Paint::Kind::exact, .r = byte(0), .g = byte(1), .b = byte(2)},
                     .alpha = text.size() == 9 ? byte(3) : uint8_t{255}};
}

}  // namespace zelk::config::themes
