#pragma once
#include <string>
#include <string_view>

#include "app/crew/crew_memory.h"

// The crew's conversation: what people write there, who answers, and who may speak first.
namespace zelk::app {

void open_crew_chat(MainWindow& window, Cx& cx);
// What is typed: a message, or the goal of a relay. With nothing typed it stops whoever is at work.
void send_from_crew_composer(MainWindow& window, Cx& cx);
void record_crew_message(MainWindow& window, Cx& cx, background::CrewMessage message);
void toggle_my_reaction(MainWindow& window, Cx& cx, const std::string& message,
                        background::ReactionKind kind);
void start_relay_from_message(MainWindow& window, Cx& cx, std::string_view goal, const std::string& message);
void reply_to_message(MainWindow& window, Cx& cx, const std::string& message);
void forget_reply(MainWindow& window, Cx& cx);
void jump_to_message(MainWindow& window, Cx& cx, const std::string& message);

void answer_next(MainWindow& window, Cx& cx);       // unless somebody is answering
void try_answer_again(MainWindow& window, Cx& cx);  // the one that failed
void tell_next_notice(MainWindow& window, Cx& cx);  // if it is a good moment

void begin_crew_ticks(MainWindow& window, Cx& cx);  // once: from time to time there is something to tell

}  // namespace zelk::app
