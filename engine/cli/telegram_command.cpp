#include "engine/cli/telegram_command.h"

#include <fmt/format.h>

#include "background/telegram/bot.h"
#include "background/telegram/bot_api.h"
#include "background/telegram/bot_settings.h"
#include "base/error_words.h"
#include "base/files/path.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/letters.h"
#include "engine/cli/console.h"

namespace zelk::cli {
namespace {

using background::TelegramApi;

struct Receiver {
    std::string token;
    int64_t owner = 0;
};

Result<Receiver> find_receiver() {
    Receiver found{std::string(environment_variable("ZELK_TELEGRAM_TOKEN")),
                   background::telegram_owner(environment_variable("ZELK_TELEGRAM_OWNER"))};
    if (!found.token.empty() && found.owner != 0) return found;
    const auto settings = background::read_telegram_settings();
    if (!settings)
        return fail("NotConfigured", settings.error() == "SyntaxError"
                                         ? "~/.zelk/telegram.json is damaged: " + error_notice("SyntaxError")
                                         : "Telegram is not configured yet. Connect it in Zelk Settings.");
    if (found.token.empty()) found.token = settings->token;
    if (found.owner == 0) found.owner = background::telegram_owner(settings->owner);
    if (!TelegramApi::is_token(found.token) || found.owner == 0)
        return fail("NotConfigured", "Telegram token or owner ID missing in ~/.zelk/telegram.json.");
    return found;
}

Result<void> send(const std::vector<std::string>& words) {
    std::vector<std::string> text;
    std::string file;
    for (size_t i = 0; i < words.size(); ++i) {
        if (words[i] == "--file" && i + 1 < words.size())
            file = words[++i];
        else
            text.push_back(words[i]);
    }
    const Receiver to = TRY(find_receiver());
    const TelegramApi api(to.token);
    const std::string all = join(text, " ");
    if (const auto message = trim_white_space(all); !message.empty())
        TRY(api.send_text(to.owner, message, "", Cancel::never()));
    if (file.empty()) return {};
    const bool picture = is_one_of(lower_ascii(file_ending(file)), {"png", "jpg", "jpeg", "gif", "webp"});
    (void)api.call("sendChatAction",
                   fmt::format(R"({{"chat_id":{},"action":"{}"}})", to.owner,
                               picture ? "upload_photo" : "upload_document"),
                   Cancel::never());
    const auto sent = api.send_file(to.owner, file, picture, Cancel::never());
    if (sent) return {};
    return fail(sent.error().name,
                fmt::format("Couldn't send {}: {}", file,
                            sent.error().text.empty() ? error_notice(sent.error().name) : sent.error().text));
}

int report(const Result<void>& done) {
    if (done) return 0;
    const std::string& text = done.error().text;
    (void)write_err(printable(text.empty() ? error_notice(done.error().name) : text) + "\n");
    return 1;
}

}  // namespace

int run_telegram() { return report(background::run_telegram_bot(Cancel::never())); }
int run_telegram_send(const std::vector<std::string>& words) { return report(send(words)); }

}  // namespace zelk::cli
