#pragma once
#include <map>
#include <string>
#include <string_view>

#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// The numbers under which an answer's footnotes are shown, in the order in which the text names them.
using FootnoteNumbers = std::map<std::string, int, std::less<>>;

struct InlineContext {
    Style style;                            // of the block around it
    bool open{};                            // the text may go on: what is begun shows as if it were closed
    const FootnoteNumbers* footnotes = {};  // none: references stay as they are written
};

// A paragraph, heading or cell without its block's signs: emphasis, code, links, characters by name. Line
// feeds stay. Whatever the text holds, what comes out is safe to print.
Line inline_markdown(std::string_view text, const Theme& theme, const InlineContext& context = {});

// The address that starts there, up to where prose goes on; 0 when there is none.
size_t web_address_size(std::string_view text, size_t at);

}  // namespace zelk::tui
