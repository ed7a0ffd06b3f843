#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/utf8.h"
#include "engine/sessions/log/words.h"

namespace zelk::sessions {

// One description of a stored object serves both directions:
//
//     template <typename Fields>
//     void describe(Fields& f, In<Fields, ContextSource>& source) {
//         f("path", source.path);
//         f("stamp", source.stamp);
//     }
//
// FieldWriter writes the members in that order; FieldReader reads them in any order, and fastest in that one.
template <typename Fields, typename T>
using In = std::conditional_t<Fields::kWrites, const T, T>;

// How a member may be missing. `null` is written as null and read from null or nothing; `left_out` isn't
// written at all; `defaulted` is always written, and its default stands where it isn't there.
enum class Absent { never, null, left_out, defaulted };

// What differs between stored objects that have much in common. This is how the log has its items; turns as
// JSON have another (turn_json.cpp), with descriptions of their own where the members differ too.
struct ItemForm {
    static bool may_miss(Absent absent) { return absent != Absent::never; }
    static Absent no_handle() { return Absent::null; }  // a file change without one
    // Text that isn't UTF-8: readers take the bytes back one by one.
    static void write_bytes(json::Writer& out, std::string_view bytes) {
        out.begin_array();
        for (char c : bytes) out.value(static_cast<unsigned>(static_cast<unsigned char>(c)));
        out.end_array();
    }
    static bool read_bytes(json::Value found, std::string& bytes) {
        if (!found.is(json::Kind::array)) return false;
        bytes.clear();
        for (json::Value byte : found.items()) {
            uint64_t code = byte.unsigned_().value_or(256);
            if (code > 255) return false;
            bytes += static_cast<char>(code);
        }
        return true;
    }
};

template <typename Form>
class BasicFieldWriter {
public:
    static constexpr bool kWrites = true;
    explicit BasicFieldWriter(std::string& out, Form how = {})
        : form(how), out_(out, json::Writer::Style::store) {}
    const Form form;

    template <typename T>
    void operator()(std::string_view name, const T& value, Absent absent = Absent::never) {
        if (absent != Absent::never && absent != Absent::defaulted && !is_there(value)) {
            if (absent == Absent::null) out_.key(name).null();
            return;
        }
        out_.key(name);
        write(value);
    }
    template <typename E, size_t kSize>
    void word(std::string_view name, const E& value, const EnumWords<E, kSize>& words,
              Absent = Absent::never) {
        out_.key(name).value(words[value]);
    }

    template <typename T>
    void write(const T& value) {
        if constexpr (std::is_same_v<T, std::string>) {
            text(value);
        } else if constexpr (std::is_arithmetic_v<T>) {
            out_.value(value);
        } else if constexpr (requires { value.has_value(); }) {
            write(*value);
        } else if constexpr (requires { value.begin(); }) {
            out_.begin_array();
            for (const auto& item : value) write(item);
            out_.end_array();
        } else {
            out_.begin_object();
            describe(*this, value);
            out_.end_object();
        }
    }

    json::Writer& json() { return out_; }

    // The value can't stand as JSON.
    void wrong(std::string_view name) {
        if (failure_.empty()) failure_ = name;
    }
    std::string_view failure() const { return failure_; }

private:
    template <typename T>
    static bool is_there(const T& value) {
        if constexpr (requires { value.has_value(); }) {
            return value.has_value();
        } else if constexpr (requires { value.empty(); }) {
            return !value.empty();
        } else if constexpr (std::is_arithmetic_v<T>) {
            return value != 0;
        } else {
            return true;
        }
    }
    void text(std::string_view text) {
        if (is_utf8(text))
            out_.value(text);
        else
            form.write_bytes(out_, text);
    }

    json::Writer out_;
    std::string_view failure_;
};

template <typename Form>
class BasicFieldReader {
public:
    static constexpr bool kWrites = false;
    // Strict: a member that nothing asked for is UnknownField.
    BasicFieldReader(json::Value object, bool strict, Form how = {})
        : form(how),
          object_(object),
          next_(object.members().begin()),
          end_(object.members().end()),
          strict_(strict) {
        if (!object.is(json::Kind::object)) wrong("UnexpectedToken");
    }
    const Form form;

    template <typename T>
    void operator()(std::string_view name, T& value, Absent absent = Absent::never) {
        json::Value found = take(name);
        if (!found && !form.may_miss(absent)) return wrong("MissingField");
        if (!found || (found.is(json::Kind::null) && absent != Absent::never)) return;
        read(found, value);
    }
    template <typename E, size_t kSize>
    void word(std::string_view name, E& value, const EnumWords<E, kSize>& words,
              Absent absent = Absent::never) {
        json::Value found = take(name);
        if (!found && !form.may_miss(absent)) return wrong("MissingField");
        if (!found) return;
        const std::optional<E> known = stored_value(found, words);
        if (!known) return wrong("InvalidEnumTag");
        value = *known;
    }

    template <typename T>
    void read(json::Value found, T& value) {
        if constexpr (std::is_same_v<T, std::string>) {
            text(found, value);
        } else if constexpr (std::is_same_v<T, bool>) {
            number(found.boolean(), value);
        } else if constexpr (std::is_signed_v<T>) {
            number(found.integer(), value);
        } else if constexpr (std::is_unsigned_v<T>) {
            number(found.unsigned_(), value);
        } else if constexpr (requires { value.has_value(); }) {
            read(found, value.emplace());
        } else if constexpr (requires { value.emplace_back(); }) {
            if (!found.is(json::Kind::array)) return wrong("UnexpectedToken");
            value.reserve(found.size());
            for (json::Value item : found.items()) read(item, value.emplace_back());
        } else {
            BasicFieldReader inner(found, strict_, form);
            if (inner.failure_.empty()) describe(inner, value);
            inner.finish();
            if (!inner.failure_.empty()) wrong(inner.failure_);
        }
    }

    json::Value take(std::string_view name) {
        if (next_ != end_) {
            json::Member member = *next_;
            if (member.key == name) {
                ++next_;
                ++taken_;
                return member.value;
            }
        }
        json::Value found = object_[name];  // out of order, or not there
        if (found) ++taken_;
        return found;
    }
    void wrong(std::string_view name) {
        if (failure_.empty()) failure_ = name;
    }
    // The first thing that was wrong, or nothing. Members that are there twice count as unknown.
    std::string_view finish() {
        if (strict_ && failure_.empty() && taken_ != object_.size()) wrong("UnknownField");
        return failure_;
    }

private:
    void text(json::Value found, std::string& value) {
        if (auto string = found.string()) {
            value.assign(*string);
            return;
        }
        if (!form.read_bytes(found, value)) wrong("UnexpectedToken");
    }
    template <typename From, typename T>
    void number(std::optional<From> found, T& value) {
        if (!found) return wrong("UnexpectedToken");
        value = static_cast<T>(*found);
        if (static_cast<From>(value) != *found) wrong("Overflow");
    }

    json::Value object_;
    decltype(json::Value().members().begin()) next_, end_;
    size_t taken_ = 0;
    bool strict_;
    std::string_view failure_;
};

using FieldWriter = BasicFieldWriter<ItemForm>;
using FieldReader = BasicFieldReader<ItemForm>;

}  // namespace zelk::sessions
