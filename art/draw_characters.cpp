// Draws the characters that the window carries:
//     draw_characters FOLDER           writes their packs
//     draw_characters --sheet FOLDER   shows every frame of each, on light and on dark
#include <QBuffer>
#include <QFile>
#include <QGuiApplication>
#include <QImageWriter>
#include <cstdio>
#include <string>
#include <vector>

#include "art/poses.h"

namespace zelk::art {
namespace {

constexpr double kUnits = 288, kGround = 0.85;  // the figure stands that far down in its picture
constexpr int kFiner = 3;                       // than it is shown, while it is drawn

QImage frame_of(const Animation& animation, int frame, int size) {
    QImage fine(size * kFiner, size * kFiner, QImage::Format_ARGB32_Premultiplied);
    fine.fill(Qt::transparent);
    QPainter painter(&fine);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.scale(fine.width() / kUnits, fine.height() / kUnits);
    painter.translate(kUnits / 2, kUnits * kGround);
    const double time = double(frame) / animation.frames;
    draw_figure(painter, animation.fur, animation.pose(time, double(animation.frames) / animation.fps),
                animation.things, time);
    painter.end();
    return fine.scaled(size, size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

void append(std::string& out, uint64_t number, int bytes) {
    for (int i = 0; i < bytes; ++i) out += char(number >> (8 * i));
}

// "ZSPR", frames in a second, their count, the size of each, then each as a WebP file.
bool write_pack(const Animation& animation, const std::string& folder) {
    std::string pack = "ZSPR", frames;
    append(pack, uint64_t(animation.fps), 2);
    append(pack, uint64_t(animation.frames), 2);
    for (int i = 0; i < animation.frames; ++i) {
        QBuffer file;
        file.open(QIODevice::WriteOnly);
        QImageWriter writer(&file, "webp");
        writer.setQuality(84);
        if (!writer.write(frame_of(animation, i, animation.size))) return false;
        append(pack, uint64_t(file.size()), 4);
        frames.append(file.data().constData(), size_t(file.size()));
    }
    pack += frames;
    QFile out(QString::fromStdString(folder + "/" + std::string(animation.name) + ".pack"));
    return out.open(QIODevice::WriteOnly) &&
           out.write(pack.data(), qint64(pack.size())) == qint64(pack.size());
}

bool write_sheet(const Animation& animation, const std::string& folder) {
    constexpr int kSize = 230, kColumns = 6;
    const int rows = (animation.frames + kColumns - 1) / kColumns;
    QImage sheet(kSize * kColumns, kSize * rows, QImage::Format_RGB32);
    QPainter painter(&sheet);
    for (int i = 0; i < rows * kColumns; ++i) {
        const QRect cell(i % kColumns * kSize, i / kColumns * kSize, kSize, kSize);
        painter.fillRect(cell, i % kColumns < kColumns / 2 ? QColor(0xf6f5f2) : QColor(0x141517));
        if (i < animation.frames) painter.drawImage(cell, frame_of(animation, i, kSize));
    }
    painter.end();
    return sheet.save(QString::fromStdString(folder + "/" + std::string(animation.name) + ".png"));
}

}  // namespace
}  // namespace zelk::art

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(argc, argv);
    const std::vector<std::string> words(argv + 1, argv + argc);
    const bool sheet = words.size() >= 2 && words[0] == "--sheet";
    if (words.size() < 1u + sheet) {
        std::fputs("usage: draw_characters [--sheet] FOLDER [NAME]\n", stderr);
        return 2;
    }
    const std::string& folder = words[sheet];
    for (const zelk::art::Animation& animation : zelk::art::animations()) {
        if (words.size() > 1u + sheet && words[1 + sheet] != animation.name) continue;
        const bool written =
            sheet ? zelk::art::write_sheet(animation, folder) : zelk::art::write_pack(animation, folder);
        if (!written) {
            std::fprintf(stderr, "%s could not be written\n", std::string(animation.name).c_str());
            return 1;
        }
    }
    return 0;
}
