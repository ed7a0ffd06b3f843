/*
 * Checks load_office_document from the outside: what it returns is turned into plain text and
 * compared with one expected string. A refusal becomes its error's sentence in the same way, so
 * files that are read and files that are refused go through the same comparison. The samples are
 * named by a relative path, so those tests need a working directory that holds app/office/samples.
 * The odd and hostile files are built in the code and written to a temporary folder, so each
 * expectation can be traced back to its input.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "app/office/office_document.h"
#include "tests/temp_folder.h"
#include "tests/zip_of.h"

namespace zelk::app {
namespace {

// The bar is added only once something has been gathered, so empty texts at the front leave no
// trace: {"", "a"} gives "a", while {"a", ""} gives "a|".
std::string joined(const std::vector<std::string>& texts) {
    std::string all;
    for (const std::string& text : texts) all += (all.empty() ? "" : "|") + text;
    return all;
}

// What a file says, a line for each thing.
std::string told(const std::string& path, const SheetLimits& limits = {}) {
    const auto document = load_office_document(path, limits);
    if (!document) return document.error().text;
    // `holds` has one kind of document in it at a time, so at most one of the branches below
    // writes to `all`.
    std::string all;
    if (const auto* word = std::get_if<WordDocument>(&document->holds))
        for (const DocBlock& block : word->blocks) {
            if (block.kind == DocBlock::heading) all += "h" + std::to_string(block.level) + " ";
            if (block.kind == DocBlock::list_item) all += "- ";
            if (block.kind != DocBlock::table) all += block.text + "\n";
            // Runs for blocks of each kind: one without rows adds nothing here, and a table is
            // told by its rows alone, so {"North", "12"} becomes "|North|12|".
            for (const auto& row : block.rows) all += "|" + joined(row) + "|\n";
        }
    if (const auto* deck = std::get_if<SlideDeck>(&document->holds))
        for (const Slide& slide : deck->slides)
            all += std::to_string(slide.number) + " " + slide.title + ": " + joined(slide.lines) + "\n";
    if (const auto* workbook = std::get_if<OfficeWorkbook>(&document->holds))
        for (const OfficeSheet& sheet : workbook->sheets) {
            // Rows by columns, with a "+" when the sheet goes on beyond the limits: "Plan 2x2+".
            all += sheet.name + " " + std::to_string(sheet.rows()) + "x" + std::to_string(sheet.columns) +
                   (sheet.has_more ? "+" : "") + "\n";
            // Places count from 0, so B2 is told as "1,1". A formula stands right behind its
            // value, as in "3,1 279.5=SUM(B2:B3)".
            for (const OfficeCell& cell : sheet.cells)
                all += std::to_string(cell.row) + "," + std::to_string(cell.column) + " " +
                       std::string(cell.text) + std::string(cell.formula) + "\n";
        }
    // No line break ends this one: a PDF without pages or snippets is told as "0 " with its space.
    if (const auto* pdf = std::get_if<PdfDocument>(&document->holds))
        all = std::to_string(pdf->page_count) + " " + joined(pdf->snippets);
    return all;
}

// `body` goes in as it is, so a case may leave its tags open; the end tags of the body and the
// document then follow where it breaks off.
std::string word(const std::string& body) {
    return test::zip_of(
        {{"word/document.xml", "<w:document><w:body>" + body + "</w:body></w:document>", true}});
}

TEST(OfficeDocument, FilesOfRealProgramsAreRead) {
    const std::string samples = "app/office/samples/";
    EXPECT_EQ(told(samples + "letter.docx"),
              "h1 Letter\nh1 Part one\nbefore after a tab next line\n- bullet\n"
              "|first line second line|b|\n|own paragraph|d & e|\n");
    EXPECT_EQ(told(samples + "report.docx"),
              "h1 Quarterly report\nh1 Summary\nSales went up, costs went down.\n- first point\n"
              "- second point with a code word\nh2 Figures\n|Region|Sales|\n|North|12|\n|South|7|\n"
              "- numbered\n- again\nh3 Deeper\nThe end.\n");
    EXPECT_EQ(
        told(samples + "deck.pptx"),
        "1 Roadmap: The team\n2 Where we are: Tables read|Slides read\n3 Next: Only one line & “quotes”.\n");
    EXPECT_EQ(
        told(samples + "budget.xlsx"),
        "Plan 4x28\n0,0 Item\n0,1 Price\n0,2 Paid\n1,0 Desk\n1,1 249.5\n1,2 TRUE\n1,27 far\n2,0 Lamp <new>\n"
        "2,1 30\n2,2 FALSE\n3,0 Total\n3,1 279.5=SUM(B2:B3)\nNotes 2x2\n1,1 only this\n");
    EXPECT_EQ(told(samples + "page.pdf"), "0 GPL Ghostscript 10.00.0|A title that can be read");
}

TEST(OfficeDocument, SheetsAreReadAsFarAsAsked) {
    // Two rows, two columns and sheet number 0 alone. Plan has more than that and gets its "+";
    // Notes keeps its name in the list but has no cells read, hence 0x0.
    SheetLimits limits{2, 2, 0};
    EXPECT_EQ(told("app/office/samples/budget.xlsx", limits),
              "Plan 2x2+\n0,0 Item\n0,1 Price\n1,0 Desk\n1,1 249.5\nNotes 0x0\n");
    // There are two sheets, so 7 is taken as the last one, index 1. Notes fits into 2x2 exactly
    // and so has no "+".
    limits.only = 7;
    EXPECT_EQ(told("app/office/samples/budget.xlsx", limits), "Plan 0x0\nNotes 2x2\n1,1 only this\n");
}

TEST(OfficeDocument, OddMarkupKeepsItsText) {
    const test::TempFolder folder;
    // Without a workbook.xml the reader falls back to members named like `sheet` and calls them
    // Sheet1 and so on, which is why these small archives need only this one, and `strings` where
    // a cell has t="s".
    const std::string sheet = "xl/worksheets/sheet1.xml", strings = "xl/sharedStrings.xml";
    struct Case {
        std::string name, bytes, told;
    };
    // In the .csv case the doubled quotes stand for one each, the line break inside the quotes
    // belongs to the field, and the "e" after the closing quote is added to it. The record ",,"
    // says nothing and takes no row. The last field begins with a space, so its quotes are
    // ordinary text. In the .pdf case "/Type /Pages" is not counted as a page, and the bracket
    // left open inside the stream must not swallow the title behind it.
    for (const Case& c : {
             // A table in a table ends the outer one; a text box is told once; a tab stop is no tab.
             Case{
                 "a.docx",
                 word(
                     "<w:tbl><w:tr><w:tc><w:p><w:t>a</w:t></w:p><w:tbl><w:tr><w:tc><w:t>b</w:t></w:tc></w:tr>"
                     "</w:tbl></w:tc></w:tr><w:tr><w:tc><w:p><w:t>c</w:t></w:p></w:tc></w:tr></w:tbl>"
                     "<w:p><mc:Choice><w:p><w:t>box</w:t></w:p></mc:Choice><mc:Fallback><w:p><w:t>box</w:t></"
                     "w:p>"
                     "</mc:Fallback></w:p><w:p/><w:p><w:pPr><w:tabs><w:tab/></w:tabs></w:pPr><w:t>x</"
                     "w:t><w:t>y</w:t>"
                     "</w:p>"),
                 "|a b|\nc\nbox\nxy\n"},
             Case{"a.docx", word("<w:p><w:t>no end"), ""},
             Case{"a.pptx",
                  test::zip_of({{"ppt/slides/slide10.xml", "<a:p><a:t>ten</a:t></a:p>"},
                                {"ppt/slides/slide2.xml", "<a:p><a:t>two</a:t><a:br/><a:t>more</a:t></a:p>"},
                                {"ppt/slides/slide1.xml", "<a:p/>"}}),
                  "1 Slide 1: \n2 two more: \n3 ten: \n"},
             // Rows and cells that don't say where they are follow the ones before them.
             Case{
                 "a.xlsx",
                 test::zip_of({{sheet,
                                "<row><c><v>1</v></c><c s=\"1\"/><c><v>2</v></c></row><row/><row><c "
                                "r=\"B3\"><v>3</v></c><c><v>4</v></c></row><row r=\"6\"><c><v>5</v></c></row>"
                                "<row><c><v>6</v></c></row>"}}),
                 "Sheet1 7x3\n0,0 1\n0,2 2\n2,1 3\n2,2 4\n5,0 5\n6,0 6\n"},
             // Cells in any order, the later of two, far outside, in an odd place; a reading aid is no text.
             Case{
                 "a.xlsx",
                 test::zip_of(
                     {{sheet,
                       "<c r='B2'><v>1</v></c><c r=\"a1\" t=\"s\"><v> 1 </v></c><c r=\"B2\"><v>&#x32;</v></c>"
                       "<c r=\"AZ1\"><v>3</v></c><c><v>4</v></c><c r=\"$C$1\"><v>5</v></c>"
                       "<c r=\"C1\" t=\"s\"><v>99</v></c><c r=\"D9\" s=\"1\"/>"},
                      {strings,
                       "<si><t>x</t></si><si><r><t>to</t></r><r><t>kyo</t></r><rPh><t>TO</t></rPh></si>"}}),
                 "Sheet1 2x2+\n0,0 tokyo\n1,1 2\n"},
             Case{"a.xlsx",
                  test::zip_of({{sheet,
                                 "<?xml?><x:worksheet><x:c r=\"A1\" t=\"s\"><x:v>0</x:v></x:c><x:c "
                                 "r=\"B1\"><x:f>A1</x:f>"
                                 "<x:v>7</x:v></x:c></x:worksheet>"},
                                {strings, "<x:sst><x:si><x:t>named</x:t></x:si></x:sst>"}}),
                  "Sheet1 1x2\n0,0 named\n0,1 7=A1\n"},
             Case{"sales.2024.csv", "\xef\xbb\xbf\"a\",\"b,\"\"c\"\"\nd\"e\r,,\r\n  x  , \"y\"",
                  "sales.2024 2x2\n0,0 a\n0,1 b,\"c\"\nde\n1,0 x\n1,1 \"y\"\n"},
             Case{"a.tsv", "a\tb\n\n1", "a 2x2\n0,0 a\n0,1 b\n1,0 1\n"},
             Case{"a.pdf",
                  "/Type /Page /Type /Pages (Line\\(1\\) done well)(Short text) /Type /Page "
                  "stream\n~( endstream\nendobj (Another title)",
                  "2 Line(1) done well|Another title"},
         })
        EXPECT_EQ(told(folder.write(c.name, c.bytes)), c.told) << c.name;
}

// Lies, bombs and things that aren't files: a sentence, soon, and never much memory.
TEST(OfficeDocument, HostileFilesAreRefusedInWords) {
    const test::TempFolder folder;
    const std::string large = "This file is too large to open here",
                      main = "Could not read word/document.xml";
    // Only slide 0 is given content, 4 << 20 = 4,194,304 spaces; the other 1999 are handed over
    // empty. The archive has to be refused for its sum, not for one huge member.
    std::vector<test::ZipMember> slides;
    for (int i = 0; i < 2000; ++i)
        slides.push_back(
            {"ppt/slides/slide" + std::to_string(i) + ".xml", i ? "" : std::string(4 << 20, ' '), true});
    std::string cut_off = word("<w:p><w:t>" + std::string(1000, 'x') + "</w:t></w:p>"), lying = cut_off;
    cut_off.resize(60);
    // A ZIP's end record closes with the directory's offset in four bytes and the comment's length
    // in two, so without a comment the offset starts 6 bytes before the end. The bytes are
    // little-endian: 0x7fffffff, far behind the end of this file.
    lying.replace(lying.size() - 6, 4, "\xff\xff\xff\x7f");  // where the directory begins
    std::string far = cut_off = test::zip_of({{"word/document.xml", "<w:p><w:t>x</w:t></w:p>"}});
    // The offset of a member's local header stands 42 bytes into its entry in the directory, which
    // begins with "PK\1\2".
    far.replace(far.find("PK\1\2") + 42, 4, "\xff\xff\xff\x7f");  // where the member begins
    // The end record is 22 bytes long, so 30 take it away together with the tail of the directory.
    cut_off.resize(cut_off.size() - 30);
    struct Case {
        std::string name, bytes, told;
    };
    // The name decides how a file is read: ".XLS" is compared in lower case, and ".pdf" alone is a
    // name without an extension, so its sentence ends in a bare dot. The same broken bytes get the
    // sentence of their kind, which is why the .docx cases share one answer and the .xlsx and
    // .pptx ones have others.
    for (const Case& c : {
             Case{"bomb.docx", word(std::string(300 << 20, ' ')), large},
             Case{"many.pptx", test::zip_of(slides, true), large},
             Case{"endless.docx", word("<w:p><w:t>" + std::string(40 << 20, 'a')), large},
             Case{"endless.xlsx",
                  test::zip_of({{"xl/worksheets/sheet1.xml", "<c " + std::string(40 << 20, 'a'), true}}),
                  large},
             Case{"cut.docx", cut_off, main},
             Case{"lying.docx", lying, main},
             Case{"far.docx", far, main},
             Case{"text.docx", "no archive", main},
             Case{"text.xlsx", "", "Not a valid .xlsx archive"},
             Case{"empty.xlsx", test::zip_of({{"a", "b"}}), "No readable worksheets found in .xlsx"},
             Case{"text.pptx", "PK\5\6", "No readable slides found in .pptx"},
             Case{"latin.csv", "\xe9", "This file is not UTF-8 text"},
             Case{"old.XLS", "", "Unsupported document type: .xls"},
             Case{".pdf", "", "Unsupported document type: ."},
         })
        EXPECT_EQ(told(folder.write(c.name, c.bytes)), c.told) << c.name;

    const std::string pipe = folder / "pipe.csv", inside = folder / "folder.csv/a";
    // Opening a pipe for reading normally waits for a writer, and there is none here: a loader
    // that did so would hang this test instead of failing it.
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    // Writing a file below it makes "folder.csv" a directory with a fitting extension.
    folder.write("folder.csv/a", "");
    for (const std::string& path : {pipe, folder / "folder.csv", folder / "none.csv"})
        EXPECT_EQ(told(path), "File not found: " + path);
    // Four gigabytes without a single byte on the disk.
    for (std::string_view name : {"huge.csv", "huge.pdf", "huge.xlsx"}) {
        const std::string path = folder.write(std::string(name), "");
        // 4LL keeps the shift out of int, where 4 << 30 would not fit. The size, 4,294,967,296, is
        // one more than 32 bits can hold, so a size cut to 32 bits would look like an empty file.
        ASSERT_EQ(::truncate(path.c_str(), 4LL << 30), 0);
        EXPECT_EQ(told(path), name.ends_with("csv")   ? large
                              : name.ends_with("pdf") ? "0 "
                                                      : "Not a valid .xlsx archive");
    }
}

}  // namespace
}  // namespace zelk::app
