/*
 * Keeps the composer's text, its chips and attachments, and the list that opens for a marked word.
 * Changes of the text end in composer_edited, which picks the list anew, finds the draft's key and
 * saves the text in the store. Chips and attachments of drafts that aren't shown wait in the
 * backstage's `draft_parts`, and restore_draft swaps them when another draft is shown. Prompts
 * taken back from a queue join the draft of their thread, shown or not.
 */
#include "app/state/composer.h"

#include <sys/stat.h>

#include <algorithm>

#include "app/state/backstage.h"
#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/tag_letters.h"

namespace zelk::app {
namespace {

// The last word when it begins with the mark.
std::optional<std::string_view> marked_word(std::string_view text, char mark) {
    // The mark must begin the text or follow a space or a line break: "see @src" gives "src",
    // "me@host" nothing. A space after the mark ends the word, so "@src now" gives nothing either.
    const size_t at = text.rfind(mark);
    if (at == text.npos || text.substr(at).contains(' ')) return std::nullopt;
    if (at > 0 && text[at - 1] != ' ' && text[at - 1] != '\n') return std::nullopt;
    return text.substr(at + 1);
}

void update_list(Composer& composer) {
    std::string_view text = composer.text;
    composer.list = Composer::List::none;
    composer.list_query.clear();
    // Commands count only while they are the whole text. Of the other two, '@' is tried first and
    // '$' only when no file word is found.
    if (text.starts_with('/') && !text.contains(' ')) {
        composer.list = Composer::List::commands;
        composer.list_query = lower_letters(text.substr(1));
    } else if (auto word = marked_word(text, '@')) {
        composer.list = Composer::List::files;
        composer.list_query = lower_letters(*word);
    } else if (auto name = marked_word(text, '$')) {
        composer.list = Composer::List::skills;
        composer.list_query = lower_letters(*name);
    }
}

void add_once(std::vector<std::string>& list, std::string item) {
    if (!contains(list, item)) list.push_back(std::move(item));
}

}  // namespace

std::string composer_draft(const App& app) {
    const ThreadState* thread = current_thread(app);
    // A thread that is still fresh shares the folder's draft, so what was typed before it came
    // about stays in view.
    const bool is_new_task = app.current_thread_id.empty() || (thread && thread->fresh);
    return is_new_task ? app.working_folder : thread_draft(app.current_thread_id);
}

void composer_edited(App& app, std::string text) {
    app.composer.text = std::move(text);
    update_list(app.composer);
    app.composer.draft = composer_draft(app);
    app.backstage->store.save_draft(app.composer.draft, app.composer.text);
}

void set_composer_text(App& app, std::string text) {
    // Counts the texts that were put there rather than typed.
    ++app.composer.replaced;
    composer_edited(app, show_tag_letters(std::move(text)));  // which may come from a page or a repository
}

void offer_composer_text(App& app, std::string text) {
    app.focus_composer = true;
    Composer& composer = app.composer;
    // Text left just as the last click put it doesn't count as typed, so the next click replaces
    // it. With "B" offered over a typed "x", the result is "B\n\nx".
    const bool typed = !trim(composer.text).empty() && composer.text != composer.offered;
    // A second click on the same offer would otherwise put it there twice.
    if (typed && composer.text.starts_with(text)) return;
    set_composer_text(app, typed ? text + "\n\n" + composer.text : std::move(text));
    // Taken from the composer, not from the argument, since set_composer_text may have changed
    // letters and the comparison above needs the text as it stands.
    if (!typed) composer.offered = composer.text;
}

void append_composer_text(App& app, std::string_view text) {
    const std::string& old = app.composer.text;
    // `old` refers to the composer's own text; the new text is complete before that is replaced.
    set_composer_text(app, (trim(old).empty() ? "" : old + "\n").append(text));
    show_task_again(app);
}

// Queued "a" and "b" with "c" typed since become "a\n\nb\n\nc". Chips and attachments join without
// duplicates.
void take_back(App& app, const std::string& thread, std::deque<QueuedPrompt> prompts) {
    const bool shown = thread == app.current_thread_id;
    const std::string draft = shown ? composer_draft(app) : thread_draft(thread);
    background::AppStore& store = app.backstage->store;
    std::string text;
    auto add = [&](std::string_view words) {
        if (!words.empty()) text.append(text.empty() ? "" : "\n\n").append(words);
    };
    for (const QueuedPrompt& prompt : prompts) {
        add(prompt.typed);
        add_to_draft(app, draft, {prompt.chips, prompt.attached_paths});
    }
    // A thread that isn't shown has its typed text only in the store, so it is read from there and
    // saved there, and the composer stays untouched.
    add(shown ? app.composer.text : store.draft(draft));
    if (!shown)
        store.save_draft(draft, std::move(text));
    else if (text != app.composer.text)
        set_composer_text(app, std::move(text));
    // Saves what the thread's queue holds at this moment, so the prompts taken back must have left
    // it before.
    note_queue(app, thread);
}

void note_queue(App& app, const std::string& thread) {
    std::vector<std::string> typed;
    // An unknown thread or an empty queue saves an empty text, which replaces what was noted
    // before.
    if (const auto found = app.threads.find(thread); found != app.threads.end())
        for (const QueuedPrompt& prompt : found->second.queued_prompts) typed.push_back(prompt.typed);
    app.backstage->store.save_draft(queue_draft(thread), join(typed, "\n\n"));
}

void restore_draft(App& app) {
    const std::string draft = composer_draft(app);
    // `composer.draft` still names the draft shown until now, so its parts must be put away under
    // that key before set_composer_text changes it. With the same draft the parts stay as they are
    // and only the text is read again.
    if (draft != app.composer.draft) {
        auto& kept = app.backstage->draft_parts;
        DraftParts& shown = app.composer;
        kept[app.composer.draft] = std::exchange(shown, {});
        shown = std::move(kept[draft]);
    }
    set_composer_text(app, app.backstage->store.draft(draft));
}

void add_to_draft(App& app, const std::string& draft, const DraftParts& added) {
    const bool shown = draft == composer_draft(app);
    // The key may be out of date until the next edit. Without this, restore_draft could file the
    // new parts under another draft.
    if (shown) app.composer.draft = draft;
    DraftParts& parts = shown ? app.composer : app.backstage->draft_parts[draft];
    for (const std::string& chip : added.chips) add_once(parts.chips, chip);
    for (const std::string& path : added.attached_paths) add_once(parts.attached_paths, path);
}

// The prefixes keep these texts apart in the one store, also from a new task's draft, whose key is
// the bare folder.
std::string thread_draft(std::string_view id) { return "thread:" + std::string(id); }
std::string queue_draft(std::string_view id) { return "queue:" + std::string(id); }
std::string unheard_draft(std::string_view id) { return "unheard:" + std::string(id); }
std::string commit_draft(std::string_view draft) { return "commit:" + std::string(draft); }

void attach_file(App& app, std::string absolute_path) {
    add_to_draft(app, composer_draft(app), {.chips = {}, .attached_paths = {std::move(absolute_path)}});
}
void remove_attachment(App& app, std::string_view path) { std::erase(app.composer.attached_paths, path); }
void add_chip(App& app, std::string chip) {
    add_to_draft(app, composer_draft(app), {.chips = {std::move(chip)}, .attached_paths = {}});
}
void remove_chip(App& app, std::string_view chip) { std::erase(app.composer.chips, chip); }

void insert_file_mention(App& app, std::string_view path) {
    // Cuts off the mention being typed, from its '@' on. Without one, the whole text is kept.
    std::string text = app.composer.text.substr(0, app.composer.text.rfind('@'));
    std::string_view name = path;
    while (name.ends_with('/')) name.remove_suffix(1);
    // In the folder "/work", "src/a.cpp" becomes "/work/src/a.cpp"; a path that begins with '/'
    // stays as it is.
    std::string full =
        name.starts_with('/') ? std::string(name) : current_folder(app) + "/" + std::string(name);
    struct stat status{};
    // Something that exists, a folder too, becomes an attachment and its mention goes from the
    // text. Otherwise the path is written out with a space behind it, which also closes the file
    // list.
    if (::stat(full.c_str(), &status) == 0)
        attach_file(app, std::move(full));
    else
        text.append("@").append(path).append(" ");
    set_composer_text(app, std::move(text));
    app.focus_composer = true;
}

// Refers into the state itself: copy it before the thread or the working folder may change.
const std::string& current_folder(const App& app) {
    const ThreadState* thread = current_thread(app);
    return thread ? thread->folder : app.working_folder;
}

}  // namespace zelk::app
