/*
 * Sends requests to Telegram's bot API and turns the responses into JSON or an error. call and
 * send_file go through the send function below, and send_text goes through call. That function
 * waits when Telegram asks for it and gives failures names by which callers decide whether to try
 * again. Long texts become several messages, and files go out as multipart forms.
 */
#include "background/telegram/bot_api.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/json/writer.h"
#include "base/net/http_client.h"
#include "base/test_switches.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/plain_name.h"
#include "engine/config/service.h"

namespace zelk::background {
namespace {

using std::chrono::seconds;

constexpr seconds kLongest{40}, kLongestUpload{45};
constexpr int kMostTries = 5;
// Telegram takes 4096 characters in a message, so kMostCharacters leaves some room. kMostBytes
// limits the response, kMostFile what is uploaded.
constexpr size_t kMostBytes = 16 << 20, kMostFile = 50 << 20, kMostCharacters = 3800;

// The test's address counts only if it begins like this, as the token becomes part of the URL.
std::string_view origin() {
    const std::string_view test = test_switch(TestSwitch::telegram_origin);
    return test.starts_with("http://127.0.0.1:") ? test : config::kTelegramApi;
}

// No response gives TelegramUnreachable, one with a bad status or without JSON TelegramFailed, and
// one whose "ok" isn't true TelegramRefused. A cancelled request keeps its own name.
Result<json::Document> send(const Secret& token, std::string_view method, std::string_view type,
                            std::string_view body, std::chrono::seconds longest, const Cancel& stop) {
    auto url = Url::parse(fmt::format("{}/bot{}/{}", origin(), token.reveal(), method));
    // The URL holds the token, so the error doesn't quote it.
    if (!url) return fail("TelegramFailed", "Telegram request failed");
    http::Request request;
    request.method = "POST";
    request.url = *std::move(url);
    request.headers = {{"Content-Type", std::string(type)}};
    request.body = body;
    request.limits.total = Deadline::in(longest);
    request.limits.body_bytes = kMostBytes;
    auto response = http::Client::shared().send(request, stop);
    // Who sends much is told for how long that is too much.
    for (int tries = 0; response && response->status == 429 && tries < kMostTries; ++tries) {
        const auto refusal = json::Document::parse(response->body);
        // One second if Telegram names no time. The limits turn 0 into 1 and 300 into 60.
        const int64_t wait = refusal ? (*refusal)["parameters"]["retry_after"].integer().value_or(1) : 1;
        stop.wait(Deadline::in(seconds(std::clamp<int64_t>(wait, 1, 60))));
        // A deadline is a point in time, and the wait may have used it up, so each try gets a new
        // one.
        request.limits.total = Deadline::in(longest);
        response = http::Client::shared().send(request, stop);
    }
    if (!response && response.error().error == "Cancelled") return std::unexpected(response.error().error);
    auto answer = response && response->ok() ? json::Document::parse(std::move(response->body))
                                             : fail("TelegramFailed");
    if (!answer)
        return fail(response ? "TelegramFailed" : "TelegramUnreachable",
                    "Check bot token, network and webhook settings");
    if (!(*answer)["ok"].boolean().value_or(false))
        return fail("TelegramRefused", "Telegram rejected the request");
    return answer;
}

// At the ends of lines where that is possible.
std::vector<std::string> pieces_of(std::string_view text) {
    if (count_characters(text) <= kMostCharacters) return {std::string(text)};
    std::vector<std::string> pieces;
    std::string piece;
    size_t length = 0;
    auto end = [&] {
        // If there is nothing but white space, find_last_not_of gives npos, and adding 1 makes
        // that 0: the view is empty and no message is made of it.
        const std::string_view kept(piece.data(), piece.find_last_not_of(" \t\r\n") + 1);
        if (!trim_white_space(kept).empty()) pieces.emplace_back(kept);
        piece.clear();
        length = 0;
    };
    for (std::string_view line : split(text, '\n')) {
        line = without_return(line);
        while (true) {
            // A line of 9000 characters gives pieces of 3800, 3800 and 1400, and the next line
            // joins the last if it fits. The 1 is for the line break, which end() cuts off again
            // where a piece stops. An empty line has to get through once, to add its break.
            const std::string_view part = first_characters(line, kMostCharacters);
            const size_t more = count_characters(part) + 1;
            if (length > 0 && length + more > kMostCharacters) end();
            piece.append(part).append("\n");
            length += more;
            line.remove_prefix(part.size());
            if (line.empty()) break;
        }
    }
    end();
    return pieces;
}

std::string message(int64_t chat, std::string_view text, std::string_view app_url) {
    std::string body;
    json::Writer out(body);
    out.begin_object().member("chat_id", chat).member("text", text);
    out.key("link_preview_options").begin_object().member("is_disabled", true).end_object();
    if (!app_url.empty()) {
        // Telegram wants a list of rows that are lists of buttons, hence the two arrays around one
        // button.
        out.key("reply_markup")
            .begin_object()
            .key("inline_keyboard")
            .begin_array()
            .begin_array()
            .begin_object();
        out.member("text", "Open Zelk").key("web_app").begin_object().member("url", app_url).end_object();
        out.end_object().end_array().end_array().end_object();
    }
    out.end_object();
    return body;
}

}  // namespace

bool TelegramApi::is_token(std::string_view text) {
    return text.contains(':') && is_plain_name(text, text.npos, "-:");
}

// wait is time that Telegram may hold the request on purpose: with 25 seconds of it the limit is
// 65.
Result<json::Document> TelegramApi::call(std::string_view method, std::string_view body, const Cancel& stop,
                                         std::chrono::seconds wait) const {
    return send(token_, method, "application/json", body, kLongest + wait, stop);
}

// The waits in again apply to each piece anew. A piece that still fails ends the sending; those
// before it have already arrived.
Result<void> TelegramApi::send_text(int64_t chat, std::string_view text, std::string_view app_url,
                                    const Cancel& stop, std::initializer_list<seconds> again) const {
    const std::vector<std::string> pieces = pieces_of(text);
    for (size_t i = 0; i < pieces.size(); ++i) {
        // The button goes below the last piece only.
        const std::string body = message(chat, pieces[i], i + 1 == pieces.size() ? app_url : "");
        auto sent = call("sendMessage", body, stop);
        for (const seconds before : again) {
            if (sent || stop.requested()) break;
            stop.wait(Deadline::in(before));
            sent = call("sendMessage", body, stop);
        }
        TRY(std::move(sent));
    }
    return {};
}

Result<void> TelegramApi::send_file(int64_t chat, const std::string& path, bool is_picture,
                                    const Cancel& stop) const {
    const std::string content = TRY(read_file(path, kMostFile));
    // Random, so that the file's content won't contain it and end the part early.
    const std::string border = "zelk-" + random_hex(16);
    std::string name(file_name(path));
    // The name stands in quotes in a header line, which a quote or a line break would end.
    // 'a"b.png' becomes "a_b.png".
    std::ranges::replace_if(
        name, [](char c) { return c == '"' || static_cast<unsigned char>(c) < ' '; }, '_');
    const std::string body = fmt::format(
        "--{0}\r\nContent-Disposition: form-data; "
        "name=\"chat_id\"\r\n\r\n{1}\r\n--{0}\r\nContent-Disposition: "
        "form-data; name=\"{2}\"; filename=\"{3}\"\r\nContent-Type: application/octet-stream\r\n\r\n{4}\r\n"
        "--{0}--\r\n",
        border, chat, is_picture ? "photo" : "document", name, content);
    TRY(send(token_, is_picture ? "sendPhoto" : "sendDocument", "multipart/form-data; boundary=" + border,
             body, kLongestUpload, stop));
    return {};
}

}  // namespace zelk::background
