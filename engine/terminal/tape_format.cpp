/*
 * Turns the parts of a terminal tape into bytes and finds them again in a tape held in memory.
 * Writing goes piece by piece: the head once, then a head for each record, behind which the caller
 * puts the payload. Reading starts with open, which checks the head; next then cuts one record at
 * a time off the front of what is left. Version and payloads are views into the caller's bytes.
 */
#include "engine/terminal/tape_format.h"

#include <algorithm>
#include <concepts>

namespace zelk::terminal {
namespace {

constexpr std::string_view kMagic{"ZKTP\x01", 5};
// The head is 5 bytes of magic, 2 + 2 for the size, 8 for the time and 1 for the version's length;
// a record's is 4 + 1 + 4. The offsets used below follow from this.
constexpr size_t kHead = 18, kRecordHead = 9;

template <std::integral Number>
void add(std::string& out, Number number) {
    auto value = static_cast<std::make_unsigned_t<Number>>(number);
    for (size_t i = 0; i < sizeof number; ++i, value = static_cast<decltype(value)>(value >> 4 >> 4))
        out += static_cast<char>(value & 0xff);
}

template <std::integral Number>
Number read(std::string_view bytes, size_t at) {
    // Nothing is checked here: the caller makes sure that the bytes reach to at + sizeof value.
    std::make_unsigned_t<Number> value = 0;
    for (size_t i = sizeof value; i-- > 0;)
        value = static_cast<decltype(value)>((value << 4 << 4) | static_cast<unsigned char>(bytes[at + i]));
    return static_cast<Number>(value);
}

}  // namespace

std::string_view tape_kind_word(TapeKind kind) {
    switch (kind) {
        case TapeKind::output: return "stdout";
        case TapeKind::input: return "stdin";
        case TapeKind::resize: return "resize";
        case TapeKind::interrupt: return "sigint";
        case TapeKind::marker: return "marker";
    }
    return "unknown";
}

std::string tape_head(const TapeHead& head) {
    std::string text(kMagic);
    add(text, head.columns);
    add(text, head.rows);
    add(text, head.epoch_ms);
    // The length has one byte, so a longer version is cut.
    const std::string_view version = head.version.substr(0, 255);
    text += static_cast<char>(version.size());
    return text.append(version);
}

std::string tape_record_head(const TapeRecord& record) {
    std::string text;
    // A negative step is written as 0.
    add(text, std::max(record.delta_ms, 0));
    text += static_cast<char>(record.kind);
    add(text, static_cast<uint32_t>(record.payload.size()));
    return text;
}

std::string tape_size(int columns, int rows) {
    std::string text;
    add(text, static_cast<uint16_t>(columns));
    add(text, static_cast<uint16_t>(rows));
    return text;
}

Result<TapeReader> TapeReader::open(std::string_view bytes) {
    if (bytes.size() < kHead) return fail("TapeTooShort");
    if (!bytes.starts_with(kMagic)) return fail("BadTapeMagic");
    const size_t version = static_cast<unsigned char>(bytes[kHead - 1]);
    if (bytes.size() < kHead + version) return fail("TruncatedVersion");
    TapeReader reader;
    reader.head_ = {.columns = read<uint16_t>(bytes, 5),
                    .rows = read<uint16_t>(bytes, 7),
                    .epoch_ms = read<int64_t>(bytes, 9),
                    .version = bytes.substr(kHead, version)};
    reader.rest_ = bytes.substr(kHead + version);
    return reader;
}

std::optional<TapeRecord> TapeReader::next() {
    if (rest_.empty()) return std::nullopt;
    // Too few bytes for a head give size 0 here, so that the length is not read past the end.
    const size_t size = rest_.size() < kRecordHead ? 0 : read<uint32_t>(rest_, 5);
    // Subtracting cannot wrap, because the first test has already ruled out a shorter rest.
    if (rest_.size() < kRecordHead || size > rest_.size() - kRecordHead) {
        // The rest stays as it is, so later calls end here too.
        incomplete_ = true;
        return std::nullopt;
    }
    TapeRecord record{.delta_ms = read<int32_t>(rest_, 0),
                      .kind = static_cast<TapeKind>(rest_[4]),
                      .payload = rest_.substr(kRecordHead, size)};
    rest_.remove_prefix(kRecordHead + size);
    return record;
}

std::optional<std::pair<int, int>> TapeReader::size_in(const TapeRecord& record) {
    // Bytes after the fourth are accepted and ignored.
    if (record.kind != TapeKind::resize || record.payload.size() < 4) return std::nullopt;
    return std::pair<int, int>(read<uint16_t>(record.payload, 0), read<uint16_t>(record.payload, 2));
}

}  // namespace zelk::terminal
