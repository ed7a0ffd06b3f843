/*
 * Takes a shown message apart into text and files, and brings it back either into the composer or
 * as a new message. split_message undoes the display form, take_chips separates the leading chips,
 * and attach_if_there attaches the files that still exist. send_again borrows the composer for
 * this, so it has to put the person's draft back afterwards.
 */
#include "app/state/sent_message.h"

#include <sys/stat.h>

#include <algorithm>
#include <utility>

#include "app/state/composer.h"
#include "app/state/prompt_content.h"
#include "app/state/references.h"
#include "app/state/submit.h"
#include "background/engine/engine_files.h"
#include "base/contains.h"
#include "base/files/path.h"
#include "base/text/cut.h"

namespace zelk::app {

SentMessage split_message(std::string_view message) {
    constexpr std::string_view kClip = "📎 ";
    SentMessage out;
    for (std::string_view line : split(message, '\n')) {
        if (size_t middle = line.find("](");
            line.starts_with("![") && line.ends_with(')') && middle != line.npos) {
            // The 3 stands for "](" and the closing bracket: in "![a](/b.png)" the middle is 3 and
            // the length 12, which leaves the 6 characters of "/b.png".
            std::string_view target = line.substr(middle + 2, line.size() - middle - 3);
            std::string path = file_url_to_path(target).value_or(std::string(target));
            // An image line with a relative target or another kind of file isn't an attachment,
            // and falls through to the text.
            if (path.starts_with('/') && media_kind(path) != MediaKind::other) {
                out.files.push_back(std::move(path));
                continue;
            }
        } else if (line.starts_with(kClip)) {
            out.files.emplace_back(line.substr(kClip.size()));
            continue;
        }
        // Blank lines before the first words vanish, because nothing is added while the text is
        // empty; later ones stay.
        out.text.append(out.text.empty() ? "" : "\n").append(line);
    }
    return out;
}

namespace {

// A file that went with a message may be known by its name alone: then it is looked for where the task works.
bool attach_if_there(App& app, std::string_view file) {
    const std::string path = join_path(file.starts_with('/') ? "" : current_folder(app), file);
    struct stat status{};
    if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
    attach_file(app, path);
    return true;
}

// The chips that a message begins with, "/plan" and the like. Skills are known by their names in the text as
// well.
std::vector<std::string> take_chips(std::string& text) {
    std::vector<std::string> chips, servers;
    if (text.starts_with('$')) servers = background::mcp_server_names();
    while (true) {
        const size_t end = std::min(text.find_first_of(" \n"), text.size());
        std::string word = text.substr(0, end);
        if (!is_mode_chip(word) && !(word.starts_with('$') && contains(servers, word.substr(1))))
            return chips;
        chips.push_back(std::move(word));
        // The separator goes with the word: "/plan fix it" leaves "fix it". At the end of the
        // text, erase simply stops there.
        text.erase(0, end + 1);
    }
}

}  // namespace

void write_again(App& app, const SentMessage& message) {
    for (const std::string& file : message.files) (void)attach_if_there(app, file);
    std::vector<std::string> lines;
    for (std::string_view line : split(message.text, '\n'))
        if (line.size() < 2 || line[0] != '@' || !attach_if_there(app, line.substr(1)))
            lines.emplace_back(line);
    std::string text = join(lines, "\n");
    for (std::string& chip : take_chips(text)) add_chip(app, std::move(chip));
    offer_composer_text(app, std::move(text));
}

void send_again(App& app, const std::string& message) {
    SentMessage sent = split_message(message);
    Composer& composer = app.composer;
    const std::string text = composer.text;
    DraftParts& shown = composer;
    // The draft's chips and files are set aside and replaced by those of the old message. This
    // must come before the files are attached, and the draft may return only after the submit, or
    // the two would mix.
    DraftParts own = std::exchange(shown, {take_chips(sent.text), {}});
    for (const std::string& file : sent.files) (void)attach_if_there(app, file);
    submit_composer_message(app, sent.text);
    shown = std::move(own);
    if (composer.text != text) set_composer_text(app, text);
}

}  // namespace zelk::app
