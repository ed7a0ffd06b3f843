// Draws the characters that the window carries:
//     draw_characters FILE                  writes them all, as app/characters reads them
//     draw_characters --sheet FOLDER [NAME]  shows every frame of each, on light and on dark
//     draw_characters --looks FILE LOOK…    each look at rest, at its sizes on the desktop
#include <webp/encode.h>

#include <QFile>
#include <QGuiApplication>
#include <atomic>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include "art/poses.h"

namespace zelk::art {
namespace {

// Figures are drawn in a square of 288 units. The origin lies in the middle at 0.85 of the height,
// so y = 0 is the ground and the figure has negative y.
constexpr double kUnits = 288, kGround = 0.85;  // the figure stands that far down in its picture
constexpr int kFiner = 2;                       // than it is shown, while it is drawn

// A frame of 230 pixels is painted at 460 and then scaled down smoothly, which softens the edges
// more than antialiasing alone.
QImage frame_of(const Animation& animation, int frame, int size) {
    QImage fine(size * kFiner, size * kFiner, QImage::Format_ARGB32_Premultiplied);
    fine.fill(Qt::transparent);
    QPainter painter(&fine);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.scale(fine.width() / kUnits, fine.height() / kUnits);
    painter.translate(kUnits / 2, kUnits * kGround);
    // Time runs from 0 to just below 1: of 24 frames the last is at 23/24, so a loop does not show
    // its first pose twice. The pose also gets the length in seconds; 24 frames at 12 a second are
    // 2.
    const double time = double(frame) / animation.frames;
    const Pose pose = animation.pose(time, double(animation.frames) / animation.fps);
    if (animation.worn)
        draw_worn(painter, pose, animation.things, animation.worn, time);
    else
        draw_figure(painter, animation.fur, pose, animation.things, time);
    painter.end();
    return fine.scaled(size, size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

void append(std::string& out, uint64_t number, int bytes) {
    // The lowest byte comes first: 300 in two bytes is 0x2C, 0x01. Higher bytes that do not fit
    // are dropped.
    for (int i = 0; i < bytes; ++i) out += char(number >> (8 * i));
}

// "ZSPR", frames in a second, their count, the size of each, then each as a WebP file.
std::string pack_of(const Animation& animation) {
    constexpr float kQuality = 76;
    std::string pack = "ZSPR", frames;
    append(pack, uint64_t(animation.fps), 2);
    append(pack, uint64_t(animation.frames), 2);
    for (int i = 0; i < animation.frames; ++i) {
        // The encoder wants blue, green, red, alpha with colours not multiplied by alpha. ARGB32
        // lies in memory that way on little-endian machines, while frame_of returns premultiplied
        // pixels.
        const QImage frame = frame_of(animation, i, animation.size).convertToFormat(QImage::Format_ARGB32);
        uint8_t* file = nullptr;
        const size_t size = WebPEncodeBGRA(frame.constBits(), frame.width(), frame.height(),
                                           int(frame.bytesPerLine()), kQuality, &file);
        // Sizes go to the head and files to a string of their own, so that all sizes come before
        // the first file. With 10 frames the files begin at byte 8 + 10 * 4 = 48.
        append(pack, size, 4);
        frames.append(reinterpret_cast<const char*>(file), size);
        WebPFree(file);
    }
    return pack + frames;
}

// A count, then for each the length of its name and its size, then each name and pack.
bool write_all(const char* path) {
    const std::vector<Animation>& all = animations();
    std::vector<std::string> packs(all.size());
    std::atomic<size_t> next = 0;
    std::vector<std::jthread> hands;
    // hardware_concurrency may return 0 when it does not know, and at least one thread is needed.
    for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); ++i)
        hands.emplace_back([&] {
            // Taking a number from `next` is atomic, so each animation goes to one thread, which
            // alone writes its slot. `packs` has its full size beforehand and never moves.
            for (size_t at; (at = next++) < all.size();) packs[at] = pack_of(all[at]);
        });
    // Destroying a jthread joins it, so all packs are finished before they are read below.
    hands.clear();
    std::string head, rest;
    append(head, all.size(), 4);
    for (size_t i = 0; i < all.size(); ++i) {
        append(head, all[i].name.size(), 4);
        append(head, packs[i].size(), 4);
        rest += all[i].name + packs[i];
    }
    QFile out(QString::fromLocal8Bit(path));
    head += rest;
    return out.open(QIODevice::WriteOnly) &&
           out.write(head.data(), qint64(head.size())) == qint64(head.size());
}

bool write_sheet(const Animation& animation, const std::string& folder) {
    constexpr int kSize = 230, kColumns = 6;
    // Rounded up: 13 frames need (13 + 5) / 6 = 3 rows.
    const int rows = (animation.frames + kColumns - 1) / kColumns;
    QImage sheet(kSize * kColumns, kSize * rows, QImage::Format_RGB32);
    QPainter painter(&sheet);
    // Cells past the last frame are painted too, because a new QImage starts with undefined
    // pixels.
    for (int i = 0; i < rows * kColumns; ++i) {
        const QRect cell(i % kColumns * kSize, i / kColumns * kSize, kSize, kSize);
        painter.fillRect(cell, i % kColumns < kColumns / 2 ? QColor(0xf6f5f2) : QColor(0x141517));
        if (i < animation.frames) painter.drawImage(cell, frame_of(animation, i, kSize));
    }
    painter.end();
    return sheet.save(QString::fromStdString(folder + "/" + animation.name + ".png"));
}

// "fur-red+cap-happy:5" is that frame, in its layers.
void draw_look(QPainter& painter, QRect cell, const std::string& look) {
    // In the example the state is "-happy" and the frame 5, so the layers are "fur-red-happy" and
    // "cap-happy". The last dash before the colon counts, which lets a layer's name contain
    // dashes; a look must have at least one.
    const size_t colon = look.find(':'), dash = look.substr(0, colon).rfind('-');
    const int frame = colon == look.npos ? 0 : std::stoi(look.substr(colon + 1));
    const std::string state = look.substr(dash, colon - dash);
    for (size_t at = 0; at < dash;) {
        // Without another plus, find gives npos and the layer ends at the dash. Layers are painted
        // in the order written, later ones on top.
        const size_t end = std::min(look.find('+', at), dash);
        for (const Animation& animation : animations())
            if (animation.name == look.substr(at, end - at) + state)
                painter.drawImage(cell, frame_of(animation, frame, cell.width()));
        at = end + 1;
    }
}

bool write_looks(const std::string& path, const std::vector<std::string>& looks) {
    constexpr int kSizes[] = {168, 128, 96, 52};
    constexpr int kColumns = 6, kWidth = 168 + 128 + 96 + 52;
    // Three looks share a row, each taking all four sizes: 7 looks need (7 + 2) / 3 = 3 rows.
    const int rows = (int(looks.size()) + kColumns / 2 - 1) / (kColumns / 2);
    QImage sheet(kWidth * kColumns / 2, 168 * rows, QImage::Format_RGB32);
    QPainter painter(&sheet);
    for (size_t i = 0; i < looks.size(); ++i) {
        int x = int(i) % (kColumns / 2) * kWidth;
        const int y = int(i) / (kColumns / 2) * 168;
        const QColor ground[] = {QColor(0xf6f5f2), QColor(0x141517), QColor(0x5d7f66)};
        painter.fillRect(x, y, kWidth, 168, ground[i % 3]);
        for (int size : kSizes) {
            // All sizes stand on the bottom of the row; the one of 52 starts 116 pixels down.
            draw_look(painter, {x, y + 168 - size, size, size}, looks[i]);
            x += size;
        }
    }
    painter.end();
    return sheet.save(QString::fromStdString(path));
}

}  // namespace
}  // namespace zelk::art

int main(int argc, char** argv) {
    using namespace zelk::art;
    // Qt picks its platform when the application is constructed, so this must come first. With it
    // no display is needed.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(argc, argv);
    const std::vector<std::string> words(argv + 1, argv + argc);
    bool written = true;
    if (words.size() == 1 && !words[0].starts_with("--")) {
        written = write_all(argv[1]);
    } else if (words.size() >= 2 && words[0] == "--sheet") {
        // One failed sheet does not stop the others, but it makes the program return 1.
        for (const Animation& animation : animations())
            if (words.size() == 2 || words[2] == animation.name) written &= write_sheet(animation, words[1]);
    } else if (words.size() >= 3 && words[0] == "--looks") {
        written = write_looks(words[1], {words.begin() + 2, words.end()});
    } else {
        std::fputs("usage: draw_characters FILE | --sheet FOLDER [NAME] | --looks FILE LOOK...\n", stderr);
        return 2;
    }
    if (!written) std::fputs("the pictures could not be written\n", stderr);
    return written ? 0 : 1;
}
