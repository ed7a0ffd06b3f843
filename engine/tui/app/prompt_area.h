#pragma once
#include <string>
#include <vector>

#include "engine/tui/composer/composer.h"
#include "engine/tui/menus/file_menu.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/skills/skill_menu.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

// Where the person writes: the composer, with the lists that help while a command is typed, or the name of a
// file or a skill.
class PromptArea : public Layer {
public:
    PromptArea(Jobs& jobs, std::string workspace, FileMenu::Folders folders, SlashPalette::Source commands,
               SkillMenu::Source skills);

    Composer& composer() { return composer_; }
    SlashPalette& palette() { return palette_; }
    SkillMenu& skills() { return skills_; }

    // For the lists, which get keys before all others that belong to the composer.
    bool list_key(const Key& key);
    bool key(const Key& key) override;
    bool take_early_enter() { return files_.take_early_enter(); }  // after work beside the loop has ended
    void changed();  // after anything else that may have changed the text
    void set_text(std::string text);
    void renew_list() {  // what a command's argument can be has changed
        palette_.renew();
        palette_.update(composer_);
    }
    void take_draft(PromptArea& from) {  // with its history
        composer_ = std::move(from.composer_);
        changed();
    }

    std::string_view alert() const { return files_.alert(); }
    bool listing() const { return palette_.open() || files_.open() || skills_.open(); }
    // Also where there is only something to say about what isn't found.
    bool has_rows_below() const { return listing() || !palette_.remark().empty(); }
    // What enter means: the text, or the command that is selected.
    std::string line() const { return palette_.open() ? palette_.line(composer_) : composer_.text(); }

    void take_line();  // as if all of it had been typed

    View view(const Room& room, const Theme& theme) override;  // with the list below it where there is one

private:
    std::string_view suggestion() const;

    Composer composer_;
    SlashPalette palette_;
    FileMenu files_;
    SkillMenu skills_;
};

}  // namespace zelk::tui
