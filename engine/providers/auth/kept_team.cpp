/*
 * Keeps the id and slug of a team in a small JSON file in the state folder. Reading and writing
 * apply the same name check, and neither reports failure to the caller: trouble is traced, and a
 * reader gets empty names.
 */
#include "engine/providers/auth/kept_team.h"

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/plain_name.h"
#include "base/trace/trace.h"

namespace zelk::providers {
namespace {

constexpr std::string_view kTeamFile = "brantel-team.json";

Result<KeptTeam> read_team(const Folder& state) {
    std::string text = TRY(read_file(state, kTeamFile, 1024, true));
    auto document = json::Document::parse(std::move(text));
    if (!document || !document->root().is(json::Kind::object)) return fail("InvalidKeptTeam");
    KeptTeam team;
    for (auto [name, into] : {std::pair("team_id", &team.id), std::pair("team_slug", &team.slug)}) {
        json::Value value = (*document)[name];
        // An absent name stays empty, but one bad name discards the whole file, the good one
        // included.
        if (value && !is_team_name(value.text())) return fail("InvalidKeptTeam");
        *into = value.text();
    }
    return team;
}

}  // namespace

KeptTeam read_kept_team() {
    auto state = open_state_folder(StateUse::read);
    // No state folder yet is an ordinary case and isn't traced.
    if (state && !*state) return {};
    auto team = state ? read_team(*state) : std::unexpected(std::move(state).error());
    if (team) return *std::move(team);
    if (team.error() != "FileNotFound") trace("auth", "{}: {}", kTeamFile, team.error().name);
    return {};
}

void write_kept_team(const Folder& state, const KeptTeam& team) {
    std::string text;
    json::Writer writer(text);
    writer.begin_object();
    // A bad name is left out while the other is still written.
    if (is_team_name(team.id)) writer.member("team_id", team.id);
    if (is_team_name(team.slug)) writer.member("team_slug", team.slug);
    writer.end_object();
    // "{}" is what the writer leaves when neither name passed.
    const bool known = text != "{}";
    auto done = known ? replace_file(state, kTeamFile, text + '\n') : state.remove_file(kTeamFile);
    // Removing a file that was never there counts as done.
    if (!done && done.error() != "FileNotFound") trace("auth", "{}: {}", kTeamFile, done.error().name);
}

bool is_team_name(std::string_view text) { return is_plain_name(text, 128); }

}  // namespace zelk::providers
