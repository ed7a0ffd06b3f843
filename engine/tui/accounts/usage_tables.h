#pragma once
#include <string>
#include <vector>

#include "engine/providers/account/usage.h"
#include "engine/tui/menus/list_view.h"
#include "engine/tui/render/line.h"

// What /usage shows: figures in small tables, each column with its place, and the list beneath them.
namespace zelk::tui {

struct TableColumn {
    std::string_view header{};
    int width{};
    bool left{};         // else its text ends at the column's end
    uint8_t priority{};  // where not all fit, those with the lowest number stay
};
// A row of the columns that there is room for; without values their headers.
Line table_row(const std::vector<TableColumn>& columns, const std::vector<std::string>& values, int room,
               const Theme& theme);

// How fresh the figures are, or why there are none: "updated 3m ago", "couldn't reach Sorvane, last
// updated…".
std::string usage_freshness(const providers::UsageSnapshot& usage);
std::string usage_advice(const providers::UsageSnapshot& usage);  // what to do about it; may be empty

// All but the list, in at most `rows` rows: what matters least goes first.
std::vector<Line> usage_tables(const providers::UsageSnapshot& usage, providers::UsagePeriod period,
                               int columns, int rows, const Theme& theme);

// The same figures as if there had been no other model; its name as the list has it.
providers::UsageSnapshot usage_of_model(const providers::UsageSnapshot& usage, std::string_view model);

// The period's models, or a plan's products.
ListView usage_list(const providers::UsageSnapshot& usage, providers::UsagePeriod period);

}  // namespace zelk::tui
