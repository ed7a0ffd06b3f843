/*
 * Finds the token and the owner, then sends the text and after it the file, each only where there
 * is one. What the environment gives goes before the stored settings, value by value. The first
 * failure ends it, so the file isn't sent where its text didn't get through.
 */
#include "background/telegram/owner_message.h"

#include <fmt/format.h>

#include "background/telegram/bot_api.h"
#include "background/telegram/bot_settings.h"
#include "base/error_words.h"
#include "base/files/path.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/letters.h"

namespace zelk::background {
namespace {

struct Receiver {
    std::string token;
    int64_t owner = 0;
};

Result<Receiver> find_receiver() {
    Receiver found{std::string(environment_variable("ZELK_TELEGRAM_TOKEN")),
                   telegram_owner(environment_variable("ZELK_TELEGRAM_OWNER"))};
    // Where the environment has both, the settings file isn't read, so a missing or damaged one
    // doesn't matter then.
    if (!found.token.empty() && found.owner != 0) return found;
    const auto settings = read_telegram_settings();
    if (!settings)
        return fail("NotConfigured", settings.error() == "SyntaxError"
                                         ? "~/.zelk/telegram.json is damaged: " + error_notice("SyntaxError")
                                         : "Telegram is not configured yet. Connect it in Zelk Settings.");
    if (found.token.empty()) found.token = settings->token;
    if (found.owner == 0) found.owner = telegram_owner(settings->owner);
    if (!TelegramApi::is_token(found.token) || found.owner == 0)
        return fail("NotConfigured", "Telegram token or owner ID missing in ~/.zelk/telegram.json.");
    return found;
}

}  // namespace

Result<void> message_owner(std::string_view text, const std::string& file, const Cancel& stop) {
    const Receiver to = TRY(find_receiver());
    const TelegramApi api(to.token);
    if (const auto message = trim_white_space(text); !message.empty())
        TRY(api.send_text(to.owner, message, "", stop));
    if (file.empty()) return {};
    // The ending alone decides whether a file goes as a picture, in capitals or not: "A.PNG"
    // counts as one.
    const bool picture = is_one_of(lower_ascii(file_ending(file)), {"png", "jpg", "jpeg", "gif", "webp"});
    (void)api.call("sendChatAction",
                   fmt::format(R"({{"chat_id":{},"action":"{}"}})", to.owner,
                               picture ? "upload_photo" : "upload_document"),
                   stop);
    // The action sent before is only a hint for the chat, so its result is dropped; this one
    // decides.
    const auto sent = api.send_file(to.owner, file, picture, stop);
    if (sent) return {};
    return fail(sent.error().name, fmt::format("Couldn't send {}: {}", file, error_notice(sent.error())));
}

}  // namespace zelk::background
