#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/writer.h"
#include "engine/config/connections.h"
#include "engine/providers/provider.h"
#include "engine/providers/wire/conversation.h"

// What the bodies of all wire formats have in common.
namespace zelk::providers::wire {

// How a declared connection wants its bodies.
struct BodyOptions {
    ProviderRef route;
    std::vector<config::RequestField> fields;                        // of the model
    std::optional<std::vector<config::RequestField>> effort_fields;  // none: the effort is not described
    bool has_efforts{};                                              // the model has levels to choose from
    bool send_tool_choice{}, max_completion_tokens{};
};

// A body that is being written. Writes straight into its text: images pass through no other buffer.
class Body {
public:
    explicit Body(size_t expected_bytes) { text_.reserve(expected_bytes); }
    Body(const Body&) = delete;
    Body& operator=(const Body&) = delete;

    json::Writer& json() { return json_; }
    std::string& text() { return text_; }

    // Members whose value is a string: a data URL, or the base64 text alone.
    void image_url(std::string_view key, std::string_view media_type, std::string_view bytes);
    void sent_image_url(std::string_view key, std::string_view media_type, std::string_view base64);
    void base64(std::string_view key, std::string_view bytes);

    // {"type":TYPE,"text":…}
    void text_part(std::string_view text, std::string_view type = "text");

    // The model's own fields, those of the effort in place of their namesakes.
    void fields(const BodyOptions& options, const ModelRequest& request);

private:
    std::string text_;
    json::Writer json_{text_};
};

// The tools on offer as the formats list them. All names once and fit for every provider, all schemas
// objects; nothing at all when there are none. RequiredToolMissing when one must be called. `says_choice`:
// the body has a member for the choice. Without it, tools that may not be called stay away; with it they are
// there, as some providers refuse a conversation with calls of tools that they aren't told of.
enum class ToolShape { responses, chat, messages, gemini };
Result<bool> write_tools(Body& body, const ModelRequest& request, ToolShape shape,
                         bool says_choice = true);  // whether there are any
std::string_view choice_word(const ModelRequest& request, std::string_view required = "required");

// Images of a refused call are not sent.
bool sends_images(const ToolResult& result);

}  // namespace zelk::providers::wire
