/*
 * Runs repair_arguments on calls that are nearly right and compares the result with the exact JSON
 * expected. The table covers wrapped arguments, fields under other names, numbers as text and
 * calls that must be left alone; a separate test covers size. Both find their tool through
 * tool_named, which takes it from the built-in tools or makes one with a strict schema.
 */
#include "engine/tools/argument_repair.h"

#include <gtest/gtest.h>

#include "engine/tools/workshop.h"

namespace zelk::tools {
namespace {

// A name that no built-in tool has gets the strict tool, so a misspelt name in a case is tested
// against that schema instead of failing here.
Tool tool_named(std::string_view name) {
    auto tools = built_in_tools(make_workshop({}));
    for (const Tool& tool : *tools)
        if (tool.definition.name == name) return tool;
    // Here additionalProperties is false, so a field outside the schema keeps a call from fitting.
    // The cases expect "reason" to be dropped, but "notes" to leave the whole call alone.
    Tool strict{
        .definition = {.name = "strict",
                       .parameters =
                           R"({"type":"object","properties":{"action":{"type":"string","enum":["go"]},)"
                           R"("head_limit":{"type":"integer"},"names":{"type":"array","items":)"
                           R"({"type":"string"}}},"additionalProperties":false,"required":["action"]})"}};
    return strict;
}

TEST(ArgumentRepair, ReadsArgumentsAsTheyWereMeant) {
    struct Case {
        std::string_view tool;
        std::string arguments, repaired;  // empty: left alone
    };
    // Nothing returned and an empty text compare as equal, through value_or. Whole numbers may
    // change their form, "3.0" to 3, while 2.5 for a line number is left as it is.
    for (const Case& c : {
             Case{"read_file", R"({"path":"a","other":1})", ""},
             Case{"read_file", R"("{\"path\":\"a\"}")", R"({"path":"a"})"},
             Case{"read_file", R"({"arguments":"{\"path\":\"a\"}"})", R"({"path":"a"})"},
             Case{"read_file", R"({"args":{"file_path":"a"}})", R"({"path":"a"})"},
             Case{"read_file", R"({"path":null,"file_path":"a","limit":"20"})",
                  R"({"path":"a","line_count":20})"},
             Case{"read_file", R"({"file_path":"a","filePath":"b"})", ""},  // which one?
             // Nothing forbids these, yet all of the file would be read, and all files searched.
             Case{"read_file", R"({"path":"a","offset":90,"limit":20})",
                  R"({"path":"a","start_line":90,"line_count":20})"},
             Case{"grep_files", R"({"pattern":"x","offset":5,"glob":"*.c"})",
                  R"({"pattern":"x","offset":5,"include":"*.c"})"},
             Case{"read_file", R"({"path":"a","limit":20,"max_lines":30})", ""},
             Case{"read_file", R"({"path":"a","start_line":"3.0","line_count":null})",
                  R"({"path":"a","start_line":3})"},
             Case{"read_file", R"({"path":"a","start_line":2.5})", ""},
             Case{"read_file", R"_({"path":"src/[main.c](http://main.c)"})_", R"({"path":"src/main.c"})"},
             Case{"read_file", R"({"path":"a"}})", ""},  // broken JSON is not guessed at
             Case{"edit_file",
                  R"({"path":"a","edits":[{"old_str":"x","newText":"y","replaceAll":" true "}]})",
                  R"({"path":"a","edits":[{"old_string":"x","new_string":"y","replace_all":true}]})"},
             Case{"strict", R"({"action":"go","reason":"because","names":"one"})",
                  R"({"action":"go","names":["one"]})"},
             Case{"strict", R"({"action":"go","notes":"kept"})", ""},
             Case{"strict", R"({"request":{"action":"go","names":{}}})", R"({"action":"go","names":[]})"},
         })
        EXPECT_EQ(repair_arguments(tool_named(c.tool), c.arguments).value_or(""), c.repaired) << c.arguments;
}

// In time that grows with their size: a model that repeats itself is never done before.
TEST(ArgumentRepair, TakesThousandsOfEdits) {
    // Both texts grow from the same start, one with the names as sent and one with those of the
    // schema. An edit as sent takes 30 bytes, so 30,000 of them make about 900,000.
    std::string given = R"({"path":"a","edits":[)", meant = given;
    for (int i = 0; i < 30'000; ++i) {
        given += R"({"old_str":"x","newText":"y"},)";
        meant += R"({"old_string":"x","new_string":"y"},)";
    }
    // The loop leaves a comma after the last edit; the end of the list and of the object takes its
    // place.
    given.replace(given.size() - 1, 1, "]}");
    meant.replace(meant.size() - 1, 1, "]}");
    // Compared inside EXPECT_TRUE, so that a failure does not print both texts.
    EXPECT_TRUE(repair_arguments(tool_named("edit_file"), given) == meant);
}

}  // namespace
}  // namespace zelk::tools
