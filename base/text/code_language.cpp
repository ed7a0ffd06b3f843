/*
 * Holds the table of languages that can be coloured and picks an entry from it by alias, by file
 * name or by the look of the code. All three ways end in find_code_language, which takes the first
 * entry whose aliases hold the word, so a file name or a guess need only yield an alias. The table
 * and the string forms it points to are constants, so the pointers handed out stay valid for the
 * whole run. Callers get null where no entry fits.
 */
#include "base/text/code_language.h"

#include "base/json/json.h"
#include "base/text/cut.h"

namespace zelk {
namespace {

// Escapes are on by default and over_lines is off, so this form and the next stop at the line's
// end when no quote closes them.
constexpr StringForm kDouble{.open = "\"", .close = "\""};
constexpr StringForm kSingle{.open = "'", .close = "'"};
constexpr StringForm kCharacter{.open = "'", .close = "'", .one_character = true};
// A backslash still counts here, so \""" inside does not close the string; in kRawBlock below it
// does.
constexpr StringForm kTripleDouble{.open = "\"\"\"", .close = "\"\"\"", .over_lines = true};
constexpr StringForm kTripleSingle{.open = "'''", .close = "'''", .over_lines = true};

// One that takes everything as it stands, line feeds and backslashes as well.
constexpr StringForm raw(std::string_view open, std::string_view close) {
    return {.open = open, .close = close, .escapes = false, .over_lines = true};
}
constexpr StringForm kRawBlock = raw("\"\"\"", "\"\"\"");
// The close is only the last part: the reader puts ")" and the name in front of it. R"x(a)x" thus
// ends at )x" and not at the first quote.
constexpr StringForm kNamed{
    .open = "R\"", .close = "\"", .escapes = false, .over_lines = true, .named = true};

constexpr StringForm kJsonStrings[] = {kDouble};
constexpr StringForm kQuotes[] = {kDouble, kSingle};
// Plain YAML text holds apostrophes, so both quotes need begins_word; the single ones take a
// backslash as it stands.
constexpr StringForm kYamlStrings[] = {{.open = "\"", .close = "\"", .begins_word = true},
                                       {.open = "'", .close = "'", .escapes = false, .begins_word = true}};
// The backtick differs in the next three lists: here it ends with the line, for scripts it goes on
// over lines, and for Go it takes backslashes as they stand too.
constexpr StringForm kPerlStrings[] = {kDouble, kSingle, {.open = "`", .close = "`"}};
constexpr StringForm kScriptStrings[] = {kDouble, kSingle, {.open = "`", .close = "`", .over_lines = true}};
constexpr StringForm kGoStrings[] = {kDouble, kSingle, raw("`", "`")};
// The triple forms must come first. With kDouble in front, """a""" would be read as an empty
// string, then "a", then another empty one.
constexpr StringForm kPythonStrings[] = {kTripleDouble, kTripleSingle, kDouble, kSingle};
// Single quotes keep backslashes in both lengths, so 'C:\' ends at its second quote.
constexpr StringForm kTomlStrings[] = {
    kTripleDouble, raw("'''", "'''"), kDouble, {.open = "'", .close = "'", .escapes = false}};
constexpr StringForm kJavaStrings[] = {kTripleDouble, kDouble, kSingle};
constexpr StringForm kKotlinStrings[] = {kRawBlock, kDouble, kSingle};
constexpr StringForm kScalaStrings[] = {kRawBlock, kDouble, kCharacter};
constexpr StringForm kSharpStrings[] = {kRawBlock, raw("@\"", "\""), kDouble, kSingle};
// One raw form for each number of # signs, from none to two. The close must have as many: r#"a"b"#
// goes on past its inner quote, as only "# ends it.
constexpr StringForm kRustStrings[] = {raw("r\"", "\""), raw("r#\"", "\"#"), raw("r##\"", "\"##"), kDouble,
                                       kCharacter};
constexpr StringForm kCStrings[] = {kNamed, kDouble, kSingle};
constexpr StringForm kPowerShellStrings[] = {raw("@\"", "\"@"), raw("@'", "'@"), kDouble, kSingle};
constexpr StringForm kLuaStrings[] = {raw("[[", "]]"), kDouble, kSingle};

// An alias belongs in one entry only, since the search runs from the top and stops at the first.
// line_comments can hold several marks, as "// #" for PHP. The names html, xml and markdown are
// compared in code_spans to choose a reader, so they cannot be changed here alone. An entry with
// neither keywords nor constants, such as ini, gets no colours for words at all, calls and types
// included. The strings are spans over the arrays above, which therefore need static storage.
constexpr CodeLanguage kLanguages[] = {
    {.name = "zig",
     .aliases = "zig zon",
     .line_comments = "//",
     .strings = kQuotes,
     .keywords = "const var fn pub return if else while for struct enum union try catch comptime defer "
                 "errdefer async await anytype void"},
    {.name = "ts",
     .aliases = "js jsx javascript ts tsx typescript mjs cjs mts",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kScriptStrings,
     .keywords = "const let var function class interface type export import from return if else for while "
                 "async await new extends implements public private readonly",
     .constants = "true false null undefined"},
    {.name = "json", .aliases = "json jsonc json5", .strings = kJsonStrings, .constants = "true false null"},
    {.name = "sh",
     .aliases = "sh bash zsh fish shell shellscript bashrc zshrc gitignore",
     .line_comments = "#",
     .strings = kQuotes,
     .numbers = false,
     .variables = true,
     .shell = true},
    {.name = "python",
     .aliases = "python py pyi",
     .line_comments = "#",
     .strings = kPythonStrings,
     .keywords = "def class return if elif else for while in import from as try except with lambda async "
                 "await pass raise yield match case",
     .constants = "True False None"},
    {.name = "yaml",
     .aliases = "yaml yml",
     .line_comments = "#",
     .strings = kYamlStrings,
     .constants = "true false null yes no on off"},
    {.name = "toml",
     .aliases = "toml",
     .line_comments = "#",
     .strings = kTomlStrings,
     .constants = "true false"},
    {.name = "sql",
     .aliases = "sql",
     .line_comments = "--",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kQuotes,
     .keywords = "select from where join left right inner outer on insert into values update set delete "
                 "create alter drop table index group by order having limit as and or not distinct union",
     .constants = "true false null",
     .ignore_case = true},
    {.name = "dockerfile",
     .aliases = "dockerfile docker",
     .line_comments = "#",
     .strings = kQuotes,
     .keywords = "from run cmd entrypoint copy add workdir env arg expose volume user label onbuild "
                 "stopsignal healthcheck shell maintainer",
     .ignore_case = true},
    {.name = "rust",
     .aliases = "rust rs",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kRustStrings,
     .keywords = "fn let mut pub struct enum impl trait use mod crate return if else match for while loop "
                 "async await move where self super",
     .constants = "true false None Some"},
    {.name = "go",
     .aliases = "go",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kGoStrings,
     .keywords = "package import func var const type struct interface return if else for range switch case "
                 "go defer select chan map",
     .constants = "true false nil"},
    {.name = "c",
     .aliases = "c h m mm",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kCStrings,
     .keywords =
         "auto break case char const continue default do double else enum extern float for goto if int long "
         "return short signed sizeof static struct switch typedef union unsigned void volatile while",
     .constants = "true false NULL"},
    {.name = "cpp",
     .aliases = "cpp c++ cc cxx hpp",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kCStrings,
     .keywords = "auto bool class const constexpr decltype delete enum explicit friend inline namespace new "
                 "nullptr private protected public template this typename using virtual void",
     .constants = "true false nullptr NULL"},
    {.name = "csharp",
     .aliases = "csharp cs",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kSharpStrings,
     .keywords = "class namespace using public private protected internal static void string int var new "
                 "return if else for foreach while async await interface record get set",
     .constants = "true false null"},
    {.name = "java",
     .aliases = "java",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kJavaStrings,
     .keywords = "class interface package import public private protected static final void new return if "
                 "else for while try catch throws extends implements record var",
     .constants = "true false null"},
    {.name = "kotlin",
     .aliases = "kotlin kt kts",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kKotlinStrings,
     .keywords = "fun val var class object interface package import public private return if else when for "
                 "while try catch data sealed suspend",
     .constants = "true false null"},
    {.name = "php",
     .aliases = "php",
     .line_comments = "// #",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kQuotes,
     .keywords = "function class public private protected namespace use return if else foreach for while try "
                 "catch new static const echo yield",
     .constants = "true false null"},
    {.name = "ruby",
     .aliases = "ruby rb",
     .line_comments = "#",
     .strings = kQuotes,
     .keywords = "def class module end return if elsif else unless case when do while for in begin rescue "
                 "require attr_reader",
     .constants = "true false nil"},
    {.name = "swift",
     .aliases = "swift",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kJavaStrings,
     .keywords = "func let var class struct enum protocol extension import public private return if else "
                 "guard for while switch case async await throws try",
     .constants = "true false nil"},
    {.name = "powershell",
     .aliases = "powershell ps1 pwsh ps",
     .line_comments = "#",
     .comment_start = "<#",
     .comment_end = "#>",
     .strings = kPowerShellStrings,
     .keywords = "function param if else elseif foreach for while switch return throw try catch finally "
                 "begin process end filter class enum",
     .constants = "true false null",
     .ignore_case = true},
    {.name = "lua",
     .aliases = "lua",
     .line_comments = "--",
     .comment_start = "--[[",
     .comment_end = "]]",
     .strings = kLuaStrings,
     .keywords = "and break do else elseif end false for function goto if in local nil not or repeat return "
                 "then true until while",
     .constants = "true false nil"},
    {.name = "html",
     .aliases = "html htm vue svelte",
     .comment_start = "<!--",
     .comment_end = "-->",
     .keywords = "html head body main header footer section article div span a p script style link meta "
                 "title button input form img ul li"},
    {.name = "xml",
     .aliases = "xml svg",
     .comment_start = "<!--",
     .comment_end = "-->",
     .keywords = "xml version encoding DOCTYPE CDATA"},
    {.name = "css",
     .aliases = "css scss less",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kQuotes,
     .keywords = "color background display position margin padding border font width height flex grid align "
                 "justify transition transform animation media"},
    {.name = "hcl",
     .aliases = "hcl terraform tf",
     .line_comments = "# //",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kQuotes,
     .keywords = "resource module variable output provider terraform locals data dynamic for_each count",
     .constants = "true false null"},
    {.name = "make", .aliases = "make makefile mk", .line_comments = "#", .variables = true},
    {.name = "ini", .aliases = "ini conf cfg editorconfig", .line_comments = "# ;"},
    {.name = "dotenv", .aliases = "dotenv env", .line_comments = "#"},
    {.name = "graphql",
     .aliases = "graphql gql",
     .line_comments = "#",
     .strings = kJavaStrings,
     .keywords = "query mutation subscription fragment on type input interface enum union scalar schema "
                 "extend implements directive",
     .constants = "true false null"},
    {.name = "dart",
     .aliases = "dart",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kPythonStrings,
     .keywords = "const final var class extends with implements mixin enum if else for while return async "
                 "await new static import export void",
     .constants = "true false null"},
    {.name = "scala",
     .aliases = "scala sc",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kScalaStrings,
     .keywords = "val var def class object trait extends with package import if else for while yield match "
                 "case return new type given override",
     .constants = "true false null"},
    {.name = "elixir",
     .aliases = "elixir ex exs",
     .line_comments = "#",
     .strings = kPythonStrings,
     .keywords = "def defmodule defp defmacro defguard do end fn if else unless case cond when with for try "
                 "rescue after alias import require use",
     .constants = "true false nil"},
    {.name = "haskell",
     .aliases = "haskell hs",
     .line_comments = "--",
     .comment_start = "{-",
     .comment_end = "-}",
     .strings = kJsonStrings,
     .keywords = "module where import data type newtype class instance deriving if then else case of do let "
                 "in infix infixl infixr",
     .constants = "True False"},
    {.name = "perl",
     .aliases = "perl pl pm",
     .line_comments = "#",
     .strings = kPerlStrings,
     .keywords = "my our sub use package if else elsif unless while for foreach return local state say print "
                 "die warn eval do require",
     .constants = "undef",
     .variables = true},
    {.name = "r",
     .aliases = "r",
     .line_comments = "#",
     .strings = kQuotes,
     .keywords = "function if else for while repeat break next return in library require",
     .constants = "TRUE FALSE NULL NA"},
    {.name = "groovy",
     .aliases = "groovy gradle",
     .line_comments = "//",
     .comment_start = "/*",
     .comment_end = "*/",
     .strings = kPythonStrings,
     .keywords = "def class interface enum if else for while return new try catch finally throw package "
                 "import extends implements static final void",
     .constants = "true false null"},
    {.name = "nginx",
     .aliases = "nginx",
     .line_comments = "#",
     .keywords = "server location listen root proxy_pass set return rewrite if error_page access_log include "
                 "upstream worker_processes events http"},
    {.name = "markdown",
     .aliases = "md markdown mdx",
     .comment_start = "<!--",
     .comment_end = "-->",
     .numbers = false},
    {.name = "text", .aliases = "text txt plain plaintext", .numbers = false},
    {.name = "diff", .aliases = "diff patch", .diff = true},
};

// Skips blank lines and trims the one it gives, so code that starts late or indented is still
// recognised. Code of blank lines alone gives an empty line, which matches none of the beginnings
// asked for.
std::string_view first_line(std::string_view code) {
    std::string_view line;
    while (!code.empty() && line.empty()) {
        size_t end = code.find('\n');
        line = trim(code.substr(0, end));
        // Without a line feed the rest is emptied, which ends the loop; npos + 1 would wrap to 0
        // and read the same blank line for ever.
        code = end == code.npos ? std::string_view{} : code.substr(end + 1);
    }
    return line;
}

// Looks for TypeScript's cast of an object to a named type. "} as User" counts, while "} as const"
// does not, since a capital letter must follow; the search then goes on behind the miss.
bool has_cast(std::string_view code) {
    for (size_t at = 0; (at = code.find("} as ", at)) != code.npos; at += 5) {
        char next = at + 5 < code.size() ? code[at + 5] : '\0';
        if (next >= 'A' && next <= 'Z') return true;
    }
    return false;
}

// The bracket at the start is a cheap test before the whole text is copied and parsed. It also
// keeps a bare 12 or true, which are valid JSON by themselves, from counting.
bool is_json(std::string_view code) {
    code = trim(code);
    if (!code.starts_with('{') && !code.starts_with('[')) return false;
    return json::Document::parse(std::string(code)).has_value();
}

// Looks for the word where no lower-case letter, digit or "_" touches it: "from" is found in "a
// from b" but not in "from_date". Capitals are not taken as part of a word, so the text should be
// in lower case, as detect_name passes it.
bool has_whole_word(std::string_view code, std::string_view word) {
    auto in_word = [&](size_t at) {
        // Past the end of the code a blank stands in, so a word that ends the text is whole.
        char c = at < code.size() ? code[at] : ' ';
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_';
    };
    for (size_t at = 0; (at = code.find(word, at)) != code.npos; at++) {
        if ((at == 0 || !in_word(at - 1)) && !in_word(at + word.size())) return true;
    }
    return false;
}

// The first check that fits decides, so their order counts. The cast and JSON checks look at the
// whole code; the others begin with its first line that isn't blank, and some want a second sign
// further on, as "select " needs a "from". When nothing fits the name is empty, which
// find_code_language turns into null. Each name given here must be an alias in the table.
std::string_view detect_name(std::string_view code) {
    std::string_view line = first_line(code);
    auto begins = [&](std::string_view start) { return line.starts_with(start); };
    if (has_cast(code)) return "ts";
    if (is_json(code)) return "json";
    // The slash belongs to "/sh": "sh" alone would also be found in "fish".
    if (begins("#!") && (line.contains("bash") || line.contains("zsh") || line.contains("/sh"))) return "sh";
    // The colon tells Python from other languages with classes: "class A:" fits, "class A {" does
    // not.
    if ((begins("def ") || begins("class ")) && line.ends_with(':')) return "python";
    // The copy in lower case lets FROM count as well as from.
    if (starts_ignoring_case(line, "select ") && has_whole_word(lower_ascii(code), "from")) return "sql";
    if (starts_ignoring_case(line, "from ")) return "dockerfile";
    // "fn" alone is not enough, as Zig has it too: a let, a println! or an arrow must come along.
    if ((begins("fn ") || begins("pub fn ")) &&
        (code.contains("let ") || code.contains("println!") || line.contains("->"))) {
        return "rust";
    }
    if (begins("package ") && (code.starts_with("func ") || code.contains("\nfunc "))) return "go";
    // A line that begins with "--- " can also open a YAML document, so it needs a "+++ " line
    // after it.
    if (begins("diff --git ") || begins("@@ ") || (begins("--- ") && code.contains("\n+++ "))) return "diff";
    return {};
}

}  // namespace

// Compares whole entries, so "do" is not found in a list that only has "double". An empty list
// gives false.
bool has_word(std::string_view list, std::string_view word, bool ignore_case) {
    while (!list.empty()) {
        size_t end = list.find(' ');
        std::string_view one = list.substr(0, end);
        if (ignore_case ? equal_ignoring_case(one, word) : one == word) return true;
        // The last entry has no blank behind it; end + 1 would wrap to 0 and never shorten the
        // list.
        if (end == list.npos) break;
        list.remove_prefix(end + 1);
    }
    return false;
}

const CodeLanguage* find_code_language(std::string_view alias) {
    // An empty alias comes from detect_name when it is unsure, and from a path such as "a/" that
    // has no name.
    if (alias.empty()) return nullptr;
    for (const CodeLanguage& language : kLanguages) {
        if (has_word(language.aliases, alias, true)) return &language;
    }
    return nullptr;
}

// Both searches rely on npos + 1 being 0: without a slash the path is the name, and without a dot
// the whole name is the alias. So "src/Makefile" looks for "Makefile", "a/.bashrc" for "bashrc"
// and "x.test.ts" for "ts".
const CodeLanguage* code_language_of(std::string_view path) {
    const std::string_view name = path.substr(path.find_last_of("/\\") + 1);
    return find_code_language(name.substr(name.rfind('.') + 1));
}

const CodeLanguage* detect_code_language(std::string_view code) {
    return find_code_language(detect_name(code));
}

}  // namespace zelk
