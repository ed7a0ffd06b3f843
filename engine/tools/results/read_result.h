#pragma once
#include <optional>
#include <string_view>

#include "base/json/json.h"
#include "engine/tools/tool.h"

namespace zelk::tools {

// Gives the model more of an output that was too long for one answer: a range, the lines with some text, or
// the images of an earlier result.
Tool read_tool_result_tool();

// The images that a result was saved with, by its image handle.
Result<std::vector<ToolImage>> read_saved_images(const std::string& handle, sessions::OpenSession& session);

// How such a call is called in titles; nothing when its arguments don't say.
struct ResultReadWords {
    std::string_view verb_now, verb_done, subject;
};
std::optional<ResultReadWords> result_read_words(json::Value arguments);

}  // namespace zelk::tools
