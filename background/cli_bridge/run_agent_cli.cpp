#include "background/cli_bridge/run_agent_cli.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>

#include "base/crypto/random.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/json/writer.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/agent_environment.h"

namespace zelk::background {
namespace {

using std::chrono::milliseconds;

constexpr size_t kLongestLine = 32 << 20, kErrorTail = 16 << 10, kStrayText = 2000;
constexpr milliseconds kGrace{3000}, kGraceAtExit{500};
constexpr milliseconds kAfterItsEnd{250};  // what it started may hold its output open for hours

// Antigravity takes pictures as files: a private folder for those of one run.
class ImageFolder {
public:
    ~ImageFolder() {
        if (!path_.empty()) remove_path_tree(path_);
    }
    Result<void> make() {
        const std::string_view temporary = environment_variable("TMPDIR");
        const std::string path =
            std::string(temporary.starts_with('/') ? temporary : "/tmp") + "/zelk-cli-" + random_hex(8);
        folder_ = TRY(Folder::open(path, Folder::Mode::require_private, true));
        path_ = path;
        return {};
    }
    Result<std::string> save(const std::string& name, std::string_view bytes) const {
        TRY(replace_file(folder_, name, bytes, {.sync = false}));
        return path_ + "/" + name;
    }
    const std::string& path() const { return path_; }

private:
    std::string path_;
    Folder folder_;
};

std::expected<std::string, CliFailure> image_as_text(const PromptPart& image, size_t number,
                                                     ImageFolder& folder) {
    const auto bytes = from_base64(image.text);
    if (!bytes) return std::unexpected(CliFailure{"One of the images couldn't be read.", "cli_images"});
    const std::string kind = image.media_type.substr(image.media_type.find('/') + 1);
    auto saved = folder.save(fmt::format("image-{}.{}", number, kind), *bytes);
    if (!saved)
        return std::unexpected(CliFailure{
            fmt::format("Couldn't save an image for Antigravity: {}", error_reason(saved.error().name)),
            "cli_images"});
    return fmt::format("\n[Attached image. Open this file to see it: {}]", *saved);
}

// All that the program reads.
std::expected<std::string, CliFailure> prompt_line(const CliBridgeRequest& request, ImageFolder& folder) {
    const bool claude = request.cli == CliKind::claude_code;
    std::string line;
    json::Writer out(line);
    out.begin_object().member(claude ? "type" : "event", "user").key("message").begin_object();
    if (claude) out.member("role", "user");
    out.key("content").begin_array();
    for (size_t i = 0; i < request.prompt.size(); ++i) {
        const PromptPart& part = request.prompt[i];
        if (part.is_image() && claude) {
            out.begin_object().member("type", "image").key("source").begin_object();
            out.member("type", "base64").member("media_type", part.media_type).member("data", part.text);
            out.end_object().end_object();
            continue;
        }
        auto text = part.is_image() ? image_as_text(part, i, folder) : part.text;
        if (!text) return text;
        out.begin_object().member("type", "text").member("text", *text).end_object();
    }
    out.end_array().end_object().end_object();
    return line + "\n";
}

// One run: the program's three streams, the client, and the time that passes.
class CliRun {
public:
    CliRun(Child child, const CliBridgeRequest& request, std::string input, ChatReply& reply,
           const CliPatience& patience)
        : child_(std::move(child)),
          request_(request),
          input_(std::move(input)),
          reply_(reply),
          patience_(patience) {
        state_.cli = request.cli;
        state_.model = request.model;
        state_.permission_mode = request.permission_mode;
        for (const Fd* fd : {&child_.in(), &child_.out(), &child_.err()})
            fcntl(fd->get(), F_SETFL, O_NONBLOCK);
    }

    void finish() {
        const End end = watch();
        if (end == End::finished) {
            tell_denial();
            reply_.finish(compose_final_usage(state_));
            // It may still have something to save.
            (void)wait_for_fd(child_.pid_fd(), POLLIN, Deadline::in(kGrace), reply_.client().stopping());
        }
        child_.stop(reply_.client().stopping().requested() ? kGraceAtExit : kGrace);
        read_error_tail();
        const std::string tail(trim(to_valid_utf8(tail_)));
        if (end == End::no_result)
            reply_.fail(classify_cli_failure(request_.cli, request_.model, state_.saved_error.value_or(""),
                                             tail.empty() ? to_valid_utf8(stray_) : tail));
        if (end == End::silent) reply_.fail(silence(tail));
        if (end == End::failed) reply_.fail(failure_);
    }

private:
    enum class End { finished, no_result, silent, failed, client_gone };

    // Antigravity says it nowhere else.
    void tell_denial() {
        constexpr size_t kCharacters = 300;
        if (request_.cli != CliKind::antigravity) return;
        read_error_tail();
        if (const std::string line = find_denied_line(to_valid_utf8(tail_)); !line.empty())
            reply_.write(permission_denied_line(request_.cli, request_.permission_mode,
                                                truncate_chars(trim(line), kCharacters)));
    }

    CliFailure silence(const std::string& tail) const {
        CliFailure known = classify_cli_failure(request_.cli, request_.model, {}, tail);
        if (known.code != "cli_failed") return known;
        const auto waited = seen_line_ ? patience_.next_line : patience_.first_line;
        return {fmt::format("{} said nothing for {} minutes, so Zelk stopped it. Send again to retry.",
                            names_of(request_.cli).label, std::max<int64_t>(1, waited.count() / 60'000)),
                "cli_timeout"};
    }

    End watch() {
        const Cancel& stopping = reply_.client().stopping();
        const int client = reply_.client().fd();
        patient_until_ = Deadline::in(patience_.first_line);
        for (;;) {
            enum { in, out, err, gone, stopped, ended };
            std::array<pollfd, 6> waits{{{input_.empty() ? -1 : child_.in().get(), POLLOUT, 0},
                                         {child_.out().get(), POLLIN, 0},
                                         {child_.err().get(), POLLIN, 0},
                                         {client, POLLRDHUP, 0},
                                         {stopping.fd(), POLLIN, 0},
                                         {has_ended_ ? -1 : child_.pid_fd(), POLLIN, 0}}};
            const Deadline next = patient_until_.or_earlier(reply_.next_keep_alive());
            if (poll(waits.data(), waits.size(), next.poll_ms()) < 0) continue;  // only a signal can do that
            if (waits[gone].revents || waits[stopped].revents || !reply_.keep_alive())
                return End::client_gone;
            if (waits[in].revents) feed();
            if (waits[err].revents) read_error_tail();
            if (waits[out].revents) {
                if (auto end = read_output()) return *end;
            }
            if (waits[ended].revents) {
                has_ended_ = true;
                patient_until_ = Deadline::in(kAfterItsEnd);
            }
            if (patient_until_.passed())
                return done_ ? End::finished : has_ended_ ? End::no_result : End::silent;
        }
    }

    void feed() {
        const ssize_t written = ::write(child_.in().get(), input_.data() + fed_, input_.size() - fed_);
        if (written < 0 && (errno == EINTR || errno == EAGAIN)) return;
        if (written > 0) fed_ += static_cast<size_t>(written);
        if (written >= 0 && fed_ < input_.size()) return;
        input_ = {};
        child_.in().reset();  // that was all
    }

    void read_error_tail() {
        char room[4096];
        while (child_.err()) {
            const ssize_t got = ::read(child_.err().get(), room, sizeof room);
            if (got < 0 && errno == EINTR) continue;
            if (got < 0 && errno == EAGAIN) return;
            if (got <= 0) return child_.err().reset();
            tail_.append(room, static_cast<size_t>(got));
            if (tail_.size() > 4 * kErrorTail) tail_.erase(0, tail_.size() - kErrorTail);
        }
    }

    std::optional<End> read_output() {
        const ssize_t got = ::read(child_.out().get(), room_.get(), kRoom);
        if (got < 0 && (errno == EINTR || errno == EAGAIN)) return {};
        if (got <= 0) {
            if (!line_.empty())
                if (auto end = take_line()) return end;
            return done_ ? End::finished : End::no_result;
        }
        std::string_view bytes(room_.get(), static_cast<size_t>(got));
        while (!bytes.empty()) {
            const size_t feed_at = bytes.find('\n');
            const std::string_view piece = bytes.substr(0, feed_at);
            // Of a line that never ends, nothing is kept.
            if (line_.size() + piece.size() > kLongestLine) {
                line_ = {};
                too_long_ = true;
            }
            if (!too_long_) line_ += piece;
            if (feed_at == bytes.npos) break;
            bytes.remove_prefix(feed_at + 1);
            if (auto end = take_line()) return end;
        }
        return {};
    }

    void be_patient() {
        patient_until_ = Deadline::in(has_ended_ ? kAfterItsEnd
                                      : done_    ? patience_.end
                                                 : patience_.next_line);
    }

    std::optional<End> take_line() {
        const bool lost = std::exchange(too_long_, false);
        seen_line_ = true;
        be_patient();
        if (lost) {
            trace("cli_bridge", "{} printed a line that is too long", names_of(request_.cli).program);
            return {};
        }
        if (!event_.read(line_)) {
            if (stray_.size() < kStrayText) stray_.append(utf8_prefix(line_, kStrayText)).append("\n");
            line_.clear();
            return {};
        }
        line_.clear();
        if (line_.capacity() > (1 << 20)) line_ = {};
        const auto pieces = request_.cli == CliKind::claude_code
                                ? translate_claude_event(state_, event_.root())
                                : translate_agy_event(state_, event_.root());
        for (const ReplyPiece& piece : pieces) {
            if (piece.kind == ReplyPiece::Kind::done) {
                done_ = true;
                be_patient();
            } else if (piece.kind == ReplyPiece::Kind::failure) {
                failure_ = {piece.text, piece.code};
                return End::failed;
            } else if (!reply_.write(piece)) {
                return End::client_gone;
            }
        }
        return {};
    }

    static constexpr size_t kRoom = 64 << 10;

    Child child_;
    const CliBridgeRequest& request_;
    std::string input_;
    size_t fed_ = 0;
    ChatReply& reply_;
    const CliPatience& patience_;

    CliStreamState state_;
    json::Document event_;
    std::unique_ptr<char[]> room_{new char[kRoom]};
    std::string line_, stray_, tail_;  // stray: what was no event
    bool too_long_ = false, seen_line_ = false, done_ = false, has_ended_ = false;
    Deadline patient_until_;
    CliFailure failure_;
};

std::vector<std::string> cli_arguments(const CliBridgeRequest& request, const std::string& image_folder) {
    std::vector<std::string> words = {request.program};
    auto add = [&](std::initializer_list<std::string_view> more) {
        words.insert(words.end(), more.begin(), more.end());
    };
    const auto& mode = request.permission_mode;
    const bool asks = mode == PermissionMode::ask;
    if (request.cli == CliKind::claude_code) {
        add({"-p", "--input-format", "stream-json", "--output-format", "stream-json", "--verbose",
             "--include-partial-messages", "--no-session-persistence"});
        if (mode) add({"--permission-mode", asks ? "manual" : "auto"});
        if (!request.trusted) add({"--setting-sources", "user"});
        if (request.no_tools) add({"--strict-mcp-config", "--tools", ""});
        add({"--model", request.model});
        if (request.effort) add({"--effort", *request.effort});
        return words;
    }
    add({"--input-format", "stream-json", "--output-format", "stream-json"});
    if (asks)
        add({"--settings", R"({"agentMode":""})"});
    else if (mode)
        add({"--mode", "auto"});
    if (request.no_server) add({"--no-server"});
    add({"--model", request.model});
    if (request.effort) add({"--effort", *request.effort});
    if (!image_folder.empty()) add({"--add-dir", image_folder});
    return words;
}

}  // namespace

void run_agent_cli(const CliBridgeRequest& request, ChatReply& reply, const CliPatience& patience) {
    ImageFolder images;
    if (request.cli == CliKind::antigravity && std::ranges::any_of(request.prompt, &PromptPart::is_image)) {
        if (auto made = images.make(); !made)
            return reply.fail(
                {fmt::format("Couldn't save the images for Antigravity: {}", error_reason(made.error().name)),
                 "cli_images"});
    }
    auto input = prompt_line(request, images);
    if (!input) return reply.fail(input.error());
    Command command{.argv = cli_arguments(request, images.path()), .cwd = request.folder};
    command.in = Command::Stream::pipe;
    command.environment = config::agent_environment({}, agent_cli_environment(request.program));
    auto child = Child::start(command);
    if (!child)
        return reply.fail({fmt::format("Couldn't start {}: {}", names_of(request.cli).label,
                                       error_reason(child.error().name)),
                           "cli_not_started"});
    CliRun(std::move(*child), request, std::move(*input), reply, patience).finish();
}

}  // namespace zelk::background
