/*
 * Checks how code is coloured and how a language is found, with tables of short samples. In the
 * first two tables each sample goes through code_spans, and `shown` writes the spans as one line
 * that is compared with the expected one, so a failure prints both forms. The last test needs no
 * spans and asks only which language an alias or a piece of code leads to.
 */
#include "base/text/code_spans.h"

#include <gtest/gtest.h>

#include <string>

namespace zelk {
namespace {

// The coloured parts, each with the first letter of its kind: "k" for keyword, "s" string, "n"
// number, "c" comment, "!" command, "$" variable, "|" operator, "=" constant, "t" type, "."
// punctuation, "(" call.
std::string shown(std::string_view language, std::string_view code) {
    std::string out;
    // The lookup gives null for an unknown alias and is dereferenced at once, so a table may only
    // use aliases that exist.
    for (const CodeSpan& span : code_spans(code, *find_code_language(language))) {
        if (span.kind == CodeKind::punctuation) continue;
        if (!out.empty()) out += ' ';
        // Indexed by the value of CodeKind: keyword is 0 and gives "k", call is 10 and gives "(",
        // hunk is 13 and gives "@". A kind added in the middle of the enum needs its letter at the
        // same place here.
        out += "ksnc!$|=t.(+-@"[static_cast<int>(span.kind)];
        out += '<' + std::string(code.substr(span.start, span.size)) + '>';
    }
    return out;
}

TEST(CodeSpans, ColourCode) {
    struct Case {
        std::string_view language, code, spans;
    };
    // Several cases are about what must stay uncoloured: the digit in `x2`, a tilde inside a word,
    // a lone `$`, the apostrophe in "Don't" and the `<` of `1 < 2`. Others leave something open: a
    // block comment runs to the end of the text, while a C string stops at its line, so the NULL
    // below it is a constant again.
    for (const Case& c : {
             Case{"ts", "const x = new Foo('a\\'b', 1.5) // é",
                  "k<const> k<new> (<Foo> s<'a\\'b'> n<1.5> c<// é>"},
             Case{"ts", "let m: Map = ALL /* open\nlet", "k<let> t<Map> c</* open\nlet>"},
             Case{"c", "s = \"open\nNULL null import/if", "s<\"open> =<NULL>"},  // no keyword in a path
             Case{"sql", "SELECT 1 -- x", "k<SELECT> n<1> c<-- x>"},
             Case{"lua", "--[[ a\n]] true --b\nnil", "c<--[[ a\n]]> k<true> c<--b> k<nil>"},
             Case{"sh", "grep -n \"$HOME/x\" | wc -l",
                  "!<grep> n<-n> s<\"> $<$HOME> s</x> s<\"> |<|> !<wc> n<-l>"},
             Case{"sh", "echo x2 2>&1 > if", "!<echo> n<2> |<>&> n<1> |<>>"},
             Case{"sh", "if test ~/a -a b~c; then\nls $(pwd) ${x} $",
                  "k<if> !<test> $<~> n<-a> |<;> k<then> !<ls> |<$(> !<pwd> $<${x}>"},
             Case{"make", "a: b $c 12", "$<$c> n<12>"},
             Case{"text", "const 12 'a'", ""},
             Case{"md", "# A `b`\n - c `d` e `f\n```sh\n# g\n```\n> h's",
                  "t<# A `b`> k<-> s<`d`> s<`f> c<```sh> c<```> k<>>"},
             Case{"html", "<!-- a\nb --><p class=\"x>\" id='y'>Don't <b>A</b> 1 < 2\n<br",
                  "c<<!-- a\nb -->> k<<p> s<\"x>\"> s<'y'> k<>> k<<b> k<>> k<</b> k<>> k<<br>"},
             Case{"diff", "--- a\n+++ b\n@@ -1 +1 @@\n-x\n+y\n z",
                  "c<--- a> c<+++ b> @<@@ -1 +1 @@> -<-x> +<+y>"},
         }) {
        EXPECT_EQ(shown(c.language, c.code), c.spans) << c.language;
    }
}

TEST(CodeSpans, KnowTheStringsOfEachLanguage) {
    struct Case {
        std::string_view language, code, spans;
    };
    // The escaped quote in the first case breaks up the three that would close the string, so both
    // `for` lie inside it. In Go's backquotes and TOML's triple quotes a backslash escapes
    // nothing. Rust's `'a` without a closing quote is no string, and the quote in `100'000`
    // belongs to the number.
    for (const Case& c : {
             Case{"python", R"x("""It's "so"\""" for
for 1""" + r'' or 1)x",
                  R"x(s<"""It's "so"\""" for
for 1"""> s<''> n<1>)x"},
             Case{"python", "x = '''open\nfor 1", "s<'''open\nfor 1>"},  // as while it is being written
             Case{"python", "'open\nfor", "s<'open> k<for>"},
             Case{"ts", "`a\\`\nlet ${b}` let", "s<`a\\`\nlet ${b}`> k<let>"},
             Case{"go", "'`' `\\` var `a\nvar`", "s<'`'> s<`\\`> k<var> s<`a\nvar`>"},
             Case{"toml", "a = '''C:\\'''\nb = true", "s<'''C:\\'''> =<true>"},
             Case{"rust", "&'a mut 'é' '\\'' 'b: r#\"a\"\nlet\"# for\"let\"",
                  "k<mut> s<'é'> s<'\\''> s<r#\"a\"\nlet\"#> k<for> s<\"let\">"},
             Case{"cpp", "100'000 + 'a' R\"x(\")\nauto)x\" auto",
                  "n<100'000> s<'a'> s<R\"x(\")\nauto)x\"> k<auto>"},
             Case{"yaml", "a: don't 'C:\\' true", "s<'C:\\'> =<true>"},
             Case{"rust", "'", ""},
             Case{"cpp", "R\"x", "s<\"x>"},
         }) {
        EXPECT_EQ(shown(c.language, c.code), c.spans) << c.language;
    }
}

TEST(CodeLanguage, IsFoundByAliasAndByItsLooks) {
    EXPECT_EQ(find_code_language("TypeScript")->name, "ts");
    EXPECT_EQ(find_code_language("c++")->name, "cpp");
    EXPECT_EQ(find_code_language("python3"), nullptr);
    EXPECT_EQ(find_code_language(""), nullptr);

    struct Case {
        std::string_view code, name;
    };
    // Near misses sit beside the hits: "fromage" doesn't count as FROM, and "--- a" needs the
    // "+++" line to be a diff.
    for (const Case& c : {
             Case{"const a = {} as Foo", "ts"},
             Case{" {\"a\": 1}\n", "json"},
             Case{"[1, 2", ""},
             Case{"\n#!/usr/bin/env bash\nls", "sh"},
             Case{"def f(x):\n  pass", "python"},
             Case{"select a\nFROM b", "sql"},
             Case{"select a\nfromage b", ""},
             Case{"FROM debian:12", "dockerfile"},
             Case{"fn main() {\n let x = 1;", "rust"},
             Case{"package main\nfunc main() {}", "go"},
             Case{"--- a\n+++ b", "diff"},
             Case{"--- a\nb", ""},
             Case{"just words", ""},
         }) {
        const CodeLanguage* language = detect_code_language(c.code);
        // No language found is compared as an empty name, which is what "" in the table stands
        // for.
        EXPECT_EQ(language ? language->name : "", c.name) << c.code;
    }
}

}  // namespace
}  // namespace zelk
