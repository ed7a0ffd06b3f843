#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "app/office/office_document.h"
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

// What outlasts a frame of an office view. It may lie outside the document that shows now.
struct ViewerState {
    size_t selected_row = 0, selected_col = 0, active_sheet = 0, current_slide = 0;
    ui::Scroll page, across, tabs;
    std::string file;  // that showed last

    // Of a Word file: a block, or one of its table's rows.
    struct Line {
        size_t block = 0, row = 0;
    };
    std::shared_ptr<const std::vector<Line>> lines;
    std::weak_ptr<const OfficeDocument> lines_of;
    ui::Rows line_rows;
};
using Viewer = std::shared_ptr<ViewerState>;

// What a file says, short and harmless enough to be drawn.
std::string shown_text(std::string_view text, size_t most = 20'000);

ui::Element build_workbook_panel(const std::shared_ptr<const OfficeWorkbook>& workbook, const std::string& id,
                                 const Viewer& state, const ui::Theme& theme);

// "A" to "Z", "AA"…
std::string workbook_column_letters(size_t column);
bool is_total_row(const OfficeSheet& sheet, size_t row);
bool looks_numeric(std::string_view text);

}  // namespace zelk::app
