/*
 * Builds one line of name=value pairs about a request that the gateway refused.
 * describe_refused_request starts with what fault reads from the error body: the path of the
 * offending value and the kinds that were expected and received. It then walks the request body
 * and adds its size, counts and JSON kinds. The content of prompt entries is told by kind and
 * count, not quoted, and words taken from the error or from a role go through token first.
 */
#include "engine/providers/gateway/diagnostics.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/ascii.h"

namespace zelk::providers {
namespace {

std::string_view kind_word(json::Value value) {
    switch (value.kind()) {
        case json::Kind::boolean: return "bool";
        case json::Kind::number: return "number";
        case json::Kind::string: return "string";
        case json::Kind::array: return "array";
        case json::Kind::object: return "object";
        default: return "null";
    }
}

// What may be shown of a text that could be anyone's words.
std::string token(std::string_view text, bool with_slash = false) {
    // A run of other characters shrinks to one underscore, so "a  b" becomes "a_b". An empty text
    // gives "unknown", which keeps a pair from ending at its equals sign.
    std::string out;
    for (char c : text) {
        if (is_letter_or_digit(c) || std::string_view("-.[]_").contains(c) || (with_slash && c == '/'))
            out += c;
        else if (!out.ends_with('_') && !out.ends_with('/'))
            out += '_';
    }
    return out.empty() ? "unknown" : out;
}

// Joins the steps of an array with dots, so ["prompt",0,"content"] becomes "prompt.0.content". An
// object is followed through its "path", or else its "param".
std::string param_path(json::Value param, int depth = 0) {
    // Bounds the recursion, since the nesting comes from the answer and not from this program.
    if (depth >= 16) return {};
    // An empty string stays empty instead of becoming token's "unknown", so that fault leaves the
    // path pair out.
    if (param.is(json::Kind::string)) return param.text().empty() ? std::string() : token(param.text());
    if (param.is(json::Kind::object))
        return param_path(param["path"] ? param["path"] : param["param"], depth + 1);
    std::string path;
    for (json::Value element : param.items()) {
        std::string step;
        if (auto index = element.integer())
            step = std::to_string(*index);
        else if (element.is(json::Kind::string))
            step = token(element.text());
        else if (element.is(json::Kind::object))
            step = param_path(element, depth + 1);
        else
            step = kind_word(element);
        if (!path.empty()) path += '.';
        path += step;
    }
    return path;
}

// With the marker "expected ", the message "expected string, received undefined" gives "string",
// since the comma ends the word. The result is a view into message and must not outlive it.
std::string_view word_after(std::string_view message, std::string_view marker) {
    size_t at = message.find(marker);
    if (at == message.npos) return {};
    message.remove_prefix(at + marker.size());
    // When nothing but spaces and quotes is left, find_first_not_of returns npos; the min turns
    // that into the full length, which remove_prefix can take.
    message.remove_prefix(std::min(message.find_first_not_of(" \"'`"), message.size()));
    auto end = std::ranges::find_if_not(message, [](char c) { return is_word_byte(c) || c == '-'; });
    return message.substr(0, static_cast<size_t>(end - message.begin()));
}

std::string fault(std::string_view error_body) {
    auto document = json::Document::parse(std::string(error_body));
    json::Value error = document ? document->root()["error"] : json::Value();
    std::string out;
    auto add = [&](std::string_view name, std::string_view value) {
        // The space goes last here because "bytes=" is appended right after this text with no
        // space of its own.
        if (!value.empty()) out.append(name).append("=").append(token(value)).append(" ");
    };
    auto told = [&](const char* name, std::string_view marker) {
        // A field of the error wins; the wording of its message is searched only when that field
        // isn't a string.
        return error[name].string() ? error[name].text() : word_after(error["message"].text(), marker);
    };
    add("path", param_path(error["param"]));
    add("expected", told("expected", "expected "));
    add("received", told("received", "received "));
    return out;
}

}  // namespace

std::string describe_refused_request(std::string_view request_body, std::string_view error_body) {
    std::string out = fault(error_body);
    auto add = [&](std::string_view name, std::string_view value) {
        out.append(" ").append(name).append("=").append(value);
    };
    out += "bytes=" + std::to_string(request_body.size());
    auto document = json::Document::parse(std::string(request_body));
    // A request that doesn't parse still reports the fault and its size, followed by the name of
    // the parse error.
    if (!document) {
        add("parse_error", document.error().name);
        return out;
    }
    json::Value body = document->root();
    if (!body.is(json::Kind::object)) {
        add("root", kind_word(body));
        return out;
    }

    json::Value prompt = body["prompt"];
    if (!prompt.is(json::Kind::array)) {
        add("prompt", prompt ? kind_word(prompt) : "missing");
    } else {
        constexpr size_t kShown = 12;
        add("prompt_count", std::to_string(prompt.size()));
        size_t index = 0;
        for (json::Value entry : prompt.items()) {
            if (index == kShown) break;
            add("prompt." + std::to_string(index++), "");
            // add wrote " prompt.0=" with nothing behind it; dropping the equals sign leaves a
            // bare label in front of that entry's pairs, as in "prompt.0 role=user".
            out.pop_back();
            if (!entry.is(json::Kind::object)) {
                add("entry", kind_word(entry));
                continue;
            }
            json::Value role = entry["role"], content = entry["content"];
            add("role", !role           ? "missing"
                        : role.string() ? token(role.text(), true)
                                        : std::string(kind_word(role)));
            add("content", content ? kind_word(content) : "missing");
            if (content.is(json::Kind::array)) add("parts", std::to_string(content.size()));
        }
        // With 15 entries the first 12 are described, prompt_count says 15 and prompt_omitted says
        // 3.
        if (prompt.size() > kShown) add("prompt_omitted", std::to_string(prompt.size() - kShown));
    }
    if (json::Value tools = body["tools"]) {
        add("tools", kind_word(tools));
        if (tools.is(json::Kind::array)) add("tools_count", std::to_string(tools.size()));
    }
    if (json::Value choice = body["toolChoice"])
        add("toolChoice",
            choice["type"].string() ? token(choice["type"].text(), true) : std::string(kind_word(choice)));
    if (json::Value options = body["providerOptions"]) {
        add("providerOptions", kind_word(options));
        // The number of options is told, but not their names or values.
        if (options.is(json::Kind::object)) add("providerOptions_count", std::to_string(options.size()));
    }
    return out;
}

}  // namespace zelk::providers
