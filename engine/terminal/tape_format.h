#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

// How a terminal tape stands in its file: a head, then records back to back. All numbers begin with their
// lowest byte.
namespace zelk::terminal {

struct TapeHead {
    uint16_t columns{}, rows{};
    int64_t epoch_ms{};
    std::string_view version;  // of the program that recorded it
};
enum class TapeKind : uint8_t { output = 1, input, resize, interrupt, marker };
std::string_view tape_kind_word(TapeKind kind);  // "stdout"; "unknown" for what a later version may write

struct TapeRecord {
    int32_t delta_ms{};  // since the one before
    TapeKind kind{};
    std::string_view payload;
};

std::string tape_head(const TapeHead& head);
std::string tape_record_head(const TapeRecord& record);  // what stands before its payload
std::string tape_size(int columns, int rows);            // the payload of a resize

class TapeReader {
public:
    // TapeTooShort, BadTapeMagic, TruncatedVersion. The bytes must stay.
    static Result<TapeReader> open(std::string_view bytes);

    const TapeHead& head() const { return head_; }
    std::optional<TapeRecord> next();                // nothing at the end
    bool incomplete() const { return incomplete_; }  // the tape ended within a record
    // Columns and rows of a resize that has them.
    static std::optional<std::pair<int, int>> size_in(const TapeRecord& record);

private:
    std::string_view rest_;
    TapeHead head_;
    bool incomplete_ = false;
};

}  // namespace zelk::terminal
