/*
 * Keeps the person's teammates in crew.json and the settings of the built-in characters in
 * relay.json, inside the crew folder. Reading is lenient: a missing or blank file counts as empty,
 * and one that can't be read yields a complaint beside whatever else was found. Changes go through
 * edit, which opens the shared file, lets a callback alter the parsed document and writes the
 * whole text back only if that succeeded. read_crew joins both files into the roster, the lineup
 * and the choices. The slug functions turn names and ids into words fit for ids and file names.
 */
#include "background/crew/teammates.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>

#include "background/crew/words.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/files/shared_file.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/letters.h"

namespace zelk::background {
namespace {

// The two limits on teammates differ: add_teammate refuses once the file has 64 entries, while
// read_crew shows up to 200, characters included, from a file that was filled in some other way.
constexpr std::string_view kCrewFile = "crew.json", kSettingsFile = "relay.json";
constexpr size_t kMostCrewFileBytes = 4 << 20, kMostSlug = 48, kMostTeammates = 64, kMostShown = 200,
                 kMostName = 60;

std::string trimmed(json::Value value) { return std::string(trim_white_space(value.text())); }
// A blank text counts as absent here, whereas or_else keeps it and falls back only where the value
// is no string.
std::optional<std::string> filled(json::Value value) {
    std::string text = trimmed(value);
    return text.empty() ? std::nullopt : std::optional(std::move(text));
}
std::string or_else(json::Value value, std::string_view otherwise) {
    return std::string(value.string().value_or(otherwise));
}

// The teammates in the document, in either of its forms.
json::Value teammates_in(json::Value document) {
    // Either a bare list, `[...]`, or an object that holds it, `{"bots": [...]}`.
    return document.is(json::Kind::array) ? document : document["bots"];
}

// Earlier versions brought five with them. One that nobody has changed is no teammate of the person's.
bool is_old_sample(const CrewTeammate& teammate) {
    struct Sample {
        std::string_view id, name, role, personality;
    };
    constexpr Sample kSamples[] = {
        {"project-mate", "Project mate", "Project Coordinator",
         "Calm, organized teammate who breaks down goals into concrete milestones, tracks blockers, and "
         "hands off focused tasks to other mates using @mentions."},
        {"writing-mate", "Writing mate", "Technical Writer",
         "Sharp, human editor who cuts fluff, tightens product copy, and drafts clear docs, specs, and "
         "release notes."},
        {"design-mate", "Design mate", "Product Designer",
         "Detail-oriented visual designer focused on clean hierarchy, typography, spacing, and crisp "
         "interaction flows."},
        {"research-mate", "Research mate", "Technical Researcher",
         "Curious analyst who digs into codebases, APIs, and architecture tradeoffs, returning concise "
         "findings with clear recommendations."},
        {"qa-mate", "QA mate", "Quality Engineer",
         "Thorough tester who hunts down edge cases, regressions, build failures, and broken states before "
         "anything ships."}};
    // A model or a tag is enough to make it the person's own. Otherwise id, name and role must
    // match to the letter, and the personality apart from white space at its ends.
    return !teammate.model && teammate.tags.empty() &&
           std::ranges::any_of(kSamples, [&](const Sample& sample) {
               return teammate.id == sample.id && teammate.name == sample.name &&
                      teammate.role == sample.role &&
                      trim_white_space(teammate.personality) == sample.personality;
           });
}

CrewTeammate character(json::Value settings, RoleKind kind) {
    const Role& role = role_of(kind);
    const json::Value own = settings["characters"][role.id];
    return {.id = std::string(role.id),
            .name = filled(own["name"]).value_or(std::string(role.name.english)),
            .model = filled(own["model"]),
            .status = "Idle",
            .role = std::string(role.line.english),
            .personality = trimmed(own["extra"]),
            .pinned = kind == RoleKind::maker,
            .accent_hex = role.accent,
            .avatar_idx = static_cast<uint64_t>(kind)};
}

std::string complaint(std::string_view file, const Error& error) {
    return fmt::format("{} can't be read, so it was left alone: {}", file, error_notice(error.name));
}

// Opening can succeed and still give no folder. That becomes FileNotFound, which read takes for an
// empty file rather than a problem.
Result<Folder> state_folder_for(StateUse use) {
    Folder state = TRY(open_state_folder(use));
    if (!state) return fail("FileNotFound");
    return state;
}

// The file itself, where a link leads to it: people keep such files with their others, and the link stays.
struct Place {
    Folder folder;
    std::string name;
};
// Finds the folder and name to work on. If crew.json is a link to `/data/mates.json`, this gives
// the folder `/data` and the name `mates.json`, so a change lands there.
Result<Place> place_of(const Folder& folder, std::string_view name) {
    std::string path = TRY(folder.path());
    path.append("/").append(name);
    if (const auto status = folder.status(name); status && S_ISLNK(status->st_mode))
        path = TRY(real_path(path));
    Folder there = TRY(Folder::open(std::string(parent_path(path))));
    return Place{std::move(there), std::string(file_name(path))};
}

struct ReadFile {
    json::Document document;
    std::string problem;
};
ReadFile read(const Result<Folder>& folder, std::string_view name) {
    const auto place = folder ? place_of(*folder, name) : std::unexpected(folder.error());
    auto text =
        place ? read_file(place->folder, place->name, kMostCrewFileBytes) : std::unexpected(place.error());
    if (!text) {
        // Nothing has been stored yet, which is no complaint. Other errors come back as a problem,
        // with an empty document that callers can go through all the same.
        if (text.error() == "FileNotFound") return {};
        return {{}, complaint(name, text.error())};
    }
    if (trim(*text).empty()) return {};
    auto document = json::Document::parse(*std::move(text));
    if (!document) return {{}, complaint(name, document.error())};
    return {*std::move(document), {}};
}

// The whole of a change, while nobody else writes. `empty`: what a missing file is.
Result<void> edit(const Result<Folder>& folder, std::string_view name, std::string_view empty,
                  const std::function<Result<void>(json::Editor&)>& act) {
    // Keeps an error's own text where it has one, and otherwise adds the general words for its
    // name, so that the caller has something to show.
    auto told = [&](const Error& error) {
        return fail(error.name, error.text.empty() ? error_notice(error.name) : error.text);
    };
    if (!folder) return told(folder.error());
    const auto place = place_of(*folder, name);
    auto file = place ? SharedFile::open(place->folder, place->name, kMostCrewFileBytes)
                      : std::unexpected(place.error());
    if (!file) return fail(file.error().name, complaint(name, file.error()));
    // A blank file starts from `empty` like a missing one: `[]` for crew.json, `{}` for
    // relay.json.
    auto editor =
        json::Editor::open(trim(file->text()).empty() ? std::string(empty) : std::string(file->text()));
    if (!editor) return fail(editor.error().name, complaint(name, editor.error()));
    // A callback may fail halfway through its changes. Returning before the replace leaves the
    // file as it was, since only the editor's copy was altered.
    if (auto done = act(*editor); !done) return told(done.error());
    if (auto written = file->replace(editor->text()); !written) return told(written.error());
    return {};
}

Result<void> edit_teammates(const std::function<Result<void>(json::Editor&, bool is_list)>& act) {
    return edit(state_folder_for(StateUse::write), kCrewFile, "[]", [&](json::Editor& crew) -> Result<void> {
        // A document in neither form, such as an object without `bots`, is refused: writing into
        // it could spoil something that isn't ours.
        if (!teammates_in(crew.root()).is(json::Kind::array))
            return fail("NotATeammateList", "crew.json isn't a teammate list, so it was left alone.");
        return act(crew, crew.root().is(json::Kind::array));
    });
}

// The way to an entry in the form the file has: `[2]` in a bare list, `["bots", 2]` in an object.
// The file keeps its form that way.
std::vector<json::Step> place(bool is_list, size_t index) {
    std::vector<json::Step> path;
    if (!is_list) path.emplace_back("bots");
    path.emplace_back(index);
    return path;
}

// Counts each entry, also those teammate_from_json would reject, so the index fits the file. Only
// the stored id is trimmed; `id` has to come without white space around it. Of several matches the
// first is given.
std::optional<size_t> find(json::Value teammates, std::string_view id) {
    size_t index = 0;
    for (json::Value item : teammates.items()) {
        if (trim_white_space(item["id"].text()) == id) return index;
        ++index;
    }
    return std::nullopt;
}

// Values are JSON text, so a string has to come with its quotes, as json::quoted gives it. A field
// without a value is removed. The first failure ends the work with earlier fields already set in
// the editor, which edit then throws away.
Result<void> set_fields(json::Editor& editor, std::vector<json::Step> path, const CrewFields& fields) {
    for (const auto& [name, value] : fields) {
        path.emplace_back(name);
        if (value)
            TRY(editor.set(json::Path(path), *value));
        else
            editor.remove(json::Path(path));
        path.pop_back();
    }
    return {};
}

// Files of the crew's folder that are no teammate's.
bool is_own_name(std::string_view slug) {
    // `relay` would give relay.json, the settings file itself. add_teammate and history_name both
    // steer clear of these words.
    return is_one_of(slug, {"relay", "conversation", "relays", "talk"});
}

}  // namespace

std::optional<CrewTeammate> teammate_from_json(json::Value value) {
    CrewTeammate mate{.id = trimmed(value["id"]),
                      .name = {},
                      .workspace = filled(value["workspace"]),
                      .instance_id = filled(value["instance_id"]),
                      .model = filled(value["model"]),
                      .status = {},
                      .role = or_else(value["role"], "Coworker"),
                      .personality = or_else(value["personality"], "")};
    // The id is the one thing an entry can't do without; the other fields have a default or stay
    // empty.
    if (mate.id.empty()) return std::nullopt;
    // A name that is a string but blank stays blank here. read_crew puts the id in its place.
    mate.name = value["name"].string() ? trimmed(value["name"]) : mate.id;
    mate.status = filled(value["status"]).value_or(mate.instance_id ? "Hosted" : "Idle");
    mate.pinned = value["pinned"].boolean().value_or(false);
    if (auto accent = value["accent_hex"].unsigned_()) mate.accent_hex = static_cast<uint32_t>(*accent);
    // Brings the index into 0 to 19, so 23 becomes 3. role_kind picks the role from it where the
    // id names none.
    mate.avatar_idx = value["avatar_idx"].unsigned_().value_or(0) % 20;
    if (std::string_view mood = value["mood"].text(); !mood.empty()) mate.mood = mood;
    for (json::Value tag : value["tags"].items())
        if (tag.string()) mate.tags.emplace_back(tag.text());
    mate.last_message = or_else(value["last_message"], "");
    mate.last_time = or_else(value["last_time"], "");
    return mate;
}

// An id of `crew:` and a known role word decides. With an unknown word, or without that start, the
// avatar does, so that each teammate has some role.
RoleKind role_kind(const CrewTeammate& teammate) {
    constexpr std::string_view kStart = "crew:";
    if (teammate.id.starts_with(kStart))
        if (auto kind = parse_role_word(std::string_view(teammate.id).substr(kStart.size()))) return *kind;
    return RoleKind(teammate.avatar_idx % kRoles);
}

// A stored teammate can share a character's role, but only the character has the role's own id.
bool is_character(const CrewTeammate& teammate) { return role_of(role_kind(teammate)).id == teammate.id; }

// With `create` the folders are made where they are missing and opened with repair_private.
// Without it nothing is made, so a missing folder has to be expected as an error. An empty
// `inside` means the crew folder itself.
Result<Folder> crew_folder(std::string_view inside, bool create) {
    const auto mode = create ? Folder::Mode::repair_private : Folder::Mode::any;
    const Folder state = TRY(state_folder_for(create ? StateUse::write : StateUse::read));
    Folder crew = TRY(state.folder("crew", mode, create));
    if (inside.empty()) return crew;
    return crew.folder(inside, mode, create);
}

// The entries as they stand in crew.json: old samples and repeated ids are included, the
// characters aren't. Those that read_crew would show are another list.
std::vector<CrewTeammate> stored_teammates() {
    std::vector<CrewTeammate> teammates;
    const ReadFile crew = read(state_folder_for(StateUse::read), kCrewFile);
    for (json::Value item : teammates_in(crew.document.root()).items())
        if (auto teammate = teammate_from_json(item)) teammates.push_back(*std::move(teammate));
    return teammates;
}

std::string stored_teammates_problem() { return read(state_folder_for(StateUse::read), kCrewFile).problem; }

CrewFiles read_crew() {
    const ReadFile crew = read(state_folder_for(StateUse::read), kCrewFile);
    const ReadFile settings = read(crew_folder({}, false), kSettingsFile);
    // One problem is reported at most, and that of crew.json goes first.
    CrewFiles files{.problem = crew.problem.empty() ? settings.problem : crew.problem};
    // The characters go in before the stored teammates. An entry that uses a character's id is
    // then dropped as a repeat, as is the second of two entries with one id.
    for (size_t kind = 0; kind < kRoles; ++kind)
        files.roster.push_back(character(settings.document.root(), RoleKind(kind)));
    for (json::Value item : teammates_in(crew.document.root()).items())
        if (auto teammate = teammate_from_json(item);
            teammate && !is_old_sample(*teammate) && files.roster.size() < kMostShown &&
            !contains(files.roster, teammate->id, &CrewTeammate::id))
            files.roster.push_back(*std::move(teammate));
    for (CrewTeammate& teammate : files.roster) {  // whatever stands in the file: a page has a line for it
        teammate.name = clip_line(teammate.name, kMostName);
        if (teammate.name.empty()) teammate.name = clip_line(teammate.id, kMostName);
    }
    // Stable, so within a role the character stays ahead of the stored teammates, and those keep
    // the order of the file.
    std::ranges::stable_sort(files.roster, {}, role_kind);
    // Ids that are no longer in the roster are passed over. If none is left, the four roles below
    // make up the lineup.
    for (json::Value id : settings.document["lineup"].items())
        if (id.string() && contains(files.roster, id.text(), &CrewTeammate::id))
            files.lineup.emplace_back(id.text());
    if (files.lineup.empty())
        for (RoleKind kind : {RoleKind::scout, RoleKind::maker, RoleKind::critic, RoleKind::tester})
            files.lineup.emplace_back(role_of(kind).id);
    for (const json::Member& member : settings.document["characters"].members())
        if (std::string_view look = member.value["look"].text(); !look.empty())
            files.looks.emplace_back(member.key, look);
    const json::Value root = settings.document.root();
    // What stands here when relay.json lacks a choice: no project, talks first, no words of one's
    // own, nothing seen.
    files.choices = {.project = std::string(root["project"].text()),
                     .talks_first = root["talks_first"].boolean().value_or(true),
                     .own_words = root["own_words"].boolean().value_or(false),
                     .seen_ms = root["seen_ms"].unsigned_().value_or(0)};
    return files;
}

Result<void> change_teammate(std::string_view id, const CrewFields& fields) {
    return edit_teammates([&](json::Editor& crew, bool is_list) -> Result<void> {
        // Looked up inside the edit, so the index belongs to the very document that is changed.
        // Where an id comes twice, only the first entry changes.
        const auto index = find(teammates_in(crew.root()), id);
        if (!index) return fail("UnknownMate", "No Crew mate matches that id or name");
        return set_fields(crew, place(is_list, *index), fields);
    });
}

Result<void> change_character(std::string_view id, const CrewFields& fields) {
    // Writes below `characters` and the id, where character() looks for them. The id isn't
    // compared with the known roles here.
    return edit(crew_folder(), kSettingsFile, "{}",
                [&](json::Editor& settings) { return set_fields(settings, {"characters", id}, fields); });
}

// `json` is the value as JSON text and `name` a key at the top of relay.json, such as the
// `project` or `talks_first` that read_crew looks for.
Result<void> save_crew_choice(std::string_view name, std::string_view json) {
    return edit(crew_folder(), kSettingsFile, "{}", [&](json::Editor& settings) -> Result<void> {
        TRY(settings.set({name}, json));
        return {};
    });
}

// The ids are stored unchecked, as read_crew leaves out unknown ones. An empty list reads back as
// the default lineup, not as nobody.
Result<void> save_lineup(const std::vector<std::string>& ids) {
    std::string list;
    json::Writer out(list);
    out.begin_array();
    for (const std::string& id : ids) out.value(id);
    out.end_array();
    return save_crew_choice("lineup", list);
}

// Returns the id that was given in the end. A passed `id` is used as it stands; without one it is
// made from the name.
Result<std::string> add_teammate(std::string_view name, const CrewFields& fields, std::string id) {
    const std::string slug = id.empty() ? crew_slug(name) : id;
    const auto add = [&](json::Editor& crew, bool is_list) -> Result<void> {
        const json::Value teammates = teammates_in(crew.root());
        if (teammates.size() >= kMostTeammates)
            return fail("TooMany", "Too many Crew mates; remove one first");
        id = slug;
        // Tries `ada`, then `ada-2`, `ada-3` and so on until one is free; `relay` always becomes
        // at least `relay-2`. As this happens inside the edit, the free id is looked for in the
        // same document that receives it.
        for (int n = 2; is_own_name(id) || find(teammates, id); ++n) id = fmt::format("{}-{}", slug, n);
        // The index is one past the last entry, so the empty object set there is appended. It has
        // to exist before set_fields fills it.
        std::vector<json::Step> path = place(is_list, teammates.size());
        TRY(crew.set(json::Path(path), "{}"));
        // The id and name go first, so a field of the same name in `fields` is set after them and
        // wins.
        CrewFields all{{"id", json::quoted(id)}, {"name", json::quoted(trim(name))}};
        all.insert(all.end(), fields.begin(), fields.end());
        return set_fields(crew, std::move(path), all);
    };
    TRY(edit_teammates(add));
    return id;
}

Result<void> remove_teammate(std::string_view id) {
    return edit_teammates([&](json::Editor& crew, bool is_list) -> Result<void> {
        const auto index = find(teammates_in(crew.root()), id);
        if (!index) return fail("UnknownMate", "No Crew mate matches that id or name");
        // Removes each entry with this id, not just the first. It searches anew every time,
        // because a removal shifts the entries behind it.
        for (auto next = index; next; next = find(teammates_in(crew.root()), id)) {
            const std::vector<json::Step> path = place(is_list, *next);
            crew.remove(json::Path(path));
        }
        return {};
    });
}

// Letters and digits stay, in lower case. A run of spaces, dashes and underscores becomes one
// dash, and other characters vanish: `Dr. Who_2` gives `dr-who-2`. Different names can meet in one
// slug, as `A.B` and `AB` do, which is why add_teammate numbers them.
std::string crew_slug(std::string_view name) {
    std::string slug;
    for (char c : lower_ascii(name)) {
        // Stops at 48 characters. If the cut falls right behind a dash, the loop below takes that
        // off, too.
        if (slug.size() == kMostSlug) break;
        if (is_letter_or_digit(c))
            slug += c;
        else if ((c == '-' || c == '_' || is_white_space(static_cast<unsigned char>(c))) && !slug.empty() &&
                 slug.back() != '-')
            slug += '-';
    }
    while (slug.ends_with('-')) slug.pop_back();
    // A name with nothing usable in it, such as `!!!`, still needs an id.
    return slug.empty() ? "bot" : slug;
}

// The id is made a slug again, since it may hold characters that don't belong in a file name:
// `crew:maker` gives `crewmaker.json`. One of the folder's own words gets a prefix, so `relay`
// gives `mate-relay.json`.
std::string history_name(std::string_view id) {
    const std::string slug = crew_slug(id);
    return (is_own_name(slug) ? "mate-" + slug : slug) + ".json";
}

}  // namespace zelk::background
