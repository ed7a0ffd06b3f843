/*
 * Edits small texts with Editor and compares the results byte by byte, so that spacing, number
 * spelling and commas count too. Edits that must fail have to leave the text alone; the last test
 * is about pretty(), the writer with line breaks.
 */
#include "base/json/edit.h"

#include <gtest/gtest.h>

#include "base/json/values.h"

namespace zelk::json {
namespace {

TEST(JsonEditor, ChangesOnePlaceAndNothingElse) {
    struct Case {
        std::string_view before;
        std::vector<Step> path;
        std::string_view value, after;
    };
    // The comma inside the name "c, " would mislead a search for commas that doesn't skip names,
    // and 1.50 would lose its zero if numbers were written anew.
    constexpr std::string_view lines = "{\n  \"a\": 1.50,\n  \"b\": {\n    \"c, \": []\n  }\n}\n";
    for (const Case& c : {
             Case{lines, {"a"}, "2", "{\n  \"a\": 2,\n  \"b\": {\n    \"c, \": []\n  }\n}\n"},
             Case{lines, {"n"}, "2", "{\n  \"a\": 1.50,\n  \"b\": {\n    \"c, \": []\n  },\n  \"n\": 2\n}\n"},
             Case{lines,
                  {"b", "d"},
                  "2",
                  "{\n  \"a\": 1.50,\n  \"b\": {\n    \"c, \": [],\n    \"d\": 2\n  }\n}\n"},
             Case{lines, {"b", "c, ", 0}, "2", "{\n  \"a\": 1.50,\n  \"b\": {\n    \"c, \": [2]\n  }\n}\n"},
             Case{" {} ", {"w", "x\"", "y"}, "{\"z\": 1}", " {\"w\":{\"x\\\"\":{\"y\":{\"z\": 1}}}} "},
             Case{"[1, 2]", {2}, "3", "[1, 2, 3]"},
             Case{"[1,{\"a\":1}]", {1, "a"}, "null", "[1,{\"a\":null}]"},
             Case{" 1 ", {}, "2", " 2 "},
         }) {
        auto editor = Editor::open(std::string(c.before));
        ASSERT_TRUE(editor);
        EXPECT_EQ(editor->set(c.path, c.value), true) << c.after;
        EXPECT_EQ(editor->text(), c.after);
        // The value is there now and means the same, so nothing changes.
        EXPECT_EQ(editor->set(c.path, c.value), false);
    }
}

TEST(JsonEditor, LeavesTheTextWhenItCanNot) {
    auto editor = Editor::open("{\"a\":1,\"b\":[1]}");
    ASSERT_TRUE(editor);
    EXPECT_EQ(editor->set({"a", "b"}, "2").error(), "WrongKind");
    // b has one element, so 1 would be the next free index; 5 would leave a gap.
    EXPECT_EQ(editor->set({"b", 5}, "2").error(), "WrongKind");
    // Found broken once it stands in the text; the editor then reads the former text again, so
    // root() still works below.
    EXPECT_EQ(editor->set({"c"}, "{").error(), "SyntaxError");
    EXPECT_FALSE(editor->remove({"a", "b"}));
    EXPECT_FALSE(editor->remove({"c"}));
    EXPECT_FALSE(editor->remove({}));
    EXPECT_EQ(editor->text(), "{\"a\":1,\"b\":[1]}");
    EXPECT_EQ(editor->root()["a"].integer(), 1);
}

TEST(JsonEditor, RemovesWithTheRightComma) {
    struct Case {
        std::string_view before;
        std::vector<Step> path;
        std::string_view after;
    };
    // A first member goes with the comma behind it, a later one with the comma before it. Of the
    // three "a" in one text, the first two go the first way, since nothing before them stays, and
    // the last goes the second way.
    for (const Case& c : {
             Case{"{ \"a\": 1, \"b\": 2, \"c\": 3 }", {"a"}, "{ \"b\": 2, \"c\": 3 }"},
             Case{"{ \"a\": 1, \"b\": 2, \"c\": 3 }", {"b"}, "{ \"a\": 1, \"c\": 3 }"},
             Case{"{ \"a\": 1, \"b\": 2 }", {"b"}, "{ \"a\": 1 }"},
             Case{"{\n \"a\": 1\n}", {"a"}, "{}"},
             Case{"{\"a\":1,\"b\":2,\"a\":3}", {"a"}, "{\"b\":2}"},
             Case{"{\"a\":1, \"a\":2, \"b\":3, \"a\":4}", {"a"}, "{ \"b\":3}"},
             Case{"[[1,1,1]]", {0, 1}, "[[1,1]]"},
         }) {
        auto editor = Editor::open(std::string(c.before));
        ASSERT_TRUE(editor);
        EXPECT_TRUE(editor->remove(c.path));
        EXPECT_EQ(editor->text(), c.after);
    }
}

TEST(JsonValues, WritesForPeople) {
    auto document = Document::parse(R"({"a":[1,{"b":"c"}],"d":{},"e":[]})");
    ASSERT_TRUE(document);
    // Two spaces for each level, but empty containers stay on one line.
    EXPECT_EQ(pretty(document->root()),
              "{\n  \"a\": [\n    1,\n    {\n      \"b\": \"c\"\n    }\n  ],\n"
              "  \"d\": {},\n  \"e\": []\n}");
}

}  // namespace
}  // namespace zelk::json
