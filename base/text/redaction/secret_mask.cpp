#include "base/text/redaction/secret_mask.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "base/text/ascii.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/redaction/key_values.h"
#include "base/text/redaction/secrets.h"
#include "base/text/width.h"

namespace zelk {
namespace {

constexpr size_t kMostSecrets = 1024;  // in one text, and in all
constexpr size_t kMostJoined = 512;    // of a text that goes on over several lines
constexpr std::string_view kBar = "│";

// What stands between the end of a line and the text that may go on with it.
size_t indent_at(std::string_view text, size_t at) {
    const size_t start = at;
    for (;;) {
        if (at < text.size() && (text[at] == ' ' || text[at] == '\t'))
            ++at;
        else if (text.substr(at).starts_with(kBar))
            at += kBar.size();
        else
            return at - start;
    }
}

bool is_token(char c) { return is_letter_or_digit(c) || std::string_view("-_.+/=~:@%").contains(c); }

// A text whose broken words are whole again, and where its pieces stood.
struct Joined {
    struct Piece {
        size_t at{}, from{};  // in the joined text, in the other one
    };
    std::string text;
    std::vector<Piece> pieces{{}};

    void cut(size_t next) { pieces.push_back({text.size(), next}); }
    // The piece that holds that place.
    const Piece& piece_at(size_t at) const {
        return *(std::ranges::upper_bound(pieces, at, {}, &Piece::at) - 1);
    }
    size_t origin(size_t at) const {
        const Piece& piece = piece_at(at);
        return piece.from + (at - piece.at);
    }
};

// How long the line end there is, which may be written out, once or more often: "\\n". 0: none.
size_t line_end_at(std::string_view text, size_t at) {
    if (at == text.size() || text[at] == '\n') return at < text.size();
    const size_t letter = text.find_first_not_of('\\', at);
    return letter != at && letter != text.npos && text[letter] == 'n' ? letter + 1 - at : 0;
}

Joined join_lines(std::string_view text) {
    Joined joined;
    size_t from = 0, line = 0, chain = 0;  // line: where the logical one begins in the joined text
    for (size_t at = 0; (at = text.find_first_of("\n\\", at)) != text.npos;) {
        const size_t end = line_end_at(text, at);
        if (end == 0) {
            at = text.find_first_not_of('\\', at);
            continue;
        }
        joined.text.append(text, from, at - from);
        const size_t next = at + end + indent_at(text, at + end);
        const bool goes_on = next < text.size() && is_token(text[next]) && at > 0 && is_token(text[at - 1]) &&
                             joined.text.size() - chain <= kMostJoined &&
                             may_end_in_secret(std::string_view(joined.text).substr(line));
        if (goes_on) {
            from = at = next;
            joined.cut(next);
            continue;
        }
        joined.text.append(text, at, end);
        from = at = at + end;
        line = chain = joined.text.size();
    }
    joined.text.append(text, from);
    return joined;
}

// "PASSWORD=", "api_key: "
bool ends_in_secret_label(std::string_view line) {
    const size_t sign = line.find_last_not_of(" \t");
    if (sign == line.npos || (line[sign] != '=' && line[sign] != ':')) return false;
    const std::string_view name = trim(line.substr(0, sign), " \t\"'\\");
    return is_sensitive_key(name.substr(name.find_last_of(" \t\"'\\{,;│") + 1));
}

// A change of color in the ways that programs write it out, such as "\\u001b[31m"; also from there on when it
// was written out twice.
size_t skip_written_color(std::string_view text, size_t start) {
    const size_t at = std::min(text.find_first_not_of('\\', start), text.size());
    for (std::string_view escape : {"u001b[", "x1b[", "033[", "e["}) {
        if (!equal_ignoring_case(text.substr(at, escape.size()), escape)) continue;
        const size_t end = text.find_first_not_of("0123456789;:", at + escape.size());
        if (end != text.npos && text[end] == 'm') return end + 1;
    }
    return start;
}

uint64_t piece_of(const char* text) {
    uint64_t piece;
    std::memcpy(&piece, text, sizeof piece);
    return piece;
}

uint16_t start_of(const char* text) {
    uint16_t start;
    std::memcpy(&start, text, sizeof start);
    return start;
}

// Nor carriage returns.
std::string without_terminal_sequences(std::string_view text) {
    if (text.find_first_of("\x1b\r\\") == text.npos) return std::string(text);
    std::string plain;
    plain.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        size_t end = at;
        if (text[at] == '\x1b') end = std::max(skip_escape(text, at), at + 1);
        if (text[at] == '\r') ++end;
        if (text[at] == '\\' && (end = skip_written_color(text, at)) == at) {
            end = std::min(text.find_first_not_of('\\', at), text.size());
            plain.append(text, at, end - at);
        } else if (end == at) {
            plain += text[end++];
        }
        at = end;
    }
    return plain;
}

}  // namespace

// Each secret that shows by itself, where it stands in the text; a broken one in several pieces.
std::vector<SecretMask::Range> SecretMask::find(std::string_view text) {
    std::vector<Range> ranges;
    // GCC 12 ends a for loop's own variable before the step that reads it, and never comes to the end.
    size_t from = 0;
    while (auto secret = next_secret(text, from)) {
        ranges.push_back({secret->start, secret->start + secret->size});
        from = secret->start + std::max<size_t>(secret->size, 1);
    }
    const Joined joined = join_lines(text);
    if (joined.pieces.size() == 1) return ranges;
    from = 0;
    while (auto secret = next_secret(joined.text, from)) {
        if (secret->size)
            ranges.push_back(
                {joined.origin(secret->start), joined.origin(secret->start + secret->size - 1) + 1});
        from = secret->start + std::max<size_t>(secret->size, 1);
    }
    return ranges;
}

// What stands in the lines below a label that has nothing beside it.
void SecretMask::find_below_labels(std::string_view text, std::vector<Range>& ranges) {
    size_t line = 0, masked = 0;
    bool goes_on = false;
    for (size_t at = 0; (at = text.find_first_of("\n\\", at)) != text.npos;) {
        const size_t end = line_end_at(text, at);
        if (end == 0) {
            at = text.find_first_not_of('\\', at);
            continue;
        }
        const bool is_label = ends_in_secret_label(text.substr(line, at - line));
        if (is_label) masked = 0;
        at += end;
        line = at;
        const size_t start = at + indent_at(text, at), stop = token_end(text, start);
        goes_on = (is_label || goes_on) && start < stop && masked <= kMostJoined &&
                  !sensitive_value_at(text, start);
        if (!goes_on) continue;
        ranges.push_back({start, stop});
        masked += stop - start;
        goes_on = line_end_at(text, stop) > 0;
        at = stop;
    }
}

void SecretMask::learn(std::string_view outside) {
    const std::string text = without_terminal_sequences(outside);
    for (const Range& range : find(text)) {
        std::string value;  // without what broke it
        for (size_t at = range.begin; at < range.end;) {
            if (const size_t end = line_end_at(text, at)) at += end + indent_at(text, at + end);
            if (at < range.end) value += text[at++];
        }
        if (value.starts_with("Bearer ")) value.erase(0, 7);
        if (value.size() < kPiece || value == kRedacted || values_.contains(value)) continue;
        if (values_.size() == kMostSecrets) {
            overflowed_ = true;
            return;
        }
        learn_value(value);
    }
}

// Also as base64 shows it, wherever in the encoded text it begins.
void SecretMask::learn_value(const std::string& value) {
    auto add = [&](std::string_view text) {
        for (size_t at = 0; at + kPiece <= text.size(); ++at) {
            pieces_.insert(piece_of(text.data() + at));
            first_[start_of(text.data() + at)] = true;
        }
    };
    add(value);
    for (size_t skipped = 0; skipped < 3; ++skipped) {
        const std::string_view rest = std::string_view(value).substr(skipped);
        add(base64(rest.substr(0, rest.size() / 3 * 3)));
    }
    values_.insert(value);
}

SecretMask SecretMask::of_environment() {
    SecretMask mask;
    for (char** entry = environ; entry && *entry; ++entry) {
        const std::string_view text = *entry;
        const size_t end = std::min(text.find('='), text.size());
        const std::string_view name = text.substr(0, end),
                               value = text.substr(std::min(end + 1, text.size()));
        const bool secret = is_sensitive_key(name) || lower_ascii(name).ends_with("key");
        const bool says_little = value.size() < kPiece || value.starts_with('/') ||
                                 value.find_first_not_of("0123456789") == value.npos;
        if (secret && !says_little && mask.values_.size() < kMostSecrets)
            mask.learn_value(std::string(value));
    }
    return mask;
}

void SecretMask::find_known(std::string_view text, std::vector<Range>& ranges) const {
    if (pieces_.empty()) return;
    for (size_t at = 0; at + kPiece <= text.size(); ++at) {
        if (!first_[start_of(text.data() + at)] || !pieces_.contains(piece_of(text.data() + at))) continue;
        Range range{at, at + kPiece};
        while (range.end < text.size() && pieces_.contains(piece_of(text.data() + range.end - kPiece + 1)))
            ++range.end;
        // Another character may begin or end with the same byte.
        const auto is_inside = [&](size_t place) {
            return place < text.size() && (text[place] & 0xc0) == 0x80;
        };
        while (range.begin > 0 && is_inside(range.begin)) --range.begin;
        while (is_inside(range.end)) ++range.end;
        at = range.end - 1;
        ranges.push_back(range);
    }
}

void SecretMask::merge(std::vector<Range>& ranges) {
    std::ranges::sort(ranges, {}, &Range::begin);
    std::vector<Range> merged;
    for (const Range& range : ranges) {
        if (merged.empty() || range.begin > merged.back().end)
            merged.push_back(range);
        else
            merged.back().end = std::max(merged.back().end, range.end);
    }
    ranges = std::move(merged);
}

std::string SecretMask::mask(std::string_view outside) const {
    const std::string text = without_terminal_sequences(outside);
    std::vector<Range> ranges = find(text);
    if (ranges.size() > kMostSecrets) return std::string(kRedacted);
    find_below_labels(text, ranges);
    find_known(text, ranges);
    if (ranges.empty()) return text;
    merge(ranges);
    std::string masked;
    size_t at = 0;
    for (const Range& range : ranges) {
        masked.append(text, at, range.begin - at).append(kRedacted);
        at = range.end;
    }
    return masked.append(text, at);
}

void SecretMask::mask_rows(std::vector<std::string>& rows) const {
    if (overflowed_) {
        for (std::string& row : rows)
            if (!row.empty()) row = kRedacted;
        return;
    }
    // As one text, without what lies between the end of a row and the next one's beginning.
    // Each also by itself: a secret at its end may swallow the next one's "password:".
    Joined joined;
    joined.pieces.clear();
    std::vector<Range> ranges;
    for (size_t row = 0; row < rows.size(); ++row) {
        const size_t indent = indent_at(rows[row], 0);
        size_t end = rows[row].size();
        while (end > indent && rows[row][end - 1] == ' ') --end;
        const size_t start = joined.text.size();
        joined.pieces.push_back({start, row});
        joined.text.append(rows[row], indent, end - indent);
        for (const Range& range : find(std::string_view(joined.text).substr(start)))
            ranges.push_back({start + range.begin, start + range.end});
    }
    const std::vector<Range> broken = find(joined.text);
    ranges.insert(ranges.end(), broken.begin(), broken.end());
    find_known(joined.text, ranges);
    merge(ranges);
    for (size_t row = rows.size(); row-- > 0;) {
        const size_t begin = joined.pieces[row].at;
        const size_t end = row + 1 < rows.size() ? joined.pieces[row + 1].at : joined.text.size();
        const size_t indent = indent_at(rows[row], 0);
        std::string masked = rows[row].substr(0, indent);
        size_t at = begin;
        for (const Range& range : ranges) {
            if (range.end <= at || range.begin >= end) continue;
            if (range.begin > at) masked.append(joined.text, at, range.begin - at);
            masked += kRedacted;
            at = std::min(range.end, end);
        }
        rows[row] = masked.append(joined.text, at, end - at);
    }
}

}  // namespace zelk
