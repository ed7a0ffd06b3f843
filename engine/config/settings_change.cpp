/*
 * Carries out one SettingsChange on a settings file that is open in a json::Editor, and reports
 * whether the file changed and what workspaces lost by it. apply_change first tidies the top of
 * the file and the workspaces' entries, so that the overload of apply chosen by std::visit meets
 * the newer key names. Most edits go through a Section, which treats the top and an entry alike
 * and gathers its results in a changed flag owned by the caller. A failure returns at once and
 * undoes nothing, so the editor holds a complete change only after a success.
 */
#include "engine/config/settings_change.h"

#include <algorithm>

#include "base/contains.h"
#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "engine/config/directories.h"
#include "engine/config/key_table.h"
#include "engine/config/shortcuts.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

using json::quoted;
using json::Value;

// The top of the file or one workspace's entry, for changes by key.
class Section {
public:
    // Keeps references to the file and the flag and a pointer to the workspace's name, so all
    // three must outlive it. A null workspace means the top of the file. The flag is only ever
    // raised, which lets several sections share one.
    Section(json::Editor& file, const std::string* workspace, bool& changed)
        : file_(file), workspace_(workspace), changed_(changed) {}

    // Looked up anew on each call, so it shows what earlier edits left.
    Value object() const { return workspace_ ? file_.root()["workspaces"][*workspace_] : file_.root(); }

    // json goes into the file as it is, so a text has to pass through quoted first.
    Result<void> set(std::string_view key, std::string_view json) {
        return note(key,
                    workspace_ ? file_.set({"workspaces", *workspace_, key}, json) : file_.set({key}, json));
    }
    Result<void> set(std::string_view key, std::string_view member, std::string_view json) {
        return note(key, workspace_ ? file_.set({"workspaces", *workspace_, key, member}, json)
                                    : file_.set({key, member}, json));
    }
    bool remove(std::string_view key) {
        bool removed = workspace_ ? file_.remove({"workspaces", *workspace_, key}) : file_.remove({key});
        changed_ |= removed;
        return removed;
    }
    // An object that loses its last member goes with it.
    bool remove(std::string_view key, std::string_view member) {
        bool removed =
            workspace_ ? file_.remove({"workspaces", *workspace_, key, member}) : file_.remove({key, member});
        // With {"sound": {"max": true}}, removing max leaves an empty object, and sound goes as
        // well.
        if (removed && object()[key].size() == 0) remove(key);
        changed_ |= removed;
        return removed;
    }
    // Only the first dot divides: "models.a.b" is the member "a.b" of models, so ids may have dots
    // of their own. fast_mode takes its companion along, which would otherwise describe a choice
    // that is gone.
    bool remove_dotted(std::string_view key) {
        size_t dot = key.find('.');
        if (dot != key.npos) return remove(key.substr(0, dot), key.substr(dot + 1));
        bool removed = remove(key);
        if (removed && key == "fast_mode") remove("fast_mode_model_bound");
        return removed;
    }

private:
    // WrongKind tells that something on the way to the key isn't an object; the error is renamed
    // and given the key. Others keep their name. A success can still hold false, for an edit that
    // changed nothing.
    Result<void> note(std::string_view key, Result<bool> changed) {
        if (!changed && changed.error() == "WrongKind")
            return fail("InvalidSettingsFormat", std::string(key));
        if (!changed) return fail(changed.error().name);
        changed_ |= *changed;
        return {};
    }

    json::Editor& file_;
    const std::string* workspace_;
    bool& changed_;
};

// Copies the names, so that callers can edit the file while they go through them.
std::vector<std::string> names_of(const Value& object) {
    std::vector<std::string> names;
    for (auto [name, value] : object.members()) names.emplace_back(name);
    return names;
}

std::string list_json(const std::vector<std::string>& texts) {
    std::string json;
    json::Writer writer(json);
    writer.begin_array();
    for (const std::string& text : texts) writer.value(text);
    writer.end_array();
    return json;
}

// Takes the entry out only if it is an object without members, then the map of workspaces if that
// was its last one. An entry of another kind stays as it is.
void remove_empty_entry(json::Editor& file, const std::string& workspace) {
    Value entry = file.root()["workspaces"][workspace];
    if (!entry.is(json::Kind::object) || entry.size() != 0) return;
    file.remove({"workspaces", workspace});
    if (file.root()["workspaces"].size() == 0) file.remove({"workspaces"});
}

// Moves what stands under a key's older name to the newer one, whose own members stay.
Result<void> rename_older_keys(Section section) {
    for (const SettingsKey& key : settings_keys()) {
        if (key.successor.empty()) continue;
        Value older = section.object()[key.name], newer = section.object()[key.successor];
        if (!older) continue;
        // Copied as text before the older key is removed, because the values are needed after it
        // is gone.
        std::vector<std::pair<std::string, std::string>> moved;
        // The newer key wins: if it has max, an older max isn't moved. A switch moves only with a
        // boolean, while names that aren't switches move with whatever they hold.
        for (auto [name, value] : older.members())
            if (!newer[name] && (value.boolean() || !key.has_switch(name)))
                moved.emplace_back(name, value.raw());
        // An older value that is no object has no members to move, so it goes over whole, but only
        // where the newer key is absent.
        bool as_it_is = !older.is(json::Kind::object) && !newer;
        std::string whole(older.raw());
        // Members can't be set inside a newer value that is no object. It gives way to an empty
        // one, though only when there is something to move into it.
        bool replace = newer && !newer.is(json::Kind::object) && !moved.empty();
        // The older key goes in any case, even if the newer one had all its members and nothing
        // moves.
        section.remove(key.name);
        if (as_it_is) TRY(section.set(key.successor, whole));
        if (replace) TRY(section.set(key.successor, "{}"));
        for (const auto& [name, value] : moved) TRY(section.set(key.successor, name, value));
    }
    return {};
}

// What workspaces lose when it is set for all, and the name of the copy that keeps their old values.
struct Shadow {
    bool cleared{};
    std::string_view kept_as;
};
// Looks for the dotted key first, then for a top-level one. A key that neither lookup finds is not
// cleared from workspaces.
Shadow shadow_of(std::string_view key) {
    if (const Setting* setting = find_setting(key)) return {setting->is(kForAll), setting->kept_as};
    const SettingsKey* row = find_settings_key(key);  // "model" is one of several that stand in one member
    return row ? Shadow{row->is(kForAll), row->kept_as} : Shadow();
}

// Removes the keys from each workspace's entry, so that the value set for all takes effect there.
// Two keys removed from one workspace and one from another count as three removed overrides in two
// touched workspaces.
Result<void> clear_overrides(json::Editor& file, const std::vector<std::string>& keys, AppliedChange& out) {
    Value workspaces = file.root()["workspaces"];
    if (!workspaces) return {};
    if (!workspaces.is(json::Kind::object)) return fail("InvalidSettingsFormat", "workspaces");
    for (const std::string& workspace : names_of(workspaces)) {
        Section entry(file, &workspace, out.changed);
        // An entry that isn't an object holds no overrides and is left alone, so it can't stop the
        // change.
        if (!entry.object().is(json::Kind::object)) continue;
        size_t before = out.removed_overrides;
        for (const std::string& key : keys) {
            if (!entry.remove_dotted(key)) continue;
            ++out.removed_overrides;
            const std::string_view kept_as = shadow_of(key).kept_as;
            // Several keys can share one kept_as, and several workspaces can lose the same key;
            // the name is still reported once.
            if (!kept_as.empty() && !contains(out.cleared, kept_as)) out.cleared.emplace_back(kept_as);
        }
        // An entry that lost nothing is not counted and not tidied away, even if it was empty
        // before.
        if (out.removed_overrides == before) continue;
        ++out.touched_workspaces;
        remove_empty_entry(file, workspace);
    }
    return {};
}

Result<void> change_shortcut(json::Editor& file, const UserChange::Shortcut& change, bool& changed) {
    Section top(file, nullptr, changed);
    Value before = top.object()["shortcuts"];
    if (before && !before.is(json::Kind::object)) return fail("ShortcutsMalformed");
    std::vector<std::string> same;
    // The file may hold one chord under several spellings, so all that mean the same are gathered;
    // a removal has to take every one of them.
    for (const std::string& name : names_of(before))
        if (same_shortcut(name, change.key)) same.push_back(name);

    // Neither a command nor a preset means removal. A chord that isn't bound is no error then.
    if (change.command.empty() && change.preset_json.empty()) {
        for (const std::string& name : same) top.remove("shortcuts", name);
        if (same.empty()) return {};
    } else {
        // A bound chord isn't overwritten: it has to be removed by a change of its own first.
        if (!same.empty()) return fail("ShortcutOccupied");
        auto chord = parse_shortcut(change.key);
        if (!chord) return fail("ShortcutInvalid");
        // The preset is put into the file as it stands, so it has to be valid JSON by itself. A
        // command needs no such test, because it gets quoted.
        if (change.command.empty() && !json::Document::parse(change.preset_json))
            return fail("InvalidSettingsFormat");
        TRY(top.set("shortcuts", chord_text(*chord),
                    change.command.empty() ? change.preset_json : quoted(change.command)));
    }
    // The check judges the whole object with the new binding in it, so it can only run after the
    // edit. When the last shortcut was removed, there is no object left to check.
    Value after = top.object()["shortcuts"];
    if (after && change.check && !change.check(after)) return fail("ShortcutInvalid");
    return {};
}

Result<void> apply(json::Editor& file, const UserChange& change, AppliedChange& out) {
    Section top(file, nullptr, out.changed);
    std::vector<std::string> set_here;  // what no workspace may shadow
    if (change.model) {
        const auto& [provider, model] = *change.model;
        // Where one model answers and reviews, it goes on so: a local server shouldn't have to load two.
        const Value reviewer = file.root()["providers"][provider]["reviewer_model"];
        // Has to compare before the new model is set, or the old one would be lost. If the
        // provider's model and its reviewer are both "a" and "b" is chosen, both become "b"; a
        // reviewer that differs stays.
        if (reviewer && reviewer.text() == file.root()["models"][provider].text())
            out.changed |= TRY(file.set({"providers", provider, "reviewer_model"}, quoted(model)));
        TRY(top.set("models", provider, quoted(model)));
        // Drops top-level keys whose place models.<provider> has taken, so that the old choice
        // doesn't stand beside the new one.
        for (const SettingsKey& key : settings_keys())
            if (key.replaced_by == "models." + change.model->provider) top.remove(key.name);
        // A workspace may still hold its choice for the gateway under "model", which would shadow
        // the one just made for all.
        if (change.model->provider == "gateway") set_here.emplace_back("model");
    }
    bool sets_fast_mode = false;
    for (const auto& [key, value] : change.values) {
        size_t dot = key.find('.');
        // A key without a dot is set whole; one with a dot sets a single member and leaves its
        // siblings, so sound.max doesn't touch sound.turn_end.
        if (dot == key.npos) {
            TRY(top.set(key, value));
        } else {
            std::string group = key.substr(0, dot);
            Value now = top.object()[group];
            // A broken status line or sound is worth nothing; other groups may hold more than is known here.
            if (now && !now.is(json::Kind::object) && (group == "status_line" || group == "sound"))
                TRY(top.set(group, "{}"));
            TRY(top.set(group, key.substr(dot + 1), value));
        }
        sets_fast_mode |= key == "fast_mode";
        bool sound = change.clear_workspace_sounds && key.starts_with("sound.");
        // Sounds are cleared from workspaces when the change asks for it; other keys when their
        // row in the key table says so.
        if (sound || shadow_of(key).cleared) set_here.push_back(key);
    }
    // Fast mode that was chosen together with a model goes when the model changes.
    if (sets_fast_mode && change.model)
        TRY(top.set("fast_mode_model_bound", "true"));
    else if (sets_fast_mode || change.model)
        top.remove("fast_mode_model_bound");
    // The mark follows the choice made for all, so a workspace must not keep one of its own,
    // whether it was just set or removed.
    if (sets_fast_mode || change.model) set_here.emplace_back("fast_mode_model_bound");

    if (change.shortcut) TRY(change_shortcut(file, *change.shortcut, out.changed));
    // Resets run after the values are set, so a key that is in both ends up removed. Each reset
    // key is also cleared from the workspaces, whatever shadow_of says of it.
    for (const std::string& key : change.reset) {
        std::string now(current_key_name(key));
        top.remove_dotted(now);
        if (!contains(set_here, now)) set_here.push_back(now);
    }
    return clear_overrides(file, set_here, out);
}

// Makes sure that the place for a workspace's own settings is one.
Result<void> check_entry(const json::Editor& file, const std::string& workspace) {
    // Absent is fine for both the map and the entry. What fails is a value of another kind, which
    // an edit would otherwise have to replace.
    Value workspaces = file.root()["workspaces"], entry = workspaces[workspace];
    if ((workspaces && !workspaces.is(json::Kind::object)) || (entry && !entry.is(json::Kind::object)))
        return fail("InvalidSettingsFormat");
    return {};
}

Result<void> apply(json::Editor& file, const DirectoryChange& change, AppliedChange& out) {
    using Action = DirectoryChange::Action;
    constexpr std::string_view kKey = "additional_directories";
    TRY(check_entry(file, change.workspace));
    Section entry(file, &change.workspace, out.changed);
    std::vector<std::string> before, after;
    // Clearing doesn't read the saved list, so a list that is broken can still be cleared: before
    // and after both stay empty, and the key is removed below.
    if (Value saved = entry.object()[kKey]; saved && change.action != Action::clear) {
        if (!saved.is(json::Kind::array)) return fail("InvalidSettingsFormat");
        for (Value item : saved.items()) {
            if (!item.string()) return fail("InvalidSettingsFormat");
            before.emplace_back(item.text());
        }
    }
    // change.resolved pairs a text from the settings with the folder it leads to. A text without a
    // pair stands for itself.
    auto folder_of = [&](const std::string& text) {
        auto found = std::ranges::find(change.resolved, text, &std::pair<std::string, std::string>::first);
        return found == change.resolved.end() ? text : found->second;
    };
    auto add = [&](const std::string& text) {
        if (!contains(after, text)) after.push_back(text);
    };
    // Entries that are already resolved come first, then the others in resolved form, then the new
    // ones, each folder once. With "../a" leading to "/x/a", a list of "../a" and "/x/b" plus a
    // new "/x/c" becomes "/x/b", "/x/a", "/x/c".
    if (change.action == Action::add) {
        for (const std::string& text : before)
            if (folder_of(text) == text) add(text);
        for (const std::string& text : before) add(folder_of(text));
        for (const std::string& text : change.also) add(text);
        add(change.directory);
    } else if (change.action == Action::remove) {
        // Matches the directory as it was written and as it resolves, so either form removes it.
        // The entries that stay keep their spelling and order.
        std::ranges::copy_if(before, std::back_inserter(after), [&](const std::string& text) {
            return text != change.directory && folder_of(text) != change.directory;
        });
    }
    // Counts the list after duplicates were merged, so adding a folder that is already there
    // doesn't use up the limit.
    if (after.size() > kMostAdditionalDirectories) return fail("TooManyDirectories");
    if (after.empty())
        entry.remove(kKey);
    else if (after != before)
        TRY(entry.set(kKey, list_json(after)));
    remove_empty_entry(file, change.workspace);
    return {};
}

bool is_of_kind(std::string_view tool, RuleChange::Kind kind) {
    switch (kind) {
        case RuleChange::Kind::all: return true;
        case RuleChange::Kind::commands: return tool == "bash";
        case RuleChange::Kind::urls: return tool == "url" || tool == "open_url" || tool == "browser_navigate";
        case RuleChange::Kind::web_fetch_domains: return tool == "web_fetch";
        case RuleChange::Kind::tools: break;
    }
    // The kind tools is what the others leave: not bash, not a URL tool, not web_fetch, and not
    // "*", which stands for more than one tool. The nested calls ask for the other kinds and
    // return from the switch, so they go one level deep.
    return tool != "*" && !is_of_kind(tool, RuleChange::Kind::commands) &&
           !is_of_kind(tool, RuleChange::Kind::urls) &&
           !is_of_kind(tool, RuleChange::Kind::web_fetch_domains);
}

Result<void> apply(json::Editor& file, const RuleChange& change, AppliedChange& out) {
    using Action = RuleChange::Action;
    if (!change.workspace.empty()) TRY(check_entry(file, change.workspace));
    Section section(file, change.workspace.empty() ? nullptr : &change.workspace, out.changed);
    Value permission = section.object()["permission"];
    if (permission && !permission.is(json::Kind::object)) return fail("InvalidSettingsFormat");

    // The rules are rebuilt tool by tool: they are one level deeper than a section reaches.
    auto rules_json = [](const std::vector<std::pair<std::string, std::string>>& rules) {
        std::string json;
        json::Writer writer(json);
        writer.begin_object();
        for (const auto& [pattern, decision] : rules) writer.key(pattern).raw(decision);
        writer.end_object();
        return json;
    };
    auto rules_of = [&](const std::string& tool) {
        std::vector<std::pair<std::string, std::string>> rules;
        Value now = section.object()["permission"][tool];
        // The short form "bash": "ask" is read as {"*": "ask"}, so that a pattern can be added
        // without losing the general decision.
        if (now && !now.is(json::Kind::object)) rules.emplace_back("*", now.raw());
        for (auto [pattern, decision] : now.members()) rules.emplace_back(pattern, decision.raw());
        return rules;
    };

    if (change.action == Action::remember) {
        // A known pattern changes its decision where it stands; a new one goes to the end, which
        // matters because the last rule that matches decides. Remembering "git *" as allowed on
        // top of "bash": "ask" gives {"*": "ask", "git *": "allow"}.
        auto rules = rules_of(change.tool);
        auto same = std::ranges::find(rules, change.pattern, &std::pair<std::string, std::string>::first);
        std::string decision = quoted(kDecisionWords[change.decision]);
        if (same != rules.end())
            same->second = decision;
        else
            rules.emplace_back(change.pattern, decision);
        return section.set("permission", change.tool, rules_json(rules));
    }
    for (const std::string& tool : names_of(permission)) {
        Value now = section.object()["permission"][tool];
        bool is_object = now.is(json::Kind::object);
        auto rules = rules_of(tool);
        size_t before = rules.size();
        if (change.action == Action::forget) {
            // Forgetting is about one pattern in an object, so the short form is left alone. Names
            // and patterns are compared without the spaces around them.
            if (!is_object || trim(tool) != change.tool) continue;
            std::erase_if(rules, [&](const auto& rule) { return trim(rule.first) == change.pattern; });
        } else {
            if (!is_of_kind(trim(tool), change.kind)) continue;
            // The decision is still raw JSON here, so the comparison includes its quotes. Rules
            // that ask or deny stay.
            std::erase_if(rules,
                          [](const auto& rule) { return equal_ignoring_case(rule.second, "\"allow\""); });
        }
        // A tool that lost no rule isn't written again, so a short form stays short and the file
        // doesn't count as changed.
        if (rules.size() == before) continue;
        if (rules.empty())
            section.remove("permission", tool);
        else
            TRY(section.set("permission", tool, rules_json(rules)));
    }
    if (!change.workspace.empty()) remove_empty_entry(file, change.workspace);
    return {};
}

Result<void> apply(json::Editor& file, const McpChange& change, AppliedChange& out) {
    using Action = McpChange::Action;
    TRY(check_entry(file, change.workspace));
    Section entry(file, &change.workspace, out.changed);
    McpChoices now = TRY(parse_mcp_choices(entry.object()));
    // Changes go to a copy, because whether an approval was withdrawn depends on the choices as
    // they were before.
    McpChoices next = now;
    // Keeps a server in one of the two lists at most: it leaves the one before it joins the other,
    // and it joins only once.
    auto move = [&](std::vector<std::string>& from, std::vector<std::string>& to) {
        std::erase(from, change.server);
        if (!contains(to, change.server)) to.push_back(change.server);
    };
    switch (change.action) {
        case Action::approve: move(next.disabled, next.enabled); break;
        case Action::reject:
            move(next.enabled, next.disabled);
            // Rejecting withdraws something only if the server was approved before, by its name or
            // by the approval for all. A server nobody had decided on gives false.
            out.approval_withdrawn = now.enable_all || contains(now.enabled, change.server);
            break;
        case Action::approve_all: next.enable_all = true; break;
        case Action::revoke_all:
            // Takes back the approvals alone; servers that were rejected by name stay rejected.
            next.enable_all = false;
            next.enabled.clear();
            out.approval_withdrawn = now.enable_all || !now.enabled.empty();
            break;
    }
    // An empty list is stored as no key at all, so that an entry without choices can be tidied
    // away at the end.
    auto store = [&](std::string_view key, const std::vector<std::string>& names) -> Result<void> {
        if (!names.empty()) return entry.set(key, list_json(names));
        entry.remove(key);
        return {};
    };
    TRY(store("enabledMcpjsonServers", next.enabled));
    TRY(store("disabledMcpjsonServers", next.disabled));
    if (next.enable_all)
        TRY(entry.set("enableAllProjectMcpServers", "true"));
    else
        entry.remove("enableAllProjectMcpServers");
    remove_empty_entry(file, change.workspace);
    return {};
}

// Adds or replaces a connection, or removes it when change.connection is empty. The connection
// itself is JSON and goes in as it is, while the model and the id are texts and get quoted.
Result<void> apply(json::Editor& file, const ConnectionChange& change, AppliedChange& out) {
    Section all(file, nullptr, out.changed);
    if (!change.connection.empty()) {
        TRY(all.set("providers", change.id, change.connection));
        if (!change.model.empty()) TRY(all.set("models", change.id, quoted(change.model)));
        if (change.choose) TRY(all.set("provider", quoted(change.id)));
        return {};
    }
    all.remove("providers", change.id);
    all.remove("models", change.id);
    // If another provider was chosen, the choice stays as it is.
    if (file.root()["provider"].text() != change.id) return {};
    // Read after the removal, so the connection that went can't be picked again. The first one
    // left in the file takes over; with none left, the choice goes too.
    std::vector<std::string> others = names_of(file.root()["providers"]);
    if (others.empty())
        all.remove("provider");
    else
        TRY(all.set("provider", quoted(others[0])));
    return {};
}

Result<void> apply(json::Editor& file, const FileChange& change, AppliedChange& out) {
    // The change brings its own function, which edits the file directly and returns whether it
    // changed anything. Overrides in workspaces aren't counted on this way.
    out.changed |= TRY(change.apply(file));
    return {};
}

}  // namespace

// Values are kept as JSON text, which apply puts into the file unaltered, so each overload has to
// produce valid JSON. They are applied in the order of the calls.
UserChange& UserChange::set(std::string key, std::string_view text) {
    values.emplace_back(std::move(key), quoted(text));
    return *this;
}
UserChange& UserChange::set(std::string key, bool on) {
    values.emplace_back(std::move(key), on ? "true" : "false");
    return *this;
}
UserChange& UserChange::set(std::string key, uint64_t number) {
    values.emplace_back(std::move(key), std::to_string(number));
    return *this;
}

Result<AppliedChange> apply_change(json::Editor& file, const SettingsChange& change) {
    AppliedChange out;
    // Moving values to newer names alone is no reason to write the file; dropping keys that nothing reads is.
    bool renamed = false;
    // The names are copied before the first edit, so the loop below doesn't depend on what tidying
    // does to the file.
    std::vector<std::string> workspaces = names_of(file.root()["workspaces"]);
    auto tidy = [&](const std::string* workspace) -> Result<void> {
        Section section(file, workspace, out.changed);
        if (!section.object().is(json::Kind::object)) return {};
        // A reset also covers the older name of its key, and does so before the rename could move
        // the value to the newer one. For sound.max the top is "sound" and the rest ".max", so
        // where notifications has sound as successor, notifications.max is removed.
        if (const auto* user = std::get_if<UserChange>(&change))
            for (const std::string& key : user->reset)
                for (const SettingsKey& known : settings_keys()) {
                    std::string now(current_key_name(key)), top = now.substr(0, now.find('.'));
                    if (!known.successor.empty() && known.successor == top)
                        section.remove_dotted(std::string(known.name) + now.substr(top.size()));
                }
        TRY(rename_older_keys({file, workspace, renamed}));
        section.remove("input_appearance");
        section.remove("maxxing_mode");
        return {};
    };
    // Tidying has to be done before the change is applied: a value left under an older name would
    // escape both the lookups and the clearing of overrides in apply.
    TRY(tidy(nullptr));
    for (const std::string& workspace : workspaces) TRY(tidy(&workspace));
    TRY(std::visit([&](const auto& kind) { return apply(file, kind, out); }, change));
    return out;
}

}  // namespace zelk::config
