#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/conversation/message.h"

namespace zelk::tools {

// A change of a file as people see it: `lines`, at most six, beside the question whether it may be made, and
// `review_lines`, all of it with a few lines around each change, for those who look closer. `before` is
// nothing when the file is new.
std::shared_ptr<const CommittedFilePresentation> present_change(std::string path,
                                                                const std::optional<std::string>& before,
                                                                std::string_view after);

}  // namespace zelk::tools
