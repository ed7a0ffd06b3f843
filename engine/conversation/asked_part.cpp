/*
 * Carries the parts of a question to a client as JSON and back through one shared table of words,
 * joins them as plain text, and tells whether they must be read before a yes.
 */
#include "engine/conversation/asked_part.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/enum_words.h"

namespace zelk::conversation {
namespace {

using Part = AskedPart::Kind;

constexpr auto kPartWords = enum_words<Part>({{Part::subject, "subject"},
                                              {Part::shell, "shell"},
                                              {Part::command, "command"},
                                              {Part::screen, "screen"},
                                              {Part::words, "words"},
                                              {Part::arguments, "arguments"},
                                              {Part::change, "change"},
                                              {Part::remark, "remark"}});

}  // namespace

// False only for a list with a change and no command; an empty list gives true.
bool must_be_read(const AskedParts& parts) {
    // Beside a command stand changes that decide about what it does.
    return contains(parts, Part::command, &AskedPart::kind) ||
           !contains(parts, Part::change, &AskedPart::kind);
}

std::string text_of(const AskedParts& parts) {
    std::string all;
    // The line feed goes in only once there is text, so empty parts at the start leave no blank
    // line.
    for (const AskedPart& part : parts) all.append(all.empty() ? "" : "\n").append(part.text);
    return all;
}

void write_asked_parts(json::Writer& out, const AskedParts& parts) {
    out.begin_array();
    for (const AskedPart& part : parts)
        out.begin_object().member("kind", kPartWords[part.kind]).member("text", part.text).end_object();
    out.end_array();
}

AskedParts read_asked_parts(json::Value array) {
    AskedParts parts;
    // A kind that the table lacks becomes a remark and keeps its text, so it never passes for a
    // change in must_be_read.
    for (json::Value part : array.items())
        parts.push_back(
            {kPartWords.find(part["kind"].text()).value_or(Part::remark), std::string(part["text"].text())});
    return parts;
}

}  // namespace zelk::conversation
