#pragma once
#include <mutex>
#include <optional>

#include "background/store/app_store.h"
#include "background/telegram/bot_settings.h"
#include "base/process/child.h"

namespace zelk::background {

// The bot as a process of ours: it ends with this one. Any thread may call.
class TelegramBot {
public:
    static TelegramBot& of_window();

    Result<void> start(const AppStore& store, const TelegramSettings& settings);  // in place of one that runs
    bool stop();                                                                  // false: none was started
    bool is_running();

private:
    std::mutex mutex_;
    std::optional<Child> child_;
};

}  // namespace zelk::background
