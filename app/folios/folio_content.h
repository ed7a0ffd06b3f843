#pragma once
#include <string>
#include <string_view>
#include <vector>

// What the text of a folio says, for those that are data. Whatever the text, they answer something.
namespace zelk::app {

struct FolioTable {
    std::vector<std::string> headers;
    std::vector<std::vector<std::string>> rows;  // of any length
};
FolioTable parse_folio_table(
    std::string_view content);  // a list of JSON objects, or lines with commas or tabs

struct ChartPoint {
    std::string label;
    double value = 0;
};
std::vector<ChartPoint> parse_folio_chart(std::string_view content);  // JSON, or lines of "label, value"

std::vector<std::string> split_folio_slides(std::string_view content);  // at lines of "---"; at least one

}  // namespace zelk::app
