/*
 * Takes a person's changes to the crew, puts edits into the window's CrewMemory so that they show
 * at once, and queues the write through save_crew. A teammate who is added or removed changes the
 * roster later, when reload_crew has read the files again. That reading replaces crew.files as a
 * whole, so pointers into the roster end there. What is typed in the editor is compared and saved
 * when it closes. From the same memory, refresh_focused_teammate and turn_stage work out who is
 * addressed and who stands in the light.
 */
#include "app/crew/crew_files.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/crew/relay_run.h"
#include "background/crew/words.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"

namespace zelk::app {
namespace {

using background::CrewFields, background::CrewTeammate, background::RoleKind;

// Points into the roster itself, so that callers can change the teammate in place. Null when no
// editor is open, or when the focused id is no longer in the roster.
CrewTeammate* edited(CrewMemory& crew) {
    const auto found = std::ranges::find(crew.files.roster, crew.focused, &CrewTeammate::id);
    return crew.editing && found != crew.files.roster.end() ? &*found : nullptr;
}

std::string text_of(const ui::Entity<ui::TextInput>& input) {
    return std::string(trim_white_space(input->text()));
}

// Characters and other teammates are saved by different calls, so edits that may concern either
// kind go through here.
Result<void> change(const CrewTeammate& teammate, const CrewFields& fields) {
    return is_character(teammate) ? background::change_character(teammate.id, fields)
                                  : background::change_teammate(teammate.id, fields);
}

// What the editor's fields change, shown at once. None: nothing.
CrewFields take_typed(const CrewMemory& crew, CrewTeammate& teammate) {
    // The name is trimmed, then cut to 40 characters. A name left empty means the old one stays.
    std::string name = background::clip_chars(text_of(crew.name), 40);
    const std::string role = text_of(crew.role), extra = text_of(crew.extra);
    if (name.empty()) name = teammate.name;
    // A character's role can't be edited, so whatever stands in that field counts as unchanged.
    const bool character = is_character(teammate), same_role = character || role == teammate.role;
    if (name == teammate.name && same_role && extra == teammate.personality) return {};
    // A character who bears its role's own English name is saved with an empty name; the memory
    // still gets the name as typed.
    const bool own_name = !character || name != role_of(role_kind(teammate)).name.english;
    CrewFields fields{{"name", json::quoted(own_name ? name : "")}};
    if (!character) fields.emplace_back("role", json::quoted(role));
    fields.emplace_back(character ? "extra" : "personality", json::quoted(extra));
    // The memory takes over the values after the comparison, so a second call with the same text
    // finds nothing to save.
    teammate.name = name;
    teammate.personality = extra;
    if (!character) teammate.role = role;
    return fields;
}

// The model as JSON text. An empty choice is written as an empty string for a character, but as
// null for another teammate.
std::optional<std::string> quoted_model(const CrewTeammate& teammate, const std::string& model) {
    if (model.empty()) return is_character(teammate) ? "\"\"" : "null";
    return json::quoted(model);
}

}  // namespace

// The pointer leads into the roster and holds until that is changed or read again.
const CrewTeammate* CrewMemory::teammate(std::string_view id) const {
    const auto found = std::ranges::find(files.roster, id, &CrewTeammate::id);
    return found == files.roster.end() ? nullptr : &*found;
}

// Looks through the newest 100 messages directly, then turns to the index in `places`. With 250
// messages, the loop checks places 249 down to 150 and leaves the rest to the index.
const background::CrewMessage* CrewMemory::message(std::string_view id) const {
    constexpr size_t kLast = 100;  // mostly it is on the page
    const auto& all = conversation.messages;
    if (id.empty()) return nullptr;
    for (size_t i = all.size(); i-- > 0 && all.size() - i <= kLast;)
        if (all[i].id == id) return &all[i];
    // The index goes on from where it last ended, so after ten new messages just those ten are
    // added. A later message with the same id overwrites the earlier place, which makes the newest
    // one win.
    for (; placed < all.size(); ++placed) places[all[placed].id] = placed;
    const auto found = places.find(std::string(id));
    return found == places.end() ? nullptr : &all[found->second];
}

// The index holds places in the old conversation, so it has to go with the swap; else message()
// would hand out wrong entries.
void CrewMemory::replace_conversation(background::CrewConversation& other) {
    std::swap(conversation, other);
    places.clear();
    placed = 0;
}

// The work gets no window, since it runs from the queue. It returns a function for the window if
// it failed, and an empty one if there is nothing to tell.
void save_crew(MainWindow& window, Cx& cx, std::function<Result<void>()> work, Phrase complaint) {
    crew_of(window).queue.add(cx, [work = std::move(work), complaint]() -> CrewFileQueue::Then {
        const Result<void> done = work();
        if (done) return {};
        return [complaint, why = translated_notice(done.error())](MainWindow& in, Cx& now) {
            crew_of(in).error = translate(complaint, {{"error", why}});
            now.notify();
        };
    });
}

void reload_crew(MainWindow& window, Cx& cx, CrewFileQueue::Then then) {
    crew_of(window).queue.add(cx, [then = std::move(then)]() -> CrewFileQueue::Then {
        return [then, files = background::read_crew()](MainWindow& in, Cx& now) {
            CrewMemory& crew = crew_of(in);
            // Copied before crew.files is replaced below, which would take this window's project
            // with it.
            const std::string project = crew.files.choices.project;
            // True for the first reading in this window alone: then the project comes from the
            // files.
            const bool first = !std::exchange(crew.loaded, true);
            crew.files = files;
            if (!first) crew.files.choices.project = project;  // this window's own
            // Set only when there is a problem, so that the complaint of a save that failed just
            // before isn't wiped out.
            if (!files.problem.empty()) crew.error = files.problem;
            turn_stage(crew, false);
            refresh_focused_teammate(in);
            // Runs after the new files are in place, so `then` can find a teammate who was just
            // added.
            if (then) then(in, now);
            now.notify();
        };
    });
}

// Reads the relays in a task and hands over finished rows, which replace the list as a whole.
void read_relay_list(MainWindow& window, Cx& cx) {
    crew_of(window).looking_for_relays = cx.run(
        [](const Cancel&) {
            std::vector<background::RelaySummary> rows;
            for (const background::CrewRelay& relay : background::load_relays())
                rows.push_back(relay_summary(relay));
            return rows;
        },
        [](MainWindow& in, Cx& now, std::vector<background::RelaySummary> rows) {
            crew_of(in).relays = std::move(rows);
            // The running relay is listed again from memory, because the rows from the files have
            // just replaced its entry.
            if (const auto& running = crew_of(in).running) list_relay(crew_of(in), *running);
            now.notify();
        });
}

void set_crew_project(MainWindow& window, Cx& cx, std::string folder) {
    window.open_menu.clear();
    CrewMemory& crew = crew_of(window);
    crew.error.clear();
    // The folder is quoted while the work is being made, before the next statement moves the
    // string away.
    save_crew(window, cx,
              [json = json::quoted(folder)] { return background::save_crew_choice("project", json); });
    crew.files.choices.project = std::move(folder);
    cx.notify();
}

// The name must be one of the two known ones: in memory, anything but "talks_first" sets
// own_words, while the file gets the name as it was passed.
void set_crew_switch(MainWindow& window, Cx& cx, std::string_view name, bool on) {
    CrewMemory& crew = crew_of(window);
    crew.error.clear();
    (name == "talks_first" ? crew.files.choices.talks_first : crew.files.choices.own_words) = on;
    // Turning off either switch drops an answer that tells of a notice. An answer to a message
    // goes on.
    if (!on && crew.answer && crew.answer->ask.notice) crew.answer.reset();
    // The name is copied into a string, as the view may be gone by the time the queue gets to it.
    save_crew(window, cx, [name = std::string(name), on] {
        return background::save_crew_choice(name, on ? "true" : "false");
    });
    cx.notify();
}

// The last member can't be taken out, so a lineup that has someone in it doesn't become empty
// here.
void toggle_in_lineup(MainWindow& window, Cx& cx, const std::string& id) {
    CrewMemory& crew = crew_of(window);
    auto& lineup = crew.files.lineup;
    if (!contains(lineup, id))
        lineup.push_back(id);
    else if (lineup.size() > 1)
        std::erase(lineup, id);
    crew.error.clear();
    // The capture copies the whole list, so a later toggle doesn't change what this save writes.
    save_crew(window, cx, [lineup] { return background::save_lineup(lineup); });
    turn_stage(crew, true);
    refresh_focused_teammate(window);
    cx.notify();
}

void open_teammate_editor(MainWindow& window, Cx& cx, const std::string& id) {
    // Whoever was edited before is saved first, as their text is still in the same three fields
    // that are filled below.
    close_teammate_editor(window, cx);
    CrewMemory& crew = crew_of(window);
    const CrewTeammate* teammate = crew.teammate(id);
    // An unknown id leaves the editor closed, which add_new_teammate relies on.
    if (!teammate) return;
    crew.name.cell().value.set_text(teammate->name);
    crew.role.cell().value.set_text(teammate->role);
    crew.extra.cell().value.set_text(teammate->personality);
    crew.focused = id;
    crew.editing = true;
    crew.removal_asked = false;
    cx.notify();
}

void close_teammate_editor(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    if (!crew.editing) return;
    // Has to come before `editing` is cleared, because edited() gives null without it.
    CrewTeammate* teammate = edited(crew);
    crew.editing = false;
    CrewFields fields = teammate ? take_typed(crew, *teammate) : CrewFields();
    if (!fields.empty()) {
        crew.error.clear();
        // The fields can't be filled without a teammate, so the pointer is good here. The work
        // gets a copy, since the roster may be replaced before it runs.
        save_crew(window, cx, [who = *teammate, fields = std::move(fields)] { return change(who, fields); });
        reload_crew(window, cx);
    }
    // Works now that `editing` is off: the focus goes back from the edited teammate to whoever is
    // addressed.
    refresh_focused_teammate(window);
    cx.notify();
}

// Writes within the call instead of through the queue, so the attempt is over on return. Its
// result is dropped and the editor stays open.
void save_edited_teammate(MainWindow& window) {
    CrewMemory& crew = crew_of(window);
    CrewTeammate* teammate = edited(crew);
    if (!teammate) return;
    if (const CrewFields fields = take_typed(crew, *teammate); !fields.empty())
        (void)change(*teammate, fields);
}

void add_new_teammate(MainWindow& window, Cx& cx) {
    close_teammate_editor(window, cx);
    show_relay_view(window, cx);
    const background::Role& maker = background::role_of(RoleKind::maker);
    // The id is made here from the clock, not by the files' code, so that the step after the
    // reload knows whom to open.
    const std::string id = fmt::format("mate-{}", wall_ms());
    // The values are JSON text, not plain text: strings carry their own quotes, while null, false
    // and numbers stand bare.
    CrewFields fields{{"role", json::quoted(translate("Teammate"))},
                      {"personality", "\"\""},
                      {"workspace", "null"},
                      {"instance_id", "null"},
                      {"pinned", "false"},
                      {"accent_hex", std::to_string(maker.accent)},
                      {"avatar_idx", std::to_string(static_cast<int>(maker.kind))},
                      {"model", "null"},
                      {"status", "\"Idle\""},
                      {"mood", "\"idle\""},
                      {"tags", "[]"},
                      {"thinking", "false"},
                      {"last_message", "\"\""},
                      {"last_time", "\"\""}};
    crew_of(window).error.clear();
    save_crew(window, cx,
              [id, name = translate("New teammate"), fields = std::move(fields)]() -> Result<void> {
                  TRY(background::add_teammate(name, fields, id));
                  return {};
              });
    // The editor has to wait for the reload, because the roster doesn't have the new teammate
    // before. If adding failed, the id isn't found, no editor opens and the step ends early.
    reload_crew(window, cx, [id](MainWindow& in, Cx& now) {
        open_teammate_editor(in, now, id);
        CrewMemory& crew = crew_of(in);
        if (!crew.editing) return;
        crew.name.cell().value.select_to(0);  // what is typed takes the place of "New teammate"
        crew.wants_name = true;
    });
}

void remove_edited_teammate(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    // The first call just sets the flag and draws the question; the second finds it set and
    // removes. Opening an editor clears the flag.
    if (std::exchange(crew.removal_asked, true)) {
        // Cleared directly, not through close_teammate_editor, which would save the typed text of
        // someone about to be removed.
        crew.editing = false;
        crew.error.clear();
        save_crew(window, cx, [id = crew.focused] { return background::remove_teammate(id); });
        reload_crew(window, cx);
    }
    cx.notify();
}

void set_edited_role(MainWindow& window, Cx& cx, RoleKind kind) {
    CrewMemory& crew = crew_of(window);
    CrewTeammate* teammate = edited(crew);
    if (!teammate || is_character(*teammate)) return;
    crew.error.clear();
    // The role's number serves as the avatar index, in memory and, as decimal text, in the file.
    teammate->avatar_idx = static_cast<uint64_t>(kind);
    save_crew(window, cx, [id = teammate->id, json = std::to_string(teammate->avatar_idx)] {
        return background::change_teammate(id, {{"avatar_idx", json}});
    });
    reload_crew(window, cx);
    cx.notify();
}

void set_edited_look(MainWindow& window, Cx& cx, std::string look) {
    CrewMemory& crew = crew_of(window);
    const CrewTeammate* teammate = edited(crew);
    if (!teammate) return;
    crew.error.clear();
    // The old entry goes first, because look_of returns the first one that it finds for an id.
    std::erase_if(crew.files.looks, [&](const auto& one) { return one.first == teammate->id; });
    // The look is quoted here, before it is moved into the list below.
    save_crew(window, cx, [id = teammate->id, json = json::quoted(look)] {
        return background::change_character(id, {{"look", json}});
    });
    crew.files.looks.emplace_back(teammate->id, std::move(look));
    cx.notify();
}

void set_crew_model(MainWindow& window, Cx& cx, std::string model) {
    CrewMemory& crew = crew_of(window);
    crew.error.clear();
    // With a lineup of three in the relay view and no editor open, three teammates change, each
    // with a save of their own. In other cases it is the focused one alone.
    const std::vector<std::string> whose =
        crew.relay_view && !crew.editing ? crew.files.lineup : std::vector{crew.focused};
    for (CrewTeammate& teammate : crew.files.roster) {
        if (!contains(whose, teammate.id)) continue;
        save_crew(window, cx,
                  [who = teammate, fields = CrewFields{{"model", quoted_model(teammate, model)}}] {
                      return change(who, fields);
                  });
        teammate.model = model.empty() ? std::nullopt : std::optional(model);
    }
    cx.notify();
}

// A teammate without a chosen look gets the word of their role.
std::string look_of(const CrewMemory& crew, const CrewTeammate& teammate) {
    for (const auto& [id, look] : crew.files.looks)
        if (id == teammate.id) return look;
    return std::string(role_of(role_kind(teammate)).word);
}

void refresh_focused_teammate(MainWindow& window) {
    CrewMemory& crew = crew_of(window);
    // While someone is edited, `focused` is their id and must stay. An open model menu also holds
    // it, so that the choice lands on the teammate it was opened for.
    if (crew.editing || window.open_menu == "model") return;
    crew.focused.clear();
    if (crew.relay_view) {
        // The first in the order of the roster, not of the lineup: with roster a, b, c and lineup
        // c, b this is b.
        const auto first = std::ranges::find_if(crew.files.roster, [&](const CrewTeammate& teammate) {
            return contains(crew.files.lineup, teammate.id);
        });
        if (first != crew.files.roster.end()) crew.focused = first->id;
        return;
    }
    const auto who =
        background::pick_responders(crew.input->text(), crew.files.roster, crew.files.lineup,
                                    crew.message(crew.reply_to), crew.conversation.messages, wall_ms());
    // The one who would answer first; with nobody picked, `focused` stays empty.
    if (!who.empty()) crew.focused = who[0];
}

// Works out a place in the roster. With four teammates, 0 to 3 are theirs and 4, one past the end,
// is the place for a relay that is done. When nobody fits, it is 0.
void turn_stage(CrewMemory& crew, bool moves) {
    const auto& roster = crew.files.roster;
    const background::CrewRelay* relay = crew.shown_relay();
    const auto place = [&](auto fits) {
        const auto found = std::ranges::find_if(roster, fits);
        return found == roster.end() ? size_t{0} : static_cast<size_t>(found - roster.begin());
    };
    size_t focus = 0;
    if (!relay)
        focus = place([&](const CrewTeammate& one) { return contains(crew.files.lineup, one.id); });
    else if (relay->state == background::CrewRelay::State::done)
        focus = roster.size();
    else if (relay->step)
        focus = place([&](const CrewTeammate& one) { return one.id == relay->mates[relay->step->mate].id; });
    // Returning here keeps a movement under way from starting over, and the page from scrolling,
    // when the place is the same.
    if (focus == crew.focus) return;
    // The old place is kept along with the time, so that a view can draw the way from one to the
    // other.
    crew.focus_before = std::exchange(crew.focus, focus);
    crew.focus_moved = moves ? std::optional(CrewMemory::Clock::now()) : std::nullopt;
    // A large crew doesn't fit on the page: who runs comes into view.
    if (relay || !moves)
        crew.stage.to_element(focus < roster.size() ? "run-" + roster[focus].id : "crew-zelk");
}

}  // namespace zelk::app
