#include "app/config/letters.h"

#include <QList>
#include <QString>
#include <algorithm>

#include "base/text/cut.h"

namespace zelk::app {
namespace {

QString read(std::string_view text) {
    return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

bool is_ascii(std::string_view text) {
    for (char c : text)
        if (c < 0) return false;
    return true;
}

}  // namespace

std::string lower_case(std::string_view text) {
    return is_ascii(text) ? lower_ascii(text) : read(text).toLower().toStdString();
}

std::string upper_case(std::string_view text) { return read(text).toUpper().toStdString(); }

std::string capitalized(std::string_view text) {
    const std::string_view first = first_characters(text, 1);
    return upper_case(first) + std::string(text.substr(first.size()));
}

bool is_all_letters(std::string_view text) {
    return std::ranges::all_of(read(text).toUcs4(), [](uint c) { return QChar::isLetter(c); });
}

}  // namespace zelk::app
