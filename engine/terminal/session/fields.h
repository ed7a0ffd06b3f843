/*
 * Turns stored objects into JSON and back through one describe function for each type. to_json
 * starts a FieldWriter and FieldReader::read starts the way back; for a class both call describe
 * with themselves as `f`, which calls them again for each member, so nested objects recurse. The
 * type of a member picks the overload or branch that handles it. Writing can't fail here, while
 * reading gathers its verdict in good_ and returns it upwards through the nested readers.
 */
#pragma once
#include <concepts>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/utf8.h"

namespace zelk::terminal {

// One description of a terminal's stored object serves both directions:
//
//     template <typename Fields>
//     void describe(Fields& f, In<Fields, RawCursor>& cursor) {
//         f("segment", cursor.segment);
//         f("offset", cursor.offset);
//     }
//
// Every member is always there; what is absent is null. Texts that aren't UTF-8 are arrays of their bytes.
template <typename Fields, typename T>
using In = std::conditional_t<Fields::kWrites, const T, T>;

// The words of an enumeration: specialised beside it.
template <typename E>
struct Words;

// Appends to the string given to it, which must outlive it.
class FieldWriter {
public:
    static constexpr bool kWrites = true;
    explicit FieldWriter(std::string& out) : out_(out) {}

    template <typename T>
    void operator()(std::string_view name, const T& item) {
        out_.key(name);
        write(item);
    }
    // Takes what the overloads below don't: numbers and bool, enumerations by their Words, and
    // other classes by describe, which is found beside the class.
    template <typename T>
    void write(const T& item) {
        if constexpr (std::is_arithmetic_v<T>) {
            out_.value(item);
        } else if constexpr (std::is_enum_v<T>) {
            out_.value(Words<T>::words[item]);
        } else {
            out_.begin_object();
            describe(*this, item);
            out_.end_object();
        }
    }
    void write(const std::string& text) { bytes(text); }
    // A digest is mostly no UTF-8 and becomes an array of numbers, but one that happens to be
    // valid becomes a text. The reader takes both forms.
    void write(const Digest& digest) { bytes(bytes_of(digest)); }
    template <typename T>
    void write(const std::optional<T>& item) {
        if (item)
            write(*item);
        else
            out_.null();
    }
    template <typename T>
    void write(const std::vector<T>& items) {
        out_.begin_array();
        for (const T& item : items) write(item);
        out_.end_array();
    }
    json::Writer& json() { return out_; }

private:
    void bytes(std::string_view text) {
        if (is_utf8(text)) {
            out_.value(text);
            return;
        }
        out_.begin_array();
        // By way of unsigned char, so that a byte of 0xFF becomes 255 and not a huge number:
        // "a\xFF" is written as [97,255].
        for (char c : text) out_.value(static_cast<unsigned>(static_cast<unsigned char>(c)));
        out_.end_array();
    }
    json::Writer out_;
};

// Keeps in mind whether all was as it must be.
class FieldReader {
public:
    static constexpr bool kWrites = false;
    // What isn't an object is refused from the start, even if describe names no member.
    explicit FieldReader(json::Value from) : from_(from), good_(from.is(json::Kind::object)) {}

    template <typename T>
    void operator()(std::string_view name, T& item) {
        const json::Value found = from_[name];
        // After the first failure nothing more is read, so later members keep what they held. A
        // missing key is a failure for an optional too; that needs null.
        good_ = good_ && found && read(found, item);
    }
    bool good() const { return good_; }
    // Lets a describe reject values that are readable one by one. No later member can undo it.
    void refuse() { good_ = false; }
    json::Value value() const { return from_; }

    template <typename T>
    static bool read(json::Value from, T& item) {
        // Must come before the unsigned branch, as bool counts as unsigned and would then be read
        // from a number.
        if constexpr (std::same_as<T, bool>) {
            auto yes = from.boolean();
            item = yes.value_or(false);
            return yes.has_value();
        } else if constexpr (std::is_unsigned_v<T>) {
            auto number = from.unsigned_();
            // Checked before the cast: 70000 for a uint16_t is refused instead of turning into
            // 4464.
            if (!number || *number > std::numeric_limits<T>::max()) return false;
            item = static_cast<T>(*number);
            return true;
        } else if constexpr (std::is_integral_v<T>) {
            auto number = from.integer();
            if (!number || *number > std::numeric_limits<T>::max() || *number < std::numeric_limits<T>::min())
                return false;
            item = static_cast<T>(*number);
            return true;
        } else if constexpr (std::is_enum_v<T>) {
            // An unknown word leaves the item as it was and makes the read fail.
            auto found = Words<T>::words.find(from.text());
            if (found) item = *found;
            return found.has_value();
        } else {
            FieldReader inner(from);
            describe(inner, item);
            return inner.good();
        }
    }
    static bool read(json::Value from, std::string& text) {
        text = from.text();
        if (from.string()) return true;
        for (json::Value byte : from.items()) {
            // 256 stands for whatever isn't an unsigned number, so that one test refuses this and
            // values too large for a byte.
            const uint64_t code = byte.unsigned_().value_or(256);
            if (code > 255) return false;
            text += static_cast<char>(code);
        }
        // An empty array is an empty text; null or a number is refused here.
        return from.is(json::Kind::array);
    }
    static bool read(json::Value from, Digest& digest) {
        std::string bytes;
        // The length is checked before the copy, which would otherwise run past the digest or
        // leave part of it unset.
        if (!read(from, bytes) || bytes.size() != digest.size()) return false;
        std::copy(bytes.begin(), bytes.end(), digest.begin());
        return true;
    }
    template <typename T>
    static bool read(json::Value from, std::optional<T>& item) {
        item.reset();
        // The value is created only if there is no null. If reading it fails, the optional is left
        // holding a partial value, so heed the result.
        return from.is(json::Kind::null) || read(from, item.emplace());
    }
    template <typename T>
    static bool read(json::Value from, std::vector<T>& items) {
        items.clear();
        // Stops at the first bad element; the vector then holds those before it and the bad one.
        for (json::Value each : from.items())
            if (!read(each, items.emplace_back())) return false;
        return from.is(json::Kind::array);
    }

private:
    json::Value from_;
    bool good_;
};

template <typename T>
std::string to_json(const T& object) {
    std::string text;
    FieldWriter(text).write(object);
    return text;
}

}  // namespace zelk::terminal
