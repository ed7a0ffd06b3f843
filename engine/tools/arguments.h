#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace zelk::tools {

// A call's arguments as its tool reads them. The first thing that is wrong becomes the refusal that the model
// gets; what is read after it is empty:
//
//     Arguments arguments("read_file", call.arguments_json);
//     std::string path = arguments.text("path");
//     uint64_t from = arguments.count("start_line", 1);
//     if (arguments.refusal()) return *arguments.refusal();
class Arguments {
public:
    Arguments(std::string_view tool, const std::string& json);

    std::string text(std::string_view field);                          // must be there; may be empty
    std::optional<std::string> optional_text(std::string_view field);  // nothing when absent or null
    uint64_t count(std::string_view field, uint64_t standard);         // absent or 0: the standard
    std::optional<int64_t> optional_integer(std::string_view field);   // nothing when absent or null
    bool flag(std::string_view field);
    json::Value operator[](std::string_view field) const { return fields_[field]; }
    json::Value object() const { return fields_; }
    // The same for an object inside; the refusal is its own.
    Arguments inner(json::Value object) const { return {tool_, object}; }

    void refuse(std::string sentence);  // only the first counts
    // TOOL field "FIELD" WHAT, as in: must be an integer
    void refuse_field(std::string_view field, std::string_view what);
    const std::optional<std::string>& refusal() const { return refusal_; }

private:
    Arguments(std::string tool, json::Value fields) : tool_(std::move(tool)), fields_(fields) {}

    std::string tool_;
    json::Document document_;
    json::Value fields_;
    std::optional<std::string> refusal_;
};

}  // namespace zelk::tools
