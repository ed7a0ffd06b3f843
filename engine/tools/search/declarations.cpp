/*
 * Tells from the text alone, without a parser, whether a line of source opens a declaration, and
 * from a path which language applies. is_declaration first sorts out headings and comments, then
 * hands the line to the matcher of its language. Most matchers drop the modifiers in front and
 * compare what is left with a list of starts; the one for the C family also weighs the shape of a
 * signature and the next line. Nothing is stored, and the views returned by the text helpers point
 * into the text passed in.
 */
#include "engine/tools/search/declarations.h"

#include <algorithm>
#include <span>

#include "base/files/path.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"

namespace zelk::tools {
namespace {

using std::string_view;
using Words = std::span<const string_view>;

// `text` includes the dot, since it is compared with the last dot of a file name and all that
// follows it.
struct Ending {
    string_view text;
    SourceLanguage language;
};
constexpr Ending kEndings[]{{".zig", SourceLanguage::zig},
                            {".zon", SourceLanguage::zig},
                            {".rs", SourceLanguage::rust},
                            {".ts", SourceLanguage::js_ts},
                            {".tsx", SourceLanguage::js_ts},
                            {".mts", SourceLanguage::js_ts},
                            {".cts", SourceLanguage::js_ts},
                            {".js", SourceLanguage::js_ts},
                            {".jsx", SourceLanguage::js_ts},
                            {".mjs", SourceLanguage::js_ts},
                            {".cjs", SourceLanguage::js_ts},
                            {".py", SourceLanguage::python},
                            {".pyi", SourceLanguage::python},
                            {".go", SourceLanguage::go},
                            {".md", SourceLanguage::markdown},
                            {".mdx", SourceLanguage::markdown},
                            {".markdown", SourceLanguage::markdown},
                            {".c", SourceLanguage::c_family},
                            {".h", SourceLanguage::c_family},
                            {".cc", SourceLanguage::c_family},
                            {".cpp", SourceLanguage::c_family},
                            {".cxx", SourceLanguage::c_family},
                            {".hpp", SourceLanguage::c_family},
                            {".hh", SourceLanguage::c_family},
                            {".m", SourceLanguage::c_family},
                            {".mm", SourceLanguage::c_family},
                            {".java", SourceLanguage::c_family},
                            {".kt", SourceLanguage::c_family},
                            {".kts", SourceLanguage::c_family},
                            {".cs", SourceLanguage::c_family},
                            {".swift", SourceLanguage::c_family},
                            {".scala", SourceLanguage::c_family},
                            {".dart", SourceLanguage::c_family},
                            {".php", SourceLanguage::c_family},
                            {".rb", SourceLanguage::ruby},
                            {".sh", SourceLanguage::shell},
                            {".bash", SourceLanguage::shell},
                            {".zsh", SourceLanguage::shell},
                            {".lua", SourceLanguage::lua}};

// What begins a statement that looks like a function.
constexpr string_view kControlWords[]{"if",    "for",  "while", "switch", "catch",   "return",       "else",
                                      "do",    "with", "new",   "await",  "typeof",  "super",        "this",
                                      "throw", "case", "using", "lock",   "foreach", "synchronized", "sizeof",
                                      "defer", "try",  "when",  "guard",  "elif"};

constexpr string_view kZigModifiers[]{"pub", "export", "extern", "inline", "noinline"};
// The first match is taken, so `extern "C"` must stand before `extern`. The other way round,
// `extern "C" fn f()` would be cut to `"C" fn f()`, which no start matches.
constexpr string_view kRustModifiers[]{"pub",     "async",        "const", "unsafe",
                                       "default", "extern \"C\"", "extern"};
// `pub` must stay last: opens_script takes only the first 13 words, while the generic case uses
// all 14. A word added before it means raising that 13.
constexpr string_view kScriptModifiers[]{"export",   "default", "declare",   "abstract", "async",
                                         "public",   "private", "protected", "static",   "readonly",
                                         "override", "get",     "set",       "pub"};
constexpr string_view kPythonModifiers[]{"async"};
constexpr string_view kCModifiers[]{
    "public",   "private",   "protected", "internal",     "static",   "final",    "abstract",
    "override", "open",      "virtual",   "async",        "suspend",  "inline",   "native",
    "sealed",   "data",      "partial",   "readonly",     "extern",   "unsafe",   "export",
    "const",    "constexpr", "explicit",  "fileprivate",  "mutating", "required", "convenience",
    "operator", "infix",     "tailrec",   "synchronized", "template", "typedef"};

// The space at the end makes a start match a whole word, so `structure` is not taken for `struct`.
// `impl<` is listed apart because its type parameters may follow without a space.
constexpr string_view kRustStarts[]{"fn ",   "struct ", "enum ", "union ", "trait ",
                                    "type ", "impl ",   "impl<", "mod ",   "macro_rules!"};
// `const enum ` is listed whole because `const` is not among the script modifiers.
constexpr string_view kScriptStarts[]{"function ",  "function*", "class ",     "enum ",
                                      "interface ", "module ",   "namespace ", "const enum "};
constexpr string_view kCStarts[]{"class ",  "struct ", "enum ",     "union ",     "trait ", "interface ",
                                 "object ", "record ", "protocol ", "namespace ", "impl ",  "extension ",
                                 "fun ",    "func ",   "function ", "def "};
constexpr string_view kPlainStarts[]{"fn ",     "func ",     "function ", "def ",       "class ",
                                     "struct ", "enum ",     "trait ",    "interface ", "type ",
                                     "module ", "protocol ", "impl ",     "fun "};

bool starts_with_any(string_view text, Words words) {
    return std::ranges::any_of(words, [&](string_view word) { return text.starts_with(word); });
}

bool is_control_word(string_view word) {
    return std::ranges::find(kControlWords, word) != std::end(kControlWords);
}

string_view without_spaces(string_view text) {
    // A text of nothing but spaces gives npos, which the minimum turns into the full length, so
    // the result is empty.
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return text;
}

// Drops modifiers in whatever order they come: `public static int x` becomes `int x`. One counts
// only with a space behind it, so a modifier that ends the text stays. Each round shortens the
// text, which ends the loop.
string_view without_modifiers(string_view text, Words modifiers) {
    for (;;) {
        auto word = std::ranges::find_if(modifiers, [&](string_view one) {
            return text.size() > one.size() && text[one.size()] == ' ' && text.starts_with(one);
        });
        if (word == modifiers.end()) return text;
        text = without_spaces(text.substr(word->size()));
    }
}

// `foo(bar)` gives `foo`. The result is empty when the text starts with a digit or with another
// byte that cannot begin a name.
string_view first_identifier(string_view text) {
    if (text.empty() || is_digit(text[0])) return {};
    return text.substr(0, std::ranges::find_if_not(text, is_identifier_byte) - text.begin());
}

// Whether `fn` or `const` gives a name to a type there.
bool opens_zig(string_view text) {
    text = without_modifiers(text, kZigModifiers);
    if (text.starts_with("fn ") || text.starts_with("test \"") || text.starts_with("test {")) return true;
    if (!text.starts_with("const ") && !text.starts_with("var ")) return false;
    const size_t is = text.find(" = ");
    if (is == text.npos) return false;
    // `struct` and its like have no space behind them because `struct {` and `union(enum)` both
    // occur. `error` needs its brace, so that `const e = error.Bad` is not a type. In `const Side
    // = packed struct {` the layout is dropped first, which leaves `struct {`.
    static constexpr string_view kLayouts[]{"extern", "packed"},
        kTypes[]{"struct", "enum", "union", "opaque", "error{", "error {"};
    return starts_with_any(without_modifiers(text.substr(is + 3), kLayouts), kTypes);
}

// `pub(crate)` has no space behind `pub`, so the modifier list would miss it. It is cut at the
// bracket: `pub(crate) async fn f()` leaves `async fn f()`, then `fn f()`. An unclosed bracket
// gives false.
bool opens_rust(string_view text) {
    if (text.starts_with("pub(")) {
        const size_t end = text.find(')');
        if (end == text.npos) return false;
        text = without_spaces(text.substr(end + 1));
    }
    return starts_with_any(without_modifiers(text, kRustModifiers), kRustStarts);
}

bool opens_script(string_view text) {
    text = without_modifiers(text, Words(kScriptModifiers).first(13));
    if (starts_with_any(text, kScriptStarts)) return true;
    if (text.starts_with("type ")) return text.contains('=');
    // A variable counts only when the same line shows that its value is a function.
    if (!text.starts_with("let ") && !text.starts_with("var ") && !text.starts_with("const ")) return false;
    // The space in `= ` passes over the arrow of a type: in `const f: () => void = () => {}` the
    // value found is `() => {}`.
    const size_t is = text.find("= ");
    if (is == text.npos) return false;
    const string_view value = without_spaces(text.substr(is + 2));
    if (value.starts_with("function") || value.starts_with("async")) return true;
    // An arrow in the text means that it is not empty, so value[0] can be read. `x => x + 1`
    // begins with a name and counts; `[1, 2].map(x => x)` begins with neither a name nor a round
    // bracket and does not.
    return value.contains("=>") && (value[0] == '(' || !first_identifier(value).empty());
}

// "int main(void) ", without the brace: a name before the first bracket, and nothing that goes on behind.
bool is_c_signature(string_view text) {
    const size_t open = text.find('(');
    // An equals sign before the bracket marks an assignment, as in `int x = f()`.
    if (open == text.npos || open == 0 || text.substr(0, open).contains('=')) return false;
    const string_view ended = text.substr(0, text.find_last_not_of(' ') + 1);
    if (ended.ends_with(',') || ended.ends_with(';') || text.find(')', open) == text.npos) return false;
    // Spaces between name and bracket are passed over. If there is nothing but spaces before the
    // bracket, npos + 1 wraps to 0 and the name is empty.
    string_view name = text.substr(0, text.find_last_not_of(' ', open - 1) + 1);
    // With `~` and `:` as parts, `Foo::~Foo` stays one name.
    const auto is_part = [](char c) { return is_identifier_byte(c) || c == '~' || c == ':'; };
    // Walks back from the bracket to the first byte that is no part of the name. For `int main` it
    // stops at the space, and the 4 bytes of `int ` are removed.
    const auto begin = std::find_if_not(name.rbegin(), name.rend(), is_part);
    name.remove_prefix(name.rend() - begin);
    // The first word is tested too: in `return f(x)` the name is `f`, and only `return` shows that
    // this is a statement.
    return !name.empty() && !is_control_word(name) && !is_control_word(first_identifier(text));
}

// "enum class Side : char { left, right };", yet neither "struct Side;" nor "struct tm now{};".
bool is_whole_c_type(string_view text) {
    // `enum ` must come before `class ` and `struct `, for the loop below goes through the list
    // once: `enum class Side` loses `enum `, then `class `.
    static constexpr string_view kTypes[]{"enum ", "class ", "struct ", "union "};
    if (!starts_with_any(text, kTypes)) return false;
    for (string_view type : kTypes)
        if (text.starts_with(type)) text = without_spaces(text.substr(type.size()));
    // Behind the name must come a body, or a base and then a body. `tm now{};` leaves `now{};` and
    // fails; `enum { a };` has no name to drop and passes.
    text = without_spaces(text.substr(first_identifier(text).size()));
    return text.starts_with('{') || (text.starts_with(':') && text.contains('{'));
}

// A line can pass in three ways: by a keyword in front, by a signature with the brace at its end,
// or by a signature with the brace alone on the next line.
bool opens_c(const SourceLine& line) {
    const string_view text = without_modifiers(line.trimmed, kCModifiers);
    // With a semicolon it mostly announces what is declared elsewhere.
    if (starts_with_any(text, kCStarts) && (!line.trimmed.ends_with(';') || is_whole_c_type(text)))
        return true;
    // Such a line goes on from the block that it closes, as `} else if (x) {` does.
    if (line.trimmed.starts_with('}')) return false;
    if (text.ends_with('{') && is_c_signature(text.substr(0, text.size() - 1))) return true;
    // With the brace on the next line, only a line that is not indented counts, so an indented
    // call or condition above a block is not taken for a function.
    const bool is_indented = line.whole.starts_with(' ') || line.whole.starts_with('\t');
    return !is_indented && line.next == "{" && is_c_signature(text);
}

// Takes `name()` and `name ()`, where the name may have dashes, dots and colons, as in
// `my-task.run () {`. Without a name, `()` alone does not count.
bool opens_shell(string_view text) {
    if (text.starts_with("function ")) return true;
    const auto is_part = [](char c) { return is_identifier_byte(c) || c == '-' || c == '.' || c == ':'; };
    const size_t end = std::ranges::find_if_not(text, is_part) - text.begin();
    return end > 0 && without_spaces(text.substr(end)).starts_with("()");
}

// Needs one to six hashes and then a space: `## Use` passes, `#tag` and a bare `###` do not. Since
// is_declaration passes the whole line, an indented `#` is no heading.
bool is_heading(string_view line) {
    const size_t level = std::min(line.find_first_not_of('#'), line.size());
    return level >= 1 && level <= 6 && line.substr(level).starts_with(' ');
}

}  // namespace

// Only the last dot counts, so `a.test.ts` is js/ts. A name whose only dot is its first byte, such
// as `.zsh`, has no ending and is generic.
SourceLanguage language_for_path(string_view path) {
    const string_view name = file_name(without_trailing_slashes(path));
    const size_t dot = name.rfind('.');
    if (dot == name.npos || dot == 0) return SourceLanguage::generic;
    const auto found = std::ranges::find_if(
        kEndings, [&](const Ending& ending) { return equal_ignoring_case(ending.text, name.substr(dot)); });
    return found == std::end(kEndings) ? SourceLanguage::generic : found->language;
}

string_view language_name(SourceLanguage language) {
    static constexpr auto kNames = enum_words<SourceLanguage>({{SourceLanguage::zig, "zig"},
                                                               {SourceLanguage::rust, "rust"},
                                                               {SourceLanguage::js_ts, "js/ts"},
                                                               {SourceLanguage::python, "python"},
                                                               {SourceLanguage::go, "go"},
                                                               {SourceLanguage::markdown, "markdown"},
                                                               {SourceLanguage::c_family, "c-family"},
                                                               {SourceLanguage::ruby, "ruby"},
                                                               {SourceLanguage::shell, "shell"},
                                                               {SourceLanguage::lua, "lua"},
                                                               {SourceLanguage::generic, "generic"}});
    return kNames[language];
}

bool is_declaration(SourceLanguage language, const SourceLine& line) {
    using enum SourceLanguage;
    // Comes before the comment tests and takes the line untrimmed, since spaces in front of the
    // hashes matter here.
    if (language == markdown) return is_heading(line.whole);
    const string_view text = line.trimmed;
    // `* ` has its space so that `*p` is not taken for a comment. A bare `*`, as on an empty line
    // of a block comment, therefore needs its own test.
    static constexpr string_view kComments[]{"//", "/*", "* ", "*/"};
    if (text == "*" || starts_with_any(text, kComments)) return false;
    // In the C family this keeps out the preprocessor: `#define F(x) {` would otherwise pass as a
    // signature named `F`.
    const bool has_hashes = language == python || language == c_family || language == ruby ||
                            language == shell || language == generic;
    if (has_hashes && text.starts_with('#')) return false;
    // The span points into the array behind the braces, which lives until the end of the calling
    // expression, so it must not be kept.
    auto starts = [](string_view start, std::initializer_list<string_view> words) {
        return starts_with_any(start, Words(words.begin(), words.size()));
    };
    switch (language) {
        case zig: return opens_zig(text);
        case rust: return opens_rust(text);
        case js_ts: return opens_script(text);
        case python: return starts(without_modifiers(text, kPythonModifiers), {"def ", "class "});
        case go:
            // `type (` opens a group and names no type itself. A method such as `func (s *Set)
            // Add()` is matched by `func `.
            return starts(text, {"func ", "func("}) || (starts(text, {"type "}) && !starts(text, {"type ("}));
        case c_family: return opens_c(line);
        case ruby: return starts(text, {"def ", "class ", "module "});
        case shell: return opens_shell(text);
        case lua: return starts(text, {"function ", "local function "});
        case generic: return starts_with_any(without_modifiers(text, kScriptModifiers), kPlainStarts);
        case markdown: break;
    }
    return false;
}

string_view trim_blanks(string_view line) { return trim(line, " \t"); }

// Gives the first line from `start` on that is not blank, trimmed, or an empty view when there is
// none. For `\n  \n\t{\n` and 0, two blank lines are passed and `{` is returned. A last line
// without a newline ends at the end of the text, and `start` then lies past it, which stops the
// loop.
string_view next_text(string_view text, size_t start) {
    while (start < text.size()) {
        const size_t end = std::min(text.find('\n', start), text.size());
        const string_view line = trim_blanks(text.substr(start, end - start));
        if (!line.empty()) return line;
        start = end + 1;
    }
    return {};
}

// The cast makes bytes from 0x80 up negative whether or not char is signed, so each byte of a
// UTF-8 letter outside ASCII counts as part of a name.
bool is_identifier_byte(char c) { return is_word_byte(c) || c == '$' || static_cast<signed char>(c) < 0; }

}  // namespace zelk::tools
