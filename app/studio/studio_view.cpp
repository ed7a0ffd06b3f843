/*
 * Maps each kind of document to its icon and to the function that opens its view; several kinds
 * may share either.
 */
#include "app/studio/studio_view.h"

#include <algorithm>

#include "app/studio/board/board_view.h"
#include "app/studio/models/model_view.h"
#include "app/studio/tables/sheet_view.h"
#include "app/studio/text_view.h"

namespace zelk::app {
namespace {

constexpr StudioKind kKinds[] = {
    {DocumentKind::sheet, "st-sheet", open_sheet_view},  {DocumentKind::data, "st-sheet", open_sheet_view},
    {DocumentKind::board, "st-board", open_board_view},  {DocumentKind::doc, "st-doc", open_text_view},
    {DocumentKind::design, "st-design", open_text_view}, {DocumentKind::model, "st-model", open_model_view},
};

}  // namespace

const StudioKind& studio_kind(DocumentKind kind) {
    // Every kind that is asked for needs a row in the table: the search has no answer for one
    // without.
    return *std::ranges::find(kKinds, kind, &StudioKind::kind);
}

}  // namespace zelk::app
