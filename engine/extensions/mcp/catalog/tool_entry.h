#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json/json.h"

namespace zelk::extensions::mcp {

// One tool as its server describes it, checked: no server can fill the model's context or our memory with
// one.
struct ToolEntry {
    std::string name, title, description;                 // the second may be empty
    std::string input_schema;                             // compact JSON
    std::string output_schema, icons, annotations, meta;  // the same, or empty
    bool read_only() const;                               // it says so itself
};

// NestingTooDeep, InvalidTool, InvalidSchema, UnsupportedDialect, SchemaLimitExceeded, MetadataLimitExceeded.
Result<ToolEntry> read_tool_entry(const std::string& json);

Result<void> check_icons(json::Value icons);  // InvalidTool

// What a call may be made with. InvalidJson: it is no object; InstanceLimitExceeded.
Result<void> check_arguments(const std::string& json);

// A title that people can be shown: without control characters, at most 200 bytes. Empty: there is none.
std::string clean_title(std::string_view title);

}  // namespace zelk::extensions::mcp
