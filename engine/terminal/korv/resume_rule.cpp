#include "engine/terminal/korv/resume_rule.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::terminal::korv {
namespace {

constexpr const char* kLog = "korv_rule";
constexpr std::string_view kLine =
    "require(\"zelk\") -- zelk resume rule; turn it off with the korv_resume_rule setting";
constexpr std::string_view kOwn = "-- Written by zelk. zelk owns this file and its Korv resume rule.";
constexpr std::string_view kHowToStop =
    "-- Turn it off with the korv_resume_rule setting in zelk's settings.json.";
constexpr size_t kMostInit = 1 << 20, kMostOwn = 64 << 10;

using Lines = std::vector<std::string>;

// A text between quotes: none of its bytes can end it.
std::string lua_text(std::string_view text) {
    std::string quoted;
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte < 32 || byte > 126 || c == '"' || c == '\\')
            quoted += fmt::format("\\{:03}", byte);
        else
            quoted += c;
    }
    return quoted;
}

std::string own_file(const RuleJob& job) {
    auto rule = [&](std::string_view key, std::string_view command) {
        return fmt::format(
            "korv.set(\"{}\", {{ command = {{ \"{}\", \"--resume\", korv.match.under(\"{}\") }} }})\n", key,
            lua_text(command), lua_text(job.scope));
    };
    std::string text = fmt::format("{}\n{}\n{}", kOwn, kHowToStop, rule("resume.trust.zelk", "zelk"));
    if (!job.executable.empty() && job.executable != "zelk")
        text += rule("resume.trust.zelk_path", job.executable);
    return text;
}

bool is_own(std::string_view file) { return without_return(file.substr(0, file.find('\n'))) == kOwn; }

enum class Taken { none, ours, foreign };
Taken taken_in(std::string_view init) {
    Taken found = Taken::none;
    for (std::string_view line : split(init, '\n')) {
        if (without_return(line) == kLine) return Taken::ours;
        line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
        for (std::string_view begin : {"require(\"zelk\")", "require('zelk')", "require \"zelk\"",
                                       "require 'zelk'", "require\"zelk\"", "require'zelk'"})
            if (line.starts_with(begin)) found = Taken::foreign;
    }
    return found;
}

std::string with_line(std::string init) {
    const size_t first = init.find('\n');
    const std::string_view end = first != init.npos && first > 0 && init[first - 1] == '\r' ? "\r\n" : "\n";
    if (!init.empty() && !init.ends_with('\n')) init += end;
    return init.append(kLine).append(end);
}

std::string without_line(std::string_view init) {
    std::string left;
    while (!init.empty()) {
        const size_t size = std::min(init.find('\n'), init.size() - 1) + 1;
        const std::string_view line = init.substr(0, size);
        init.remove_prefix(size);
        if (without_return(line.substr(0, line.size() - line.ends_with('\n'))) != kLine) left += line;
    }
    return left;
}

// What was done in which configuration folder.
struct Memory {
    Lines added, gave_up, created_init;

    void each(auto&& visit) {
        visit("added", added);
        visit("gave_up", gave_up);
        visit("created_init", created_init);
    }
};

struct File {
    enum class State { plain, missing, not_plain, too_big, read_only, not_text } state = State::missing;
    std::string text{};
    bool operator==(const File&) const = default;
};

class Job {
public:
    Job(const RuleJob& job, Folder state, const Cancel& cancel)
        : job_(job), state_(std::move(state)), cancel_(cancel) {}

    RuleResult run() {
        auto lock = FileLock::take(state_, "lock", Deadline::in_ms(0), cancel_);
        if (!lock) return skipped("lock busy");
        read_memory();
        if (contains(memory_.gave_up, job_.config_folder)) return skipped("gave up on this config folder");
        const Answer first = verdict(false);
        if (cancel_.requested()) return {RuleOutcome::none, "cancelled while Korv answered"};
        init_ = read("init.lua", kMostInit);
        own_ = read("zelk.lua", kMostOwn);
        const Taken taken = taken_in(init_.text);
        if (!job_.wanted)
            return init_.state == File::State::plain && taken == Taken::ours ? remove()
                                                                             : skipped("setting_off");
        if (const char* why = why_not(first, taken)) return skipped(why);
        return install(taken == Taken::ours);
    }

private:
    enum class Answer { none, trusted, no_rule, other };

    static RuleResult skipped(std::string reason) { return {RuleOutcome::skipped, std::move(reason)}; }
    std::string path(std::string_view name) const { return job_.config_folder + "/" + std::string(name); }

    std::optional<std::string> korv(std::vector<std::string> words) const {
        return ask(job_.pane, std::move(words), kMostOwn, kLog, cancel_);
    }

    // Whether Korv would bring this session back. It may not know of us yet.
    Answer verdict(bool until_trusted) {
        Answer answer = Answer::none;
        for (int i = 0; i < 10 && !cancel_.requested(); ++i) {
            if (i > 0) cancel_.wait(Deadline::in_ms(job_.pause_ms));
            answer = ask_once();
            if (until_trusted ? answer == Answer::trusted : answer != Answer::none) break;
        }
        return answer;
    }

    Answer ask_once() {
        auto said = korv({"block", "call", "-b", job_.pane.block, "program_resume_records"});
        if (!said || said->empty()) return Answer::none;
        const auto document = json::Document::parse(*std::move(said));
        if (!document) return Answer::other;
        for (json::Value record : (*document)["records"].items()) {
            if (record["owner"]["pid"].integer() != job_.pid) continue;
            if (record["trusted"].boolean() == true) return Answer::trusted;
            return record["untrusted_reason"].text() == "no_rule" ? Answer::no_rule : Answer::other;
        }
        return Answer::none;
    }

    File read(std::string_view name, size_t most) const {
        using State = File::State;
        struct stat folder{}, status{};
        const std::string file = path(name);
        if (::stat(job_.config_folder.c_str(), &folder) != 0) return {};
        if (!S_ISDIR(folder.st_mode)) return {State::not_plain};
        if (::lstat(file.c_str(), &status) != 0) return {errno == ENOENT ? State::missing : State::not_plain};
        if (!S_ISREG(status.st_mode)) return {State::not_plain};
        auto text = read_file(file, most);
        if (!text) return {text.error() == "StreamTooLong" ? State::too_big : State::not_plain};
        if (!(status.st_mode & 0200) || ::access(job_.config_folder.c_str(), W_OK) != 0)
            return {State::read_only, *std::move(text)};
        if (!is_utf8(*text) || text->contains('\0')) return {State::not_text};
        return {State::plain, *std::move(text)};
    }

    const char* why_not(Answer first, Taken taken) {
        using State = File::State;
        if (first == Answer::trusted) return "trusted";
        if (first != Answer::no_rule) return "record_not_no_rule";
        if (init_.state == State::too_big) return "init_too_big";
        if (init_.state == State::not_text) return "init_not_text";
        if (init_.state == State::not_plain) return "init_not_plain";
        if (init_.state == State::read_only) return "init_read_only";
        if (init_.state == State::plain && !korv({"config", "check", path("init.lua")}))
            return "config_broken";
        if (init_.text.contains("resume.trust.zelk")) return "user_rule";
        if (taken == Taken::foreign) return "foreign_line";
        if (own_.state != State::missing && !is_own(own_.text)) return "foreign_zelk_lua";
        if (taken == Taken::none && contains(memory_.added, job_.config_folder)) return "user_removed";
        return nullptr;
    }

    // --- changes ---

    bool step(std::string_view what, const Result<void>& done) {
        if (done) return true;
        trace(kLog, "{}: {}", what, done.error().name);
        return false;
    }
    static Result<void> remove_file(const std::string& file) {
        return ::unlink(file.c_str()) == 0 || errno == ENOENT ? Result<void>() : fail_errno(errno);
    }

    Result<void> back_up() {
        const std::string name = "init.lua.backup-" + std::to_string(wall_ms());
        for (int i = 0; i <= 100; ++i) {
            std::string next = i == 0 ? name : name + "-" + std::to_string(i);
            auto file = state_.file(next, O_CREAT | O_EXCL | O_WRONLY, 0600);
            if (!file && file.error() == "PathAlreadyExists") continue;
            if (!file) return std::unexpected(file.error());
            backup_ = std::move(next);
            return replace_file(state_, backup_, init_.text);
        }
        return fail("TooManyBackups");
    }

    Result<void> write_or_remove(std::string_view text, bool created) {
        return text.empty() && created ? remove_file(path("init.lua"))
                                       : replace_user_file(path("init.lua"), text);
    }

    RuleResult remove() {
        if (auto kept = back_up(); !kept) return skipped(std::string(kept.error().name));
        if (read("init.lua", kMostInit) != init_) return skipped("init.lua changed while zelk worked");
        const bool created = contains(memory_.created_init, job_.config_folder);
        if (auto done = write_or_remove(without_line(init_.text), created); !done)
            return skipped(std::string(done.error().name));
        (void)korv({"config", "reload"});
        if (is_own(own_.text)) step("delete zelk.lua", remove_file(path("zelk.lua")));
        std::erase(memory_.added, job_.config_folder);
        std::erase(memory_.created_init, job_.config_folder);
        save_memory();
        return {RuleOutcome::removed, "rule removed"};
    }

    RuleResult install(bool there) {
        const bool created = init_.state == File::State::missing;
        make_folders_above(path("init.lua"), 0777);
        if (read("zelk.lua", kMostOwn) != own_) return skipped("zelk.lua changed while zelk worked");
        const std::string own = own_file(job_);
        if (own.size() > kMostOwn) return skipped("ZelkLuaTooLarge");
        if (auto done = replace_user_file(path("zelk.lua"), own); !done)
            return skipped(std::string(done.error().name));
        if (!created)
            if (auto kept = back_up(); !kept) return roll_back(std::string(kept.error().name), false);
        if (read("init.lua", kMostInit) != init_) {
            undo_own();
            return skipped("init.lua changed while zelk worked");
        }
        if (!there)
            if (auto done = replace_user_file(path("init.lua"), with_line(init_.text)); !done)
                return roll_back(std::string(done.error().name), false);
        if (!korv({"config", "check", path("init.lua")}))
            return roll_back("korv config check failed after the edit", true);
        if (!korv({"config", "reload"})) return roll_back("korv config reload failed", false);
        const Answer answer = verdict(true);
        if (cancel_.requested()) return roll_back("cancelled while Korv verified the rule", false);
        if (answer == Answer::none) return roll_back("Korv gave no answer for zelk after reload", false);
        if (answer != Answer::trusted) return roll_back("record not trusted after reload", true);
        if (!contains(memory_.added, job_.config_folder)) memory_.added.push_back(job_.config_folder);
        if (created && !contains(memory_.created_init, job_.config_folder))
            memory_.created_init.push_back(job_.config_folder);
        save_memory();
        return there ? RuleResult{RuleOutcome::verified, "rule already in place"}
                     : RuleResult{RuleOutcome::added, "rule added"};
    }

    bool undo_own() {
        return own_.state == File::State::missing
                   ? step("undo zelk.lua", remove_file(path("zelk.lua")))
                   : step("restore zelk.lua", replace_user_file(path("zelk.lua"), own_.text));
    }

    RuleResult roll_back(std::string reason, bool for_good) {
        const File now = read("init.lua", kMostInit);
        bool undone = true;
        if (now.state == File::State::plain && now != init_)
            undone = step("remove our line",
                          write_or_remove(without_line(now.text), init_.state == File::State::missing));
        undone &= undo_own();
        (void)ask(job_.pane, {"config", "reload"}, kMostOwn, kLog, Cancel::never());
        if (undone && !backup_.empty()) step("delete backup", state_.remove_file(backup_));
        if (for_good) {
            memory_.gave_up.push_back(job_.config_folder);
            save_memory();
        }
        return {RuleOutcome::rolled_back, std::move(reason)};
    }

    // --- what is remembered ---

    void read_memory() {
        auto text = read_file(state_, "state.json", kMostOwn);
        const auto document = text ? json::Document::parse(*std::move(text)) : std::unexpected(text.error());
        if (!document) return;
        memory_.each([&](std::string_view key, Lines& folders) {
            for (json::Value folder : (*document)[key].items())
                if (folder.string()) folders.emplace_back(folder.text());
        });
    }
    void save_memory() {
        std::string text;
        json::Writer out(text);
        out.begin_object();
        memory_.each([&](std::string_view key, const Lines& folders) {
            out.key(key).begin_array();
            for (const std::string& folder : folders) out.value(folder);
            out.end_array();
        });
        out.end_object();
        step("save state.json", replace_file(state_, "state.json", text));
    }

    const RuleJob& job_;
    const Folder state_;
    const Cancel& cancel_;
    Memory memory_;
    File init_, own_;  // as they were found
    std::string backup_;
};

}  // namespace

std::string_view word(RuleOutcome outcome) {
    static constexpr auto kWords = enum_words<RuleOutcome>({{RuleOutcome::none, "none"},
                                                            {RuleOutcome::added, "added"},
                                                            {RuleOutcome::verified, "verified"},
                                                            {RuleOutcome::removed, "removed"},
                                                            {RuleOutcome::skipped, "skipped"},
                                                            {RuleOutcome::rolled_back, "rolled_back"}});
    return kWords[outcome];
}

RuleResult keep_resume_rule(const RuleJob& job, const Cancel& cancel) {
    auto result = [&]() -> RuleResult {
        if (!is_trusted(job.pane.program, job.workspace, kLog)) return {};
        auto state = Folder::open(job.state_folder, Folder::Mode::repair_private, true);
        if (!state) return {RuleOutcome::skipped, std::string(state.error().name)};
        return Job(job, *std::move(state), cancel).run();
    }();
    trace(kLog, "{}: {}", word(result.outcome), result.reason);
    return result;
}

}  // namespace zelk::terminal::korv
