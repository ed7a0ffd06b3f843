#pragma once
#include <string>
#include <vector>

#include "engine/conversation/message.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// What the program has to say, between the turns or in them.
struct Notice {
    enum class Tone : uint8_t { info, success, warning, error, cancelled, note, stopped } tone = Tone::note;
    std::string title, text;
    std::string extra;  // on rows of its own
    bool folds{};       // those show only in the whole conversation
};
void notice_rows(const Notice& notice, int columns, const Theme& theme, std::vector<Line>& rows);

// A part of a prompt that shows as the composer had it: "[Pasted text #1, 5000 lines]".
struct PromptMark {
    size_t start{}, end{};  // in the prompt's text
    std::string shown;
};

// What the person sent, in one look; an attached image is a link where the text names it.
Line prompt_text(const UserContent& prompt, const Style& style);

// The same as a card. The marks stand in the text's order.
void prompt_rows(const UserContent& prompt, const std::vector<PromptMark>& marks, int columns,
                 const Theme& theme, std::vector<Line>& rows);

// The text with its web addresses as links; long ones show their host, unless all is to be seen.
Line linked_text(std::string_view text, const Style& style, bool full);

std::string file_url(std::string_view path);

}  // namespace zelk::tui
