/*
 * Holds the line-reading heuristic to tables of examples: the first maps paths to languages, the
 * second lists for each path lines that must open a declaration and lines that must not. The
 * second table picks its language through language_for_path, so a wrong ending shows up there too.
 * file_outline and find_symbol both build on is_declaration, so an expectation that flips here
 * changes what they report.
 */
#include "engine/tools/search/declarations.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

TEST(Declarations, KnowLanguagesByTheirEndings) {
    using enum SourceLanguage;
    // Only the first entry spells out std::pair; the braced ones take their type from it. The
    // cases fix that letter case and a trailing slash don't matter, that the last ending counts
    // ("a.d.ts"), and that a name which is nothing but an ending (".rs") stays generic.
    for (auto [path, language] : {std::pair("a.RS", rust),
                                  {"/x/y.Markdown", markdown},
                                  {"dir.c/", c_family},
                                  {"a.d.ts", js_ts},
                                  {".rs", generic},
                                  {"a.", generic},
                                  {"Makefile", generic}})
        EXPECT_EQ(language_for_path(path), language) << path;
}

TEST(Declarations, AreFoundByHowALineLooks) {
    struct Case {
        const char* path;
        std::initializer_list<std::string_view> opens, others;
        // The same line can go either way by what follows: "int main(void)" is refused under
        // a.cpp, where this is empty, and accepted under a.c, where it is "{".
        std::string_view next = "";
    };
    for (const Case& c : {
             // One to six "#" and then a blank make a heading, and only at the very start of the
             // line.
             Case{"a.md", {"# Title", "###### x"}, {"####### x", "#x", " # x"}},
             Case{"a.go", {"func (r R) X()", "func(x int)", "type T struct {"}, {"type (", "type("}},
             Case{"a.zig",
                  {"pub inline fn x", "test {", "const X = packed struct(u8) {", "const E = error{A};",
                   "var x: T = struct{}"},
                  {"const x = 5;", "test x", "threadlocal var x = struct {", "const X =  struct"}},
             Case{"a.rs",
                  {"pub(crate)fn foo", "pub unsafe extern fn x", "extern \"C\" fn x", "impl<T> X for Y",
                   "macro_rules!x", "mod x;"},
                  {"pub( fn x", "extern crate x;", "static X: i32 = 1;", "use x::y;"}},
             Case{"a.ts",
                  {"export default class Foo", "function*Foo(", "const enum Foo", "type A = B",
                   "const f = (x) => x", "let f = async () => {}"},
                  {"function(", "type Foo", "const f = 5", "const f=()=>{}", "const f = 1 => 2"}},
             Case{"a.py", {"async  async def f"}, {"def\tfoo(x):", "# def foo"}},
             Case{"a.cpp",
                  {"Foo::~Foo() {", "void (*foo)(int) {", "public static void main(String[] args) {",
                   "struct foo {", "template <T> foo(T) {", "enum class Side : char { left, right };",
                   "struct Point{ int x, y; };"},
                  {"struct stat status{};", "struct tm now = {0};", "struct stat f(int x);", "int foo() {}",
                   "foo() = default;", "synchronized (x) {", "class Foo;", "if (x) {", "return foo(x) {",
                   "x = foo(y) {", "} else if (x) {", "int main(void)"}},
             Case{"a.c", {"int main(void)"}, {"  int main(void)", "void foo(int a,"}, "{"},
             Case{"a.sh",
                  {"function foo", "foo() {", "foo-bar ()", "$f()"},
                  {"function", "foo bar()", "foo=()"}},
             Case{"a.lua",
                  {"function M.foo", "local function f"},
                  {"local foo = function()", "-- function x"}},
             Case{"a.rb", {"def self.foo", "module X"}, {"end"}},
             Case{"Makefile", {"class Foo;", "fn foo;"}, {"union foo", "const enum Foo", "// fn foo", "*"}},
         }) {
        auto opens = [&](std::string_view line) {
            // The untrimmed line goes along because indentation counts: "  int main(void)" is
            // refused where "int main(void)" is accepted.
            return is_declaration(language_for_path(c.path), {line, trim_blanks(line), c.next});
        };
        for (std::string_view line : c.opens) EXPECT_TRUE(opens(line)) << c.path << ": " << line;
        for (std::string_view line : c.others) EXPECT_FALSE(opens(line)) << c.path << ": " << line;
    }
}

}  // namespace
}  // namespace zelk::tools
