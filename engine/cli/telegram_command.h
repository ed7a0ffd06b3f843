#pragma once
#include <string>
#include <vector>

namespace zelk::cli {

int run_telegram();                                            // the bot, until it is stopped
int run_telegram_send(const std::vector<std::string>& words);  // to its owner

}  // namespace zelk::cli
