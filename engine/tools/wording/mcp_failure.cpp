/*
 * Reduces the output of a failed server tool call to one short line. mcp_failure takes the text
 * through stages that each fall back to what they were given: the frame of a saved result is
 * removed, the message is looked up in JSON, and the data behind a protocol error is cut off. A
 * message with the code -32602 goes to rejected_arguments, which tries two formats of validation
 * report and settles for a general sentence. What remains is redacted, flattened and shortened.
 */
#include "engine/tools/wording/mcp_failure.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/redaction/secrets.h"
#include "base/text/replace_all.h"
#include "base/text/utf8.h"

namespace zelk::tools {
namespace {

constexpr size_t kMostBytes = 256, kMostFaults = 3;
constexpr std::string_view kProtocolError = "MCP protocol error ";
constexpr std::string_view kInvalidArguments = "MCP protocol error -32602: ";

// What stands in the frame of a result that is saved elsewhere.
std::string_view without_frame(std::string_view text) {
    // The opening has two pieces because further attributes may stand between them. The first end
    // of the tag is paired with the last closing tag, so a closing tag inside the body stays part
    // of it.
    constexpr std::string_view kOpening = "<tool_result_preview handle=\"", kOpened = "\">\n",
                               kClosing = "\n</tool_result_preview>\n<tool_result_handle>";
    if (!text.starts_with(kOpening)) return text;
    const size_t opened = text.find(kOpened), closing = text.rfind(kClosing);
    // A closing tag that starts before the opening ends would make the length below wrap round, so
    // such text is returned as it is.
    if (opened == text.npos || closing == text.npos || closing < opened + kOpened.size()) return text;
    return text.substr(opened + kOpened.size(), closing - opened - kOpened.size());
}

std::string server_words(std::string_view body) {
    json::Document document;
    if (!document.read(body)) return std::string(body);
    const json::Value root = document.root(), result = root["result"] ? root["result"] : root["error"];
    // The first item with text wins, so a leading image is passed over; after the items comes
    // message, then the whole body.
    for (json::Value item : result["content"].items())
        if (!item["text"].text().empty()) return std::string(item["text"].text());
    const std::string_view message = result["message"].text();
    return std::string(message.empty() ? body : message);
}

// An error of the protocol without the data that the server sent along, which may have been cut.
std::string_view without_data(std::string_view text) {
    constexpr std::string_view kData = "; data=", kCut = "\n... [tool result truncated for ";
    if (!text.starts_with(kProtocolError)) return text;
    size_t end = text.size();
    // The notice of a cut counts just as the very last line, so a message that quotes such a
    // notice further up is not shortened there.
    if (const size_t cut = text.rfind(kCut);
        cut != text.npos && text.ends_with(" bytes]\n") && text.find('\n', cut + 1) == text.size() - 1)
        end = cut;
    size_t looks = 8;  // a server may write it as often as it likes
    for (size_t at = 0; looks-- > 0 && (at = text.find(kData, at)) != text.npos && at + kData.size() <= end;
         ++at) {
        const std::string_view data = text.substr(at + kData.size(), end - at - kData.size());
        json::Document document;
        // Data goes when it reads as JSON or when its fault lies at its very end, which is how
        // JSON cut short looks: "[1,2" has four bytes and breaks off at 4. "not json" is neither,
        // so the search moves on to the next "; data=".
        if (document.read(data) || json::fault_at(data) == data.size()) return text.substr(0, at);
    }
    return text;
}

std::string with_article(std::string_view type) {
    // Types outside both lists stay bare, so a list such as ["null", "string"] passes through
    // unchanged.
    std::string phrase(type);
    if (is_one_of(type, {"string", "number", "boolean"})) phrase.insert(0, "a ");
    if (is_one_of(type, {"integer", "array", "object"})) phrase.insert(0, "an ");
    return phrase;
}

std::string mismatch(std::string_view received, std::string_view wanted) {
    return " is " + with_article(received) + ", the schema wants " + with_article(wanted);
}

// What `text` has between the first `opening` and the `closing` behind it.
std::string_view between(std::string_view text, std::string_view opening, char closing) {
    const size_t start = text.find(opening);
    if (start == text.npos) return {};
    text.remove_prefix(start + opening.size());
    const size_t end = text.find(closing);
    return end == text.npos ? std::string_view() : text.substr(0, end);
}

// `validating /properties/limit: type: 5 has type "integer", want "string"`, a line for each.
std::vector<std::string> faults_by_line(std::string_view body) {
    constexpr std::string_view kStart = "validating /properties/", kWant = ", want ", kLevel = "/properties/";
    std::vector<std::string> faults;
    // Collects up to four faults, one more than kMostFaults, so that rejected_arguments can tell
    // that there are too many to show.
    for (size_t at = 0; (at = body.find(kStart, at)) != body.npos && faults.size() <= kMostFaults;) {
        at += kStart.size();
        const std::string_view line = body.substr(at, body.find('\n', at) - at);
        const size_t colon = line.find(": ");
        if (colon == line.npos) continue;
        const std::string_view rest = line.substr(colon), received = between(rest, "has type \"", '"');
        const size_t want = rest.find(kWant);
        if (received.empty() || want == rest.npos) continue;
        std::string_view wanted = rest.substr(want + kWant.size());
        wanted.remove_prefix(std::min(wanted.find_first_not_of(" \t"), wanted.size()));
        // The wanted type may be a quoted name, a bracketed list or a bare word. A list without
        // its closing bracket becomes an empty view, as npos + 1 is 0, and is then skipped below.
        if (wanted.starts_with('"'))
            wanted = between(wanted, "\"", '"');
        else if (wanted.starts_with('['))
            wanted = wanted.substr(0, wanted.find(']') + 1);
        else
            wanted = wanted.substr(0, wanted.find_first_of("\t\r ,;"));
        if (wanted.empty()) continue;
        std::string path(line.substr(0, colon));
        replace_all(path, kLevel, ".");
        faults.push_back(path + mismatch(received, wanted));
    }
    return faults;
}

// [{"expected":"string","received":"number","path":["items",0,"name"]}, …] somewhere in the message.
std::vector<std::string> faults_in_list(std::string_view body) {
    std::vector<std::string> faults;
    const size_t first = body.find('['), last = body.rfind(']');
    json::Document list;
    if (first == body.npos || last == body.npos || last < first ||
        !list.read(body.substr(first, last + 1 - first)))
        return faults;
    for (json::Value issue : list.root().items()) {
        const std::string_view expected = issue["expected"].text(), received = issue["received"].text();
        if (expected.empty()) continue;
        std::string path;
        for (json::Value step : issue["path"].items()) {
            // The path ["items", 0, "name"] becomes "items[0].name": an index attaches directly,
            // and a name gets a dot unless it comes first.
            if (auto index = step.integer())
                path += fmt::format("[{}]", *index);
            else if (auto name = step.string())
                path.append(path.empty() ? "" : ".").append(*name);
        }
        if (path.empty()) path = "the arguments object";
        faults.push_back(
            path + (received.empty() ? " must be " + with_article(expected) : mismatch(received, expected)));
        if (faults.size() > kMostFaults) break;
    }
    return faults;
}

std::string rejected_arguments(std::string_view body) {
    std::vector<std::string> faults = faults_by_line(body);
    if (faults.empty()) faults = faults_in_list(body);
    if (faults.empty()) return "the server rejected the call's parameters (-32602)";
    // The fourth fault gives way to "and more", which leaves three in the sentence.
    if (faults.size() > kMostFaults) faults.back() = "and more";
    return "arguments rejected: " + join(faults, "; ");
}

}  // namespace

std::string mcp_failure(std::string_view output) {
    const std::string words = server_words(without_frame(output));
    // message is a view into words, so words has to stay alive and unchanged until text is built.
    const std::string_view message = without_data(words);
    const std::string text = message.starts_with(kInvalidArguments)
                                 ? rejected_arguments(message.substr(kInvalidArguments.size()))
                                 : std::string(message);
    // The prefix bounds the work for a huge output. Redaction comes before the cut to kMostBytes,
    // so that it does not get text which that limit has already split.
    return cut_end(collapse_white_space(redact_secrets(utf8_prefix(text, 4096))), kMostBytes);
}

}  // namespace zelk::tools
