#pragma once
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace zelk::tools {

// A JSON schema in a few words, as in "{path: string, depth?: integer}". Never long, whatever it says.
std::string schema_summary(json::Value schema);

// Whether an object must have that property.
bool is_required(json::Value schema, std::string_view name);

// A property's name, in quotes where it needs them.
std::string property_name(std::string_view name);

}  // namespace zelk::tools
