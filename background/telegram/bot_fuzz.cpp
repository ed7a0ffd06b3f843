#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <mutex>

#include "background/telegram/bot.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/net/http_server.h"
#include "base/sync/deadline.h"
#include "base/test_switches.h"
#include "base/text/utf8.h"

using namespace zelk;
using namespace zelk::background;

constexpr int64_t kOwner = 7, kNow = 1'800'000'000;

// A thread that is just ending looks to the leak checker as if it had lost what it is about to free.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

// Answers as Telegram does, with the updates that it was given; then the bot is to end.
class Telegram {
public:
    Telegram()
        : server_(*http::Server::start([this](const auto& request, auto& out) { answer(request, out); })) {
        char name[] = "/tmp/bot_XXXXXX";
        home_ = ::mkdtemp(name);
        ::setenv("ZELK_HOME", name, 1);
        ::setenv("ZELK_BIN", "/bin/echo", 1);  // the answer to what the owner asks
        ::setenv("ZELK_TELEGRAM_OWNER", "7", 1);
        ::setenv(test_switch_name(TestSwitch::telegram_origin),
                 fmt::format("http://127.0.0.1:{}", server_->port()).c_str(), 1);
    }
    ~Telegram() { std::filesystem::remove_all(home_); }

    void tell(std::string updates) {
        static char token[] = "ZELK_TELEGRAM_TOKEN=1:a";
        ::putenv(token);  // the bot takes it out
        const Cancel stop;
        {
            const std::lock_guard lock(mutex_);  // the last answer may still be on its way
            updates_ = std::move(updates);
            told_ = false;
            stop_ = stop;
        }
        const auto may_read = [](const std::string&, const std::string&, std::string_view) { return true; };
        (void)run_telegram_bot(may_read, stop);
    }

private:
    void answer(const http::ServerRequest& request, http::Responder& out) {
        const auto body = json::Document::parse(request.body);
        // Nobody but the owner ever hears of anything.
        if (request.target.contains("/send"))
            if (body ? (*body)["chat_id"].integer() != kOwner
                     : !request.body.contains("name=\"chat_id\"\r\n\r\n7\r\n"))
                std::abort();
        std::unique_lock lock(mutex_);
        const bool asks = request.target.ends_with("/getUpdates") && (*body)["limit"].integer() != 1;
        const std::string result = asks && !told_ ? updates_ : "[]";
        if (asks && told_) stop_.request();
        told_ |= asks;
        lock.unlock();
        out.reply(200, {}, R"({"ok":true,"result":)" + result + "}");
    }

    std::string home_;
    std::mutex mutex_;
    std::string updates_;
    bool told_ = false;
    Cancel stop_;
    const std::unique_ptr<http::Server> server_;
};

// What Telegram says has come: as it stands, or, by the first byte, as a text that the owner wrote just now.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    static const int quiet = ::dup2(::open("/dev/null", O_WRONLY), 1);  // it tells where it listens
    (void)quiet;
    static Telegram telegram;
    const TestClock clock(kNow * 1000);
    std::string text(reinterpret_cast<const char*>(data) + 1, size - 1), updates;
    if (data[0] % 2 == 0) {
        updates = std::move(text);
        const auto document = json::Document::parse(updates);
        if (!document || !document->root().is(json::Kind::array) || document->root().size() == 0) return 0;
    } else {
        const std::string sender = fmt::format(R"({{"id":{},"type":"private","is_bot":false}})", kOwner);
        json::Writer out(updates);
        out.begin_array().begin_object().member("update_id", data[0]).key("message").begin_object();
        out.key("chat").raw(sender).key("from").raw(sender).member("date", kNow);
        out.member("text", to_valid_utf8(text)).end_object().end_object().end_array();
    }
    telegram.tell(std::move(updates));
    return 0;
}
