/*
 * Computes the direction level of each byte of a paragraph. The text becomes a list of letters
 * with their byte ranges and Unicode direction classes; passes then rewrite the classes in place
 * until only strong ones and numbers are left, and these become levels. The passes build on one
 * another, so their order matters. An isolated range takes part as a single neutral letter, and
 * its inside is worked out by a call of its own and laid over the result. Text without anything
 * that runs from right to left gives an empty list early.
 */
#include "ui/text/direction.h"

#include <QChar>
#include <algorithm>

#include "base/contains.h"
#include "base/text/utf8.h"

namespace zelk::ui {
namespace {

struct Letter {
    size_t begin, end;
    char32_t character;  // 0: something isolated
    QChar::Direction kind;
    bool combines = false;  // with the one before it
};

bool is_strong(QChar::Direction kind) { return kind == QChar::DirL || kind == QChar::DirR; }
bool is_number(QChar::Direction kind) { return kind == QChar::DirEN || kind == QChar::DirAN; }
// For brackets and neutral letters a number counts as running from right to left.
QChar::Direction side(QChar::Direction kind) { return is_number(kind) ? QChar::DirR : kind; }

// The closing bracket of each opening one that has one, 0 for all other letters.
std::vector<size_t> bracket_pairs(const std::vector<Letter>& letters) {
    constexpr size_t kMostOpen = 63;
    // Maps 0x2329 to 0x3008 and 0x232a to 0x3009, so that either form of the bracket closes the
    // other.
    auto one_form = [](char32_t c) { return c == 0x2329 || c == 0x232a ? c - 0x2329 + 0x3008 : c; };
    std::vector<size_t> closing(letters.size()), open;
    for (size_t i = 0; i < letters.size(); i++) {
        const char32_t character = letters[i].character, partner = QChar::mirroredChar(character);
        if (letters[i].kind != QChar::DirON || partner == character) continue;
        if (QChar::category(character) == QChar::Punctuation_Open) {
            // Pairs found so far are kept when one more bracket would have to be remembered.
            if (open.size() == kMostOpen) break;
            open.push_back(i);
        } else if (QChar::category(character) == QChar::Punctuation_Close) {
            // Searched from the innermost open bracket outwards. Those opened after the match lose
            // their chance of a partner: in "([)" the square one stays single.
            auto found = std::find_if(open.rbegin(), open.rend(), [&](size_t at) {
                return one_form(letters[at].character) == one_form(partner);
            });
            if (found == open.rend()) continue;
            closing[*found] = i;
            // `base() - 1` is the same element as a forward iterator.
            open.erase(found.base() - 1, open.end());
        }
    }
    return closing;
}

// N0: both brackets of a pair go the way of the text around them, unless what they hold and what stands
// before them both go the other.
void turn_brackets(std::vector<Letter>& letters, QChar::Direction around) {
    const std::vector<size_t> closing = bracket_pairs(letters);
    QChar::Direction before = around;
    for (size_t i = 0; i < letters.size(); i++) {
        bool holds_around = false, holds_other = false;
        // Without a partner `closing[i]` is 0 and the loop does not run. No real partner has index
        // 0, since its opening bracket stands before it.
        for (size_t inside = i + 1; inside < closing[i]; inside++) {
            const QChar::Direction kind = side(letters[inside].kind);
            if (is_strong(kind)) (kind == around ? holds_around : holds_other) = true;
        }
        if (holds_around || holds_other) {
            for (size_t bracket : {i, closing[i]}) {
                // One strong letter of the surrounding direction inside is enough for `around`.
                // Otherwise `before` decides: in "a(א)" the brackets follow the "a".
                letters[bracket].kind = holds_around ? around : before;
                // Marks on a bracket took its class earlier and must turn with it.
                for (size_t at = bracket + 1; at < letters.size() && letters[at].combines; at++)
                    letters[at].kind = letters[bracket].kind;
            }
        }
        // Comes after the bracket was turned, so that pairs further inside see its new direction.
        if (is_strong(side(letters[i].kind))) before = side(letters[i].kind);
    }
}

}  // namespace

// The rules' names are those of Unicode's annex 9.
std::vector<uint8_t> direction_levels(std::string_view paragraph,
                                      const std::vector<std::pair<size_t, size_t>>& isolated, bool code) {
    // Letters that run from right to left begin at U+0590, whose first byte is 0xd6, so text with
    // only smaller bytes needs no decoding. Larger ones occur in other scripts too; `any` settles
    // those.
    if (std::none_of(paragraph.begin(), paragraph.end(),
                     [](char c) { return static_cast<uint8_t>(c) >= 0xd6; }))
        return {};
    std::vector<Letter> letters;
    bool any = false;
    // The ranges must be in order, not empty, apart from one another, and begin where a character
    // does. One that is missed would hold up all that follow.
    auto own = isolated.begin();
    for (size_t at = 0; at < paragraph.size();) {
        size_t begin = at;
        if (own != isolated.end() && at == own->first) {
            at = own++->second;
            letters.push_back({begin, at, 0, QChar::DirON});
            // The text around may run wholly from left to right and still need levels for what is
            // inside.
            any |= !direction_levels(paragraph.substr(begin, at - begin)).empty();
            continue;
        }
        Utf8Step step = utf8_step(paragraph, at);
        at += step.size;
        const char32_t character = step.valid ? step.character : 0xfffd;
        QChar::Direction kind = QChar::direction(character);
        any |= kind == QChar::DirR || kind == QChar::DirAL || kind == QChar::DirAN;
        letters.push_back({begin, at, character, kind, kind == QChar::DirNSM});
    }
    if (!any) return {};

    auto first = std::find_if(letters.begin(), letters.end(), [](const Letter& letter) {
        return is_strong(letter.kind) || letter.kind == QChar::DirAL;
    });
    // The first strong letter decides for the paragraph. Isolated ranges are neutral here and have
    // no say.
    const uint8_t base = !code && first != letters.end() && first->kind != QChar::DirL ? 1 : 0;
    const QChar::Direction around = base ? QChar::DirR : QChar::DirL;

    QChar::Direction before = around, strong = around;  // W1 to W3, W7
    for (Letter& letter : letters) {
        QChar::Direction& kind = letter.kind;
        if (letter.combines) kind = before;
        if (is_strong(kind) || kind == QChar::DirAL) strong = kind;
        if (kind == QChar::DirEN && strong == QChar::DirAL) kind = QChar::DirAN;
        // Kept before an Arabic letter becomes plain `DirR`, so that a mark on it is still taken
        // for Arabic, and digits after that mark become Arabic numbers.
        before = kind;
        if (kind == QChar::DirAL) kind = QChar::DirR;
    }
    for (size_t i = 1; i + 1 < letters.size(); i++) {  // W4
        QChar::Direction left = letters[i - 1].kind, right = letters[i + 1].kind;
        QChar::Direction& kind = letters[i].kind;
        if (left != right) continue;
        // A single separator between two numbers joins them, as in "1,2"; in "1,,2" each comma has
        // another comma beside it and stays.
        if ((kind == QChar::DirES || kind == QChar::DirCS) && left == QChar::DirEN) kind = QChar::DirEN;
        if (kind == QChar::DirCS && left == QChar::DirAN) kind = QChar::DirAN;
    }
    for (size_t i = 0; i < letters.size();) {  // W5, W6
        size_t end = i;
        while (end < letters.size() && letters[end].kind == QChar::DirET) end++;
        bool beside_number = (i > 0 && letters[i - 1].kind == QChar::DirEN) ||
                             (end < letters.size() && letters[end].kind == QChar::DirEN);
        // The sign in "10%" becomes part of the number; one with no such number beside it becomes
        // neutral.
        for (; i < end; i++) letters[i].kind = beside_number ? QChar::DirEN : QChar::DirON;
        // Steps over the letter that ended the run; without this the loop would stand still.
        if (i < letters.size()) i++;
    }
    strong = around;
    for (Letter& letter : letters) {  // W7
        if (is_strong(letter.kind)) strong = letter.kind;
        // Follows the pass above so that the sign in "10%" turns together with its digits.
        if (letter.kind == QChar::DirEN && strong == QChar::DirL) letter.kind = QChar::DirL;
    }
    turn_brackets(letters, around);
    for (size_t i = 0; i < letters.size();) {  // N1, N2
        if (is_strong(letters[i].kind) || is_number(letters[i].kind)) {
            i++;
            continue;
        }
        size_t end = i;
        while (end < letters.size() && !is_strong(letters[end].kind) && !is_number(letters[end].kind)) end++;
        QChar::Direction left = i > 0 ? side(letters[i - 1].kind) : around;
        QChar::Direction right = end < letters.size() ? side(letters[end].kind) : around;
        // Between two sides that agree, neutrals follow them; else they go with the paragraph. The
        // hyphen in "א-ב" runs from right to left.
        for (; i < end; i++) letters[i].kind = left == right ? left : around;
    }
    std::vector<uint8_t> levels(paragraph.size());
    for (const Letter& letter : letters) {  // I1, I2
        // For "א1" the base is 1, and the three bytes get 1, 1, 2.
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
        // An empty answer means left to right throughout, which is level 0 for each byte.
        inside.resize(end - begin);
        const bool backwards = std::find(inside.begin(), inside.end(), 0) == inside.end();
        // What is added is even, so odd levels stay odd. Text from left to right within level 1 is
        // raised by 2, from 0 to 2; text from right to left there keeps its 1.
        const int more = levels[begin] == 1 && !backwards ? 2 : levels[begin] & ~1;
        for (size_t i = 0; i < inside.size(); i++) levels[begin + i] = static_cast<uint8_t>(inside[i] + more);
    }
    return levels;
}

// A paragraph with base 1 has no byte at level 0, so a single 0 shows that the base runs from left
// to right. An empty list means the same.
bool runs_to_left(std::string_view paragraph, const std::vector<std::pair<size_t, size_t>>& isolated) {
    const std::vector<uint8_t> levels = direction_levels(paragraph, isolated);
    return !levels.empty() && !contains(levels, 0);
}

}  // namespace zelk::ui
