#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/tools/tool.h"

namespace zelk::tools {

// One sentence for two readers: text from outside is quoted as markup for the model, as printable characters
// for the user.
struct DualText {
    std::string model, user;

    DualText& operator+=(std::string_view own_words);  // the same for both
    DualText& quote(std::string_view outside_text);
};

ToolOutput answer(std::string output);
ToolOutput failure(std::string output);
ToolOutput failure(DualText output);

// What a model reads when a call failed: one line of JSON of the type tool_execution_failed.
struct FailureDetail {
    std::string key;
    std::variant<std::string, int64_t, uint64_t, bool> value;
};
struct ToolFailure {
    std::string tool, message;
    std::vector<FailureDetail> details;
    std::optional<std::string> suggestion;
    bool denied{};  // somebody didn't want it to run (conversation/refusal.h)
};
std::string failure_json(const ToolFailure& failure);
// The operating system said no (AccessDenied, PermissionDenied): nothing that zelk allows can change that.
bool is_system_denial(const Error& error);
std::string system_denial_json(std::string_view tool, std::string_view path, const Error& error);

// A run that is no more than its action and a function.
std::unique_ptr<ToolRun> make_run(policy::Action action,
                                  std::function<Result<ToolOutput>(const ToolContext&)> run);

}  // namespace zelk::tools
