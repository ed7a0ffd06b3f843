/*
 * Turns TeX into one line of Unicode text and decides where in prose a formula stands.
 * formula_at() finds the delimiters, weighs whether they mean a formula and hands what is between
 * them to math_text(), which runs convert(). That walks the text from the front and gives what
 * follows a backslash to command(), which calls convert() again for its arguments, one level
 * deeper. The reading position is the string_view itself: the take functions and command() shorten
 * it through a reference, so the order of their calls decides which argument each one gets.
 */
#include "base/text/formula.h"

#include <algorithm>
#include <span>
#include <utility>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

// Counts arguments within arguments, since a plain brace that convert() meets is dropped without
// going deeper. Beyond it the TeX comes back unconverted, which bounds the recursion on hostile or
// broken nesting.
constexpr int kDeepest = 64;              // braces in braces
// Counted in bytes from the opening sign. The closing sign has to lie wholly within it, or there
// is no formula.
constexpr size_t kLongestFormula = 4096;  // nobody looks further for its end

// One row of a lookup table, found by its exact name. In kMatrices the text isn't one sign but an
// opening and a closing bracket.
struct Sign {
    std::string_view name, text;
};
// Names of one sign, such as "," or "|", work beside the words because name_at() returns a single
// character where no letter follows the backslash.
constexpr Sign kSigns[] = {
    {"alpha", "α"},      {"beta", "β"},       {"gamma", "γ"},     {"delta", "δ"},      {"epsilon", "ε"},
    {"varepsilon", "ε"}, {"zeta", "ζ"},       {"eta", "η"},       {"theta", "θ"},      {"iota", "ι"},
    {"kappa", "κ"},      {"lambda", "λ"},     {"mu", "μ"},        {"nu", "ν"},         {"xi", "ξ"},
    {"pi", "π"},         {"rho", "ρ"},        {"sigma", "σ"},     {"tau", "τ"},        {"upsilon", "υ"},
    {"phi", "φ"},        {"varphi", "φ"},     {"chi", "χ"},       {"psi", "ψ"},        {"omega", "ω"},
    {"Gamma", "Γ"},      {"Delta", "Δ"},      {"Theta", "Θ"},     {"Lambda", "Λ"},     {"Xi", "Ξ"},
    {"Pi", "Π"},         {"Sigma", "Σ"},      {"Phi", "Φ"},       {"Psi", "Ψ"},        {"Omega", "Ω"},
    {"times", "×"},      {"cdot", "·"},       {"div", "÷"},       {"pm", "±"},         {"mp", "∓"},
    {"leq", "≤"},        {"le", "≤"},         {"geq", "≥"},       {"ge", "≥"},         {"neq", "≠"},
    {"ne", "≠"},         {"approx", "≈"},     {"equiv", "≡"},     {"sim", "∼"},        {"propto", "∝"},
    {"infty", "∞"},      {"partial", "∂"},    {"nabla", "∇"},     {"sum", "∑"},        {"prod", "∏"},
    {"int", "∫"},        {"oint", "∮"},       {"in", "∈"},        {"notin", "∉"},      {"subset", "⊂"},
    {"subseteq", "⊆"},   {"supset", "⊃"},     {"cup", "∪"},       {"cap", "∩"},        {"emptyset", "∅"},
    {"forall", "∀"},     {"exists", "∃"},     {"neg", "¬"},       {"land", "∧"},       {"lor", "∨"},
    {"to", "→"},         {"rightarrow", "→"}, {"leftarrow", "←"}, {"Rightarrow", "⇒"}, {"Leftarrow", "⇐"},
    {"iff", "⇔"},        {"mapsto", "↦"},     {"ldots", "…"},     {"cdots", "⋯"},      {"dots", "…"},
    {"circ", "∘"},       {"degree", "°"},     {"quad", "  "},     {"qquad", "    "},   {",", " "},
    {";", " "},          {":", " "},          {" ", " "},         {"|", "‖"},          {"langle", "⟨"},
    {"rangle", "⟩"},     {"lfloor", "⌊"},     {"rfloor", "⌋"},    {"lceil", "⌈"},      {"rceil", "⌉"},
    {"ll", "≪"},         {"gg", "≫"},         {"mid", "|"},       {"setminus", "∖"},   {"oplus", "⊕"},
    {"otimes", "⊗"},     {"ell", "ℓ"},        {"vdots", "⋮"},     {"implies", "⇒"},    {"wedge", "∧"},
    {"vee", "∨"},        {"perp", "⊥"},       {"parallel", "∥"},  {"angle", "∠"},      {"triangle", "△"},
    {"cong", "≅"},       {"simeq", "≃"},      {"ast", "∗"},       {"star", "⋆"},       {"bullet", "•"},
    {"prime", "′"},      {"top", "⊤"},        {"bot", "⊥"},       {"hbar", "ℏ"},       {"varnothing", "∅"},
    {"lvert", "|"},      {"rvert", "|"},      {"lVert", "‖"},     {"rVert", "‖"},      {"lt", "<"},
    {"gt", ">"},         {"gets", "←"},       {"uparrow", "↑"},   {"downarrow", "↓"},  {"bigcup", "⋃"},
    {"bigcap", "⋂"},     {"iint", "∬"},       {"therefore", "∴"}, {"ddots", "⋱"},      {"bmod", "mod"}};
constexpr Sign kLongArrows[] = {{"leftrightarrow", "↔"}, {"Leftrightarrow", "⇔"}, {"longrightarrow", "→"}};
// They only say how large something is, or where it stands.
constexpr std::string_view kUnseen[] = {"left",   "right",  "big",          "Big",       "bigl",  "bigr",
                                        "Bigl",   "Bigr",   "bigg",         "Bigg",      "biggl", "biggr",
                                        "Biggl",  "Biggr",  "bigm",         "Bigm",      "biggm", "Biggm",
                                        "middle", "limits", "displaystyle", "textstyle", "hline"};
// A letter that isn't here stays as it is: "\mathbb{E}" gives "E".
constexpr Sign kSets[] = {{"R", "ℝ"}, {"N", "ℕ"}, {"Z", "ℤ"}, {"Q", "ℚ"}, {"C", "ℂ"}};

// Looked up after the exponent was converted, so the keys include signs that commands produce:
// "90^\circ" first gives "∘", then "°". A sign mapped to itself keeps "x^*" from becoming "x^(*)".
constexpr Sign kRaised[] = {{"0", "⁰"}, {"1", "¹"}, {"2", "²"}, {"3", "³"}, {"4", "⁴"}, {"5", "⁵"},
                            {"6", "⁶"}, {"7", "⁷"}, {"8", "⁸"}, {"9", "⁹"}, {"+", "⁺"}, {"-", "⁻"},
                            {"=", "⁼"}, {"(", "⁽"}, {")", "⁾"}, {"T", "ᵀ"}, {"a", "ᵃ"}, {"b", "ᵇ"},
                            {"i", "ⁱ"}, {"k", "ᵏ"}, {"n", "ⁿ"}, {"x", "ˣ"}, {"∘", "°"}, {"⊤", "ᵀ"},
                            {"′", "′"}, {"*", "*"}};
constexpr Sign kLowered[] = {{"0", "₀"}, {"1", "₁"}, {"2", "₂"}, {"3", "₃"}, {"4", "₄"}, {"5", "₅"},
                             {"6", "₆"}, {"7", "₇"}, {"8", "₈"}, {"9", "₉"}, {"+", "₊"}, {"-", "₋"},
                             {"=", "₌"}, {"(", "₍"}, {")", "₎"}, {"a", "ₐ"}, {"e", "ₑ"}, {"i", "ᵢ"},
                             {"j", "ⱼ"}, {"k", "ₖ"}, {"n", "ₙ"}, {"x", "ₓ"}};
// Each text has to be two brackets of one byte, as command() picks them by index. An environment
// that isn't here, like "cases", shows no brackets.
constexpr Sign kMatrices[] = {{"pmatrix", "()"}, {"bmatrix", "[]"}, {"vmatrix", "||"}};

// Over what they are given, and those that only set it off.
constexpr Sign kMarks[] = {
    {"hat", "\u0302"},  {"bar", "\u0304"},      {"tilde", "\u0303"},     {"dot", "\u0307"},
    {"vec", "\u20d7"},  {"boxed", ""},          {"boldsymbol", ""},      {"operatorname", ""},
    {"bm", ""},         {"mathring", "\u030a"}, {"ddot", "\u0308"},      {"overline", "\u0305"},
    {"underline", ""},  {"widehat", "\u0302"},  {"widetilde", "\u0303"}, {"not", "\u0338"},
    {"underbrace", ""}, {"overbrace", ""},      {"cancel", "\u0338"},    {"xrightarrow", "→"}};

// Loops here advance by the size of this, so they end only if text that isn't empty yields at
// least one byte.
std::string_view next_character(std::string_view text) {
    return text.substr(0, text.empty() ? 0 : utf8_step(text, 0).size);
}
// True for empty text as well, so in_parentheses() puts no brackets around nothing.
bool is_short(std::string_view text) { return next_character(text).size() == text.size(); }

// Of a command, behind its backslash: letters, or one sign.
std::string_view name_at(std::string_view text) {
    // The name ends at the first byte that isn't a letter: "alpha1" gives "alpha", and "$5" gives
    // "$". Nothing behind the backslash gives an empty name.
    const auto letters = static_cast<size_t>(std::ranges::find_if_not(text, is_letter) - text.begin());
    return letters ? text.substr(0, letters) : next_character(text);
}

// What a command is applied to: a group in braces, another command, or one character. Taken off the text.
std::string_view take_argument(std::string_view& text) {
    // With nothing but blanks left, the search yields npos, and min() turns that into removing
    // them all.
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    if (!text.starts_with('{')) {
        // A command keeps its backslash, so that convert() can read it: "\hat\theta" takes
        // "\theta". Its own arguments aren't taken along.
        const size_t size =
            text.starts_with('\\') ? 1 + name_at(text.substr(1)).size() : next_character(text).size();
        const std::string_view one = text.substr(0, size);
        text.remove_prefix(size);
        return one;
    }
    int depth = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '{') ++depth;
        // The depth falls only at a closing brace, as the first test skips the second for other
        // bytes. For "{a{b}c}" it reaches 0 at index 6, and the group is "a{b}c".
        if (text[i] != '}' || --depth > 0) continue;
        std::string_view group = text.substr(1, i - 1);
        text.remove_prefix(i + 1);
        return group;
    }
    // The brace is never closed: everything behind it is the argument, and the text is used up. So
    // "\frac{a" reads "a/".
    return std::exchange(text, {}).substr(1);
}

// "3" of "\sqrt[3]{x}". Taken off the text.
std::string_view take_option(std::string_view& text) {
    // Without both brackets the text stays untouched, and the caller goes on as if there were no
    // option.
    const size_t end = text.starts_with('[') ? text.find(']') : text.npos;
    if (end == text.npos) return {};
    const std::string_view option = text.substr(1, end - 1);
    text.remove_prefix(end + 1);
    return option;
}

// Null when the name is missing. Otherwise it points into the table that was given.
const Sign* find(std::span<const Sign> signs, std::string_view name) {
    const auto found = std::ranges::find(signs, name, &Sign::name);
    return found == signs.end() ? nullptr : &*found;
}

// The text in small raised or lowered signs; empty when one of its characters has none.
std::string in_signs(std::string_view text, std::span<const Sign> signs) {
    std::string out;
    while (!text.empty()) {
        std::string_view one = next_character(text);
        text.remove_prefix(one.size());
        const Sign* found = find(signs, one);
        // A blank may stay as it is; anything else without a sign gives up the whole text, so that
        // it isn't half raised. As empty input also gives an empty result, convert() checks for
        // that itself.
        if (!found && one != " ") return {};
        out += found ? found->text : one;
    }
    return out;
}

std::string convert(std::string_view tex, int depth);

std::string in_parentheses(std::string text) { return is_short(text) ? text : "(" + text + ")"; }

// The text begins after the backslash; what was used is taken off.
std::string command(std::string_view& text, int depth) {
    // The name still views the underlying characters after it is taken off, so it can be compared
    // all the way down.
    const std::string_view name = name_at(text);
    text.remove_prefix(name.size());
    // Takes the next argument off the text at each call, so two calls must not stand in one
    // expression whose order of evaluation is open.
    auto argument = [&] { return convert(take_argument(text), depth + 1); };
    if (name == "begin" || name == "end") {
        const std::string_view kind = take_argument(text);
        // "\begin{array}{l}" has a second group, which would otherwise show up as the letter "l".
        if (name == "begin" && kind == "array") take_argument(text);  // how its columns stand
        const Sign* brackets = find(kMatrices, kind);
        return brackets ? std::string(1, name == "begin" ? brackets->text[0] : brackets->text[1]) : "";
    }
    if (name.ends_with("frac")) {  // "dfrac", "tfrac"
        // Read in a statement of its own, because the operands of + have no fixed order and the
        // two parts could change places. "\frac{a+b}{2}" gives "(a+b)/2".
        std::string above = in_parentheses(argument());
        return above + "/" + in_parentheses(argument());
    }
    if (name == "binom") {
        const std::string all = argument();
        return "C(" + all + ", " + argument() + ")";
    }
    if (name == "tag") return "(" + argument() + ")";
    if (name == "pmod") return "(mod " + argument() + ")";
    if (name == "sqrt") {
        // The option has to go before the argument is taken, or "[" would be the argument.
        const std::string degree(take_option(text));
        // Going through "^{...}" reuses the rules for exponents: "3" gives "³√", "p" gives
        // "^(p)√", and no degree leaves nothing before the root.
        return convert("^{" + degree + "}", depth + 1) + "√" + in_parentheses(argument());
    }
    // Has to come before the test for "text", as "textstyle" takes no argument. The bracket behind
    // "\left" stays in the text and is read next.
    if (contains(kUnseen, name)) {
        take_start(text, ".");  // "\right.", where no bracket is
        return {};
    }
    // The words aren't converted or trimmed, so the blanks in "\text{ if }" survive.
    if (name.starts_with("text")) {
        std::string words(take_argument(text));
        std::erase(words, '\\');  // "5\%"
        return words;
    }
    if (name == "mathbb") {
        std::string letter = argument();
        const Sign* set = find(kSets, letter);
        return set ? std::string(set->text) : letter;
    }
    const Sign* mark = find(kMarks, name);
    // Comes after "mathbb", which would match here too. "\mathring" is found in kMarks and gets
    // its mark; a mere font gives its argument unchanged.
    if (mark || name.starts_with("math")) {                // "\mathrm", a font
        if (text.starts_with('*')) text.remove_prefix(1);  // "\operatorname*{max}"
        // A combining mark belongs behind its character. After a longer argument it sits on the
        // last one, and "\xrightarrow{f}" gives "f→".
        return argument().append(mark ? mark->text : "");
    }
    for (const Sign* sign : {find(kSigns, name), find(kLongArrows, name)})
        if (sign) return std::string(sign->text);
    // An unknown word shows its name without the backslash, an escaped sign shows itself, and
    // other signs, like the "!" of "\!", vanish. A lone backslash at the end has an empty name and
    // gives nothing.
    const bool shows = std::ranges::all_of(name, is_letter) || std::string_view("{}%$#&_").contains(name);
    return shows ? std::string(name) : std::string();
}

std::string convert(std::string_view tex, int depth) {
    std::string_view text = trim(tex);
    if (depth > kDeepest) return std::string(text);
    std::string out;
    while (!text.empty()) {
        const char first = text[0];
        // Tested before the single backslash, or the second one would be taken for a command's
        // name and the break be lost.
        if (take_start(text, "\\\\")) {  // the next row, or equation
            take_option(text);           // how far below
            out.resize(out.find_last_not_of(' ') + 1);
            // A break right before "\end" separates nothing, so it leaves no semicolon.
            if (!trim(text).starts_with("\\end")) out += ';';
        } else if (first == '\\') {
            text.remove_prefix(1);
            out += command(text, depth);
        } else if (first == '^' || first == '_') {
            text.remove_prefix(1);
            const std::string inner = convert(take_argument(text), depth + 1);
            const std::string small = first == '^' ? in_signs(inner, kRaised) : in_signs(inner, kLowered);
            // Without small signs for all of it, the exponent stays in plain form: "x^{10}" gives
            // "x¹⁰", but "x^y" gives "x^(y)". An empty one leaves nothing.
            out += small.empty() && !inner.empty() ? first + ("(" + inner + ")") : small;
        } else {
            std::string_view one = next_character(text);
            // Grouping braces and column marks vanish, but the blanks around them stay: "1 & 2"
            // keeps both of its blanks.
            if (first != '{' && first != '}' && first != '&') out += one;
            text.remove_prefix(one.size());
        }
    }
    return out;
}

bool has_words(std::string_view tex) {
    constexpr size_t kWord = 4;
    size_t letters = 0;
    // The count carries over from one character to the next and falls to 0 at anything but a
    // letter: "max" is no word, "echo" is one.
    return std::ranges::any_of(tex,
                               [&](char c) { return (letters = is_letter(c) ? letters + 1 : 0) == kWord; });
}

// "$x$", without blanks beside the signs. A digit behind it, or a word, belongs to an amount or a variable.
bool is_between_dollars(std::string_view text, size_t at, size_t end) {
    // Nothing between the dollars is no formula; this also keeps tex.back() and tex[0] below
    // valid.
    if (end == at + 1) return false;
    const std::string_view tex = text.substr(at + 1, end - at - 1);
    const char before = at > 0 ? text[at - 1] : ' ', last = tex.back();
    const char after = end + 1 < text.size() ? text[end + 1] : ' ';
    // Only matters when a letter follows: "$a+$b" is turned down because "+" can't end a formula
    // there, while "$x$s" may pass.
    const bool whole = is_letter_or_digit(last) || std::string_view(")]}").contains(last);
    // "${HOST}:${PORT}", "$(DIR)/$(FILE)", "$NAME$ENDING"
    const bool next_variable = is_letter(after) ? has_words(tex) && std::ranges::all_of(tex, is_word_byte)
                                                : (after == '{' || after == '(') && tex[0] == after;
    return !is_letter_or_digit(before) && !is_white_space(tex[0]) && !is_white_space(last) &&
           !is_digit(after) && after != '$' && (whole || !is_letter(after)) && !next_variable;
}

}  // namespace

std::optional<Formula> formula_at(std::string_view text, size_t at) {
    struct Signs {
        std::string_view first, last;
    };
    constexpr Signs kFormulas[] = {{"$$", "$$"}, {"$", "$"}, {"\\[", "\\]"}, {"\\(", "\\)"}};
    // The position may be at most the text's size, as substr() throws beyond it. From here on
    // `end` counts from `at`, not from the start of the text.
    const std::string_view rest = text.substr(at, kLongestFormula);
    // The first match wins, so "$$" has to stand before "$" in the table.
    const auto signs =
        std::ranges::find_if(kFormulas, [&](const Signs& s) { return rest.starts_with(s.first); });
    // A backslash before it escapes the sign. This also keeps the "\[" within "\\[4pt]" from
    // opening a formula.
    if (signs == std::end(kFormulas) || (at > 0 && text[at - 1] == '\\')) return {};
    const size_t begin = signs->first.size();
    size_t end = rest.find(signs->last, begin);
    while (signs->last == "$" && end != rest.npos && rest[end - 1] == '\\')  // "$\$5 \times 3$"
        end = rest.find(signs->last, end + 1);
    if (end == rest.npos) return {};
    const std::string_view tex = rest.substr(begin, end - begin);
    // These stand on their own. It also makes "\[1\]" fail below, where such brackets need a sign
    // of TeX between them.
    const bool apart = signs->first != "$" && signs->first != "\\(";
    const bool has_signs = tex.find_first_of("\\^_=+<>{}") != tex.npos;
    // A blank line between the signs means that they belong to different paragraphs.
    bool is_formula = !tex.contains("\n\n");
    if (signs->first == "$") {
        is_formula = is_formula && is_between_dollars(text, at, at + end);
    } else if (signs->first == "$$") {  // a shell's number, too: "echo $$ or kill $$"
        // One sign of TeX is enough. Without it, blanks at the edges or a word of four letters
        // speak against a formula, so "$$x$$" passes and " or kill " doesn't.
        is_formula =
            is_formula && (has_signs || !(tex.starts_with(' ') || tex.ends_with(' ') || has_words(tex)));
    } else {
        const bool in_word = at > 0 && is_letter_or_digit(text[at - 1]);  // "file\(s\)"
        // A backtick hints at code and rules it out. Without signs of TeX, "\(x\)" passes, but
        // "\(see below\)" has a word in it.
        is_formula = is_formula && !tex.contains('`') && (has_signs || !(apart || in_word || has_words(tex)));
    }
    Formula found{is_formula ? math_text(tex) : "", at + end + signs->last.size(), apart};
    // What converts to nothing, like "$${}$$", counts as no formula, so a caller never gets an
    // empty text.
    return found.text.empty() ? std::nullopt : std::optional(std::move(found));
}

// convert() trims only what it reads. A command that shows nothing can leave a blank at the edge,
// as in "\displaystyle x", so the result is trimmed again.
std::string math_text(std::string_view tex) { return std::string(trim(convert(tex, 0))); }
// The text isn't read as TeX here: a backslash has no raised sign and makes the result empty.
std::string raised_text(std::string_view text) { return in_signs(text, kRaised); }
std::string lowered_text(std::string_view text) { return in_signs(text, kLowered); }

}  // namespace zelk
