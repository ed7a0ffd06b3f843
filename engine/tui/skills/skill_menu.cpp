/*
 * Runs the menu that opens at a $ in the composer, and remembers which skill was picked where
 * several share a name. update() follows the text and the cursor and filters the list, key() moves
 * in it, closes it or puts a name into the text, and view() draws it. They share one snapshot of
 * the catalog, which take_up() replaces when there is a newer one. The text holds only names; the
 * picks are kept beside it and looked up when somebody asks which skills a text calls.
 */
#include "engine/tui/skills/skill_menu.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/fuzzy_match.h"
#include "engine/extensions/skills/skill_calls.h"
#include "engine/tui/composer/composer.h"
#include "engine/tui/composer/mention.h"
#include "engine/tui/composer/skill_mention.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/skills/skill_list.h"

namespace zelk::tui {
namespace {

// Where the $ of the word stands that the cursor is in, or at the end of.
std::optional<size_t> dollar_before(std::string_view text, size_t cursor) {
    // The search begins one before the cursor, which at 0 would wrap around.
    const size_t blank = cursor == 0 ? text.npos : text.find_last_of(kPromptBlanks, cursor - 1);
    const size_t word = blank == text.npos ? 0 : blank + 1;
    const size_t dollar = cursor == 0 ? text.npos : text.rfind('$', cursor - 1);  // as in "($deploy"
    const bool named = dollar != text.npos && dollar >= word && !mention_at(text, cursor);
    const auto query = named ? skill_query(text, dollar) : std::nullopt;
    // In "($dep" with the cursor at 5 the $ stands at 1 and the name has 3 letters, so 5 is just
    // within 1 + 1 + 3. Behind the name there is no menu.
    return query && cursor <= dollar + 1 + query->size() ? std::optional(dollar) : std::nullopt;
}

}  // namespace

std::shared_ptr<const extensions::Skills> SkillMenu::skills() const {
    const auto catalog = source_.catalog ? source_.catalog() : nullptr;
    return catalog ? catalog->now() : nullptr;
}

void SkillMenu::take_up() {
    const auto now = skills();
    // An unchanged snapshot costs nothing, so this can be called at each drawing.
    if (!now || now == shown_) return;
    shown_ = now;
    ListView list = skill_list(*now);
    groups_ = list.groups();
    list.filter(typed_);
    list_.renew(std::move(list));
    if (group_) show_group(0);  // there may be other ones now
}

// 0 stands for all groups, and n for groups_[n - 1].
void SkillMenu::show_group(size_t group) {
    group_ = group;
    list_.only(group ? groups_[group - 1] : "");
}

void SkillMenu::update(const Composer& composer) {
    const std::string& text = composer.shown();
    // Whoever begins to write may want what is on disk now.
    if (const bool writes = !text.empty(); std::exchange(writing_, writes) != writes && writes)
        if (const auto catalog = source_.catalog ? source_.catalog() : nullptr) {
            // Reached only when an empty text gets its first letters, not at each key. One watch
            // is enough and is kept.
            if (!watch_ && source_.wake) watch_ = catalog->watch(source_.wake);
            catalog->look();
        }
    const size_t cursor = composer.cursor();
    const auto at = composer.recalling() ? std::nullopt : dollar_before(text, cursor);
    const std::string typed = at ? text.substr(*at + 1, cursor - *at - 1) : std::string();
    // Leaves closed_ alone, so after escape the menu stays closed until the word or its place
    // changes.
    if (at == at_ && typed == typed_) return;
    if (at != at_) {
        moved_ = false;
        if (group_) show_group(0);
    }
    at_ = at;
    typed_ = typed;
    closed_ = false;
    if (!at_) return;
    // Reaches to the end of the name, even behind the cursor. With the cursor after "$dep" in
    // "$deploy", typed_ is "dep" but end_ is 7, so insert() replaces the whole word.
    end_ = *at_ + 1 + skill_query(text, *at_)->size();
    take_up();
    // What somebody has gone to stays selected while it fits.
    const ListView::Item* before = moved_ ? list_.selected() : nullptr;
    // Copied before the filter runs, as the item itself may not outlast it.
    const ListView::Value chosen = before ? before->value : ListView::Value();
    list_.filter(typed_);
    if (before) list_.select(chosen);
    if (list_.size() == 0 && group_) show_group(0);
}

bool SkillMenu::key(const Key& key, Composer& composer) {
    using Kind = Key::Kind;
    if (!open() || (key.shift && key.kind != Kind::tab) || key.alt || key.ctrl) return false;
    if (key.kind == Kind::escape) {
        closed_ = true;
        return true;
    }
    if (key.kind == Kind::tab && groups_.size() > 1) {
        // Passes over groups where nothing fits; group 0 ends the search even if it is empty.
        do show_group(next_tab(group_, groups_.size(), key.shift));
        while (group_ && list_.size() == 0);
        moved_ = false;
        return true;
    }
    if (key.kind == Kind::tab || key.kind == Kind::enter) {
        const extensions::Skill* skill = picked(list_.selected());
        if (!skill) return false;
        // "$HOME" may mean just that, and a whole name is sent.
        const bool meant =
            moved_ || (!typed_.empty() && lower_ascii(skill->name).contains(lower_ascii(typed_)));
        // An enter that isn't meant for the menu goes back to the caller. With "HOME" typed,
        // "chrome" has the letters but not the word, so it is taken only after somebody has moved
        // in the list.
        if (key.kind == Kind::enter && !meant) return false;
        // The text is right already, so only the pick is noted and the key is passed on.
        if (key.kind == Kind::enter && skill->name == typed_) {
            chosen_[skill->name] = skill->location;
            return false;
        }
        insert(*skill, composer);
        return true;
    }
    const bool taken = list_.key(key);
    moved_ |= taken;
    return taken;
}

// The result points into shown_ and holds only until take_up() replaces that.
const extensions::Skill* SkillMenu::picked(const ListView::Item* item) const {
    const auto* location = item && shown_ ? std::get_if<std::string>(&item->value) : nullptr;
    if (!location) return nullptr;
    const auto skill = std::ranges::find(shown_->all, *location, &extensions::Skill::location);
    return skill == shown_->all.end() ? nullptr : &*skill;
}

void SkillMenu::choose(const ListView::Item& item) {
    // The menu may not have been opened yet, and picked() finds nothing without a snapshot.
    take_up();
    if (const extensions::Skill* skill = picked(&item)) chosen_[skill->name] = skill->location;
}

void SkillMenu::insert(const extensions::Skill& skill, Composer& composer) {
    const std::string& text = composer.shown();
    // Without a $ at the cursor nothing is replaced and the name goes in there. "run" with the
    // cursor at its end becomes "run $lint ", with blanks added only where none stand.
    const size_t from = at_ ? *at_ : composer.cursor(), to = at_ ? end_ : from;
    std::string name = "$" + skill.name;
    if (!at_ && from > 0 && !kPromptBlanks.contains(text[from - 1])) name.insert(0, " ");
    if (to == text.size() || !kPromptBlanks.contains(text[to])) name += ' ';
    chosen_[skill.name] = skill.location;
    composer.replace(from, to, name);
    // update() finds the new $ and opens the menu again, so closed_ is set after it. It may also
    // replace the snapshot that skill points into, so skill isn't read any more.
    update(composer);
    closed_ = true;
}

std::vector<std::string> SkillMenu::chosen(std::string_view text) const {
    return chosen_.empty() ? std::vector<std::string>() : called(text);
}

std::vector<std::string> SkillMenu::called(std::string_view text) const {
    std::vector<std::string> locations;
    const auto now = skills();
    if (!now) return locations;
    // A pick goes before the location that the call itself brings; a name with neither is left
    // out.
    for (const extensions::SkillName& one : extensions::called_skills(*now, text))
        if (const auto found = chosen_.find(one.name); found != chosen_.end())
            locations.push_back(found->second);
        else if (!one.location.empty())
            locations.push_back(one.location);
    return locations;
}

bool SkillMenu::calls_skill(std::string_view text) const {
    const auto now = skills();
    return now && trim(text).starts_with('/') && !extensions::called_skills(*now, text).empty();
}

std::vector<ListView::Item> SkillMenu::named(std::string_view typed, bool with_source) const {
    struct Found {
        int rank{}, order{};
        const extensions::Skill* skill{};
    };
    std::vector<Found> found;
    const auto now = skills();
    // told holds indexes into all, so only the skills listed there are offered.
    for (size_t i = 0; now && i < now->told.size(); ++i) {
        const extensions::Skill& skill = now->all[now->told[i]];
        const MatchField name{skill.name};
        const auto match = fuzzy_match(typed, {&name, 1});
        if (match && match->tier >= MatchTier::substring)
            found.push_back({match->rank(), words_of(skill.source).order, &skill});
    }
    // Better matches come first, then the order of the sources, then that of the catalog.
    std::ranges::stable_sort(found, [](const Found& a, const Found& b) {
        return a.rank != b.rank ? a.rank > b.rank : a.order < b.order;
    });
    std::vector<ListView::Item> items;
    for (const Found& one : found) {
        items.push_back({.name = "/" + printable(one.skill->name),
                         .cells = {{.text = one_line(one.skill->description, 100)}},
                         .value = one.skill->location});
        if (!with_source) continue;
        const std::string_view source =
            one.skill->label.empty() ? words_of(one.skill->source).label : std::string_view(one.skill->label);
        items.back().cells.push_back({.text = printable(source), .whole = true});
    }
    return items;
}

std::vector<Line> SkillMenu::view(int columns, int rows, const Theme& theme) {
    constexpr int kLeastForTabs = 4;
    take_up();
    // The tabs take the last row: of 4 rows the list gets 3, and with fewer it keeps them all.
    const bool tabs = groups_.size() > 1 && rows >= kLeastForTabs;
    std::vector<Line> view = list_.view(columns, tabs ? rows - 1 : rows, theme);
    if (tabs) view.push_back(with_tabs({{"  tab", theme.dim, {}}}, groups_, group_, columns, theme));
    return view;
}

}  // namespace zelk::tui
