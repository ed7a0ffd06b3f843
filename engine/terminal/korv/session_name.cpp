#include "engine/terminal/korv/session_name.h"

#include <algorithm>
#include <optional>

#include "base/json/json.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::terminal::korv {
namespace {

constexpr const char* kNameLog = "korv_rename";

// "brave-otter", as Korv names them itself.
bool is_default_name(std::string_view label) {
    const size_t middle = label.find('-');
    auto is_word = [](std::string_view word) {
        return !word.empty() && std::ranges::all_of(word, [](char c) { return c >= 'a' && c <= 'z'; });
    };
    return middle != label.npos && is_word(label.substr(0, middle)) && is_word(label.substr(middle + 1));
}

}  // namespace

std::string clean_title(std::string_view title) {
    std::string clean;
    size_t count = 0;
    for (size_t at = 0; at < title.size() && count < 128;) {
        const Utf8Step step = utf8_step(title, at);
        at += step.size;
        const char32_t c = step.character;
        if (!step.valid) continue;
        if (c == '\t' || c == '\n' || c == '\r')
            clean += ' ';
        else if (c < 32 || (c >= 127 && c <= 159))
            continue;
        else
            append_utf8(clean, c);
        ++count;
    }
    return std::string(trim(clean, " "));
}

struct SessionName::State {
    Pane pane;
    std::string workspace;
    Cancel cancel;
    std::mutex mutex;
    std::condition_variable changed;
    std::optional<std::string> next;
    bool working{};
    std::string last_name, why;  // that we gave; how the last title fared
    Thread thread;

    std::string give(const std::string& title) {
        if (!is_trusted(pane.program, workspace, kNameLog)) return "korv_unavailable";
        auto status = ask(pane, {"skill", "status", "--json"}, 64 << 10, kNameLog, cancel);
        const auto skills = status ? json::Document::parse(*std::move(status)) : fail("NoAnswer");
        bool names = false;
        if (skills)
            for (json::Value each : (*skills)["harnesses"].items())
                names |= each["session_naming"].boolean() == true;
        if (!names) return "option_off";
        auto told = ask(pane, {"session", "inspect", "--json", "--", pane.block}, 1 << 20, kNameLog, cancel);
        const auto session = told ? json::Document::parse(*std::move(told)) : fail("NoAnswer");
        const auto label = session ? (*session)["label"].string() : std::nullopt;
        if (!label || label->size() > 512) return "label_unreadable";
        if (*label == title) return "already_named";
        if (!is_default_name(*label) && (last_name.empty() || *label != last_name))
            return "named_by_someone_else";
        if (!ask(pane, {"session", "rename", "--", pane.block, title}, 4096, kNameLog, cancel))
            return "rename_failed";
        last_name = title;
        return "renamed";
    }

    void work() {
        std::unique_lock lock(mutex);
        while (next && !cancel.requested()) {
            const std::string title = *std::exchange(next, std::nullopt);
            lock.unlock();
            std::string how = give(title);
            trace(kNameLog, "{}", how);
            lock.lock();
            why = std::move(how);
        }
        working = false;
        changed.notify_all();
    }
};

SessionName::SessionName(Pane pane, std::string workspace) : state_(std::make_shared<State>()) {
    state_->pane = std::move(pane);
    state_->workspace = std::move(workspace);
}

SessionName::~SessionName() {
    state_->cancel.request();
    state_->thread.join();
}

void SessionName::set(std::string_view title) {
    std::string clean = clean_title(title);
    std::lock_guard lock(state_->mutex);
    if (clean.empty()) return trace(kNameLog, "empty_title");
    state_->next = std::move(clean);
    if (state_->working) return;
    state_->thread.join();  // it has nothing left to do
    auto thread = Thread::start("korv", [state = state_.get()] { state->work(); });
    if (!thread) return trace(kNameLog, "{}", thread.error().name);
    state_->thread = *std::move(thread);
    state_->working = true;
}

std::string SessionName::settle() {
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock, [&] { return !state_->working; });
    return state_->why;
}

}  // namespace zelk::terminal::korv
