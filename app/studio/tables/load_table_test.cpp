/*
 * Loads small files, written to a folder of the test's own, as tables and compares what comes out:
 * text with delimiters, JSON, a workbook and a SQLite database. The fixture writes the files and
 * calls the loader without a chosen table unless a test names one. Rows are mostly compared as
 * text that is written back with the document's own format. Input that can't be read has to end in
 * an error, or in a fault of one table while the others stay open to choice.
 */
#include "app/studio/tables/load_table.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

// The document's own format brings back the byte order mark, the line ends and the delimiter, so a
// loss of these fails a comparison, too.
std::string text_of(const SheetDocument& document) { return write_delimited(document.rows, document.format); }

class LoadTable : public testing::Test {
protected:
    std::string file(const std::string& name, const std::string& content) {
        return folder_.write(name, content);
    }
    static Result<SheetDocument> load(const std::string& path, size_t table = kNoTableChosen) {
        return load_sheet_document(path, table, Cancel::never());
    }
    test::TempFolder folder_;
};

TEST_F(LoadTable, ReadsFilesWithDelimiters) {
    // Inside the quotes are two commas, outside them one semicolon in each row: what is quoted
    // must not count when the delimiter is guessed. The ending in capitals has to be known as
    // well.
    const SheetDocument plain = *load(file("a.CSV", "\xef\xbb\xbfname;n\r\n\"a,b,c\";1\r\n"));
    EXPECT_EQ(plain.format.delimiter, ';');
    EXPECT_TRUE(plain.header_row);
    EXPECT_FALSE(plain.read_only_reason);
    EXPECT_EQ(text_of(plain), "\xef\xbb\xbfname;n\r\n\"a,b,c\";1\r\n");
    // The digest is that of the file's bytes, and it can be compared with the text written back
    // because an unchanged table gives the same bytes again.
    EXPECT_EQ(plain.digest, sha256(text_of(plain)));

    // The byte 0xff is never part of UTF-8. It is shown as U+FFFD, and as saving that would change
    // the file, the table can only be read.
    const SheetDocument broken = *load(file("b.csv", "a,\xff\n"));
    EXPECT_EQ(text_of(broken), "a,\ufffd\n");
    EXPECT_EQ(broken.read_only_reason, "This file is not UTF-8 text, so it can't be edited here");
    // Cut in the middle of a letter, and of a row, which isn't shown.
    const SheetDocument large = *load(file("c.tsv", std::string((24 << 20) - 6, '\n') + "a\tb,ü\nx"));
    EXPECT_EQ(large.rows.size(), size_t{kMostRows} - 1);
    EXPECT_TRUE(large.read_only_reason->starts_with("This file is large"));
    EXPECT_EQ(large.notice, "Showing the first 499998 rows");
    EXPECT_FALSE(large.digest);

    EXPECT_EQ(load(file("d.txt", "a")).error().text, "This file type can't be shown as a table");
    // Opening a named pipe to read waits for a writer, and none comes here. The load has to give
    // an error instead of hanging.
    const std::string pipe = folder_ / "e.csv";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_FALSE(load(pipe));
}

TEST_F(LoadTable, ReadsJson) {
    struct Case {
        std::string name, content, table;
    };
    // A single value gets the column "value", an object the columns "key" and "value", and rows
    // that are arrays get numbers as titles. Of an object's members the list of objects is taken,
    // not the list of numbers. With {"a": 1, "a": 2} the last one counts, null is an empty cell,
    // and nested values stay JSON text. In files of lines blank ones are skipped, and the columns
    // of all lines are put together.
    for (const Case& c : std::vector<Case>{
             {"a.json", "42", "value\n42\n"},
             {"a.json", "{\"a\": 1, \"b\": \"=x\"}", "key,value\na,1\nb,=x\n"},
             {"a.json", "{\"m\":{\"v\":1}, \"items\": [{\"id\": 1}, {\"id\": [1, {}]}], \"l\": [1,2,3]}",
              "id\n1\n\"[1,{}]\"\n"},
             {"a.json", "[[1, 2], [3]]", "1,2\n1,2\n3\n"},
             {"a.json", "\xef\xbb\xbf [{\"a\": null}, {\"b\": true, \"a\": 1, \"a\": 2}]", "a,b\n\n2,true\n"},
             {"a.jsonl", "[1,2]\n\n{\"a\":\"x\"} rest\r\n7\n", "1,2,a,value\n1,2\n,,x\n,,,7\n"},
             {"a.ndjson", "", "\n"}}) {
        const auto document = load(file(c.name, c.content));
        ASSERT_TRUE(document) << c.content << document.error().text;
        EXPECT_EQ(text_of(*document), c.table) << c.content;
        // The second case has the text =x, which must stay text and not be calculated.
        EXPECT_FALSE(document->rows.formulas());
    }
    // The blank line counts for the number in front, while the position behind it is counted
    // within that line: {"a" has four characters, so the text ends at column 5.
    EXPECT_EQ(load(file("b.jsonl", "1\n\n{\"a\"\n")).error().text,
              "Line 3 is not valid JSON: the text ends too early at line 1 column 5");
    EXPECT_EQ(load(file("b.json", "[1,\n2 3]")).error().text,
              "Line 2 is not valid JSON: a comma or ] is missing at line 2 column 3");
    // 200 arrays within each other are valid JSON, but deeper than the reader goes.
    EXPECT_FALSE(load(file("b.json", std::string(200, '[') + std::string(200, ']'))));

    // One object with 300 keys would make 300 columns. The table stops at 256, and this cut needs
    // a notice though no row is left out.
    std::string many = "[{";
    for (int i = 0; i < 300; ++i) many += (i ? ",\"c" : "\"c") + std::to_string(i) + "\":1";
    const SheetDocument wide = *load(file("c.json", many + "}]"));
    EXPECT_EQ(wide.rows.widest(), 256u);
    EXPECT_EQ(wide.notice, "Showing the first 1 rows");
}

TEST_F(LoadTable, ReadsWorkbooks) {
    // The path is relative, so the test has to run from the folder that holds app.
    const std::string workbook = "app/office/samples/budget.xlsx";
    const SheetDocument plan = *load(workbook, 0);
    EXPECT_EQ(plan.table_names, (std::vector<std::string>{"Plan", "Notes"}));
    EXPECT_TRUE(plan.header_row);
    EXPECT_TRUE(text_of(plan).starts_with("Item,Price,Paid\nDesk,249.5,TRUE,")) << text_of(plan);
    EXPECT_TRUE(text_of(plan).ends_with("\nTotal,279.5\n"));
    // With none requested this workbook opens at its second sheet. The empty row and the empty
    // cell in front of its text are kept, so cells stay in their places.
    const SheetDocument last = *load(workbook);
    EXPECT_EQ(last.selected_table, 1u);
    EXPECT_EQ(text_of(last), "\n,only this\n");
    EXPECT_FALSE(load(file("a.xlsx", "PK")));
}

TEST_F(LoadTable, ReadsDatabases) {
    const std::string path = folder_ / "a b.db3";
    sqlite3* database = nullptr;
    ASSERT_EQ(sqlite3_open(path.c_str(), &database), SQLITE_OK);
    // The doubled quotes make a table named o"dd, which the loader has to quote again in its own
    // query. The view "endless" repeats the 1 forever and its condition never lets a row through;
    // "left_over" selects from a table that doesn't exist.
    ASSERT_EQ(
        sqlite3_exec(database,
                     "CREATE TABLE blank (x); CREATE TABLE \"o\"\"dd\" (n, r, t, b);"
                     "INSERT INTO \"o\"\"dd\" VALUES (7, 0.1, 'a,b', x'0102030405'), (NULL, 1e21, '=1', 3.0);"
                     "CREATE VIEW endless AS WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x FROM c)"
                     "  SELECT x FROM c WHERE x > 1;"
                     "CREATE VIEW left_over AS SELECT * FROM gone;",
                     nullptr, nullptr, nullptr),
        SQLITE_OK);
    const SheetDocument document = *load(path);
    EXPECT_EQ(document.table_names, (std::vector<std::string>{"blank", "o\"dd", "endless", "left_over"}));
    // The first table has no rows, and with none requested the second one is shown.
    EXPECT_EQ(document.selected_table, 1u);
    // A blob is shown by its size, NULL as an empty cell, 1e21 with all its digits and 3.0 as 3.
    EXPECT_EQ(text_of(document), "n,r,t,b\n7,0.1,\"a,b\",5 bytes\n,1000000000000000000000,=1,3\n");
    EXPECT_EQ(text_of(*load(path, 0)), "x\n");
    // The others can still be chosen.
    EXPECT_EQ(load(path, 3)->fault, "no such table: main.gone");
    // Stopped before it starts: the query of table 2 would give neither a row nor an end.
    Cancel stop;
    stop.request();
    EXPECT_FALSE(load_sheet_document(path, 2, stop));
    sqlite3_close(database);
    EXPECT_EQ(load(file("no.sqlite", "no database, only words that are long enough")).error().text,
              "file is not a database");
}

}  // namespace
}  // namespace zelk::app
