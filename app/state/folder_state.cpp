#include "app/state/folder_state.h"

#include <poll.h>

#include <optional>

#include "app/checkpoints/turn_checkpoints.h"
#include "app/git/git.h"
#include "app/state/backstage.h"
#include "app/state/composer.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

constexpr auto kPause = std::chrono::milliseconds(160);

using Checkout = Result<void> (*)(const std::string&, const std::string&, const Cancel&);

void go_to_branch(App& app, std::string branch, Checkout checkout) {
    const std::string folder = current_folder(app);
    app.branch_error.clear();
    app.backstage->run(
        [folder, branch, checkout](const Cancel& stop) { return checkout(folder, branch, stop); },
        [folder, branch](App& state, Result<void> done) {
            if (current_folder(state) != folder) return;
            if (!done) {
                state.branch_error = done.error().text;
                return;
            }
            state.git.branch = branch;
            state.focus_composer = true;
            refresh_folder(state);
        });
}

}  // namespace

void refresh_folder(App& app) {
    const std::string folder = current_folder(app);
    if (folder.empty()) return;
    const bool is_known = app.git_folder == folder;
    if (!is_known) {
        app.git = {};
        app.branch_error.clear();
        app.git_folder = folder;
        prepare_checkpoints(app, folder);
    }
    // Only the last wish counts.
    auto& newest = app.backstage->folder_look;
    const uint64_t mine = ++*newest;
    app.backstage->run(
        [folder, newest, mine, is_known](const Cancel& stop) -> std::optional<GitStatus> {
            if (is_known) (void)wait_for_fd(stop.fd(), POLLIN, Deadline::in(kPause), Cancel::never());
            if (*newest != mine || stop.requested()) return std::nullopt;
            return read_git_status(folder, stop);
        },
        [folder, newest, mine](App& state, std::optional<GitStatus> status) {
            if (status && *newest == mine && current_folder(state) == folder) state.git = *std::move(status);
        });
}

void choose_branch(App& app, std::string_view chosen) {
    std::string branch(trim(chosen));
    app.branch_error.clear();
    if (branch.empty() || current_folder(app).empty()) return;
    if (branch == app.git.branch)
        app.focus_composer = true;
    else
        go_to_branch(app, std::move(branch), switch_branch);
}

void begin_branch(App& app, std::string_view typed_name) {
    std::string branch = branch_name(typed_name);
    if (branch.empty())
        app.branch_error = "Enter a valid branch name.";
    else if (!current_folder(app).empty())
        go_to_branch(app, std::move(branch), create_branch);
}

std::string branch_name(std::string_view typed) {
    std::string lower = lower_ascii(trim(typed));
    std::string_view rest = lower;
    while (rest.starts_with('/') || rest.starts_with("zelk/")) rest.remove_prefix(rest[0] == '/' ? 1 : 5);
    std::string slug;
    for (char c : rest) {
        const bool is_word = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
        if (is_word)
            slug += c;
        else if (!slug.empty() && !slug.ends_with('-'))
            slug += '-';
    }
    if (slug.ends_with('-')) slug.pop_back();
    return slug.empty() ? slug : "zelk/" + slug;
}

}  // namespace zelk::app
