#include <cstdint>
#include <cstdlib>

#include "app/studio/board/board.cpp"
#include "app/studio/board/board_svg.cpp"
#include "app/studio/read_document.cpp"

// A board that can be read is written so that it reads the same again, and has a picture.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto board = zelk::app::read_board({reinterpret_cast<const char*>(data), size});
    if (!board) return 0;
    const std::string written = zelk::app::write_board(*board);
    const auto again = zelk::app::read_board(written);
    if (!again || again->items.size() != board->items.size()) std::abort();
    if (zelk::app::write_board(*again) != written) std::abort();
    (void)zelk::app::board_svg(board->items);
    return 0;
}
