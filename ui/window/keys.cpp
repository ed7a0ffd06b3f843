/*
 * Reads key names such as "ctrl-p" and finds the actions bound to a key. `actions_for` parses the
 * key of a binding with `key_named`, compares it with the pressed one and lets `depth_of` judge
 * where its context lies around the focus; the deepest contexts come first.
 */
#include "ui/window/keys.h"

#include <algorithm>
#include <utility>

#include "base/text/cut.h"

namespace zelk::ui {
namespace {

// How deep the contexts reach that "Picker > TextInput" asks for: each must lie somewhere inside the one
// before it. 0: anywhere at all; -1: they aren't all there.
int depth_of(std::string_view wanted, std::span<const std::string_view> contexts) {
    // Goes from the innermost name outwards. With Window, Picker, TextInput around the focus,
    // "Picker > TextInput" finds TextInput at 3 and Picker at 2, and gives 3.
    size_t depth = contexts.size();
    int deepest = 0;
    while (!trim(wanted).empty()) {
        const size_t cut = wanted.rfind('>');
        const std::string_view name = trim(cut == wanted.npos ? wanted : wanted.substr(cut + 1));
        wanted = cut == wanted.npos ? std::string_view() : wanted.substr(0, cut);
        while (depth > 0 && contexts[depth - 1] != name) --depth;
        if (depth == 0) return -1;
        if (deepest == 0) deepest = static_cast<int>(depth);
        // The next name has to lie further out, so "A > A" needs two of them.
        --depth;
    }
    return deepest;
}

}  // namespace

std::string KeyEvent::name() const {
    std::string name;
    for (auto [held, word] : {std::pair{with.control, "ctrl-"},
                              {with.alt, "alt-"},
                              {with.shift, "shift-"},
                              {with.command, "cmd-"}})
        if (held) name += word;
    return name + key;
}

KeyEvent key_named(std::string_view name) {
    KeyEvent event;
    for (bool more = true; more;) {
        more = false;
        // A prefix is taken off if something remains behind it, so "ctrl--" is ctrl with "-".
        for (auto [word, held] : {std::pair{std::string_view("ctrl-"), &event.with.control},
                                  {"alt-", &event.with.alt},
                                  {"shift-", &event.with.shift},
                                  {"cmd-", &event.with.command}})
            if (name.size() > word.size() && name.starts_with(word)) {
                *held = more = true;
                name.remove_prefix(word.size());
            }
    }
    event.key = name;
    const Modifiers& with = event.with;
    if (with.control || with.alt || with.command) return event;
    if (name == "space") event.text = " ";
    // One byte, or a first byte from 0x80 on, is a character itself; names like "enter" type
    // nothing.
    if (name.size() == 1 || static_cast<unsigned char>(name[0]) >= 0x80) event.text = name;
    if (with.shift && name.size() == 1 && name[0] >= 'a' && name[0] <= 'z')
        event.text = static_cast<char>(name[0] - 'a' + 'A');
    return event;
}

std::vector<std::string_view> actions_for(const KeyEvent& key, std::span<const std::string_view> contexts,
                                          std::span<const Binding> bindings) {
    std::vector<std::pair<int, std::string_view>> found;
    // Last to first: with equal depth a later binding comes before an earlier one, and the stable
    // sort below keeps that.
    for (size_t i = bindings.size(); i-- > 0;) {
        const Binding& binding = bindings[i];
        // A quick test before parsing. It lets "pageup" through for "p"; the exact comparison
        // drops it.
        if (!binding.key.ends_with(key.key)) continue;
        const KeyEvent bound = key_named(binding.key);
        if (bound.key != key.key || bound.with != key.with) continue;
        const int depth = depth_of(binding.context, contexts);
        if (depth >= 0) found.emplace_back(depth, binding.action);
    }
    std::stable_sort(found.begin(), found.end(), [](auto& a, auto& b) { return a.first > b.first; });
    std::vector<std::string_view> actions;
    for (auto& [depth, action] : found) actions.push_back(action);
    return actions;
}

}  // namespace zelk::ui
