#include "ui/text/text.h"

#include <QFontDatabase>
#include <QGuiApplication>
#include <algorithm>
#include <cmath>

#include "ui/text/shaped_qt.h"

namespace zelk::ui {
namespace {

QStringList families{"", "Inter", "JetBrains Mono", "DejaVu Serif"};

QFont font_of(const TextStyle& style) {
    QFont font(families[style.font < families.size() ? style.font : kSans]);
    font.setPixelSize(std::max(1, static_cast<int>(std::lround(style.size))));
    font.setWeight(static_cast<QFont::Weight>(style.weight));
    font.setItalic(style.slant == Slant::italic);
    font.setLetterSpacing(QFont::AbsoluteSpacing, style.letter_spacing);
    return font;
}

QColor colour_of(Colour c) { return QColor(c.r, c.g, c.b, c.a); }

}  // namespace

size_t TextLayout::line_of(size_t offset) const {
    auto after = std::upper_bound(lines.begin(), lines.end(), offset,
                                  [](size_t at, const Line& line) { return at < line.begin; });
    return after == lines.begin() ? 0 : static_cast<size_t>(after - lines.begin() - 1);
}

TextStyle inherit(const TextStyle& outer, const TextStyle& inner) {
    TextStyle style = outer;
    if (inner.colour.visible()) style.colour = inner.colour;
    if (inner.size > 0) style.size = inner.size, style.line_height = inner.line_height;
    if (inner.line_height > 0) style.line_height = inner.line_height;
    if (inner.letter_spacing != 0) style.letter_spacing = inner.letter_spacing;
    if (inner.font != kInherited) style.font = inner.font;
    if (inner.weight != Weight::inherited) style.weight = inner.weight;
    if (inner.slant != Slant::inherited) style.slant = inner.slant;
    return style;
}

QtText::QtText(const Text& text, const TextStyle& style, float limit)
    : bytes(text.text), runs(text.runs), colour(style.colour) {
    QString words = QString::fromStdString(bytes);
    words.replace('\n', QChar::LineSeparator);
    layout.setText(words);
    layout.setFont(font_of(style));
    QTextOption option;
    option.setWrapMode(text.wraps ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::NoWrap);
    layout.setTextOption(option);
    QList<QTextLayout::FormatRange> formats;
    for (const TextRun& run : runs) {
        TextStyle own = inherit(style, run.style);
        QTextCharFormat format;
        format.setFont(font_of(own));
        if (run.style.colour.visible()) format.setForeground(colour_of(own.colour));
        if (run.background.visible()) format.setBackground(colour_of(run.background));
        if (run.underline) format.setFontUnderline(true);
        if (run.strike) format.setFontStrikeOut(true);
        int begin = unit(run.begin);
        formats.push_back({begin, unit(run.end) - begin, format});
    }
    layout.setFormats(formats);
    float line_height = style.line_height > 0 ? style.line_height : style.size * 1.5f;
    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(std::isfinite(limit) ? limit : 1e7);
        if (text.max_lines > 0 && static_cast<int>(lines.size()) == text.max_lines) break;
        line.setPosition({0, height + std::round((line_height - line.height()) / 2)});
        int begin = line.textStart(), end = begin + line.textLength();
        while (end > begin && words[end - 1] == QChar::LineSeparator) end--;
        lines.push_back({byte(begin), byte(end), height, line_height,
                         static_cast<float>(line.naturalTextWidth()),
                         static_cast<float>(line.y() + line.ascent())});
        width = std::max(width, lines.back().width);
        height += line_height;
    }
    layout.endLayout();
    if (lines.empty()) lines.push_back({0, 0, 0, line_height, 0, line_height * 0.7f}), height = line_height;
}

int QtText::unit(size_t offset) const {
    return static_cast<int>(QString::fromUtf8(bytes.data(), static_cast<qsizetype>(offset)).size());
}
size_t QtText::byte(int unit) const {
    return static_cast<size_t>(layout.text().left(unit).replace(QChar::LineSeparator, '\n').toUtf8().size());
}
Point QtText::place_of(size_t offset) const {
    size_t line = line_of(offset);
    if (layout.lineCount() <= static_cast<int>(line)) return {};
    return {static_cast<float>(layout.lineAt(static_cast<int>(line)).cursorToX(unit(offset))),
            lines[line].top};
}
size_t QtText::offset_at(Point place) const {
    size_t line = 0;
    while (line + 1 < lines.size() && place.y >= lines[line].top + lines[line].height) line++;
    if (layout.lineCount() <= static_cast<int>(line)) return 0;
    return std::min(byte(layout.lineAt(static_cast<int>(line)).xToCursor(place.x)), lines[line].end);
}
int QtText::run_at(Point place) const {
    size_t offset = offset_at(place);
    for (size_t i = 0; i < runs.size(); i++)
        if (offset >= runs[i].begin && offset < runs[i].end) return static_cast<int>(i);
    return -1;
}

ShapedText shape(const Text& text, const TextStyle& style, float width) {
    return std::make_shared<QtText>(text, style, width);
}
ShapedText shape(std::string_view line, const TextStyle& style) {
    return shape(Text{.text = std::string(line), .wraps = false}, style,
                 std::numeric_limits<float>::infinity());
}

Font font_named(std::string_view family) {
    QString name = QString::fromUtf8(family.data(), static_cast<qsizetype>(family.size()));
    auto known = families.indexOf(name);
    if (known < 0) known = families.size(), families.push_back(name);
    return static_cast<Font>(known);
}
void set_font_family(Font font, std::string_view family) {
    families[font] = QString::fromUtf8(family.data(), static_cast<qsizetype>(family.size()));
}
std::string add_font(std::string_view content) {
    int id = QFontDatabase::addApplicationFontFromData(
        QByteArray(content.data(), static_cast<qsizetype>(content.size())));
    return QFontDatabase::applicationFontFamilies(id).value(0).toStdString();
}

}  // namespace zelk::ui
