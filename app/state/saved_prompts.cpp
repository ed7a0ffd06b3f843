/*
 * Keeps a list of prompts in the store under one key, the newest first. Saving and removing both
 * go through change, which reads the list, alters it and writes it back within a single store
 * edit. The outcome reaches the person as a toast; a successful removal shows none.
 */
#include "app/state/saved_prompts.h"

#include <functional>

#include "app/state/backstage.h"
#include "app/state/composer.h"
#include "background/notes/secret_text.h"
#include "base/json/members.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"

namespace zelk::app {
namespace {

constexpr std::string_view kPrompts = "saved_prompts";
constexpr size_t kMostPrompts = 200, kLabelLength = 80;

// Other windows keep some at the same time.
Result<void> change(App& app, const std::function<void(std::vector<std::string>&)>& act) {
    return app.backstage->store.change([&](background::StoreEdit& edit) {
        // The list is read inside the edit and not taken from an earlier saved_prompts call, whose
        // result could lack what another window has added.
        std::vector<std::string> prompts = json::read_texts(edit.pref(kPrompts));
        act(prompts);
        edit.set_list(kPrompts, prompts);
    });
}

}  // namespace

std::vector<std::string> saved_prompts(const background::AppStore& store) {
    return json::read_texts(store.pref(kPrompts));
}

std::string prompt_preview(std::string_view prompt) {
    for (std::string_view line : split_lines(prompt)) {
        line = trim(line);
        if (line.empty()) continue;
        if (count_characters(line) <= kLabelLength) return std::string(line);
        // The limit counts characters, not bytes. A line of 81 is cut to 79 and the ellipsis makes
        // 80.
        return std::string(trim(first_characters(line, kLabelLength - 1))) + "…";
    }
    return {};
}

void save_written_prompt(App& app) {
    const std::string text(trim(app.composer.text));
    if (text.empty()) {
        app.toast = translate("Write a message first, then save it.");
        return;
    }
    if (background::looks_like_secret(text)) {
        app.toast = translate("This looks like it holds a key or token, so it wasn't saved.");
        return;
    }
    auto saved = change(app, [&](std::vector<std::string>& prompts) {
        // An equal prompt is taken out first, so saving it again moves it to the front: A, B, C
        // with C saved becomes C, A, B.
        std::erase(prompts, text);
        prompts.insert(prompts.begin(), text);
        // The oldest stand at the end, so a 201st prompt pushes out the last one.
        if (prompts.size() > kMostPrompts) prompts.resize(kMostPrompts);
    });
    app.toast = saved ? translate("Saved. Open your prompts to use it again.") : saved.error().text;
}

// Prompts have no ids: the full stored text has to be given, not its preview.
void remove_prompt(App& app, std::string_view prompt) {
    auto removed = change(app, [&](std::vector<std::string>& prompts) { std::erase(prompts, prompt); });
    if (!removed) app.toast = removed.error().text;
}

}  // namespace zelk::app
