/*
 * Asks Telegram for new messages, has the agent work on those of one configured user, and sends
 * back its words and the files they name. Bot::run takes a lock, introduces itself and polls until
 * it is stopped; a message that passes is_for_us is either answered as a command or handed to
 * take_work. Messages are handled one after another and share the current folder, the model, the
 * update offset and the times of the last work. The text being worked at stays in the store until
 * its answer is sent, so a later start can mention it. The functions after the class match project
 * names and find files in an answer.
 */
#include "background/telegram/bot.h"

#include <fmt/format.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <utility>

#include "background/engine/unattended_run.h"
#include "background/store/app_store.h"
#include "background/telegram/bot_api.h"
#include "background/telegram/bot_settings.h"
#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/punctuation.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

using Projects = std::vector<TelegramProject>;
using std::chrono::seconds;

// kPoll is how long Telegram may hold a request while there is no news. kPause follows a failed
// one.
constexpr seconds kPoll{25}, kPause{10};
// A message may be kFreshSeconds old, or that far ahead where the clocks differ. kAtOnce is in
// seconds too: work that begins within it continues the work before. An empty answer that comes in
// less than kAtOnceMs wasn't waited for.
constexpr int64_t kFreshSeconds = 120, kAtOnce = 5, kAtOnceMs = 100;
// Strangers may write thousands of messages. One by one they would keep the owner's until those are old.
constexpr int kAtATime = 100;
// It asks for exact paths because find_reply_attachments finds files by their names in the answer.
constexpr std::string_view kPrompt =
    "You are Zelk, texting the user directly on Telegram. Talk like a sharp, friendly human teammate — "
    "direct, warm, natural, concise. No robotic filler or boilerplate. You have full access to the active "
    "project folder and tools. If you generate or inspect an image or document worth sending, include its "
    "exact path so it attaches automatically. You can also send proactive messages, reminders, images, or "
    "files anytime with `zelk telegram-send \"<message>\" --file <path>`.";
// The two minutes in the last line are kFreshSeconds: change both together.
constexpr std::string_view kHelp =
    "Hey — just text me like you'd text a teammate.\n\n"
    "Tag a project anytime with @name (like \"@zelk check tests\"). I'll send back images and files "
    "automatically when I make or find them.\n\n"
    "/projects  Your projects\n/use NAME  Switch project\n/models    Available models\n/model ID  Switch "
    "model\n"
    "/status    What I'm on right now\n/app       Open the mini app\n\n"
    "What you send over two minutes before I start again is dropped, without a reply.";
// This is just what Telegram's menu shows. answer_command compares the texts itself, so a new
// command has to be added there and in kHelp as well.
constexpr std::pair<std::string_view, std::string_view> kCommands[] = {
    {"projects", "List your projects"},
    {"use", "Switch active project"},
    {"models", "Show available models"},
    {"model", "Switch model"},
    {"status", "Show current project and model"},
    {"app", "Open the Zelk mini app"},
    {"help", "Show quick tips"}};

// An empty app_url means no mini app and no button. With no models listed, choose_model takes
// whatever ID it is given.
struct BotConfig {
    std::string token, app_url;
    int64_t owner = 0;
    std::vector<std::string> models;
    bool allow_all = false;
};

std::optional<BotConfig> read_config() {
    BotConfig config{.token = std::string(environment_variable("ZELK_TELEGRAM_TOKEN")),
                     .app_url = std::string(environment_variable("ZELK_TELEGRAM_APP_URL")),
                     .owner = telegram_owner(environment_variable("ZELK_TELEGRAM_OWNER")),
                     .allow_all = environment_variable("ZELK_TELEGRAM_ALLOW_ALL") == "1"};
    // Whoever runs here later has no business with it.
    ::unsetenv("ZELK_TELEGRAM_TOKEN");
    // Telegram opens mini apps over HTTPS alone. Any other address counts as none, and /app then
    // says how to set one.
    if (!config.app_url.starts_with("https://")) config.app_url.clear();
    // Blank entries are dropped: "a, ,b" gives "a" and "b".
    for (std::string_view model : split(environment_variable("ZELK_TELEGRAM_MODELS"), ','))
        if (!trim(model).empty()) config.models.emplace_back(trim(model));
    if (!TelegramApi::is_token(config.token) || config.owner == 0) return std::nullopt;
    return config;
}

// Called again for each message, so that a project added meanwhile is found. If the refresh fails,
// the list that the store has must do. The order is kept, as run starts in the first project.
Projects known_projects(AppStore& store) {
    (void)store.refresh();
    Projects projects;
    for (const std::string& path : store.list("known_projects")) {
        // Without this, "/a/b/" and "/a/b" would be two projects. Those with the same name in
        // different folders both stay.
        const std::string folder(without_trailing_slashes(path));
        if (is_folder(folder) && !contains(projects, folder, &TelegramProject::folder))
            projects.push_back({std::string(file_name(folder)), folder});
    }
    return projects;
}

void say(std::string_view line) { (void)write_all(2, std::string(line) + "\n"); }

// It keeps references to may_read and stop, so both must outlive it.
class Bot {
public:
    Bot(BotConfig config, const MayRead& may_read, const Cancel& stop)
        : config_(std::move(config)),
          may_read_(may_read),
          api_(config_.token),
          stop_(stop),
          store_(AppStore::open(state_folder())) {}

    // Returns without an error once it is stopped. A lock that can't be had, a failed introduction
    // or an update without a usable ID ends it with one; a failed poll doesn't.
    Result<void> run() {
        // Held until run returns. Two processes that poll with one token would get in each other's
        // way.
        const FileLock lock = TRY(take_lock());
        const Projects projects = known_projects(*store_);
        folder_ = projects.empty() ? current_folder().value_or(".") : projects[0].folder;
        const json::Document me = TRY(introduce());
        (void)api_.call("setMyCommands", commands(), stop_);
        const std::string name = me["result"]["username"] ? json::compact(me["result"]["username"]) : "null";
        (void)write_all(1, fmt::format("Listening as {} in {}. Ctrl+C stops the bridge.\n", name, folder_));
        // This comes before the first poll, as the next piece of work overwrites the entry. If the
        // message can't be sent, answer keeps the entry for another start.
        if (const std::string text = store_->text(unanswered_); !text.empty())
            answer(fmt::format("I was stopped before I could answer “{}”. Text it again if it still matters.",
                               first_characters(text, 200)));
        while (!stop_.requested()) TRY(poll());
        return {};
    }

private:
    // The first try doesn't wait, so that the user can be told why nothing happens before the
    // second one does. The name holds a part of the token's hash: bots with different tokens can
    // run side by side.
    Result<FileLock> take_lock() {
        const Folder state = TRY(open_state_folder(StateUse::write));
        const std::string name = fmt::format("telegram-{}.lock", id_);
        auto lock = FileLock::take(state, name, Deadline::in(seconds(0)), stop_);
        if (lock || lock.error() != "LockBusy") return lock;
        say("This bot is already running. Waiting for it to stop.");
        return FileLock::take(state, name, {}, stop_);
    }

    // A window that opens before there is a network starts us, too.
    Result<json::Document> introduce() {
        for (;;) {
            auto me = api_.call("getMe", "{}", stop_);
            // Only a missing connection is worth another try. A wrong token gets a response, which
            // makes it TelegramFailed, and that ends the bot at once.
            if (me || me.error() != "TelegramUnreachable") return me;
            say(me.error().text);
            if (stop_.wait(Deadline::in(kPause))) return fail("Cancelled");
        }
    }

    static std::string commands() {
        std::string body;
        json::Writer out(body);
        out.begin_object().key("commands").begin_array();
        for (const auto& [command, about] : kCommands)
            out.begin_object().member("command", command).member("description", about).end_object();
        out.end_array().end_object();
        return body;
    }

    Result<void> poll() {
        const int64_t asked = monotonic_ms();
        const auto updates =
            api_.call("getUpdates",
                      fmt::format(R"({{"timeout":{},"limit":{},"offset":{},"allowed_updates":["message"]}})",
                                  kPoll.count(), kAtATime, offset_),
                      stop_, kPoll);
        // A failure here is said and waited out, not returned, since an error would end run.
        if (!updates) {
            if (stop_.requested()) return {};
            say(updates.error().text);
            stop_.wait(Deadline::in(kPause));
            return {};
        }
        // It waits for news before it says that there are none. Somebody in between may not.
        if ((*updates)["result"].size() == 0 && monotonic_ms() - asked < kAtOnceMs)
            stop_.wait(Deadline::in(seconds(1)));
        for (const json::Value update : (*updates)["result"].items()) {
            const auto id = update["update_id"].integer();
            // Without an ID the offset couldn't move on, and the same update would come again and
            // again. The highest number is refused because adding one to it would overflow.
            if (!id || *id == INT64_MAX) return fail("NoUpdateId", "Missing Telegram update ID");
            // Raised before the message is looked at, so one that isn't for us is passed over as
            // well. After update 41 the next request asks from 42.
            offset_ = *id + 1;
            if (const json::Value message = update["message"]; is_for_us(message))
                take(std::string(trim_white_space(message["text"].text())));
            // The offset is past the handled updates alone, so the rest of the batch stays with
            // Telegram.
            if (stop_.requested()) break;
        }
        return {};
    }

    // The owner's own words, and new ones: what was sent while we were off isn't done hours later. What came
    // while an answer was being written is new.
    bool is_for_us(json::Value message) const {
        const json::Value from = message["from"];
        // In a private chat, the chat's ID is that of the other person, so both must be the
        // owner's. A missing is_bot counts against the message too, as an empty optional isn't
        // equal to false. Forwarded words are somebody else's.
        if (message["chat"]["type"].text() != "private" || message["chat"]["id"].integer() != config_.owner ||
            from["id"].integer() != config_.owner || from["is_bot"].boolean() != false ||
            message["forward_origin"] || trim_white_space(message["text"].text()).empty())
            return false;
        const auto date = message["date"].integer();
        if (!date || *date < 0) return false;
        const int64_t now = wall_ms() / 1000, age = now - *date;
        if (age >= -kFreshSeconds && age <= kFreshSeconds) return true;
        // Say that work ran from 1000 to 1600. A message of 1100 that is read at 1602 is 502
        // seconds old, yet it falls into that span and the work ended 2 seconds ago: it counts.
        // Read at 1606 it doesn't. Before the first work both times are 0, and no real date fits.
        return *date >= busy_from_ - kFreshSeconds && *date <= busy_until_ && now - busy_until_ <= kAtOnce;
    }

    // What answer_command doesn't know goes to the agent as it is, even if it begins with a slash;
    // just "/ask " is cut off.
    void take(const std::string& text) {
        const Projects projects = known_projects(*store_);
        if (auto reply = answer_command(text, projects))
            send(*reply);
        else
            take_work(text.starts_with("/ask ") ? text.substr(5) : text, projects);
    }

    std::string project_name(std::string_view otherwise = "home") const {
        const std::string_view name = file_name(folder_);
        return std::string(name.empty() ? otherwise : name);
    }
    std::string model_name() const { return model_.empty() ? "default" : model_; }

    // Null means that the text is work for the agent. A switch of folder or model lasts until the
    // next one or the end of the process, as neither is stored.
    std::optional<std::string> answer_command(const std::string& text, const Projects& projects) {
        if (text == "/help" || text == "/start") return std::string(kHelp);
        // The button itself isn't made here: send passes the address along with each text.
        if (text == "/app")
            return config_.app_url.empty()
                       ? "There is no mini app yet. Serve one of your own over HTTPS, and set "
                         "ZELK_TELEGRAM_APP_URL to its address."
                       : "Here's the mini app:";
        if (text == "/status")
            return fmt::format("On {} using {} ({}).", project_name(), model_name(),
                               config_.allow_all ? "full access" : "sensitive actions are blocked");
        if (text == "/models")
            return config_.models.empty()
                       ? "Using all connected models. Send /model ID to pick one, or /model "
                         "default to reset."
                       : fmt::format("Currently on {}. Available: {}", model_name(),
                                     join(config_.models, ", "));
        if (text == "/projects") return list(projects);
        if (text.starts_with("/use ")) {
            const TelegramProject* found = find_project(projects, text.substr(5));
            if (!found) return "Didn't find that project — send /projects to see the list.";
            folder_ = found->folder;
            return fmt::format("Got it, switched to {}.", found->name);
        }
        if (text.starts_with("/model ")) return choose_model(std::string(trim(text.substr(7))));
        return std::nullopt;
    }

    std::string list(const Projects& projects) const {
        if (projects.empty())
            return fmt::format("I'm in {} right now. No other projects saved in Zelk yet.", project_name());
        std::string text = "Projects I can jump into (@name or /use name):";
        // Compared by folder, as two projects may have the same name.
        for (const TelegramProject& project : projects)
            text += "\n- " + project.name + (project.folder == folder_ ? " (active)" : "");
        return text;
    }

    // An empty model_ stands for the default one, so "default" is taken before the list is
    // consulted and works with any list.
    std::string choose_model(std::string model) {
        if (model == "default") {
            model_.clear();
            return "Back on the default model.";
        }
        if (!config_.models.empty() && !contains(config_.models, model)) return "Pick one from /models.";
        model_ = std::move(model);
        return fmt::format("Switched to {}.", model_);
    }

    void take_work(const std::string& text, const Projects& projects) {
        const TaggedText tagged = split_project_tag(text, projects);
        // The switch outlasts this message: later ones without a tag go to the same project.
        if (tagged.project) folder_ = tagged.project->folder;
        if (tagged.text.empty()) {
            send(fmt::format("On {} now — what do you need?", project_name("project")));
            return;
        }
        // The order matters from here on. Telegram is first told that the update is done, then the
        // store gets the text, and then the work begins. If the process ends during the work, the
        // next start mentions the text but doesn't do it again. What that extra request returns is
        // ignored: offset_ hasn't moved, so poll gets it once more.
        act("typing");
        // It is never done twice, whatever becomes of us meanwhile.
        (void)api_.call("getUpdates", fmt::format(R"({{"offset":{},"limit":1,"timeout":0}})", offset_),
                        stop_);
        (void)store_->set_text(unanswered_, tagged.text);
        const int64_t now = wall_ms() / 1000;
        // Work that follows at once keeps the earlier start, so a queue counts as one span. If
        // messages of 1010 and 1020 came during work from 1000 to 1600, the first starts its own
        // at 1601. With busy_from_ set to 1601, the second would be too old when its turn came.
        if (now - busy_until_ > kAtOnce) busy_from_ = now;
        const std::string mode = config_.allow_all ? "full-access" : "ask";
        const RunEnd run = run_unattended({.folder = folder_,
                                           .prompt = tagged.text,
                                           .model = model_,
                                           .permission_mode = mode,
                                           .system = std::string(kPrompt),
                                           .saved = true,
                                           .command_seconds = 300},
                                          *store_, stop_);
        answer(answer_of(run));
        std::string kept;
        // Looks through all that the agent said, not just its last words, so a file named midway
        // is found too.
        for (const ReplyAttachment& file : find_reply_attachments(run.all, folder_)) {
            // Links are resolved first, so the question is about the file that would really be
            // sent, and that same path is then sent. The mode is that of the run.
            const auto path = real_path(file.path);
            if (!path || !may_read_(*path, folder_, mode)) {
                kept += "\n" + file.path;
                continue;
            }
            act(file.is_picture ? "upload_photo" : "upload_document");
            (void)api_.send_file(config_.owner, *path, file.is_picture, stop_);
        }
        if (!kept.empty()) send("Not sent, as the agent may not read it unasked:" + kept);
        // Set after the files, so what is written while they upload still counts as sent during
        // the work.
        busy_until_ = wall_ms() / 1000;
    }

    // Nobody reads a book in a chat, which takes a message a second.
    static std::string words_of(const RunEnd& run) {
        // About six messages of the size that send_text makes. Above that, only run.last is sent,
        // cut to the same length, with a note on where the rest is.
        constexpr size_t kMost = 20'000;
        if (count_characters(run.all) <= kMost) return run.all;
        const std::string_view last = first_characters(run.last, kMost);
        return std::string(last) + "\n\nThat isn't all. The rest is in this task, in Zelk on your computer.";
    }

    // The agent's words, then what kept it from its work.
    static std::string answer_of(const RunEnd& run) {
        // With neither words nor a problem there would be nothing to send, so a general sentence
        // stands in. The blank line is put in only between two parts that both have text.
        std::string problem = unfinished_words(run);
        if (run.how == RunEnd::How::failed) problem.insert(0, "Ran into an error: ");
        if (run.all.empty() && problem.empty())
            return "Ran into a snag on that — check that your provider is connected in Zelk and try again.";
        return words_of(run) + (run.all.empty() || problem.empty() ? "" : "\n\n") + problem;
    }

    // The action goes into the JSON unescaped, so pass plain words. A failure is ignored, as this
    // is just a sign that something is going on.
    void act(std::string_view action) {
        (void)api_.call("sendChatAction",
                        fmt::format(R"({{"chat_id":{},"action":"{}"}})", config_.owner, action), stop_);
    }

    // For replies that settle the stored text. Those to commands go through send, which leaves the
    // entry alone.
    void answer(std::string_view text) {
        if (send(text)) (void)store_->set_text(unanswered_, "");
    }

    // A line that is down for a moment costs no answer.
    bool send(std::string_view text) {
        // Up to three tries for each message: at once, after 2 seconds, and after 10 more.
        const auto sent = api_.send_text(config_.owner, text, config_.app_url, stop_, {seconds(2), kPause});
        if (!sent && !stop_.requested()) say(sent.error().text);
        return sent.has_value();
    }

    // Members are made in the order in which they stand here: id_ and api_ need config_, and
    // unanswered_ needs id_.
    const BotConfig config_;
    // The same for a token at every start, so the lock and the stored text are found again,
    // without the token in either name.
    const std::string id_ = sha256_hex(config_.token).substr(0, 12);
    // Where the store keeps what is worked at: nobody sends it to us again.
    const std::string unanswered_ = "telegram_unanswered:" + id_;
    const MayRead& may_read_;
    const TelegramApi api_;
    const Cancel& stop_;
    const std::unique_ptr<AppStore> store_;
    std::string folder_, model_;
    int64_t offset_ = 0, busy_from_ = 0, busy_until_ = 0;  // seconds since 1970
};

bool is_one_of_endings(std::string_view token, std::initializer_list<std::string_view> endings) {
    return std::ranges::any_of(endings, [&](std::string_view ending) { return token.ends_with(ending); });
}

// Where a name may end: in quotes it has blanks, and Chinese has other punctuation, and no blanks at all.
constexpr bool (*kBorders[])(char32_t) = {
    [](char32_t c) { return c < 0x80 && std::string_view("\r\n\"'`").contains(static_cast<char>(c)); },
    [](char32_t c) { return c < 0x80 && std::string_view(" \t(),;").contains(static_cast<char>(c)); },
    [](char32_t c) { return c >= 0x80 && ends_word(c); }};

// What isn't taken as a whole is offered in smaller pieces.
void take_names(std::string_view text, size_t border, const std::function<bool(std::string_view)>& take) {
    // Cuts at the borders of one level and offers each piece to take. One that it refuses is cut
    // again at the next level, three in all. In "See `my plan.pdf`" the quotes already yield the
    // name with its blank; in "made a1.png, b1.png" the whole line is no file, and the second
    // level finds both.
    for (size_t begin = 0, at = 0; begin < text.size();) {
        const Utf8Step step = utf8_step(text, at);
        if (step.size > 0 && !kBorders[border](step.character)) {
            at += step.size;
            continue;
        }
        const std::string_view piece = trim(text.substr(begin, at - begin));
        if (!piece.empty() && !take(piece) && border + 1 < std::size(kBorders))
            take_names(piece, border + 1, take);
        // Skips the border, which may have several bytes. At the end of the text the step is 0;
        // going on by at least one byte ends the loop there.
        begin = at += std::max<size_t>(step.size, 1);
    }
}

}  // namespace

Result<void> run_telegram_bot(const MayRead& may_read, const Cancel& stop) {
    auto config = read_config();
    if (!config)
        return fail("NotConfigured",
                    "Set ZELK_TELEGRAM_TOKEN and ZELK_TELEGRAM_OWNER (your numeric user ID).");
    return Bot(*std::move(config), may_read, stop).run();
}

const TelegramProject* find_project(const Projects& projects, std::string_view query) {
    // The first pass wants the whole name, the second a part of it. With "zelk-web" and "zelk" in
    // this order, "@zelk" finds the second and "@web" the first. The result points into projects,
    // so it is valid no longer than that list.
    query = trim_white_space(query);
    while (query.starts_with('@')) query.remove_prefix(1);
    const std::string wanted = lower_letters(query);
    if (wanted.empty()) return nullptr;
    for (const bool whole : {true, false})
        for (const TelegramProject& project : projects) {
            const std::string name = lower_letters(project.name);
            if (whole ? name == wanted : name.contains(wanted)) return &project;
        }
    return nullptr;
}

TaggedText split_project_tag(std::string_view text, const Projects& projects) {
    const std::string flat = collapse_white_space(text);
    TaggedText found{};
    for (std::string_view word : split(flat, ' ')) {
        // An "@" word that matches no project stays in the text, and so does each one after the
        // first match. If just zelk and web are projects, "ask @anna about @zelk and @web" gives
        // zelk and "ask @anna about and @web".
        if (!found.project && word.starts_with('@') && (found.project = find_project(projects, word)))
            continue;
        found.text.append(found.text.empty() ? "" : " ").append(word);
    }
    return found;
}

std::vector<ReplyAttachment> find_reply_attachments(std::string_view answer, std::string_view folder) {
    // kShortest leaves out a bare ".png", but also "a.md", which has four bytes. kMostBytes is 20
    // MiB.
    constexpr size_t kMost = 4, kShortest = 5;
    constexpr off_t kMostBytes = 20 << 20;
    std::vector<ReplyAttachment> files;
    take_names(answer, 0, [&](std::string_view name) {
        while (name.ends_with('.')) name.remove_suffix(1);
        // Lowered just to compare the ending: the path keeps its case, which a file system may
        // tell apart.
        const std::string lower = lower_ascii(name);
        const bool picture = is_one_of_endings(lower, {".png", ".jpg", ".jpeg", ".webp", ".gif"});
        if (name.size() < kShortest ||
            (!picture && !is_one_of_endings(lower, {".pdf", ".md", ".txt", ".zip", ".html", ".csv"})))
            return false;
        const std::string path = name.starts_with("~/")  ? join_path(home_folder(), name.substr(2))
                                 : name.starts_with('/') ? std::string(name)
                                                         : join_path(folder, name);
        struct stat status{};
        // False makes take_names try smaller pieces. A file that exists gives true below even if
        // it isn't added, being empty, too large, a repetition or the fifth: its name is settled
        // and needn't be cut up.
        if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
        if (files.size() < kMost && status.st_size > 0 && status.st_size <= kMostBytes &&
            !contains(files, path, &ReplyAttachment::path))
            files.push_back({picture, path});
        return true;
    });
    return files;
}

}  // namespace zelk::background
