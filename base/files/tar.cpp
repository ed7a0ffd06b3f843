/*
 * Writes and reads tar archives as streams, holding no file's bytes back. TarWriter sends a header
 * and then the bytes to its sink; the padding to a full block follows with the next begin() or
 * with finish(), when the length is known. TarReader takes pieces cut anywhere, gathers each
 * header, and passes entries on as begin, data and end. Long names travel in records before the
 * entry: the writer makes GNU's, the reader also knows pax, and keeps what they say until the next
 * real header uses it.
 */
#include "base/files/tar.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>
#include <optional>
#include <utility>

#include "base/text/number.h"

namespace zelk {
namespace {

constexpr size_t kBlock = 512;
constexpr size_t kNameRoom = 100, kPrefixRoom = 155;
constexpr size_t kLongestRecord = 64 << 10, kLongestName = 4096;
// 8,589,934,591. The size field has twelve bytes, and the last stays zero.
constexpr uint64_t kMostOctal = (uint64_t{1} << 33) - 1;  // eleven digits
constexpr std::string_view kZeros{"\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 16};

struct Field {
    // `at` counts from the start of the block.
    size_t at, size;
};
constexpr Field kName{0, kNameRoom}, kMode{100, 8}, kOwner{108, 8}, kGroup{116, 8}, kSize{124, 12},
    kTime{136, 12}, kSum{148, 8}, kTarget{157, kNameRoom}, kMagic{257, 8}, kPrefix{345, kPrefixRoom};
constexpr size_t kType = 156;

// What says more about the entry behind it.
bool is_record(char type) { return type == 'L' || type == 'K' || type == 'x' || type == 'g'; }

// 513 bytes need 511 more. The outer remainder makes it 0, not 512, for a size that fills its
// blocks.
uint64_t padding_of(uint64_t size) { return (kBlock - size % kBlock) % kBlock; }

class Header {
public:
    // Copies at most the field's size: a longer text is cut, a shorter one leaves zeros behind it.
    // A text that fills the field has no zero at its end, which text_in allows for.
    void put(Field field, std::string_view text) { text.copy(block_.data() + field.at, field.size); }
    // Fills all but the last byte with digits: mode 0644 becomes "0000644". The value must fit, as
    // a longer number would lose its last digits.
    void number(Field field, uint64_t value) { put(field, fmt::format("{:0{}o}", value, field.size - 1)); }
    // Comes last, since the sum covers all the fields. The result points into this header and must
    // be used while it lives.
    std::string_view finish(char type) {
        block_[kType] = type;
        // An octal escape ends after three digits, so this is "ustar", a zero byte and the version
        // "00".
        put(kMagic, {"ustar\00000", 8});
        // The sum is taken with its own field as spaces. Six digits and a zero then go over them,
        // and the last space stays.
        put(kSum, "        ");
        const unsigned sum = std::accumulate(block_.begin(), block_.end(), 0u, [](unsigned so_far, char c) {
            return so_far + static_cast<unsigned char>(c);
        });
        put(kSum, fmt::format("{:06o}", sum) + std::string(1, '\0'));
        return block_;
    }

private:
    std::string block_ = std::string(kBlock, '\0');
};

// Where the path can be cut into prefix and name.
std::optional<size_t> prefix_size(std::string_view path) {
    if (path.size() <= kNameRoom) return 0;
    // The first slash that leaves at most 100 bytes behind it. In a path of 150 bytes the search
    // starts at 49; a slash at 60 gives a prefix of 60 and a name of 89. The slash itself isn't
    // stored, and the reader puts it back.
    const size_t slash = path.find('/', path.size() - kNameRoom - 1);
    if (slash == path.npos || slash == 0 || slash > kPrefixRoom || slash + 1 == path.size())
        return std::nullopt;
    return slash;
}

std::string_view text_in(std::string_view block, Field field) {
    const std::string_view text = block.substr(field.at, field.size);
    return text.substr(0, text.find('\0'));
}

// Octal digits, or GNU's binary form for what is larger.
std::optional<uint64_t> number_in(std::string_view block, Field field) {
    std::string_view text = block.substr(field.at, field.size);
    if (static_cast<unsigned char>(text[0]) == 0x80) {
        uint64_t value = 0;
        for (const char c : text.substr(1)) {
            // Stops before the shift could pass 63 bits, so the value also fits a signed number.
            if (value >> 55) return std::nullopt;
            value = value << 8 | static_cast<unsigned char>(c);
        }
        return value;
    }
    text = text.substr(0, text.find('\0'));
    while (text.starts_with(' ')) text.remove_prefix(1);
    while (text.ends_with(' ')) text.remove_suffix(1);
    return text.empty() ? 0 : read_number<uint64_t>(text, 8);
}

// Some old writers added the bytes up as signed, so either sum will do. They differ by 256 for
// each byte from 0x80 up.
bool has_right_sum(std::string_view block) {
    const auto stated = number_in(block, kSum);
    int64_t sum = 0, signed_sum = 0;
    for (size_t i = 0; i < kBlock; ++i) {
        const char c = i >= kSum.at && i < kSum.at + kSum.size ? ' ' : block[i];
        sum += static_cast<unsigned char>(c);
        signed_sum += static_cast<signed char>(c);
    }
    return stated && (std::cmp_equal(*stated, sum) || std::cmp_equal(*stated, signed_sum));
}

}  // namespace

Result<void> TarWriter::write_long(char type, std::string_view text) {
    Header header;
    header.put(kName, "././@LongLink");
    header.number(kMode, 0);
    header.number(kOwner, 0);
    header.number(kGroup, 0);
    // One more for the zero at the end, which is sent with the text.
    header.number(kSize, text.size() + 1);
    header.number(kTime, 0);
    TRY(sink_(header.finish(type)));
    written_ = text.size() + 1;
    TRY(sink_(std::string(text) + '\0'));
    return pad();
}

Result<void> TarWriter::pad() {
    // Resets the count, so a second call adds nothing.
    for (uint64_t left = padding_of(std::exchange(written_, 0)); left;) {
        const std::string_view piece = kZeros.substr(0, std::min<uint64_t>(left, kZeros.size()));
        TRY(sink_(piece));
        left -= piece.size();
    }
    return {};
}

// The header goes out before the bytes, so the caller must know the size beforehand and then add
// exactly that many.
Result<void> TarWriter::begin(const TarEntry& entry) {
    TRY(pad());
    if (entry.size > kMostOctal) return fail("FileTooLarge");
    const auto prefix = prefix_size(entry.path);
    // A record speaks of the header that comes next, so it has to go out first. The header then
    // holds just the start of the long name.
    if (!prefix) TRY(write_long('L', entry.path));
    if (entry.target.size() > kNameRoom) TRY(write_long('K', entry.target));
    Header header;
    if (prefix && *prefix) {
        header.put(kPrefix, std::string_view(entry.path).substr(0, *prefix));
        header.put(kName, std::string_view(entry.path).substr(*prefix + 1));
    } else {
        header.put(kName, entry.path);
    }
    header.put(kTarget, entry.target);
    header.number(kMode, entry.mode & 07777);
    header.number(kOwner, 0);
    header.number(kGroup, 0);
    header.number(kSize, entry.size);
    header.number(kTime, std::min(static_cast<uint64_t>(std::max<int64_t>(entry.modified_s, 0)), kMostOctal));
    const bool is_link = entry.kind == TarEntry::Kind::link;
    return sink_(header.finish(is_link ? '2' : entry.kind == TarEntry::Kind::folder ? '5' : '0'));
}

Result<void> TarWriter::add(std::string_view bytes) {
    written_ += bytes.size();
    return sink_(bytes);
}

Result<void> TarWriter::add(const TarEntry& entry, std::string_view bytes) {
    TarEntry sized = entry;
    sized.size = bytes.size();
    TRY(begin(sized));
    return add(bytes);
}

Result<void> TarWriter::finish() {
    TRY(pad());
    return sink_(std::string(2 * kBlock, '\0'));
}

Result<void> TarReader::add(std::string_view bytes) {
    while (!bytes.empty() && !ended_) {
        if (left_) {
            const std::string_view piece = bytes.substr(0, left_);
            // What is left of the entry without its padding. An entry of 600 bytes has 424 of
            // padding, so left_ starts at 1024; after 512 bytes, 88 are still wanted and the rest
            // is dropped.
            if (const uint64_t wanted = left_ - std::min(left_, padding_))
                TRY(take(piece.substr(0, std::min<uint64_t>(wanted, piece.size()))));
            left_ -= piece.size();
            bytes.remove_prefix(piece.size());
            if (!left_) TRY(end_entry());
            continue;
        }
        const size_t more = std::min(kBlock - header_.size(), bytes.size());
        header_ += bytes.substr(0, more);
        bytes.remove_prefix(more);
        if (header_.size() == kBlock) TRY(begin_entry());
    }
    return {};
}

Result<void> TarReader::begin_entry() {
    const std::string block = std::exchange(header_, {});
    // One block of zeros is taken as the end, and add() ignores what follows.
    if (block.find_first_not_of('\0') == block.npos) {
        ended_ = true;
        return {};
    }
    auto size = number_in(block, kSize);
    if (!has_right_sum(block) || !size) return fail("TarHeaderInvalid");
    record_ = block[kType];
    text_.clear();
    if (is_record(record_)) {
        // A record is gathered in memory, unlike a file's bytes, so its length is limited.
        if (*size > kLongestRecord) return fail("TarHeaderTooLong");
        body_ = Body::text;
    } else {
        // A size from a pax record goes before the header's; -1 means that there was none.
        if (size_ >= 0) size = static_cast<uint64_t>(size_);
        TarEntry entry{.kind = TarEntry::Kind::other,
                       .path = std::exchange(path_, {}),
                       .target = std::exchange(target_, {}),
                       .size = *size,
                       .modified_s = static_cast<int64_t>(number_in(block, kTime).value_or(0)),
                       .mode = static_cast<uint32_t>(number_in(block, kMode).value_or(0) & 07777)};
        if (record_ == '0' || record_ == '\0') entry.kind = TarEntry::Kind::file;
        if (record_ == '2') entry.kind = TarEntry::Kind::link;
        if (record_ == '5') entry.kind = TarEntry::Kind::folder;
        if (!has_path_) {
            if (block.substr(kMagic.at, 5) == "ustar" && block[kPrefix.at])
                entry.path.append(text_in(block, kPrefix)).append("/");
            entry.path += text_in(block, kName);
        }
        if (!has_target_) entry.target = text_in(block, kTarget);
        // Records hold for one entry; left standing, they would rename the next one too.
        has_path_ = has_target_ = false;
        size_ = -1;
        // Links have no bytes, whatever they say; readers agree on that.
        if (entry.kind == TarEntry::Kind::link || record_ == '1') entry.size = *size = 0;
        body_ = Body::data;
        TRY(to_.begin(entry));
    }
    // Keeps the sum with the padding from wrapping around.
    if (*size > (uint64_t{1} << 62)) return fail("TarHeaderInvalid");
    padding_ = padding_of(*size);
    left_ = *size + padding_;
    // add() ends an entry when its last byte comes, so one without bytes must end here.
    return left_ ? Result<void>() : end_entry();
}

Result<void> TarReader::take(std::string_view piece) {
    if (body_ == Body::data) return to_.data(piece);
    text_ += piece;
    return {};
}

Result<void> TarReader::end_entry() {
    if (body_ == Body::data) return to_.end();
    if (record_ == 'x') return read_pax();
    // Settings for the whole archive are read past and not used.
    if (record_ == 'g') return {};
    text_.resize(std::min(text_.find('\0'), text_.size()));
    if (text_.size() > kLongestName) return fail("TarHeaderTooLong");
    (record_ == 'L' ? path_ : target_) = std::move(text_);
    (record_ == 'L' ? has_path_ : has_target_) = true;
    return {};
}

// "LENGTH KEY=VALUE\n", the length being that of all this.
Result<void> TarReader::read_pax() {
    for (std::string_view rest = text_; !rest.empty();) {
        std::string_view line = rest;
        const auto length = take_number<size_t>(line);
        const size_t used = rest.size() - line.size();
        // The length must leave room for a space, some text and the newline, or the subtraction
        // below would wrap. "12 path=abc\n" has used = 2, and the line becomes the 8 bytes from 3
        // on.
        if (!length || *length > rest.size() || *length <= used + 2 || line[0] != ' ' ||
            rest[*length - 1] != '\n')
            return fail("TarHeaderInvalid");
        line = rest.substr(used + 1, *length - used - 2);
        rest.remove_prefix(*length);
        // Only the first one divides, so a value may hold "=" itself, and a newline too, since the
        // length decides where it ends.
        const size_t equals = line.find('=');
        if (equals == line.npos) return fail("TarHeaderInvalid");
        const std::string_view key = line.substr(0, equals), value = line.substr(equals + 1);
        if (key == "path" || key == "linkpath") {
            if (value.size() > kLongestName) return fail("TarHeaderTooLong");
            (key == "path" ? path_ : target_) = value;
            (key == "path" ? has_path_ : has_target_) = true;
        } else if (key == "size") {
            const auto size = read_number<int64_t>(value);
            if (!size || *size < 0) return fail("TarHeaderInvalid");
            size_ = *size;
        }
    }
    return {};
}

}  // namespace zelk
