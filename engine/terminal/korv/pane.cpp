#include "engine/terminal/korv/pane.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/crypto/hash.h"
#include "base/json/writer.h"
#include "base/net/unix_socket.h"
#include "base/text/base64.h"
#include "base/text/plain_name.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::terminal::korv {
namespace {

constexpr int64_t kPatienceMs = 250;
constexpr size_t kMostSequence = 2048, kMostKey = 128;

std::string member(std::string_view name, std::string_view value) {
    return fmt::format(",{}:{}", json::quoted(name), json::quoted(value));
}
std::string named(std::string_view name, std::optional<std::string_view> value) {
    return value ? member(name, *value) : fmt::format(",{}:null", json::quoted(name));
}

bool is_token(std::string_view text) { return text.size() >= 22 && is_plain_name(text, 64); }

// Without control characters.
bool is_clean(std::string_view text) {
    for (size_t at = 0; at < text.size();) {
        const Utf8Step step = utf8_step(text, at);
        if (!step.valid || step.character < 32 || (step.character >= 127 && step.character <= 159))
            return false;
        at += step.size;
    }
    return true;
}

}  // namespace

std::string PaneManager::pane_and_source() const {
    return "\"pane_id\":" + json::quoted(pane_) + member("source", "custom:zelk");
}

Result<void> PaneManager::send(std::string_view method, const std::string& parameters) {
    const Cancel& never = Cancel::never();
    Connection connection = TRY(connect_unix(socket_, Deadline::in_ms(kPatienceMs), never));
    const std::string frame = fmt::format("{{\"id\":\"{}\",\"method\":{},\"params\":{{{}}}}}\n", next_++,
                                          json::quoted(method), parameters);
    const Deadline until = Deadline::in_ms(kPatienceMs);
    TRY(connection.write(frame, {}, std::chrono::milliseconds(kPatienceMs), until, never));
    char answer[512];
    for (;;) {
        auto got = connection.read(answer, sizeof answer, until, never);
        if (!got || *got == 0 || std::string_view(answer, *got).contains('\n')) return {};
    }
}

void PaneManager::report(Work work, std::optional<std::string> why) {
    constexpr std::string_view kWords[] = {"idle", "working", "blocked"};
    std::lock_guard lock(mutex_);
    Report now{work, std::move(why)};
    if (last_ == now) return;
    std::string parameters =
        pane_and_source() + member("agent", "zelk") + member("state", kWords[static_cast<int>(work)]);
    if (now.why) parameters += member("custom_status", *now.why);
    last_ = std::move(now);
    if (auto sent = send("pane.report_agent", parameters); !sent)
        trace("pane", "report: {}", sent.error().name);
}

Result<void> PaneManager::name_session(std::string_view session_id) {
    std::lock_guard lock(mutex_);
    return send("pane.report_agent_session",
                pane_and_source() + member("agent", "zelk") + member("agent_session_id", session_id));
}

Result<void> PaneManager::rename_pane(std::optional<std::string_view> label) {
    std::lock_guard lock(mutex_);
    return send("pane.rename", "\"pane_id\":" + json::quoted(pane_) + named("label", label));
}

Result<void> PaneManager::leave() {
    std::lock_guard lock(mutex_);
    return send("pane.clear_agent_authority", pane_and_source());
}

std::string TabCommand::sealed(std::string_view what, int64_t now_ms) const {
    if (!is_token(token_.reveal()) || now_ms < 1000) return {};
    const std::string text = fmt::format("pid={}:time={}{}", getpid(), now_ms / 1000, what);
    std::string signed_text = text + ":" + std::string(token_.reveal());
    const std::string seal = sha256_hex(signed_text);
    wipe(signed_text);
    std::string sequence = fmt::format("\x1b]7577;{}:mac={}\x1b\\", text, seal);
    return sequence.size() <= kMostSequence ? sequence : std::string();
}

std::string TabCommand::clear(int64_t now_ms) {
    last_.clear();
    return std::exchange(active_, false) ? sealed(":clear=1", now_ms) : std::string();
}

std::string TabCommand::resume(std::string_view executable, std::string_view session_id,
                               std::string_view folder, int64_t now_ms) {
    if (session_id.empty() || session_id.size() > kMostKey || last_ == session_id) return {};
    const bool startable = !executable.empty() && executable[0] != '-' &&
                           (executable[0] == '/' || !executable.contains('/')) && is_clean(executable);
    std::string sequence;
    if (startable && is_clean(session_id) && (folder.empty() || (folder[0] == '/' && is_clean(folder)))) {
        std::string what =
            fmt::format(":argv={},{},{}", base64(executable), base64("--resume"), base64(session_id));
        if (!folder.empty()) what += ":cwd=" + base64(folder);
        sequence = sealed(what, now_ms);
    }
    if (sequence.empty())
        sequence = clear(now_ms);
    else
        active_ = true;
    last_ = session_id;
    return sequence;
}

}  // namespace zelk::terminal::korv
