#include "base/text/tag_letters.h"

#include <algorithm>
#include <utility>

#include "base/text/display.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

// All that there are: England, Scotland, Wales. Other letters behind a black flag are as hidden as anywhere.
constexpr std::string_view kFlags[] = {
    "\U0001f3f4\U000e0067\U000e0062\U000e0065\U000e006e\U000e0067\U000e007f",
    "\U0001f3f4\U000e0067\U000e0062\U000e0073\U000e0063\U000e0074\U000e007f",
    "\U0001f3f4\U000e0067\U000e0062\U000e0077\U000e006c\U000e0073\U000e007f"};

}  // namespace

std::string show_tag_letters(std::string text) {
    if (!text.contains("\xf3\xa0")) return text;
    std::string out;
    for (std::string_view rest = text; !rest.empty();) {
        const auto* flag =
            std::ranges::find_if(kFlags, [&](std::string_view one) { return rest.starts_with(one); });
        const Utf8Step step = utf8_step(rest, 0);
        const std::string_view piece = rest.substr(0, flag != std::end(kFlags) ? flag->size() : step.size);
        const bool hidden = step.valid && step.character >= 0xe0000 && step.character <= 0xe007f;
        out += hidden ? printable(piece) : piece;
        rest.remove_prefix(piece.size());
    }
    return out;
}

std::string name_in_message(std::string_view name) {
    std::string out;
    for (const char& c : name) {
        const bool controls = static_cast<unsigned char>(c) < 0x20 || c == 0x7f;
        out += controls ? printable({&c, 1}) : std::string(1, c);
    }
    return show_tag_letters(std::move(out));
}

}  // namespace zelk
