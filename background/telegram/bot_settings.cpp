/*
 * Reads and writes the bot's settings as one JSON object in the state folder and turns the owner's
 * typed number into an id, forgiving on reading what people write by hand.
 */
#include "background/telegram/bot_settings.h"

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/letters.h"
#include "base/text/number.h"

namespace zelk::background {
namespace {

constexpr std::string_view kFile = "telegram.json";

// Numbers are stored as texts, but people write them.
std::string text_or_number(json::Value value) {
    // A text loses its outer white space; anything else is taken as it stands in the file, so both
    // "42" and 42 give 42.
    return value.string() ? std::string(trim_white_space(value.text())) : std::string(value.raw());
}

}  // namespace

int64_t telegram_owner(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    // What can't be read as a 64-bit number ends as 0, and so does a negative one: "+42" gives 42,
    // "-5" gives 0.
    return std::max<int64_t>(read_number<int64_t>(text).value_or(0), 0);
}

Result<TelegramSettings> read_telegram_settings() {
    std::string text = TRY(read_file(state_path(kFile), 1 << 20));
    const json::Document file = TRY(json::Document::parse(std::move(text)));
    // `owner_id` goes before `owner`. Saving writes only `owner`, so the other key lasts until the
    // next save.
    const json::Value owner = file["owner_id"] ? file["owner_id"] : file["owner"];
    return TelegramSettings{.token = std::string(trim_white_space(file["token"].text())),
                            .owner = text_or_number(owner),
                            .models = std::string(file["models"].text()),
                            .allow_all = file["allow_all"].boolean().value_or(false),
                            .all_models = file["all_models"].boolean().value_or(true),
                            .enabled = file["enabled"].boolean().value_or(false)};
}

Result<void> save_telegram_settings(const TelegramSettings& settings) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("token", settings.token).member("owner", settings.owner);
    out.member("models", settings.models).member("allow_all", settings.allow_all);
    out.member("all_models", settings.all_models).member("enabled", settings.enabled).end_object();
    const Folder state = TRY(open_state_folder(StateUse::write));
    return replace_file(state, kFile, text);
}

}  // namespace zelk::background
