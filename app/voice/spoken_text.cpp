/*
 * Goes through a reply line by line, leaves out fenced blocks, strips Markdown marks and joins the
 * rest with single spaces. The length is cut only at the end, on the joined text. A fence that
 * isn't closed silences all that follows.
 */
#include "app/voice/spoken_text.h"

#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostBytes = 420;  // longer ones keep the speaker busy

void drop_leading(std::string_view& line, char mark) {
    while (line.starts_with(mark)) line.remove_prefix(1);
}

}  // namespace

std::string spoken_text(std::string_view reply) {
    std::string all;
    bool in_code = false;
    for (std::string_view line : split(reply, '\n')) {
        line = trim(line);
        if (line.starts_with("```")) {
            in_code = !in_code;
            continue;
        }
        if (in_code) continue;
        for (char mark : {'#', '-', '*'}) drop_leading(line, mark);
        std::string words(trim(line));
        for (std::string_view mark : {"**", "__", "`"}) {
            std::string plain;
            // Copies what lies between the marks: "a **b** c" gives "a ", "b" and " c". The last
            // round finds npos, and append() stops at the end of the string.
            for (size_t at = 0, next = 0; next != words.npos; at = next + mark.size()) {
                next = words.find(mark, at);
                plain.append(words, at, next - at);
            }
            words = std::move(plain);
        }
        if (words.empty()) continue;
        if (!all.empty()) all += ' ';
        all += words;
    }
    return std::string(utf8_prefix(all, kMostBytes));
}

}  // namespace zelk::app
