#pragma once
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

namespace zelk::json {

// Writes compact JSON, in the order of the calls, at the end of a string. Commas are its own business:
//     Writer w(out);
//     w.begin_object().member("id", 7).key("tags").begin_array().value("a").end_array().end_object();
// Bytes that are not UTF-8 become U+FFFD; other control
// characters than \n \r \t are written as \u00XX, but for \b and
// \f in the `protocol` style.
class Writer {
public:
    enum class Style { protocol, store };
    explicit Writer(std::string& out, Style style = Style::protocol) : out_(out), style_(style) {}

    Writer& begin_object() { return open('{'); }
    Writer& end_object() { return close('}'); }
    Writer& begin_array() { return open('['); }
    Writer& end_array() { return close(']'); }
    Writer& key(std::string_view name);

    Writer& value(std::string_view text);
    Writer& value(const char* text) { return value(std::string_view(text)); }
    Writer& value(const std::string& text) { return value(std::string_view(text)); }
    Writer& value(std::same_as<bool> auto yes) { return raw(yes ? "true" : "false"); }
    Writer& value(std::signed_integral auto number) { return integer(number); }
    Writer& value(std::unsigned_integral auto number)
        requires(!std::same_as<decltype(number), bool>)
    {
        return unsigned_(number);
    }
    Writer& value(double number);  // the shortest text that reads back the same; not a number: null
    Writer& null() { return raw("null"); }
    Writer& raw(std::string_view json);  // a finished value, as it is

    template <typename T>
    Writer& member(std::string_view name, const T& item) {
        return key(name).value(item);
    }

private:
    Writer& open(char bracket);
    Writer& close(char bracket);
    Writer& integer(int64_t number);
    Writer& unsigned_(uint64_t number);
    void separate();

    std::string& out_;
    Style style_;
    bool comma_ = false;  // something stands before the next item
};

// The text as a JSON string, quotes included.
std::string quoted(std::string_view text, Writer::Style style = Writer::Style::protocol);

}  // namespace zelk::json
