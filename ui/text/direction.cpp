#include "ui/text/direction.h"

#include <QChar>
#include <algorithm>

#include "base/text/utf8.h"

namespace zelk::ui {
namespace {

struct Letter {
    size_t begin, end;
    QChar::Direction kind;
};

bool is_strong(QChar::Direction kind) { return kind == QChar::DirL || kind == QChar::DirR; }

}  // namespace

// The rules' names are those of Unicode's annex 9.
std::vector<uint8_t> direction_levels(std::string_view paragraph,
                                      const std::vector<std::pair<size_t, size_t>>& isolated) {
    if (std::none_of(paragraph.begin(), paragraph.end(),
                     [](char c) { return static_cast<uint8_t>(c) >= 0xd6; }))
        return {};
    std::vector<Letter> letters;
    bool any = false;
    auto own = isolated.begin();
    for (size_t at = 0; at < paragraph.size();) {
        size_t begin = at;
        if (own != isolated.end() && at == own->first) {
            at = own++->second;
            letters.push_back({begin, at, QChar::DirON});
            any |= !direction_levels(paragraph.substr(begin, at - begin)).empty();
            continue;
        }
        Utf8Step step = utf8_step(paragraph, at);
        at += step.size;
        QChar::Direction kind = QChar::direction(step.valid ? step.character : 0xfffd);
        any |= kind == QChar::DirR || kind == QChar::DirAL || kind == QChar::DirAN;
        letters.push_back({begin, at, kind});
    }
    if (!any) return {};

    auto first = std::find_if(letters.begin(), letters.end(), [](const Letter& letter) {
        return is_strong(letter.kind) || letter.kind == QChar::DirAL;
    });
    const uint8_t base = first != letters.end() && first->kind != QChar::DirL ? 1 : 0;
    const QChar::Direction around = base ? QChar::DirR : QChar::DirL;

    QChar::Direction before = around, strong = around;  // W1 to W3, W7
    for (Letter& letter : letters) {
        QChar::Direction& kind = letter.kind;
        if (kind == QChar::DirNSM) kind = before;
        if (is_strong(kind) || kind == QChar::DirAL) strong = kind;
        if (kind == QChar::DirEN && strong == QChar::DirAL) kind = QChar::DirAN;
        before = kind;
        if (kind == QChar::DirAL) kind = QChar::DirR;
    }
    for (size_t i = 1; i + 1 < letters.size(); i++) {  // W4
        QChar::Direction left = letters[i - 1].kind, right = letters[i + 1].kind;
        QChar::Direction& kind = letters[i].kind;
        if (left != right) continue;
        if ((kind == QChar::DirES || kind == QChar::DirCS) && left == QChar::DirEN) kind = QChar::DirEN;
        if (kind == QChar::DirCS && left == QChar::DirAN) kind = QChar::DirAN;
    }
    for (size_t i = 0; i < letters.size();) {  // W5, W6
        size_t end = i;
        while (end < letters.size() && letters[end].kind == QChar::DirET) end++;
        bool beside_number = (i > 0 && letters[i - 1].kind == QChar::DirEN) ||
                             (end < letters.size() && letters[end].kind == QChar::DirEN);
        for (; i < end; i++) letters[i].kind = beside_number ? QChar::DirEN : QChar::DirON;
        if (i < letters.size()) i++;
    }
    strong = around;
    for (Letter& letter : letters) {  // W7
        if (is_strong(letter.kind)) strong = letter.kind;
        if (letter.kind == QChar::DirEN && strong == QChar::DirL) letter.kind = QChar::DirL;
    }
    auto is_number = [](QChar::Direction kind) { return kind == QChar::DirEN || kind == QChar::DirAN; };
    auto side = [&](QChar::Direction kind) { return is_number(kind) ? QChar::DirR : kind; };
    for (size_t i = 0; i < letters.size();) {  // N1, N2
        if (is_strong(letters[i].kind) || is_number(letters[i].kind)) {
            i++;
            continue;
        }
        size_t end = i;
        while (end < letters.size() && !is_strong(letters[end].kind) && !is_number(letters[end].kind)) end++;
        QChar::Direction left = i > 0 ? side(letters[i - 1].kind) : around;
        QChar::Direction right = end < letters.size() ? side(letters[end].kind) : around;
        for (; i < end; i++) letters[i].kind = left == right ? left : around;
    }
    std::vector<uint8_t> levels(paragraph.size());
    for (const Letter& letter : letters) {  // I1, I2
        uint8_t level = base;
        if (base == 0)
            level = letter.kind == QChar::DirR ? 1 : is_number(letter.kind) ? 2 : 0;
        else if (letter.kind != QChar::DirR)
            level = 2;
        std::fill(levels.begin() + static_cast<long>(letter.begin),
                  levels.begin() + static_cast<long>(letter.end), level);
    }
    for (const auto& [begin, end] : isolated) {
        std::vector<uint8_t> inside = direction_levels(paragraph.substr(begin, end - begin));
        inside.resize(end - begin);
        const bool backwards = std::find(inside.begin(), inside.end(), 0) == inside.end();
        const int more = levels[begin] == 1 && !backwards ? 2 : levels[begin] & ~1;
        for (size_t i = 0; i < inside.size(); i++) levels[begin + i] = static_cast<uint8_t>(inside[i] + more);
    }
    return levels;
}

}  // namespace zelk::ui
