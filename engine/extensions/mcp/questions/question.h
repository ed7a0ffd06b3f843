#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json/json.h"
#include "engine/extensions/mcp/questions/form.h"

namespace zelk::extensions::mcp {

// What a server asks of the person: a form to fill in, or a page to visit.
struct QuestionText {
    std::string message;
    std::string schema;               // a form's, as JSON
    std::string link, host, link_id;  // the host: where the browser will really go
};

// InvalidRequest, UnsupportedMode, LimitExceeded, InvalidUrl, InsecureUrl, and what read_form refuses.
Result<QuestionText> read_question(json::Value params, FormLevel level);
Result<QuestionText> read_question(const std::string& params, FormLevel level);

// Whether this answer may go back: {"action":"accept","content":{…}} or without the content.
// InvalidResponse, UnsupportedAction, LimitExceeded.
Result<void> check_answer(const QuestionText& question, FormLevel level, const std::string& answer);

// Why zelk declined a question itself, for "MCP server '…' asked for input, and zelk declined it: …".
// Empty: nobody needs to be told.
std::string_view words_for_declined(std::string_view error);

}  // namespace zelk::extensions::mcp
