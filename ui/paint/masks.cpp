/*
 * Prepares the costly parts of painting: icons as coverage, blurred shadows, and pictures in other
 * sizes. Icons and shadows go through a Kept store under a key made of everything that shapes the
 * result, so a new parameter of the drawing has to enter the key too. A shadow is drawn as a small
 * box, blurred down its columns, turned, blurred again and turned back; SoftBox::row later
 * stretches its middle to the size wanted. Resized pictures have a list of their own, without a
 * lock, so resized() must not run on two threads at once.
 */
#include "ui/paint/masks.h"

#include <QPainter>
#include <QSvgRenderer>
#include <algorithm>
#include <cmath>
#include <cstring>
#include <list>

#include "ui/paint/image_qt.h"
#include "ui/paint/painter.h"
#include "ui/text/kept.h"

namespace zelk::ui {
namespace {

// Made on first use and never destroyed, like the two stores below, so code that runs while the
// program ends can still reach it.
std::function<std::string_view(std::string_view)>& icon_files() {
    static auto& files = *new std::function<std::string_view(std::string_view)>;
    return files;
}
Kept<Mask>& icons() {
    static auto& kept = *new Kept<Mask>(4 << 20);
    return kept;
}
Kept<SoftBox>& shadows() {
    static auto& kept = *new Kept<SoftBox>(8 << 20);
    return kept;
}

// The raw bytes of the values come first and have a fixed length within one store, so a name of
// any length can't run into them. Pass only plain numbers: padding or pointers inside a value
// would make equal things differ.
template <typename... Values>
std::string key_of(std::string_view name, const Values&... values) {
    std::string key;
    (key.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
    return key.append(name);
}

// Icons are drawn with lines of 1.75 on a field of 24. Small ones would fade away: their lines stay wider
// than a pixel.
QByteArray with_clear_lines(std::string_view file, int size) {
    QByteArray svg(file.data(), static_cast<qsizetype>(file.size()));
    // The field of 24 shrinks to `size` pixels, so this is the width that comes out as 1.2 pixels.
    // At 16 it is 1.8 and replaces 1.75; at 20 it is 1.44 and the file stays as it is; at 10 it
    // would be 2.88 and is held at 2.75.
    const double width = 1.2 * 24 / std::max(size, 1);
    if (width > 1.75)
        svg.replace("stroke-width=\"1.75\"",
                    "stroke-width=\"" + QByteArray::number(std::min(width, 2.75)) + "\"");
    return svg;
}

Mask draw_icon(std::string_view file, int width, int height, float turned) {
    Mask mask;
    QSvgRenderer svg(with_clear_lines(file, std::min(width, height)));
    if (file.empty() || !svg.isValid()) return mask;
    QImage image(width, height, QImage::Format_ARGB32_Premultiplied);
    image.fill(0);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    // With the origin in the middle, the icon turns about its centre.
    painter.translate(width / 2.0, height / 2.0);
    painter.rotate(turned);
    svg.setAspectRatioMode(Qt::KeepAspectRatio);
    svg.render(&painter,
               {-width / 2.0, -height / 2.0, static_cast<double>(width), static_cast<double>(height)});
    painter.end();
    mask = {width, height, {}};
    mask.coverage.reserve(static_cast<size_t>(width) * static_cast<size_t>(height));
    for (int y = 0; y < height; y++) {
        auto* row = reinterpret_cast<const uint32_t*>(image.constScanLine(y));
        // Only the opacity, the top byte, is kept; the painter brings the colour.
        for (int x = 0; x < width; x++) mask.coverage.push_back(static_cast<uint8_t>(row[x] >> 24));
    }
    return mask;
}

// Three even blurs one after another are a soft one, to the eye. Each adds up whole
// rows: columns are blurred.
void blur_columns(std::vector<float>& values, int width, int height, int radius) {
    std::vector<float> out(values.size()), sum(static_cast<size_t>(width));
    const float share = 1 / static_cast<float>(2 * radius + 1);
    auto row = [width](std::vector<float>& of, int y) {
        return of.data() + static_cast<ptrdiff_t>(y) * width;
    };
    for (int pass = 0; pass < 3; pass++) {
        std::fill(sum.begin(), sum.end(), 0.0f);
        // `sum` holds the rows from y - radius to y + radius, so the cost doesn't grow with the
        // radius. It starts above the first row to fill up: with radius 2, y = -2 and -1 add rows
        // 0 and 1, y = 0 adds row 2 and writes the first result, and y = 2 drops row 0 once it has
        // written. Rows outside count as 0 but the share stays the same, so edges fade out.
        for (int y = -radius; y < height; y++) {
            if (y + radius < height)
                for (int x = 0; x < width; x++) sum[static_cast<size_t>(x)] += row(values, y + radius)[x];
            if (y >= 0)
                for (int x = 0; x < width; x++) row(out, y)[x] = sum[static_cast<size_t>(x)] * share;
            if (y >= radius)
                for (int x = 0; x < width; x++) sum[static_cast<size_t>(x)] -= row(values, y - radius)[x];
        }
        std::swap(values, out);
    }
}

// Rows become columns. `width` and `height` describe the input; the result is `height` wide, which
// is why the calls that follow swap the two.
std::vector<float> turned(const std::vector<float>& values, int width, int height) {
    std::vector<float> out(values.size());
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++)
            out[static_cast<size_t>(x * height + y)] = values[static_cast<size_t>(y * width + x)];
    return out;
}

SoftBox make_soft_box(int width, int height, float radius, int blur, int reach) {
    SoftBox soft{{width + 2 * reach, height + 2 * reach, {}}, reach};
    RoundBox box({reach, reach, reach + width, reach + height}, Corners(radius), 1);
    std::vector<uint8_t> row(static_cast<size_t>(width));
    std::vector<float> values(static_cast<size_t>(soft.mask.width) * static_cast<size_t>(soft.mask.height));
    for (int y = 0; y < height; y++) {
        box.row(reach + y, reach, reach + width, row.data());
        std::copy(row.begin(), row.end(),
                  values.begin() + static_cast<ptrdiff_t>(y + reach) * soft.mask.width + reach);
    }
    if (blur > 0) {
        blur_columns(values, soft.mask.width, soft.mask.height, blur);
        values = turned(values, soft.mask.width, soft.mask.height);
        blur_columns(values, soft.mask.height, soft.mask.width, blur);
        values = turned(values, soft.mask.height, soft.mask.width);
    }
    soft.mask.coverage.resize(values.size());
    // Rounding to the nearest also swallows the tiny errors that the running sums leave behind.
    std::transform(values.begin(), values.end(), soft.mask.coverage.begin(),
                   [](float v) { return static_cast<uint8_t>(v + 0.5f); });
    return soft;
}

}  // namespace

void set_icon_files(std::function<std::string_view(std::string_view path)> content) {
    icon_files() = std::move(content);
    // The masks kept so far were drawn from the files before.
    icons().clear();
}

std::shared_ptr<const Mask> icon_mask(const std::string& path, int width, int height, float turned) {
    return icons().get(key_of(path, width, height, turned), [&](std::string_view) {
        return icon_files() ? draw_icon(icon_files()(path), width, height, turned) : Mask();
    });
}

std::shared_ptr<const SoftBox> soft_box(int width, int height, float radius, float blur) {
    // Half the blur is the deviation; each of the three even blurs has half of that and a bit as its radius.
    int half = static_cast<int>(std::lround(blur * 0.5f * 0.94f));
    // Three blurs carry a pixel 3 * half away; one more leaves an empty rim.
    int reach = 3 * half + 1;
    // With blur 24 and radius 8, half is 11, reach 34 and this 85, so a box of 1200 by 800 is
    // drawn as 85 by 85. The key holds `half`, not the blur, so 23 and 24 share a shadow.
    int most = 2 * (static_cast<int>(std::ceil(radius)) + reach) + 1;  // beyond that the middle is even
    width = std::min(width, most), height = std::min(height, most);
    return shadows().get(key_of("", width, height, radius, half),
                         [&](std::string_view) { return make_soft_box(width, height, radius, half, reach); });
}

void SoftBox::row(int width, int height, int y, int x0, int x1, uint8_t* out) const {
    // Maps a pixel of the full shadow to the smaller one kept: both ends as they are, all between
    // to the middle. With 1268 pixels and 153 kept, 75 stays 75, 76 to 1191 become 76, and 1267
    // becomes 152. When the lengths are equal, nothing moves.
    auto fold = [](int at, int length, int kept) {
        int half = kept / 2;
        return at < half ? at : at >= length - half ? kept - (length - at) : half;
    };
    const uint8_t* line =
        mask.coverage.data() + static_cast<ptrdiff_t>(fold(y, height, mask.height)) * mask.width;
    for (int x = x0; x < x1; x++) *out++ = line[fold(x, width, mask.width)];
}

// The image must not be empty.
QImage resized(const Image& image, int width, int height) {
    const QImage& whole = image.pixels()->image;
    if (whole.width() == width && whole.height() == height) return whole;
    struct Known {
        Image source;
        QImage result;
    };
    static auto& known = *new std::list<Known>;
    constexpr qsizetype kMost = 24 << 20;
    // Comparing addresses is enough, because each entry holds its source: the memory can't be
    // given to another picture meanwhile. What is found moves to the front, so the list runs from
    // the latest used to the oldest.
    for (auto it = known.begin(); it != known.end(); ++it)
        if (it->source.pixels() == image.pixels() && it->result.width() == width &&
            it->result.height() == height) {
            known.splice(known.begin(), known, it);
            return known.front().result;
        }
    QImage result = whole.scaled(width, height, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                        .convertToFormat(QImage::Format_ARGB32_Premultiplied);
    qsizetype bytes = result.sizeInBytes();
    known.push_front({image, result});
    // The new result stays whatever its size. Three of 1920 by 1080 take 24,883,200 bytes and fit;
    // a fourth exceeds the limit, and the oldest goes. A source shared by 1 is held by this list
    // alone, so nobody can ask for it again.
    for (auto it = std::next(known.begin()); it != known.end();) {
        bytes += it->result.sizeInBytes();
        it = bytes > kMost || it->source.shared_by() == 1 ? known.erase(it) : std::next(it);
    }
    return result;
}

}  // namespace zelk::ui
