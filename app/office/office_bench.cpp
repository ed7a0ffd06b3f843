/*
 * Times load_office_document on two large generated files, a slide deck and a spreadsheet. Each
 * benchmark builds its archive in memory and hands it to reads, which writes it to a temporary
 * folder once, before the timed loop, and loads it anew in each pass.
 */
#include <benchmark/benchmark.h>

#include "app/office/office_document.h"
#include "tests/temp_folder.h"
#include "tests/zip_of.h"

namespace zelk::app {
namespace {

void reads(benchmark::State& state, const std::string& name, const std::string& bytes,
           const SheetLimits& limits) {
    const test::TempFolder folder;
    const std::string path = folder.write(name, bytes);
    for (auto _ : state)
        if (!load_office_document(path, limits)) state.SkipWithError("it isn't read");
}

// From the click to what shows, without the drawing. Its pictures must cost nothing.
void opens_a_deck_of_200_megabytes(benchmark::State& state) {
    std::vector<test::ZipMember> members{{"ppt/media/image1.png", std::string(200 << 20, 'x')}};
    for (int i = 1; i <= 60; ++i)
        members.push_back({"ppt/slides/slide" + std::to_string(i) + ".xml",
                           "<a:p><a:t>Title</a:t></a:p>" + std::string(20'000, ' '), true});
    reads(state, "deck.pptx", test::zip_of(members), {});
}
BENCHMARK(opens_a_deck_of_200_megabytes)->Unit(benchmark::kMillisecond);

// As the preview shows it (0), and whole (1).
void opens_a_million_cells(benchmark::State& state) {
    std::string sheet = "<worksheet><sheetData>";
    for (size_t row = 0; row < 25'000; ++row) {
        sheet += "<row r=\"" + std::to_string(row + 1) + "\">";
        for (char column = 'A'; column < 'A' + 40; ++column) {
            // The 40 columns run past Z: 'A' + 26 is the character behind 'Z' and gives "AA", and
            // the last one, 'A' + 39, gives "AN".
            const std::string letters =
                column <= 'Z' ? std::string(1, column) : "A" + std::string(1, static_cast<char>(column - 26));
            sheet += "<c r=\"" + letters + std::to_string(row + 1) + "\"><v>" +
                     std::to_string(row * 7 % 1000) + "</v></c>";
        }
        sheet += "</row>";
    }
    SheetLimits limits;
    // With 0 the default limits hold, 250 rows of 40 columns, so 10,000 of the 1,000,000 cells are
    // within them. With 1 both limits lie above the sheet's 25,000 rows and 40 columns.
    if (state.range(0)) limits.rows = 100'000, limits.columns = 1024;
    reads(state, "data.xlsx", test::zip_of({{"xl/worksheets/sheet1.xml", sheet, true}}), limits);
}
BENCHMARK(opens_a_million_cells)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::app
