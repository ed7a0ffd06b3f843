/*
 * Checks reading and writing of JSON from text to text. Accepted texts are walked through Value
 * and written out again, refused ones are compared by error name and message, and further tests
 * cover number limits, absent places and halves of surrogate pairs. One test reads several texts
 * into the same Document, and the last checks Writer without the parser.
 */
#include "base/json/json.h"

#include <gtest/gtest.h>

#include <limits>

#include "base/json/values.h"
#include "base/json/writer.h"

namespace zelk::json {
namespace {

// The tree as text again: every reader of values and both walks take part.
void write(Writer& out, Value value) {
    // Arrays and objects recurse, with key() putting out the name before the member's value.
    // Strings are decoded by text() and escaped anew, while numbers, true, false and null keep
    // their spelling through raw(), so -0.5e+3 stays as it is.
    switch (value.kind()) {
        case Kind::array:
            out.begin_array();
            for (Value item : value.items()) write(out, item);
            out.end_array();
            break;
        case Kind::object:
            out.begin_object();
            for (Member member : value.members()) write(out.key(member.key), member.value);
            out.end_object();
            break;
        case Kind::string: out.value(value.text()); break;
        default: out.raw(value.raw());
    }
}

TEST(Json, ReadsAndWritesTheSameTree) {
    struct Case {
        std::string_view text, written;
    };
    for (const Case& c : {
             Case{" [ ] ", "[]"},
             Case{"-0.5e+3", "-0.5e+3"},
             Case{R"({"b" : [1, {"a":{}}, [[]], "x"], "a":null,"b":false})",
                  R"({"b":[1,{"a":{}},[[]],"x"],"a":null,"b":false})"},
             Case{R"("\u00e9\ud83d\ude00\/\"\\\b\f\n\r\t\u0001")", "\"é😀/\\\"\\\\\\b\\f\\n\\r\\t\\u0001\""},
             Case{R"(["ends in the second block of sixteen","日本語 and plain text behind it"])",
                  R"(["ends in the second block of sixteen","日本語 and plain text behind it"])"},
         }) {
        auto document = Document::parse(std::string(c.text));
        ASSERT_TRUE(document) << c.text << ": " << document.error().text;
        std::string written;
        Writer writer(written);
        write(writer, document->root());
        EXPECT_EQ(written, c.written);
    }
}

TEST(Json, RefusesWhatIsNotJson) {
    struct Case {
        std::string_view text, error, words;
    };
    for (const Case& c : {
             Case{"", "SyntaxError", "line 1, column 1: the text ends too early"},
             Case{"{\"a\": 1,\n  b}", "SyntaxError", "line 2, column 3: a member's name is missing"},
             Case{"[1,]", "SyntaxError", "line 1, column 4: not a value"},
             Case{"[1 2]", "SyntaxError", "line 1, column 4: a comma or ] is missing"},
             Case{"[1}", "SyntaxError", "line 1, column 3: a comma or ] is missing"},
             Case{"{}{}", "SyntaxError", "line 1, column 3: more text after the value"},
             Case{"01", "SyntaxError", "line 1, column 2: more text after the value"},
             Case{"1.", "SyntaxError", "line 1, column 3: the text ends too early"},
             Case{"tru", "SyntaxError", "line 1, column 4: the text ends too early"},
             Case{"\"\\x\"", "SyntaxError", "line 1, column 2: an unknown escape"},
             Case{"\"\\u-123\"", "SyntaxError", "line 1, column 2: an unknown escape"},
             Case{"\"\\ud83d\\x\"", "SyntaxError", "line 1, column 8: an unknown escape"},
             Case{"\"a\nb\"", "SyntaxError", "line 1, column 3: a control character in a string"},
             Case{"\"open", "SyntaxError", "line 1, column 6: the text ends too early"},
             Case{"\"\xff\"", "InvalidUtf8", ""},
             Case{"[[[[]]]]", "TooDeep", ""},
             Case{"{\"a\":[{\"b\":1,\"\\u0062\":2}]}", "DuplicateMember", "b"},
         }) {
        auto document = Document::parse(std::string(c.text), {.max_depth = 3, .refuse_duplicates = true});
        ASSERT_FALSE(document) << c.text;
        EXPECT_EQ(document.error().name, c.error) << c.text;
        EXPECT_EQ(document.error().text, c.words) << c.text;
    }
}

TEST(Json, KeepsNumbersExact) {
    // The first two are the largest int64_t and uint64_t; the third is 2^64, one too many for
    // unsigned_() but exact as a double. 1.0 is no integer by its spelling, 1e400 is beyond a
    // double and gives nothing, and 1e-400 becomes 0.
    auto document = Document::parse(
        "[9223372036854775807, 18446744073709551615, 18446744073709551616, -1, 1.0, 1e400, 1e-400]");
    ASSERT_TRUE(document);
    Value all = document->root();
    EXPECT_EQ(all[size_t{0}].integer(), std::numeric_limits<int64_t>::max());
    EXPECT_EQ(all[1].integer(), std::nullopt);
    EXPECT_EQ(all[1].unsigned_(), std::numeric_limits<uint64_t>::max());
    EXPECT_EQ(all[2].unsigned_(), std::nullopt);
    EXPECT_EQ(all[2].number(), 18446744073709551616.0);
    EXPECT_EQ(all[3].unsigned_(), std::nullopt);
    EXPECT_EQ(all[4].integer(), std::nullopt);
    EXPECT_EQ(all[4].number(), 1.0);
    EXPECT_EQ(all[5].number(), std::nullopt);
    EXPECT_EQ(all[6].number(), 0.0);
}

TEST(Json, AnswersNothingForWhatIsNotThere) {
    // The second a is accepted, as duplicates are allowed by default, but lookup finds the first.
    auto document = Document::parse(R"({"a":{"b":["x", {"c" : "\u0041"} ]},"a":1})");
    ASSERT_TRUE(document);
    Value b = (*document)["a"]["b"];
    EXPECT_EQ(b[1]["c"].text(), "A");
    EXPECT_EQ(b[1].raw(), R"({"c" : "\u0041"})");
    EXPECT_EQ(b[1]["c"].raw(), R"("\u0041")");
    EXPECT_EQ(b.size(), 2u);
    EXPECT_FALSE(b[2]);
    EXPECT_FALSE(b["c"][1]["d"]);
    EXPECT_EQ(b[size_t{0}].integer(), std::nullopt);
    // An object has members but no items, so the body must not run.
    for (Value item : document->root().items()) FAIL() << item.raw();
    EXPECT_FALSE(Document().root()["a"]);
}

// As programs write it that cut a text within an emoji.
TEST(Json, ReplacesHalfAnEmoji) {
    struct Case {
        std::string_view text, means, raw;
    };
    for (const Case& c : {
             Case{R"("abc \ud83d")", "abc \uFFFD", R"("abc \ufffd")"},
             Case{R"("\ude00\ud83d\u0041\uD83D\n")", "\uFFFD\uFFFDA\uFFFD\n",
                  R"("\ufffd\ufffd\u0041\ufffd\n")"},
             Case{R"("\ud83d\ud83d\ude00")", "\uFFFD😀", R"("\ufffd\ud83d\ude00")"},
             Case{R"("\\ud83d")", "\\ud83d", R"("\\ud83d")"},
         }) {
        auto document = Document::parse(std::string(c.text));
        ASSERT_TRUE(document) << c.text << ": " << document.error().text;
        EXPECT_EQ(document->root().text(), c.means);
        EXPECT_EQ(document->root().raw(), c.raw);  // as it goes on to stricter readers
        EXPECT_EQ(fault_at(c.text), c.text.size());
    }
}

TEST(Json, ReadsLineAfterLineInTheSameMemory) {
    Document document;
    ASSERT_TRUE(document.read(R"({"a":"\n","b":[1,2,3]})"));
    // A failed read leaves an absent root, not the tree of the line before, and the document can
    // be read into again.
    EXPECT_FALSE(document.read("{"));
    EXPECT_FALSE(document.root());
    ASSERT_TRUE(document.read(R"({"a":"\t"})"));
    EXPECT_EQ(document["a"].text(), "\t");
    EXPECT_FALSE(document["b"]);
}

TEST(JsonWriter, WritesWhatReadersOfEachStyleExpect) {
    std::string out;
    Writer w(out);
    w.begin_object().member("id", uint64_t{18446744073709551615u}).member("low", -5).member("half", 0.5);
    w.key("tags").begin_array().value("a").value(true).null().begin_object().end_object().end_array();
    // raw() keeps the blank it is given. In bad, the invalid byte ff becomes U+FFFD, 7f stays and
    // \b is escaped.
    w.key("raw").raw("[1, 2]").member("bad", "a\xff\x7f\b").end_object();
    EXPECT_EQ(out,
              "{\"id\":18446744073709551615,\"low\":-5,\"half\":0.5,\"tags\":[\"a\",true,null,{}],"
              "\"raw\":[1, 2],\"bad\":\"a\xef\xbf\xbd\x7f\\b\"}");
    EXPECT_EQ(quoted("\b\f\x1b", Writer::Style::store), R"("\u0008\u000c\u001b")");
}

}  // namespace
}  // namespace zelk::json
