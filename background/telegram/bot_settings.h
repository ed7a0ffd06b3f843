#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::background {

// What the window keeps of the bot, in telegram.json: for nobody else's eyes.
struct TelegramSettings {
    std::string token, owner;  // the owner's number, as it was typed
    std::string models;        // those that can be chosen, with commas; empty: all
    bool allow_all = false, all_models = true;
    bool enabled = false;  // it runs while the window is open
};
Result<TelegramSettings> read_telegram_settings();
Result<void> save_telegram_settings(const TelegramSettings& settings);

int64_t telegram_owner(std::string_view text);  // 0: that is nobody's number

}  // namespace zelk::background
