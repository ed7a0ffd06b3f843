#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/attention/attention.h"

// Which rows of a small table show, and in which order.
namespace zelk::app {

struct TableFilter {
    enum class Test { contains, is, not_empty } test{};
    std::string value;
    size_t column = 0;
};
struct TableQuery {
    std::vector<TableFilter> filters;
    bool match_any = false;
    std::optional<size_t> sort_column;
    bool descending = false;
};
bool passes(const background::AttentionRow& row, const TableQuery& query);
// Their places in `rows`.
std::vector<size_t> visible_rows(const std::vector<background::AttentionRow>& rows, const TableQuery& query);

// The rows with a line of names, the status last.
std::string rows_as_csv(const std::vector<std::string>& columns, std::string_view status_name,
                        const std::vector<background::AttentionRow>& rows, const std::vector<size_t>& shown);

// What is typed for a row, "a | b", as so many cells.
std::vector<std::string> cells_from_text(std::string_view text, size_t columns);

}  // namespace zelk::app
