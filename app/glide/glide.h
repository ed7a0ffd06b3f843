#pragma once
#include <memory>
#include <string>
#include <vector>

#include "app/glide/model_turn.h"
#include "app/glide/screen_frame.h"
#include "app/parts/main_window.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"
#include "ui/state/task.h"

namespace zelk::app {

// Somebody to talk to who sees the screen and uses it. What is said or typed becomes one short question to a
// model, whose answer is spoken and whose steps are carried out at once.
struct Glide {
    std::vector<GlideEntry> feed;  // the oldest first
    std::string error, screen_problem;
    std::string model;       // chosen for Glide; empty: the task's
    bool thinking = false;   // else it answers at once
    std::string unanswered;  // heard while it worked or spoke
    std::shared_ptr<const ScreenFrame> frame;
    // Each is there while that goes on.
    ui::Task ear, watch, turn, voice;

    ui::Entity<ui::TextInput> input =
        ui::make_text_input({.placeholder = "Talk live or type a desktop instruction"_t});
    ui::Scroll scroll;

    bool is_busy() const { return ear || watch || turn || voice; }
};
inline Glide& glide_of(MainWindow& window) { return window.memory.of<Glide>(); }

void connect_glide(MainWindow& window, Cx& cx);  // once for each window

void toggle_talk_live(MainWindow& window, Cx& cx);
void toggle_watch_screen(MainWindow& window, Cx& cx);
void submit_glide_input(MainWindow& window, Cx& cx);
void start_glide_turn(MainWindow& window, Cx& cx, std::string_view text, bool speak);
void stop_glide(MainWindow& window);   // sound, ears, eyes, the question and what it does
void leave_glide(MainWindow& window);  // nobody hears or watches while its page isn't there

// Nobody is asked about single steps here: it must be allowed once before.
bool glide_may_act(const background::AppStore& store);

}  // namespace zelk::app
