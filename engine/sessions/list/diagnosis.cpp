/*
 * Picks a sentence by the error's name, and the order of the tests matters: Corrupt with a text of
 * its own leads to the doctor command, without one it falls through to the recover command.
 */
#include "engine/sessions/list/diagnosis.h"

namespace zelk::sessions {

std::string unopenable_text(std::string_view id, const Error& error) {
    const std::string session = "session " + std::string(id);
    // True if the error has any of the names given.
    auto is = [&](auto... names) { return ((error == std::string_view(names)) || ...); };
    if (is("LastSessionDamaged")) return error.text;
    if (is("UnsupportedVersion", "UnsupportedSessionFormat", "UnsupportedSessionSchema"))
        return session + " uses an unsupported session version";
    if (is("DurablePathUnsafe") && !error.text.empty())
        return session + " can't be read safely: " + error.text;
    // Of Io errors only InputOutput is explained here; others end in the empty text.
    const std::string why = is("Corrupt") ? error.text
                            : is("Io") && error.text == "InputOutput"
                                ? "log.jsonl can't be read (" + error.text + ")"
                                : "";
    if (!why.empty()) return session + " can't be read: " + why + "; run `zelk doctor sessions`";
    if (is("Corrupt", "BadBody", "InvalidSessionFormat", "InvalidConversationFrame"))
        return session + " is corrupt; run `zelk session recover " + std::string(id) + "`";
    return {};
}

}  // namespace zelk::sessions
