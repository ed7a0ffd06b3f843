#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "background/crew/roles.h"
#include "base/error.h"
#include "base/files/folder.h"
#include "base/json/json.h"

// Who is in the crew: six characters with a role each, and those that people add, in crew.json. How the
// characters are changed stands in crew/relay.json, the crew's settings. Several processes write both: each
// is read and changed in one go, and what can't be read is never written over.
namespace zelk::background {

struct CrewTeammate {
    std::string id, name;
    std::optional<std::string> workspace{}, instance_id{}, model{};
    std::string status, role, personality;
    bool pinned{};
    uint32_t accent_hex = 0x3b82f6;
    uint64_t avatar_idx{};
    std::string mood = "idle";
    std::vector<std::string> tags{};
    std::string last_message{}, last_time{};
};
std::optional<CrewTeammate> teammate_from_json(json::Value value);

bool is_character(const CrewTeammate& teammate);  // one of the six
RoleKind role_kind(const CrewTeammate& teammate);

// ~/.zelk/crew, or a folder in it. FileNotFound unless `create`.
Result<Folder> crew_folder(std::string_view inside = {}, bool create = true);

// What people chose for the whole crew.
struct CrewChoices {
    std::string project;  // the folder that they work in
    bool talks_first = true, own_words = false;
    uint64_t seen_ms{};  // when somebody last looked at what they said unasked
};

struct CrewFiles {
    std::vector<CrewTeammate> roster;                        // by role; the character first
    std::vector<std::string> lineup;                         // who runs in new relays
    std::vector<std::pair<std::string, std::string>> looks;  // of those that have one of their own, by id
    CrewChoices choices;
    std::string problem;  // a file that can't be read, in a sentence
};
CrewFiles read_crew();
std::vector<CrewTeammate> stored_teammates();  // of crew.json alone, in its order
std::string stored_teammates_problem();        // why that can't be read, in a sentence

// One member of a stored teammate, or of a character's settings: "name", "extra", "model", "look". No value:
// removed. Errors carry a sentence for people.
using CrewFields = std::vector<std::pair<std::string, std::optional<std::string>>>;  // JSON
Result<void> change_teammate(std::string_view id, const CrewFields& fields);
Result<void> change_character(std::string_view id, const CrewFields& fields);
Result<void> save_crew_choice(std::string_view name, std::string_view json);  // "talks_first"
Result<void> save_lineup(const std::vector<std::string>& ids);
// Their id: the one that is wished, or one from the name. One that is taken, or is a name that the crew's own
// files have, gets a number.
Result<std::string> add_teammate(std::string_view name, const CrewFields& fields, std::string id = {});
Result<void> remove_teammate(std::string_view id);

std::string crew_slug(std::string_view name);  // "Design Mate!" is "design-mate"; "bot" where nothing is left
std::string history_name(
    std::string_view id);  // their own file in the crew's folder, never one of the crew's

}  // namespace zelk::background
