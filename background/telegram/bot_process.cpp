/*
 * Runs the bot as one child process that a mutex guards: starting ends the earlier child first,
 * and stopping or asking works on the child held at that moment.
 */
#include "background/telegram/bot_process.h"

#include "background/engine/launch.h"
#include "base/error_words.h"

namespace zelk::background {

TelegramBot& TelegramBot::of_window() {
    static TelegramBot bot;
    return bot;
}

Result<void> TelegramBot::start(const AppStore& store, const TelegramSettings& settings) {
    stop();
    Command command = helper_command(store, {"telegram"},
                                     {{"ZELK_TELEGRAM_TOKEN", settings.token},
                                      {"ZELK_TELEGRAM_OWNER", settings.owner},
                                      {"ZELK_TELEGRAM_MODELS", settings.all_models ? "" : settings.models},
                                      {"ZELK_TELEGRAM_ALLOW_ALL", settings.allow_all ? "1" : "0"}});
    command.out = command.err = Command::Stream::null;
    auto child = Child::start(command);
    if (!child) return fail(child.error().name, error_notice(child.error().name));
    const std::lock_guard lock(mutex_);
    child_ = *std::move(child);
    return {};
}

bool TelegramBot::stop() {
    std::optional<Child> child;
    {
        // Only the swap happens under the lock, so a child that is slow to end below doesn't hold
        // up other threads.
        const std::lock_guard lock(mutex_);
        child.swap(child_);
    }
    if (!child) return false;
    child->stop(std::chrono::milliseconds(800));
    return true;
}

bool TelegramBot::is_running() {
    const std::lock_guard lock(mutex_);
    // A deadline of zero milliseconds only asks whether the child has ended, without waiting for
    // it.
    return child_ && !child_->wait(Deadline::in(std::chrono::milliseconds(0)));
}

}  // namespace zelk::background
