/*
 * Starts the Telegram bot and sends single messages to its owner from the command line. Both
 * commands hand a Result to report, which turns it into an exit status of 0 or 1 and puts the
 * failure on standard error. The bot is also given may_read as a callback, so reads on its side
 * are decided by the same settings and policy code that the engine uses.
 */
#include "engine/cli/telegram_command.h"

#include "background/telegram/bot.h"
#include "background/telegram/owner_message.h"
#include "base/error_words.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/config/active_settings.h"
#include "engine/config/environment.h"
#include "engine/config/words.h"
#include "engine/policy/access.h"
#include "engine/policy/target.h"

namespace zelk::cli {
namespace {

// A later --file replaces an earlier one. As the last word, --file has no value to take, so it is
// sent as part of the text.
Result<void> send(const std::vector<std::string>& words) {
    std::vector<std::string> text;
    std::string file;
    for (size_t i = 0; i < words.size(); ++i) {
        if (words[i] == "--file" && i + 1 < words.size())
            file = words[++i];
        else
            text.push_back(words[i]);
    }
    return background::message_owner(join(text, " "), file, Cancel::never());
}

// Settings are loaded anew on each call, so an edited rule counts from the next question on. A
// folder that can't be resolved is used as it was given.
bool may_read(const std::string& path, const std::string& folder, std::string_view permission_mode) {
    const auto mode = config::parse_permission_mode(permission_mode);
    const auto settings = config::ActiveSettings::load({.workspace = real_path(folder).value_or(folder),
                                                        .flags = {},
                                                        .set = {},
                                                        .rules = config::environment_rules()});
    // An unknown mode word or unreadable settings mean no.
    if (!mode || !settings) return false;
    const auto verdict =
        policy::judge(policy::describe_read({.name = "read_file"}, path),
                      *policy::Access(*settings, *mode).now(), {.rules_only = true}, Cancel::never());
    // A judgement that failed, or one that decided on anything other than run, is a no as well.
    return verdict && verdict->decision == policy::Verdict::Decision::run;
}

// An error without a text of its own is described by its name instead. If even that can't be
// written, the write error is returned in place of status 1.
Result<int> report(const Result<void>& done) {
    if (done) return 0;
    const std::string& text = done.error().text;
    TRY(write_err(printable(text.empty() ? error_notice(done.error().name) : text) + "\n"));
    return 1;
}

}  // namespace

Result<int> run_telegram(const Invocation&) {
    return report(background::run_telegram_bot(may_read, Cancel::never()));
}
Result<int> run_telegram_send(const Invocation& invocation) { return report(send(invocation.words)); }

}  // namespace zelk::cli
