/*
 * Writes the parts of a request body that the wire formats share: image and base64 members, extra
 * fields and the tool list. The JSON writer and the direct appends work on the same string, so
 * their order in the code is the order in the body.
 */
#include "engine/providers/wire/body.h"

#include <algorithm>
#include <unordered_set>

#include "base/json/json.h"
#include "base/text/base64.h"
#include "base/text/cut.h"

namespace zelk::providers::wire {

// The writer puts the key and the opening quote, and the rest is appended past it, giving
// "data:image/png;base64,…" for a PNG. Nothing is escaped here, so the media type must hold no
// quotes or backslashes.
void Body::image_url(std::string_view key, std::string_view media_type, std::string_view bytes) {
    json_.key(key).raw("\"data:");
    text_.append(media_type).append(";base64,");
    append_base64(text_, bytes);
    text_ += '"';
}

void Body::sent_image_url(std::string_view key, std::string_view media_type, std::string_view base64) {
    json_.key(key).raw("\"data:");
    text_.append(media_type).append(";base64,").append(base64) += '"';
}

void Body::base64(std::string_view key, std::string_view bytes) {
    json_.key(key).raw("\"");
    append_base64(text_, bytes);
    text_ += '"';
}

void Body::text_part(std::string_view text, std::string_view type) {
    json_.begin_object().member("type", type).member("text", text).end_object();
}

// With model fields a=1, b=2 and an effort field b=3, the body gets a=1 and then b=3. Writing both
// would repeat a key in the object.
void Body::fields(const BodyOptions& options, const ModelRequest& request) {
    static const std::vector<config::RequestField> kNone;
    const auto& effort = request.effort && options.effort_fields ? *options.effort_fields : kNone;
    for (const config::RequestField& field : options.fields)
        if (std::none_of(effort.begin(), effort.end(),
                         [&](const auto& one) { return one.name == field.name; }))
            json_.key(field.name).raw(field.json);
    for (const config::RequestField& field : effort) json_.key(field.name).raw(field.json);
}

namespace {

constexpr size_t kMaxTools = 256, kMaxSchemas = 1 << 20, kMaxSchemaDepth = 65;

void write_tool(Body& body, const ToolDefinition& tool, ToolShape shape) {
    json::Writer& json = body.json();
    json.begin_object();
    if (shape != ToolShape::messages) json.member("type", "function");
    if (shape == ToolShape::chat) json.key("function").begin_object();
    json.member("name", tool.name);
    // The messages and gemini shapes get a description even when it is empty; the others leave it
    // out.
    if (!tool.description.empty() || shape == ToolShape::messages || shape == ToolShape::gemini)
        json.member("description", cut_end(tool.description, 1024, "... [truncated]"));
    // The schema goes in unparsed, so write_tools must have checked it before.
    json.key(shape == ToolShape::messages ? "input_schema" : "parameters").raw(tool.parameters);
    if (shape == ToolShape::responses) json.member("strict", false);
    if (shape == ToolShape::chat) json.end_object();
    json.end_object();
}

}  // namespace

std::string_view choice_word(const ModelRequest& request, std::string_view required) {
    switch (request.tool_choice) {
        case ModelRequest::ToolChoice::none: return "none";
        case ModelRequest::ToolChoice::required: return required;
        case ModelRequest::ToolChoice::auto_: break;
    }
    return "auto";
}

// A failure can come after the array was begun and leave the body half written, so the caller must
// drop the body on an error.
Result<bool> write_tools(Body& body, const ModelRequest& request, ToolShape shape, bool says_choice) {
    if (request.tool_choice == ModelRequest::ToolChoice::none && !says_choice) return false;
    if (request.tools.empty()) {
        if (request.tool_choice == ModelRequest::ToolChoice::required) return fail("RequiredToolMissing");
        return false;
    }
    if (request.tools.size() > kMaxTools) return fail("TooManyTools");
    std::unordered_set<std::string_view> names;
    size_t schemas = 0;
    body.json().key("tools").begin_array();
    for (const ToolDefinition& tool : request.tools) {
        if (!is_tool_name(tool.name)) return fail("InvalidToolName");
        if (!names.insert(tool.name).second) return fail("InvalidToolSelection");
        // The limit is on the sum over all tools: two schemas of 600,000 bytes fail together,
        // though each alone would pass.
        schemas += tool.parameters.size();
        if (schemas > kMaxSchemas) return fail("InvalidToolSchema");
        TRY(check_object(tool.parameters, kMaxSchemaDepth, "InvalidToolSchema"));
        write_tool(body, tool, shape);
    }
    body.json().end_array();
    return true;
}

// Both flags must be set to hold images back; a call that merely failed still sends them.
bool sends_images(const ToolResult& result) {
    return !result.images.empty() && !(result.failed && result.review_feedback);
}

}  // namespace zelk::providers::wire
