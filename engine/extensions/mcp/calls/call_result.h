#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"
#include "engine/extensions/mcp/catalog/catalog.h"
#include "engine/extensions/mcp/values.h"

// What a model, or a shell command, reads of a call. A server's answer is a stranger's text of any size: this
// is the one place that checks, bounds and words it.
namespace zelk::extensions::mcp {

struct CallText {
    enum class Kind : uint8_t { ok, tool_error, failed, too_large } kind{};
    std::string text;
    struct Image {
        std::string type, data;  // the second in base64
    };
    std::vector<Image> images;  // that the model can be shown
};

struct CallWording {
    std::string server, tool;  // as the server calls it
    size_t most_bytes = 8 << 20;
    bool as_record =
        true;  // JSON that names the server, with images beside it; else plain text, whole or not at all
    SignInHint sign_in = SignInHint::command;
    std::string sign_in_reason;
};

// Cancelled, when the caller gave up; all else becomes a text.
Result<CallText> render_call(const CallOutcome& outcome, const CallWording& wording);

}  // namespace zelk::extensions::mcp
