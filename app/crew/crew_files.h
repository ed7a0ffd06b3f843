#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "app/crew/crew_memory.h"
#include "base/text/interface_language.h"

// What people change of the crew itself. It shows at once, and is saved behind the scenes.
namespace zelk::app {

// `complaint` tells of a failure, with {error} in it.
void save_crew(MainWindow& window, Cx& cx, std::function<Result<void>()> change,
               Phrase complaint = Phrase("{error}"));
// Once all is saved, the files are read again, and `then` runs.
void reload_crew(MainWindow& window, Cx& cx, CrewFileQueue::Then then = {});
void read_relay_list(MainWindow& window, Cx& cx);

void set_crew_project(MainWindow& window, Cx& cx, std::string folder);
void set_crew_switch(MainWindow& window, Cx& cx, std::string_view name,
                     bool on);  // "talks_first", "own_words"
void toggle_in_lineup(MainWindow& window, Cx& cx, const std::string& id);

// Their editor. What is typed there is saved when it closes, all else at once.
void open_teammate_editor(MainWindow& window, Cx& cx, const std::string& id);
void close_teammate_editor(MainWindow& window, Cx& cx);
void save_edited_teammate(MainWindow& window);  // for who leaves the program
void add_new_teammate(MainWindow& window, Cx& cx);
void remove_edited_teammate(MainWindow& window, Cx& cx);  // the second time that it is asked for
void set_edited_role(MainWindow& window, Cx& cx, background::RoleKind kind);
void set_edited_look(MainWindow& window, Cx& cx, std::string look);
// Of the edited one; else of who is addressed, or of all that would run. Empty: the usual one.
void set_crew_model(MainWindow& window, Cx& cx, std::string model);

std::string look_of(const CrewMemory& crew, const background::CrewTeammate& teammate);  // "scout"

void refresh_focused_teammate(MainWindow& window);  // after each change of what it follows from
void turn_stage(CrewMemory& crew, bool moves);      // to who has the baton, or begins

}  // namespace zelk::app
