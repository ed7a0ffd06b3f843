#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/extensions/skills/skill_catalog.h"
#include "engine/tui/input/key.h"
#include "engine/tui/menus/list_view.h"

namespace zelk::tui {

class Composer;

// The skills that fit while somebody writes a name behind a $ in the composer.
class SkillMenu {
public:
    struct Source {
        std::function<std::shared_ptr<extensions::SkillCatalog>()> catalog{};  // null: not there yet
        std::function<void()> wake{};  // any thread: the list may be another one
    };
    explicit SkillMenu(Source source) : source_(std::move(source)) {}

    // After everything that may have changed the composer, its cursor too.
    void update(const Composer& composer);
    bool open() const { return at_ && !closed_ && list_.size() > 0; }

    // Gets keys before the composer: up and down choose, enter puts the name in, escape closes. Tab goes
    // through where the skills come from, or puts the name in where that is one place.
    bool key(const Key& key, Composer& composer);
    std::vector<Line> view(int columns, int rows, const Theme& theme);

    // One that was picked elsewhere, by its location: its name in the text means it among others of that
    // name.
    void choose(const ListView::Item& picked);
    // Puts the skill's name where the cursor stands, or in place of what is written of one.
    void insert(const extensions::Skill& skill, Composer& composer);
    // Locations of those that were chosen among others of their name, and are still in the text.
    std::vector<std::string> chosen(std::string_view text) const;

    std::vector<std::string> called(std::string_view text) const;  // of all that it asks for

    // Whether the text begins with a slash and a skill's name.
    bool calls_skill(std::string_view text) const;
    // Those whose name has what was typed.
    std::vector<ListView::Item> named(std::string_view typed, bool with_source) const;

private:
    std::shared_ptr<const extensions::Skills> skills() const;
    void take_up();
    void show_group(size_t group);
    const extensions::Skill* picked(const ListView::Item* item) const;

    Source source_;
    std::shared_ptr<void> watch_;
    std::shared_ptr<const extensions::Skills> shown_;
    ListView list_;
    std::optional<size_t> at_;  // of the $
    size_t end_{};
    std::string typed_;
    std::vector<std::string> groups_;
    size_t group_{};  // the tab; 0: all
    bool closed_{}, moved_{}, writing_{};
    std::map<std::string, std::string> chosen_;  // locations by name
};

}  // namespace zelk::tui
