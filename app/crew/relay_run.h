#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/crew/crew_memory.h"

// Relays as this window runs and shows them.
namespace zelk::app {

// False when it can't begin; `error` says why. `source`: the message that the goal was taken from.
bool start_relay(MainWindow& window, Cx& cx, std::string_view goal, std::vector<std::string> files,
                 const std::string& source = {});
void start_relay_leg(MainWindow& window, Cx& cx, background::CrewRelay relay);
void stop_relay(MainWindow& window, Cx& cx);       // its mate ends, with all that they started
void run_stopped_leg(MainWindow& window, Cx& cx);  // of the relay that is open, again

void show_relay_view(MainWindow& window, Cx& cx);  // the running one, or a new one
void open_relay(MainWindow& window, Cx& cx, const std::string& id);
void list_relay(CrewMemory& crew, const background::CrewRelay& relay);  // as the first of the list

uint64_t running_leg_ms(const CrewMemory& crew);
void tick_while_running(MainWindow& window, Cx& cx);  // for pages that show its time

std::string usual_model(const MainWindow& window);  // what the task on screen uses; may be empty

}  // namespace zelk::app
