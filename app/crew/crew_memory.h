#pragma once
#include <chrono>
#include <deque>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "app/crew/file_queue.h"
#include "app/parts/main_window.h"
#include "background/crew/talk.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"

namespace zelk::app {

// What waits for a teammate: a message to answer, or something to tell.
struct CrewAsk {
    std::string teammate, message{};
    std::optional<background::CrewNotice> notice{};
};

// All that the crew's pages are drawn from. Views read it; it is changed by crew_files.h, relay_run.h and
// crew_chat.h.
struct CrewMemory {
    using Clock = std::chrono::steady_clock;

    // As the files say. `loaded`: they were read in this window; `knows_project`:
    // and it was settled where the crew works.
    background::CrewFiles files;
    background::CrewConversation conversation;
    // Where each message stands, by id, as far as that was asked for. Cleared with the conversation.
    mutable std::unordered_map<std::string, size_t> places;
    mutable size_t placed = 0;
    std::vector<background::RelaySummary> relays;  // the newest first
    bool loaded = false, knows_project = false;
    std::string error;  // of what was tried last
    ui::Task looking_for_relays;

    // Relays
    bool relay_view = false;  // they show, not the chat
    std::optional<background::CrewRelay> running, open;
    struct Step {  // what the mate does, or did
        std::string call_id, name, target;
        enum : uint8_t { runs, done, failed } state{};
    };
    struct Leg {  // that runs
        size_t number = 0;
        Cancel stop;
        Clock::time_point began;
        bool waits_for_folder = false;
        std::vector<Step> steps;
        ui::Task work;
    } leg;
    std::set<size_t> whole_legs, kept_legs;  // of the shown relay: unfolded; their notes are remembered
    bool all_steps = false;

    // The stage: who is in the light, and who was before. The number after the last teammate is Zelk itself.
    size_t focus = 0, focus_before = 0;
    std::optional<Clock::time_point> focus_moved;

    // Who is edited, or addressed by what is typed
    std::string focused;  // their id
    bool editing = false, removal_asked = false;
    bool wants_name = false;  // the keyboard goes there
    ui::Entity<ui::TextInput> name = ui::make_text_input({.placeholder = "Name"_t}),
                              role = ui::make_text_input(
                                  {.placeholder = "Role (e.g. Frontend, Research, QA)"_t}),
                              extra = ui::make_text_input(
                                  {.placeholder = "Always use pnpm. Keep functions short."_t,
                                   .many_lines = true,
                                   .enter_breaks = true});

    // What is typed
    ui::Entity<ui::TextInput> input =
        ui::make_text_input({.placeholder = "Message your crew"_t, .many_lines = true});
    std::vector<std::string> attached;
    size_t mention = 0;    // chosen in the list of names; beyond its end: the last one
    std::string reply_to;  // the message's id; empty: none

    // The chat
    std::deque<CrewAsk> asks;
    struct Answer {
        CrewAsk ask;
        std::optional<Step> step;
        ui::Task work;
    };
    std::optional<Answer> answer;  // that is being written
    struct Failure {
        CrewAsk ask;
        std::string reason;
    };
    std::optional<Failure> failure;
    std::string stopped;                          // the question whose answer the person stopped
    std::deque<background::CrewMessage> written;  // saved, and shown one after the other
    ui::Task showing;
    std::deque<background::CrewNotice> notices;  // to be told when it is a good moment
    std::string reacting_to, jumped_to;          // messages
    ui::Task jump_ends;
    size_t shown_messages = 60;
    ui::Scroll feed, legs, stage, past, people, editor;
    std::map<std::string, ui::Image> portraits;  // that were decoded, by name
    bool follows = true;  // a wish: the newest message comes into view, and stays there

    ui::Task tick, looking_around;
    uint32_t ticks = 0;

    CrewFileQueue queue;  // the last to be made, the first to go: it ends what is being saved

    const background::CrewTeammate* teammate(std::string_view id) const;
    const background::CrewRelay* shown_relay() const { return open ? &*open : running ? &*running : nullptr; }
    const background::CrewMessage* message(std::string_view id) const;  // the newest with that id
    void replace_conversation(background::CrewConversation& other);     // which gets the one before
};

inline CrewMemory& crew_of(MainWindow& window) { return window.memory.of<CrewMemory>(); }

}  // namespace zelk::app
