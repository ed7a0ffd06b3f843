#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/parts/main_window.h"
#include "app/pets/animation.h"
#include "app/pets/pets.h"
#include "app/pets/tick.h"
#include "app/state/submit.h"
#include "base/files/file.h"
#include "ui/application.h"
#include "ui/input/text_input.h"

// The pets of this window: who they are, their own small windows on the desktop, and what those say.
namespace zelk::app {

struct PetHome;
using PetCx = ui::Cx<PetHome>;

// The speech bubble beside a pet.
struct PetBubble {
    std::shared_ptr<ui::Window> window;
    BubbleContent content;
    int64_t shown_ms = 0;  // since when it says that
    bool above = true;
    float tail = 0;
    std::optional<ui::Box> card;  // where it was painted last: elsewhere it takes no clicks
    bool has_shadow = true;
    bool changes_pet = false;  // its menu lists the other pets
    bool was_active = false;
    std::optional<ui::Task> leaving;  // it has lost the keys a moment ago
    bool picks_files = false;         // the question for them has the keys
    ui::Entity<ui::TextInput> reply;
    std::string hint;  // shows while that is empty
    std::vector<std::string> attachments;
    ui::Subscription submitted, pasted;
};

// One pet's window.
struct PetWindow {
    std::string pet, look;
    PetSize size{};
    bool top = false;
    std::shared_ptr<ui::Window> window;
    PetAnimation animation;
    std::optional<PetBubble> bubble;
    bool held = false;     // by the pointer, as far as we know
    bool dragged = false;  // once at least: from then on its place is the person's
    std::optional<ui::Point> pressed;
    PetMove move{};
    std::optional<std::chrono::steady_clock::time_point> moving_since;
    struct Stroke {
        std::chrono::steady_clock::time_point began{}, last{};
        float x = 0, way = 0;
    } stroke;
    struct Cut {
        const void* picture = nullptr;
        ui::Box at;
        bool sleeps = false;
        bool operator==(const Cut&) const = default;
    } cut;                      // what its window was cut to last
    int64_t left_panel_ms = 0;  // when that closed because another window was clicked
    Message draft;              // for the next time that something can be typed
    struct Sending {
        Message message;
        int64_t until_ms = 0;
        bool first = true;  // nobody was asked to take it yet
    };
    std::optional<Sending> sending;  // waits for an engine
    ui::Task resting;
};

struct PetHome {
    ui::Weak<MainWindow> main;
    std::weak_ptr<ui::Window> main_window;
    PetsConfig config;
    PetsMemory memory;
    std::vector<std::unique_ptr<PetWindow>> windows;
    std::optional<FileLock> place;  // on the desktop: another window of Zelk may have it
    ui::Task taking_place, timer;
    ui::Subscription listening;  // to what the main window is told
    uint64_t heard_changes = 0;  // of the settings, by another window
    int64_t looked_ms = 0;
    bool looks_soon = false;

    std::optional<PetRecord> edited;  // on the settings' page
    bool edits_new = false;
    ui::Entity<ui::TextInput> name, line;

    PetWindow* find(std::string_view pet);
};

// Made at first use, with the window that it belongs to.
const ui::Entity<PetHome>& pet_home(MainWindow& window, Cx& cx);
// Those that stood on the desktop last time.
void wake_pets(MainWindow& window, Cx& cx, const std::shared_ptr<ui::Window>& screen);

void apply_pets(PetHome& home, PetCx& cx);       // what was changed in `config`: stored, and on the desktop
void look_at_threads(PetHome& home, PetCx& cx);  // at once
void look_soon(PetHome& home, PetCx& cx);        // something in the window has changed

void open_pet_panel(PetHome& home, PetCx& cx, const std::string& pet, std::optional<BubbleContent> panel);
void close_pet_panel(PetHome& home, PetCx& cx, const std::string& pet, bool focus_went);
void open_chat_for_pet(PetHome& home, PetCx& cx, const std::string& pet, const std::string& thread);
void open_pet_settings(PetHome& home, PetCx& cx, const std::string& pet);
void begin_pet_edit(PetHome& home, PetRecord pet, bool is_new);
void send_pet_reply(PetHome& home, PetCx& cx, const std::string& pet);
void attach_files(PetHome& home, PetCx& cx, const std::string& pet, std::vector<std::string> files);

void follow_drag(PetCx& cx, PetWindow& window);                    // until it rests
void pet_was_held(PetHome& home, PetCx& cx, PetWindow& window);    // it is where the person wants it
void touch_pet(PetHome& home, PetCx& cx, const std::string& pet);  // a click on it
void answer_for_pet(PetHome& home, PetCx& cx, const std::string& pet, const std::string& option);
void change_pets(PetHome& home, PetCx& cx, void (*change)(PetsConfig&));

void follow_keys(const PetCx& cx, PetWindow& window);  // its panel goes without them

ui::Element pet_view(PetHome& home, PetCx& cx, const std::string& pet);
ui::Element bubble_view(PetHome& home, PetCx& cx, const std::string& pet);

}  // namespace zelk::app
