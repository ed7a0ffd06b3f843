#pragma once
#include <chrono>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/json/json.h"
#include "base/sync/cancel.h"

namespace zelk::background {

// Telegram, as a bot reaches it. Errors carry a sentence for people.
class TelegramApi {
public:
    explicit TelegramApi(std::string_view token) : token_(std::string(token)) {}
    static bool is_token(std::string_view text);

    // The answer; what was asked for stands in its "result". `wait`: how long the server may hold it back.
    Result<json::Document> call(std::string_view method, std::string_view body, const Cancel& stop,
                                std::chrono::seconds wait = {}) const;
    // In several messages where it is long. `app_url`: of the mini app, for a button under the last one.
    // `again`: how long to wait before each further try of a message that didn't get through.
    Result<void> send_text(int64_t chat, std::string_view text, std::string_view app_url, const Cancel& stop,
                           std::initializer_list<std::chrono::seconds> again = {}) const;
    Result<void> send_file(int64_t chat, const std::string& path, bool is_picture, const Cancel& stop) const;

private:
    Secret token_;
};

}  // namespace zelk::background
