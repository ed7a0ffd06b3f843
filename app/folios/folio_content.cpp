/*
 * Turns a folio's plain text into table cells, chart points or slides, and gives a result even for
 * text that doesn't fit. A chart, and a table whose text starts with a bracket, are tried as JSON
 * first; otherwise the text is read as lines, a table by DelimitedReader character by character, a
 * chart by splitting at a comma. The limits on columns and rows hold on both ways to a table.
 */
#include "app/folios/folio_content.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/number.h"

namespace zelk::app {
namespace {

// More than anybody looks at beside a conversation; a table that nobody meant would take all memory.
constexpr size_t kMostColumns = 256, kMostRows = 10'000;

std::string cell_text(json::Value value) {
    if (!value || value.is(json::Kind::null)) return {};
    if (auto text = value.string()) return std::string(*text);
    return json::compact(value);
}

// Two passes, since a later object may bring a new key and a row gets its width from the complete
// headers. [{"a":1},{"b":2}] gives the headers a and b and the rows "1", "" and "", "2". The map's
// keys are views into the JSON document, which has to outlive this call.
FolioTable table_of(json::Value list) {
    FolioTable table;
    std::unordered_map<std::string_view, size_t> columns;
    for (json::Value item : list.items())
        for (const json::Member member : item.members())
            if (columns.size() < kMostColumns && columns.emplace(member.key, columns.size()).second)
                table.headers.emplace_back(member.key);
    for (json::Value item : list.items()) {
        if (!item.is(json::Kind::object)) continue;
        if (table.rows.size() == kMostRows) break;
        std::vector<std::string> row(table.headers.size());
        for (const json::Member member : item.members())
            if (const auto column = columns.find(member.key); column != columns.end())
                row[column->second] = cell_text(member.value);
        table.rows.push_back(std::move(row));
    }
    return table;
}

// Cells as spreadsheets write them: in quotes where a comma or a line's end belongs to them.
class DelimitedReader {
public:
    // The first line alone decides: a tab in it makes tabs the delimiter for the whole text, and
    // commas are then plain characters.
    explicit DelimitedReader(std::string_view text) : text_(text) {
        if (text.substr(0, text.find('\n')).contains('\t')) delimiter_ = '\t';
    }

    FolioTable read() {
        for (size_t i = 0; i < text_.size() && table_.rows.size() < kMostRows; ++i) {
            const char c = text_[i];
            const char next = i + 1 < text_.size() ? text_[i + 1] : '\0';
            if (quoted_) {
                // Inside quotes a doubled quote stands for one, and the extra step of i passes
                // over its second half; a lone quote closes. So "a ""b""" gives a "b", and
                // delimiters or line ends in between stay in the field.
                if (c != '"')
                    field_ += c;
                else if (next == '"')
                    field_ += text_[i++];
                else
                    quoted_ = false;
            } else if (c == '"' && field_.empty()) {
                quoted_ = true;
            } else if (c == delimiter_) {
                end_field();
            } else if (c == '\n' || c == '\r') {
                end_row();
                i += c == '\r' && next == '\n';
            } else {
                field_ += c;
            }
        }
        // The last line may lack a line end. After a stop at the row limit both are empty, so no
        // row is added beyond it.
        if (!field_.empty() || !row_.empty()) end_row();
        return std::move(table_);
    }

private:
    void end_field() {
        if (row_.size() < kMostColumns) row_.emplace_back(trim(field_));
        field_.clear();
    }
    void end_row() {
        end_field();
        const bool is_empty = std::ranges::all_of(row_, &std::string::empty);
        if (!is_empty && table_.headers.empty())
            table_.headers = std::move(row_);
        else if (!is_empty)
            table_.rows.push_back(std::move(row_));
        row_.clear();
    }

    std::string_view text_;
    char delimiter_ = ',';
    bool quoted_ = false;
    std::string field_;
    std::vector<std::string> row_;
    FolioTable table_;
};

std::optional<double> read_value(std::string_view text) {
    text = trim(text);
    // +5 is read as 5; a plus before a minus stays, so that +-5 doesn't turn into -5.
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    return read_number<double>(text);
}

std::optional<ChartPoint> point_of(json::Value item) {
    auto label = item["label"].string();
    if (!label) label = item["name"].string();
    auto value = item["value"].number();
    if (!value) value = item["y"].number();
    if (!label || !value) return std::nullopt;
    return ChartPoint{std::string(*label), *value};
}

}  // namespace

FolioTable parse_folio_table(std::string_view content) {
    content = trim(content);
    if (content.starts_with('['))
        if (const auto list = json::Document::parse(std::string(content))) return table_of(list->root());
    return DelimitedReader(content).read();
}

std::vector<ChartPoint> parse_folio_chart(std::string_view content) {
    content = trim(content);
    std::vector<ChartPoint> points;
    if (const auto text = json::Document::parse(std::string(content))) {
        const json::Value list = text->root().is(json::Kind::array) ? text->root() : (*text)["data"];
        if (list.is(json::Kind::array)) {
            for (json::Value item : list.items())
                if (auto point = point_of(item)) points.push_back(*std::move(point));
            // A JSON list is final even if none of its items gave a point; other text goes on to
            // the lines below.
            return points;
        }
    }
    for (std::string_view line : split(content, '\n')) {
        const size_t comma = line.find(',');
        if (comma == line.npos) continue;
        // The line "Q1", 12 gives the label Q1 and the value 12. One without a number after its
        // first comma, such as a heading, is left out.
        if (const auto value = read_value(line.substr(comma + 1)))
            points.push_back({std::string(trim(trim(line.substr(0, comma)), "\"")), *value});
    }
    return points;
}

std::vector<std::string> split_folio_slides(std::string_view content) {
    constexpr std::string_view kBetween = "\n---";
    std::vector<std::string> slides;
    // With "A\n---\nB" the first slide ends at 1, the next search starts at 5 and the last slide
    // runs to the end at 7; then from is 11, which ends the loop.
    for (size_t from = 0; from <= content.size();) {
        const size_t end = std::min(content.find(kBetween, from), content.size());
        if (const std::string_view slide = trim(content.substr(from, end - from)); !slide.empty())
            slides.emplace_back(slide);
        from = end + kBetween.size();
    }
    if (slides.empty()) slides.emplace_back(trim(content));
    return slides;
}

}  // namespace zelk::app
