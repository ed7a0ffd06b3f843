#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::json {

enum class Kind : uint8_t { absent, null, boolean, number, string, array, object };

struct Tree;  // how a document looks inside
class Value;
struct Member;
template <typename Item>
class Range;

// One place in a Document, as cheap to copy as a pointer and good for as long as the document lives. Asking
// an absent value, or one of another kind, answers "absent" or nothing: chains like root["a"]["b"].string()
// are safe.
class Value {
public:
    Value() = default;

    explicit operator bool() const { return kind() != Kind::absent; }
    Kind kind() const;
    bool is(Kind kind_) const { return kind() == kind_; }

    std::optional<bool> boolean() const;
    std::optional<int64_t> integer() const;     // only what is written as an integer and fits
    std::optional<uint64_t> unsigned_() const;  // the same, up to 2^64 - 1
    std::optional<double> number() const;       // any number
    std::optional<std::string_view> string() const;
    std::string_view text() const {
        return string().value_or(std::string_view());
    }  // empty when not a string

    std::string_view raw() const;  // the value's text as it was written, but for half an emoji: \ufffd
    size_t size() const;           // elements or members

    Value operator[](std::string_view key) const;  // the first member of that name
    Value operator[](size_t index) const;          // walks: use items() for all
    Range<Value> items() const;
    Range<Member> members() const;  // in the order of the text

private:
    friend class Document;
    friend class Range<Value>;
    friend class Range<Member>;
    Value(const Tree* tree, uint32_t node) : tree_(tree), node_(node) {}
    const Tree* tree_ = nullptr;
    uint32_t node_ = 0;
};

struct Member {
    std::string_view key;
    Value value;
};

struct ParseOptions {
    size_t max_depth = 128;
    bool refuse_duplicates = false;  // DuplicateMember
    bool secret = false;             // holds tokens or keys: the document wipes its memory when it goes
};

// A parsed text; keeps a copy of it, so that raw() stays good.
class Document {
public:
    Document();
    ~Document();
    Document(Document&&) noexcept;
    Document& operator=(Document&&) noexcept;

    // SyntaxError (its text names line and column), TooDeep, DuplicateMember, InvalidUtf8; StreamTooLong
    // beyond 256 MiB.
    static Result<Document> parse(std::string text, const ParseOptions& options = {});

    // Another text in the memory of the last one, for logs of many lines. Values of the last one end here.
    Result<void> read(std::string_view text, const ParseOptions& options = {});

    Value root() const;
    Value operator[](std::string_view key) const { return root()[key]; }
    std::string_view text() const;  // all of it; every raw() lies in here

private:
    std::unique_ptr<Tree> tree_;
};

template <typename Item>
class Range {
public:
    class Iterator {
    public:
        Item operator*() const;
        Iterator& operator++();
        bool operator!=(const Iterator& other) const { return node_ != other.node_; }

    private:
        friend class Value;
        const Tree* tree_ = nullptr;
        uint32_t node_ = 0;
    };
    Iterator begin() const { return begin_; }
    Iterator end() const { return end_; }

private:
    friend class Value;
    Iterator begin_, end_;
};
template <>
Value Range<Value>::Iterator::operator*() const;
template <>
Range<Value>::Iterator& Range<Value>::Iterator::operator++();
template <>
Member Range<Member>::Iterator::operator*() const;
template <>
Range<Member>::Iterator& Range<Member>::Iterator::operator++();

}  // namespace zelk::json
