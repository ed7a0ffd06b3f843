/*
 * Decodes the text into whole code points first, so that a letter beyond the basic plane isn't
 * judged by its surrogate halves.
 */
#include "app/config/letters.h"

#include <QList>
#include <QString>
#include <algorithm>

namespace zelk::app {

bool is_all_letters(std::string_view text) {
    const QString read = QString::fromUtf8(text);
    // Malformed UTF-8 decodes to the replacement character, which is no letter, so the answer is
    // false.
    return std::ranges::all_of(read.toUcs4(), [](uint c) { return QChar::isLetter(c); });
}

}  // namespace zelk::app
