/*
 * Turns what happens in the agents' tabs into sounds, and reads and sets the level behind /sound.
 * Each call of follow() compares the tabs with what the call before remembered, so a sound comes
 * from a change and not from a state that lasts. It leaves to play() the choice between the
 * terminal's bell and a player program, which runs in a job beside the loop. The level isn't kept
 * here: it is read from the settings in force and written by a request for a change.
 */
#include "engine/tui/settings/sounds.h"

#include <unistd.h>

#include <algorithm>
#include <set>

#include "base/files/file_kind.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "engine/config/active_settings.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {
namespace {

using Sound = config::Settings::Sound;

// The value is the index into kFiles, so both keep one order. What stands before attention falls
// back to the bell when no file can be played.
enum class Cue { done, failed, attention, begins, toggled };
// Of the desktop's own theme, where it has one.
constexpr std::string_view kFolder = "/usr/share/sounds/freedesktop/stereo/";
constexpr std::string_view kFiles[] = {"complete.oga", "dialog-error.oga", "message-new-instant.oga",
                                       "service-login.oga", "audio-volume-change.oga"};
constexpr std::string_view kPlayers[] = {"/usr/bin/pw-play", "/usr/bin/paplay", "/usr/bin/aplay"};

class Sounds : public Feature {
public:
    explicit Sounds(Face& face) : face_(face), jobs_(face.loop) {
        const Sound& sound = face.settings->now()->settings.sound;
        if (sound.turn_end && sound.max && !face.launch.upgrade_relaunch) play(Cue::begins, true);
    }

    void follow() override {
        bool busy = false;
        std::set<std::pair<AgentId, uint64_t>> waiting;
        for (const Agents::Entry& entry : face_.agents.all()) {
            AgentTab& tab = *entry.tab;
            if (!tab.is_open() || tab.asks_parent()) continue;
            // Queued texts count as busy, so the gap between two turns of one queue doesn't sound
            // like the end.
            busy |= tab.running() || !tab.queue().texts().empty();
            for (const AgentTab::Question& question : tab.questions())
                waiting.emplace(entry.id, question.number);
            if (tab.running()) {
                // ran_ remembers who was running. erase() finds the agent just once after its
                // turn, so an idle tab doesn't end again at the next call.
                ran_.insert(entry.id);
            } else if (ran_.erase(entry.id)) {
                ended_ = true;
                failed_ |= tab.last_outcome() == agent::TurnEnd::Outcome::failed;
            }
        }
        const auto now = face_.settings->now();
        const Sound& sound = now->settings.sound;
        const PromptArea& prompt = face_.agents.shown().prompt();
        const bool lists = prompt.listing() && trim(prompt.line()).starts_with("/model");
        const bool stops = face_.agents.shown().stopping();
        // Opening and closing the model list both count, while a stop counts only as it begins.
        // exchange() stores the new state even when the sound is off.
        const bool toggled = std::exchange(lists_models_, lists) != lists;
        const bool stopped = !std::exchange(stops_, stops) && stops;  // by the person, who hears the key
        if ((toggled || stopped) && sound.turn_end && sound.max) play(Cue::toggled, true);
        // Rings only for a question that wasn't there before. With 4 and 5 known, 5 alone is
        // silent, but 5 and 6 ring.
        if (!std::ranges::includes(asked_, waiting) && sound.attention_required)
            play(Cue::attention, sound.max);
        asked_ = std::move(waiting);
        // One for a burst of them.
        if (busy || !ended_) return;
        if (sound.turn_end) play(failed_ ? Cue::failed : Cue::done, sound.max);
        // Cleared even when turn_end is off, so switching it on later doesn't ring for an old
        // turn.
        ended_ = failed_ = false;
    }

private:
    void play(Cue cue, bool by_player) {
        if (cue == Cue::attention) face_.screen.ask("\a");  // also marks the terminal's tab
        const std::string file = std::string(kFolder) + std::string(kFiles[static_cast<size_t>(cue)]);
        const auto* player = std::ranges::find_if(
            kPlayers, [](std::string_view path) { return is_program(std::string(path)); });
        // Attention has rung its bell above already, and begins and toggled stay silent without a
        // player.
        if (!by_player || player == std::end(kPlayers) || ::access(file.c_str(), R_OK) != 0)
            return cue >= Cue::attention ? void() : face_.screen.ask("\a");
        (void)jobs_.start(
            "sound", [this, cue, file, player = std::string(*player)](const Cancel& cancel) -> Jobs::Done {
                const bool runs =
                    run({.argv = {player, file}}, {.deadline = Deadline::in_ms(5000)}, cancel).has_value();
                return [this, rings = !runs && cue < Cue::attention] {
                    if (rings) face_.screen.ask("\a");
                };
            });
    }

    Face& face_;
    std::set<AgentId> ran_;
    std::set<std::pair<AgentId, uint64_t>> asked_;
    bool ended_{}, failed_{}, lists_models_{}, stops_{};
    // Stands last and so is destroyed first, while the members that its jobs reach through this
    // still exist.
    Jobs jobs_;
};

}  // namespace

std::string_view sound_level(Face& face) {
    const Sound& sound = face.settings->now()->settings.sound;
    return !sound.turn_end ? "off" : sound.max ? "max" : "on";
}

// Any word but "off" and "max" acts as "on" here, so run_sound() checks the word first.
void set_sound_level(Face& face, std::string_view level, bool told) {
    SettingChange change{.agent = face.agents.shown_id(), .about = "sound"};
    change.values.set("sound.turn_end", level != "off")
        .set("sound.attention_required", level != "off")
        .set("sound.max", level == "max");
    // Holds its own copy of the level, as the view may be gone when the change is made.
    if (told)
        change.made = [level = std::string(level)](AgentTab& tab) {
            say(tab, Notice::Tone::info, "sound", level);
        };
    face.changes.request(std::move(change));
}

void run_sound(Face& face, std::string_view word) {
    // Without a word, "max" goes to "off" and from there to "on", not back to "max".
    const std::string level = word.empty() ? sound_level(face) == "off" ? "on" : "off" : lower_ascii(word);
    if (!is_one_of(level, {"off", "on", "max"}))
        return say(face.agents.shown(), Notice::Tone::error, {}, "usage: /sound [on|off|max]");
    set_sound_level(face, level, true);
}

std::unique_ptr<Feature> hear_turns(Face& face) { return std::make_unique<Sounds>(face); }

}  // namespace zelk::tui
