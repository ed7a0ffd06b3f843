/*
 * Writes the items of a board as the text of an SVG picture, in list order, so that later items
 * are painted over earlier ones. board_svg sets the frame, writes a shape by the item's kind and
 * hands the item to write_label, which breaks its text into lines with wrap_label and puts them in
 * place. Widths of letters are estimated and no font is asked, so the same board breaks its lines
 * the same way wherever it is exported.
 */
#include "app/studio/board/board_svg.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>

#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr float kLetter = 7.8f, kWideLetter = 15;  // about what they take
constexpr float kLine = 20, kBaseline = 15;

// The shortest text that reads back as the same number, never with an exponent.
std::string number(float value) {
    // The longest values fit: a float near 1e38 has 39 digits before the point, and one near 1e-38
    // takes about 50 characters without an exponent.
    std::array<char, 64> text;
    const auto end =
        std::to_chars(text.data(), text.data() + text.size(), value, std::chars_format::fixed).ptr;
    return {text.data(), end};
}
std::string place(BoardPoint p) { return number(p.x) + " " + number(p.y); }
std::string box(const BoardRect& r) {
    return fmt::format(R"(x="{}" y="{}" width="{}" height="{}")", number(r.x), number(r.y), number(r.w),
                       number(r.h));
}

// Goes byte by byte. The cast to unsigned char lets the bytes of letters beyond ASCII pass, as
// they count 128 and more; as signed chars they would lie below the space and be dropped.
std::string escaped(std::string_view text) {
    std::string out;
    for (const char c : text) {
        if (c == '&')
            out += "&amp;";
        else if (c == '<')
            out += "&lt;";
        else if (c == '>')
            out += "&gt;";
        else if (c == '"')
            out += "&quot;";
        else if (static_cast<unsigned char>(c) >= ' ' || c == '\t')  // no others may stand in XML
            out += c;
    }
    return out;
}

void write_label(std::string& out, const BoardItem& item, std::string_view colour) {
    // Boxes leave their room at the sides to the wrapping, so that lines stand in their middle.
    auto label = label_place(item);
    if (item.text.empty() || !label) return;
    if (item.kind == BoardItem::box || item.kind == BoardItem::ellipse) label->rect = item.rect;
    const BoardRect& r = label->rect;
    // A centred text leaves 8 free on each side. Two lines in a box 90 high leave 90 - 40 = 50 of
    // room, so the first baseline lies 25 + 15 = 40 below its top. Text taller than the shape
    // begins at the top and runs out below.
    const auto lines = wrap_label(item.text, label->centred ? r.w - 16 : r.w);
    const float x = label->centred ? r.x + r.w * 0.5f : r.x;
    const float room = label->centred ? std::max(r.h - kLine * static_cast<float>(lines.size()), 0.0f) : 0;
    for (size_t i = 0; i < lines.size(); i++)
        out += fmt::format("<text x=\"{}\" y=\"{}\" text-anchor=\"{}\" fill=\"{}\">{}</text>\n", number(x),
                           number(static_cast<float>(i) * kLine + (r.y + room * 0.5f) + kBaseline),
                           label->centred ? "middle" : "start", colour, escaped(lines[i]));
}

}  // namespace

float label_width(std::string_view text) {
    float width = 0;
    for (size_t at = 0; at < text.size();) {
        const Utf8Step step = utf8_step(text, at);
        width += step.character < 128 ? kLetter : kWideLetter;
        at += std::max<size_t>(step.size, 1);
    }
    return width;
}

std::vector<std::string> wrap_label(std::string_view text, float width) {
    std::vector<std::string> lines;
    for (const std::string_view piece : split(text, '\n')) {
        std::string line;
        float used = 0;
        for (const std::string_view word : split(piece, ' ')) {
            const float more = label_width(word);
            // A word wider than the line gets one of its own and sticks out, as nothing is broken
            // before a first word. With width 100, words of 62.4 and 31.2 would need 62.4 + 7.8 +
            // 31.2 = 101.4, so they part.
            if (!line.empty() && used + kLetter + more > width) {
                lines.push_back(std::exchange(line, {}));
                used = 0;
            }
            if (!line.empty()) line += ' ', used += kLetter;
            line += word, used += more;
        }
        lines.push_back(std::move(line));
    }
    return lines;
}

std::string board_svg(const BoardItems& items) {
    const auto all = bounds_of(items);
    // Without items there are no bounds; the frame is then 400 by 300 with 24 added on each side.
    const BoardRect frame = all ? all->grown(24) : BoardRect{-24, -24, 448, 348};
    std::string out = fmt::format(
        "<svg xmlns=\"http://www.w3.org/2000/svg\" viewBox=\"{} {} {} {}\" width=\"{}\" height=\"{}\" "
        "font-family=\"system-ui, sans-serif\" font-size=\"15\">\n<rect {} fill=\"#ffffff\"/>\n",
        number(frame.x), number(frame.y), number(frame.w), number(frame.h), number(frame.w), number(frame.h),
        box(frame));
    for (const auto& shared : items) {
        const BoardItem& item = *shared;
        // Six digits with leading zeros, as 0x0000ff must become #0000ff.
        const std::string colour = fmt::format("#{:06x}", board_colour(item.color, false));
        const std::string tint = fmt::format(R"(fill="{}" fill-opacity="0.18")", colour);
        const std::string fill = item.fill ? tint : R"(fill="none")";
        const std::string line = fmt::format(
            R"(stroke="{}" stroke-width="2" stroke-linecap="round" stroke-linejoin="round")", colour);
        const BoardRect& r = item.rect;
        if (item.kind == BoardItem::box) {
            out += fmt::format("<rect {} rx=\"8\" {} {}/>\n", box(r), fill, line);
        } else if (item.kind == BoardItem::ellipse) {
            out += fmt::format("<ellipse cx=\"{}\" cy=\"{}\" rx=\"{}\" ry=\"{}\" {} {}/>\n",
                               number(r.x + r.w * 0.5f), number(r.y + r.h * 0.5f), number(r.w * 0.5f),
                               number(r.h * 0.5f), fill, line);
        } else if (item.kind == BoardItem::note) {
            out += fmt::format("<rect {} rx=\"6\" {}/>\n", box(r), tint);
        } else if (item.kind == BoardItem::arrow) {
            const ArrowShape shape = arrow_shape(item.from, item.to);
            out += fmt::format("<path d=\"M{}L{}M{}L{}L{}\" fill=\"none\" {}/>\n", place(item.from),
                               place(item.to), place(shape.left), place(item.to), place(shape.right), line);
        } else if (item.kind == BoardItem::pen) {
            std::string path;
            // The points of the stroke stay as they are and moved holds the item's shift, so it is
            // added to each.
            for (const BoardPoint p : item.stroke->points)
                path += (path.empty() ? "M" : "L") + place(p + item.moved);
            // A path that only moves draws nothing; a line of 0.01 with round ends shows as a dot.
            if (item.stroke->points.size() == 1) path += "h0.01";
            out += fmt::format("<path d=\"{}\" fill=\"none\" {}/>\n", path, line);
        }
        write_label(out, item, colour);
    }
    return out + "</svg>\n";
}

std::string board_svg_name(std::string_view path) {
    // The endings go in this order, each as often as it is there: a.json.json becomes a, but
    // a.json.zelkboard keeps its .json, which has had its turn by then.
    std::string name = to_valid_utf8(file_name(path));
    for (const std::string_view ending : {".json", ".zelkboard"})
        while (name.ends_with(ending)) name.resize(name.size() - ending.size());
    return name + ".svg";
}

}  // namespace zelk::app
