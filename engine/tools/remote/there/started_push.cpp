/*
 * Stores one started push in the state folder as a single text, generation first, then the paths,
 * each ended by a NUL, which no path can contain. Loading gives nothing if the first part isn't 32
 * hex digits.
 */
#include "engine/tools/remote/there/started_push.h"

#include "base/files/file.h"
#include "base/text/cut.h"
#include "base/text/hex.h"

namespace zelk::tools::remote {
namespace {

constexpr std::string_view kStartedPush = "push.started";

}  // namespace

Result<void> note_started_push(const Folder& state, const StartedPush& push) {
    return replace_file(state, kStartedPush, push.generation + '\0' + nul_terminated(push.paths));
}

std::optional<StartedPush> load_started_push(const Folder& state) {
    const auto text = read_state_file(state, kStartedPush, kMostManifest);
    if (!text || !*text) return std::nullopt;
    StartedPush push;
    // "G\0a\0b\0" splits into G, a, b and an empty part, which is skipped.
    for (const std::string_view part : split(**text, '\0')) {
        if (push.generation.empty())
            push.generation = part;
        else if (!part.empty())
            push.paths.emplace_back(part);
    }
    if (!is_hex(push.generation, 32)) return std::nullopt;
    return push;
}

void forget_started_push(const Folder& state) { (void)state.remove_file(kStartedPush); }

}  // namespace zelk::tools::remote
