#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/json/writer.h"

namespace zelk::conversation {

// What a yes to a request allows, in the engine's words: all of it, part by part, in the order in which it is
// to be read. A client gets the same parts as the terminal.
struct AskedPart {
    enum class Kind : uint8_t {
        subject,    // a tool or a file
        shell,      // which one reads what follows
        command,    // for it
        screen,     // what stands where something will be typed
        words,      // that will be said or typed
        arguments,  // of a tool, as JSON
        change,     // of a file: rows that begin with "+", "-", " ", or "@" for a remark
        remark      // on the others
    } kind{};
    std::string text;  // safe to show, with its line feeds and tabs
    bool operator==(const AskedPart&) const = default;
};
using AskedParts = std::vector<AskedPart>;

// Who allows a change of a file needn't have read it to its end, but anything else.
bool must_be_read(const AskedParts& parts);

std::string text_of(const AskedParts& parts);

void write_asked_parts(json::Writer& out, const AskedParts& parts);
AskedParts read_asked_parts(json::Value array);

}  // namespace zelk::conversation
