/*
 * Checks two regex dialects by tables of cases: that of Pattern::compile, and that of
 * Pattern::compile_form, which also takes counted bounds such as a{2,3}. A pattern that compiles
 * is asked for a match anywhere in a text, or for the lines that match. For patterns outside the
 * first dialect, refuse_pattern gives the place and the kind of the refusal, and the explain
 * functions turn both into a sentence for the caller. The tests share no state.
 */
#include "base/text/pattern.h"

#include <gtest/gtest.h>

#include "base/text/pattern_refusal.h"

namespace zelk {
namespace {

// Zero or fewer times gives an empty text.
std::string repeat(std::string_view text, int times) {
    std::string out;
    while (times-- > 0) out += text;
    return out;
}

TEST(Pattern, FindsWhatItDescribes) {
    struct Case {
        std::string_view pattern, text;
        bool found;
        Pattern::Options options{};
    };
    // An empty alternative matches anywhere, so "foo|" is found even in an empty text. A "]" that
    // comes first in a class is a member of it. Under ignore_case a negated class leaves out both
    // cases: "[^a]" doesn't find "A". The "c" behind \xff has a literal of its own, since the hex
    // escape would take it as another digit.
    for (const Case& c : {
             Case{"fn \\w+Alloc\\(", "  fn pageAlloc(n)", true},
             Case{"foo|", "", true},
             Case{"(|a)()b", "xb", true},
             Case{"^Edit$", "Edit", true},
             Case{"^Edit$", "Edits", false},
             Case{"^a.b$", "a\nb", true},
             Case{"[]a]x", "]x", true},
             Case{"[^]]$", "]", false},
             Case{"[a-]", "-", true},
             Case{"[[:x]", ":", true},
             Case{"^[äö]$", "ä", true},
             Case{"^[äö]$", "ü", false},
             Case{"^日+$", "日日", true},
             Case{"\\_\\ \\-\\é", "_ -é", true},
             Case{"\\s", "\v", true},
             Case{"\\S", "\v ", false},
             Case{"a.c", "a\xffz", false},
             Case{"a.c",
                  "a\xff"
                  "c",
                  true},  // one character for a broken byte
             Case{"STRASSE", "Strasse", true, {.ignore_case = true}},
             Case{"\\W", "k", false, {.ignore_case = true}},
             Case{"[^a]", "A", false, {.ignore_case = true}},
         }) {
        Result<Pattern> pattern = Pattern::compile(c.pattern, c.options);
        // ASSERT ends the test here, because the next line dereferences the result; a wrong match
        // fails only its own row.
        ASSERT_TRUE(pattern) << c.pattern;
        EXPECT_EQ(pattern->found_in(c.text), c.found) << c.pattern << " in " << c.text;
    }
    EXPECT_TRUE(Pattern::compile(std::string(1024, 'a')));
    // The limit is inclusive: 1024 bytes of pattern compile, 1025 don't.
    EXPECT_EQ(Pattern::compile(std::string(1025, 'a')).error(), "PatternTooLong");
    EXPECT_EQ(Pattern::compile("a{2}").error(), "InvalidPattern");
}

TEST(Pattern, FindsLines) {
    auto lines = [](std::string_view pattern, std::string_view text) {
        Pattern compiled = *Pattern::compile(pattern, {.by_line = true});
        std::vector<size_t> starts;
        // next_line gives the start of the first matching line from `at` on, or npos. The search
        // goes on behind the line feed of that line, so no line counts twice. A last line without
        // a line feed must leave the loop, as npos + 1 would start again at 0.
        for (size_t at = 0; (at = compiled.next_line(text, at)) != text.npos;) {
            starts.push_back(at);
            at = text.find('\n', at);
            if (at == text.npos) break;
            at++;
        }
        return starts;
    };
    using Starts = std::vector<size_t>;
    EXPECT_EQ(lines("^b|c$", "ab\nbc\nac"), (Starts{3, 6}));
    EXPECT_EQ(lines("a[^x]*c", "a\nc\nabc\n"), Starts{4});  // never over the end of a line
    // The empty line at 2 matches too, but the line feed at the end opens no further line at 5.
    EXPECT_EQ(lines("", "a\n\nb\n"), (Starts{0, 2, 3}));
    EXPECT_EQ(lines("^$", "a\n\nb"), Starts{2});
    EXPECT_EQ(lines("a$", "ba\nab\na\n"), (Starts{0, 6}));
    // The line feed at 1 is white space but no part of its line, so only the blank in "b c"
    // counts.
    EXPECT_EQ(lines("\\s", "a\nb c\n"), Starts{2});
}

TEST(Pattern, RefusesWhatTheDialectLacks) {
    struct Case {
        std::string_view pattern;
        // Both count bytes: in "x{3,}", 1 and 4 mark "{3,}".
        size_t offset, length;
        PatternRefusal::Kind kind;
    };
    using R = PatternRefusal;
    // 33 groups deep, one more than may be nested, so the refusal points at byte 32, the 33rd
    // parenthesis.
    std::string deep = repeat("(", 33) + repeat(")", 33);
    for (const Case& c : {
             Case{")", 0, 1, R::unmatched_close},      Case{"(a", 0, 1, R::unclosed_group},
             Case{"a[bc", 1, 1, R::unclosed_class},    Case{"[]", 0, 1, R::unclosed_class},
             Case{"a|+b", 2, 1, R::nothing_to_repeat}, Case{"a???", 3, 1, R::nothing_to_repeat},
             Case{"x{3,}", 1, 4, R::counted_bound},    Case{"x{", 1, 1, R::needs_escape},
             Case{"x{,5}", 1, 1, R::needs_escape},     Case{"a}", 1, 1, R::needs_escape},
             Case{"(?=x)", 0, 3, R::lookaround},       Case{"(?<!x)", 0, 4, R::lookaround},
             Case{"(?<n>x)", 0, 3, R::needs_escape},   Case{"(?", 0, 2, R::needs_escape},
             Case{"(?P<n>x)", 0, 8, R::inline_flags},  Case{"fn (?i)main", 3, 4, R::inline_flags},
             Case{"(a)\\1", 3, 2, R::backreference},   Case{"[\\1]", 1, 2, R::needs_escape},
             Case{"\\bword", 0, 2, R::word_boundary},  Case{"\\n", 0, 2, R::needs_escape},
             Case{"a\\", 1, 1, R::needs_escape},       Case{"[z-a]", 0, 1, R::needs_escape},
             Case{"[a-\\d]", 0, 1, R::needs_escape},   Case{deep, 32, 1, R::needs_escape},
         }) {
        std::optional<R> refusal = refuse_pattern(c.pattern);
        ASSERT_TRUE(refusal) << c.pattern;
        EXPECT_EQ(refusal->offset, c.offset) << c.pattern;
        EXPECT_EQ(refusal->length, c.length) << c.pattern;
        EXPECT_EQ(refusal->kind, c.kind) << c.pattern;
    }
    // Bytes 1 to 64 are 32 opening and 32 closing parentheses, which still pass.
    EXPECT_FALSE(refuse_pattern(deep.substr(1, 64)));
}

TEST(Pattern, SaysWhatToWriteInstead) {
    auto search = [](std::string_view pattern) {
        // The dereference needs a pattern that is refused: for an accepted one the optional is
        // empty.
        return explain_search_refusal(pattern, *refuse_pattern(pattern));
    };
    auto until = [](std::string_view pattern) {
        return explain_until_refusal(pattern, *refuse_pattern(pattern));
    };
    EXPECT_EQ(
        search("fn (?i)main"),
        "regex_search field \"pattern\" is not a supported regex at byte 3 (\"(?i)\"). Inline flags are not "
        "supported; pass case_insensitive=true instead. Supported: literals, . ^ $ ( ) (?:) | * + ? and lazy "
        "forms, [...] classes, \\d \\w \\s \\D \\W \\S.");
    EXPECT_EQ(until("*a"),
              "monitor field \"until\" is not a valid regex: \"*\" at byte 0 has nothing to repeat. "
              "Escape it as \\* to match a literal *. Supported: literals, . [...] [^...] ^ $ ( ) "
              "(?:...) | * + ? \\d \\w \\s and escapes such as \\. \\(.");
    EXPECT_TRUE(until("a(?very_long_flags)").contains("\"(?ve\" at byte 1 is not supported."));
    // A refusal with nothing filled in still gets a general sentence.
    EXPECT_TRUE(explain_until_refusal("a", {}).contains("the pattern is not valid at byte 0."));
}

TEST(FormPattern, ChecksAnswers) {
    struct Case {
        std::string_view pattern, text;
        bool found;
    };
    // found_in looks anywhere in the text, so the anchors make a row test the whole answer:
    // without them "abc1" would match by its "abc". Unlike in the other dialect, "." doesn't match
    // a line feed here.
    for (const Case& c : {
             Case{"^[a-z]+$", "abc", true},
             Case{"^[a-z]+$", "abc1", false},
             Case{"", "", true},
             Case{"^a{2,3}$", "aaa", true},
             Case{"^a{2,3}$", "aaaa", false},
             Case{"^(ab){2,}$", "ababab", true},
             Case{"^a{0}$", "", true},

             Case{"^\\p{L}+$", "é", true},
             Case{"^\\p{L}+$", "1", false},
             Case{"^.$", "\n", false},
             Case{"^\\s$", "\u3000", true},
             Case{"^[\\S]$", "\u3000", false},
             Case{"^\\u{1F600}\\x41$", "😀A", true},
             Case{"^[^\\d-]$", "-", false},
             Case{"^[]a-]$", "-", true},
         }) {
        Result<Pattern> pattern = Pattern::compile_form(c.pattern);
        ASSERT_TRUE(pattern) << c.pattern << ": " << pattern.error().text;
        EXPECT_EQ(pattern->found_in(c.text), c.found) << c.pattern << " in " << c.text;
    }
}

TEST(FormPattern, RefusesAndLimits) {
    for (std::string_view pattern :
         {"a{3,2}",  "a{,2}",        "a{x}", "a**",   "a{2}{3}", "^*",      "\\1",      "(?=a)",
          "a)",      "(a",           "[]",   "[z-a]", "[\\d-x]", "\\p{Lu}", "[\\p{L}]", "[\\D]",
          "\\uD83D", "\\u{1234567}", "\\x4", "\\01",  "{",       "]"}) {
        EXPECT_EQ(Pattern::compile_form(pattern).error(), "InvalidSchema") << pattern;
    }
    // Well formed, but each over a limit: a bound above 1024, repeats that multiply to 21 * 100 =
    // 2100, 65 nested groups, 1025 bytes.
    for (const std::string& pattern :
         {std::string("a{1025}"), std::string("a{0,1025}"), std::string("(a{100}){21}"),
          repeat("(", 65) + repeat(")", 65), std::string(1025, 'a')}) {
        EXPECT_EQ(Pattern::compile_form(pattern).error(), "LimitExceeded") << pattern;
    }
    // The same shapes just inside the limits; the nested repeats come to 20 * 100 = 2000.
    for (const std::string& pattern :
         {std::string("a{1024}"), std::string("\\p{L}{0,100}"), std::string("(a{100}){20}"),
          repeat("(", 64) + repeat(")", 64), std::string(1024, 'a')}) {
        EXPECT_TRUE(Pattern::compile_form(pattern)) << pattern;
    }
}

}  // namespace
}  // namespace zelk
