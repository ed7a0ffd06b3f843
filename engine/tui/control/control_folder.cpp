/*
 * Takes signed command files out of a session's inbox, gives them to the caller as checked
 * commands, and writes back what came of each. look() lists the inbox, next() reads, verifies and
 * hands out one command at a time, and answer() writes the acknowledgement before the file leaves
 * the inbox. In the other direction publish() keeps one signed file that says what the session
 * waits for. An empty session_ means that nothing is open. The counters and seen ids live in key_,
 * which close() leaves alone, so they carry on when another session is opened.
 */
#include "engine/tui/control/control_folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>

#include "base/crypto/hash.h"
#include "base/crypto/hmac.h"
#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/plain_name.h"
#include "base/trace/trace.h"

namespace zelk::tui {
namespace {

using Op = ControlCommand::Op;
using Status = ControlOutcome::Status;

constexpr size_t kLongestCommand = 262144, kMostAnswers = 20;
constexpr int kMostAtOnce = 16;  // files, before keys are looked at again
constexpr std::string_view kWaitFile = "wait.json", kEnding = ".json";

constexpr auto kOps = enum_words<Op>({{Op::answer_question, "answer_question"},
                                      {Op::answer_approval, "answer_approval"},
                                      {Op::answer_recovery, "answer_recovery"},
                                      {Op::send_prompt, "send_prompt"},
                                      {Op::quit, "quit"}});
constexpr auto kDecisions =
    enum_words<ControlCommand::Decision>({{ControlCommand::Decision::allow_once, "allow_once"},
                                          {ControlCommand::Decision::allow_session, "allow_session"},
                                          {ControlCommand::Decision::deny, "deny"}});
constexpr auto kStatus = enum_words<Status>(
    {{Status::applied, "applied"}, {Status::rejected, "rejected"}, {Status::busy, "busy"}});

// Session names and command ids become parts of paths. Dots are let through as characters, so the
// two names that mean a folder itself or its parent are refused apart.
bool is_name(std::string_view text) { return is_plain_name(text, 128, "-.") && text != "." && text != ".."; }

bool is_blank(std::string_view text) { return trim(text).empty(); }

// A member may be missing or null, but not of another kind.
bool is_absent(json::Value value) { return !value || value.is(json::Kind::null); }
// An absent member leaves text without a value, so that callers can tell "names no wait" from an
// empty string.
bool read_text(json::Value value, std::optional<std::string>& text) {
    if (is_absent(value)) return true;
    if (!value.string()) return false;
    text = std::string(*value.string());
    return true;
}
// Absent counts as off and is fine; a value of another kind fails the whole command instead of
// passing for off.
bool read_switch(json::Value value, bool& on) {
    on = value.boolean().value_or(false);
    return is_absent(value) || value.boolean();
}

// Gives nothing for a command that is out of shape, which read() reports as invalid_command.
// Whether the command fits what the session waits for right now isn't looked at here.
std::optional<ControlCommand> read_command(json::Value from) {
    const auto op = kOps.find(from["op"].text());
    if (!op || !from["id"].string()) return std::nullopt;
    ControlCommand command{.op = *op, .id = std::string(from["id"].text())};
    if (!read_text(from["wait_id"], command.wait_id)) return std::nullopt;
    switch (*op) {
        case Op::answer_question: {
            // Only the presence of a call_id is kept, not its value.
            command.with_call_id = !is_absent(from["call_id"]);
            if (!read_switch(from["cancel"], command.cancel)) return std::nullopt;
            for (json::Value answer : from["answers"].items()) {
                // Answers belong to questions by position. Leaving out a blank one would shift
                // those behind it to the wrong questions, so it spoils the command.
                if (is_blank(answer.text())) return std::nullopt;
                command.answers.emplace_back(answer.text());
            }
            const size_t count = command.answers.size();
            // A cancel must come without answers, anything else with 1 to 20 of them: cancel with
            // one answer is refused, 20 answers pass, 21 don't.
            if (command.cancel ? count > 0 : count == 0 || count > kMostAnswers) return std::nullopt;
            break;
        }
        case Op::answer_approval: {
            const auto decision = kDecisions.find(from["decision"].text());
            command.request_id = from["request_id"].unsigned_();
            // A deny may leave out request_id, but one that is there and isn't an unsigned number
            // is refused even then.
            if (!decision || (!command.request_id && !is_absent(from["request_id"]))) return std::nullopt;
            command.decision = *decision;
            // A yes is for what somebody has read.
            if (*decision != ControlCommand::Decision::deny && (!command.request_id || !command.wait_id))
                return std::nullopt;
            break;
        }
        case Op::answer_recovery: command.text = from["choice"].text(); break;
        case Op::send_prompt:
            command.text = from["text"].text();
            if (!read_switch(from["if_idle"], command.if_idle)) return std::nullopt;
            break;
        case Op::quit: {
            const std::string_view mode = from["mode"].text();
            command.now = mode == "now";
            // Without a mode, now stays false, the same as for "when_rest_or_waiting". An unknown
            // word is refused instead of passing for the gentler mode.
            if (!is_absent(from["mode"]) && !is_one_of(mode, {"now", "when_rest_or_waiting"}))
                return std::nullopt;
            break;
        }
    }
    const bool says = command.op == Op::answer_recovery || command.op == Op::send_prompt;
    if (says && is_blank(command.text)) return std::nullopt;
    return command;
}

// Needs a name that ends in ".json", as look() guarantees: "a.json" gives "a".
std::string id_of(std::string_view file) { return std::string(file.substr(0, file.size() - kEnding.size())); }

// Only who owns the folder may put others there.
Result<Folder> open_root(const std::string& path) {
    Folder root = TRY(Folder::open(path, Folder::Mode::any, true));
    struct stat status{};
    // Asks the opened folder and not the path, so the answer is about the very folder that is used
    // afterwards.
    if (::fstat(root.fd(), &status) != 0) return fail_errno(errno);
    // Mode 0755 passes, since others can only read; 0775 fails by the group's write bit.
    if (status.st_uid != ::geteuid() || (status.st_mode & (S_IWGRP | S_IWOTH)))
        return fail("ControlDirUnsafe");
    return root;
}

}  // namespace

// A relative name is put behind here: "ctl/" with "/work" gives "/work/ctl". "/" loses its only
// character in the loop and is refused like an empty name.
Result<std::string> control_root(std::string_view named, const std::string& here) {
    named = trim(named);
    while (named.ends_with('/')) named.remove_suffix(1);
    if (named.empty()) return fail("ControlDirUnsafe");
    std::string path = named.starts_with('/') ? std::string(named) : here + "/" + std::string(named);
    if (path.size() > PATH_MAX) return fail("NameTooLong");
    return path;
}

// session_ is set only after all four folders are open. When a step fails it stays empty, and
// publish() and look() treat the object as closed.
Result<void> ControlFolder::open(const std::string& session) {
    // Comes first, so that the wait of the session before is taken back while its folder is still
    // at hand.
    close();
    if (!is_name(session)) return fail("BadPathName");
    const Folder root = TRY(open_root(root_));
    constexpr auto kPrivate = Folder::Mode::repair_private;
    folder_ = TRY(root.folder(session, kPrivate, true));
    inbox_ = TRY(folder_.folder("inbox", kPrivate, true));
    acks_ = TRY(folder_.folder("acks", kPrivate, true));
    rejected_ = TRY(folder_.folder("rejected", kPrivate, true));
    session_ = session;
    // Of a process that didn't come to it.
    (void)folder_.remove_file(kWaitFile);
    return {};
}

// Folders that can't be opened or listed are passed over. Age is counted from a file's last
// change, and moving a file to rejected/ doesn't alter that time.
void tidy_control_folder(const std::string& path) {
    constexpr int64_t kKept = 24 * 3600;  // seconds
    for (const char* name : {"acks", "rejected"}) {
        const auto folder = Folder::open(path + "/" + name);
        const auto files = folder ? folder->names() : std::unexpected(folder.error());
        if (!files) continue;
        for (const std::string& file : *files) {
            const auto status = folder->status(file);
            if (status && status->st_mtim.tv_sec < wall_ms() / 1000 - kKept) (void)folder->remove_tree(file);
        }
    }
}

void ControlFolder::close() {
    if (session_.empty()) return;
    // Must run before the folders and session_ are reset: publish() needs folder_ to remove the
    // file, and returns early once session_ is empty.
    publish({});
    for (Folder* folder : {&rejected_, &acks_, &inbox_, &folder_}) *folder = Folder();
    session_.clear();
    unfinished_.clear();
    found_.clear();
    interrupted_ = false;
}

// last_wait goes along in the handoff, so the next process counts on: after 2 comes "3-" with
// fresh random digits.
std::string ControlFolder::new_wait_id() { return std::to_string(++key_.last_wait) + "-" + random_hex(8); }

// A wait that isn't empty must be an object with at least one member, ending exactly in "}",
// because the last character is cut off and a comma follows.
void ControlFolder::publish(std::string_view wait) {
    untold_.clear();
    if (session_.empty()) return;
    if (wait.empty()) {
        // The flag is cleared along with the file, so further calls with nothing to tell don't
        // touch the disk.
        if (std::exchange(published_, false)) (void)folder_.remove_file(kWaitFile);
        return;
    }
    // Else another program could put a harmless question there, and get a signed yes to the real one.
    const std::string_view text = wait.substr(0, wait.size() - 1);
    // The signature covers the bytes before ',"mac"', without the closing brace. For {"id":"3"}
    // what is signed is {"id":"3" and the file holds {"id":"3","mac":"..."}. A reader has to cut
    // at the same place to check it.
    const std::string told =
        std::string(text) + R"(,"mac":")" + hex(hmac_sha256(key_.key.reveal(), text)) + "\"}\n";
    auto written = replace_file(folder_, kWaitFile, told, {.sync = false});
    published_ = written.has_value();
    if (published_) return;
    trace("control", "{} isn't written: {}", kWaitFile, written.error().name);
    (void)folder_.remove_file(kWaitFile);  // an older wait, or what isn't ours
    // Kept for look(), which tries again; next_look() asks for that while this isn't empty.
    untold_ = wait;
}

// Gives the command, a fault, or neither when the file has gone since it was listed. The signature
// is checked before anything in the payload is interpreted. The payload is a string inside the
// envelope, so exact bytes are signed and the layout of the JSON around it doesn't matter.
ControlFolder::Read ControlFolder::read(const std::string& file) const {
    auto opened = inbox_.file(file, O_RDONLY);
    if (!opened && opened.error() == "FileNotFound") return {};
    if (!opened) return "not_a_file";
    auto text = read_all(opened->get(), kLongestCommand);
    if (!text) return text.error() == "StreamTooLong" ? "command_too_large" : "invalid_command";
    // With two members of one name, the signer and this reader could each mean a different one.
    const auto envelope = json::Document::parse(std::move(*text), {.refuse_duplicates = true});
    if (!envelope) return "invalid_command";
    const auto payload = (*envelope)["payload"].string();
    if (!payload || !is_hmac_sha256((*envelope)["mac"].text(), key_.key.reveal(), *payload))
        return "bad_signature";
    const auto content = json::Document::parse(std::string(*payload), {.refuse_duplicates = true});
    auto command = content ? read_command(content->root()) : std::nullopt;
    if (!command) return "invalid_command";
    // The signed id must be the file's own name, so a signed command can't be used again under
    // another name. It also makes the id fit for the path of the answer in acks/.
    if (command->id != id_of(file) || !is_name(command->id)) return "id_not_file_name";
    return std::move(*command);
}

// A file may be seen while it is still being written.
bool ControlFolder::rests(const std::string& file) {
    const auto status = inbox_.status(file);
    // Gone: there is nothing left to reject, and its timer is dropped.
    if (!status) return unfinished_.erase(file), false;
    const int64_t changed = ns_of(status->st_mtim);
    State& state = unfinished_[file];
    // since_ms is 0 in an entry that was just made. Any change of size or time starts the wait
    // anew: first seen at 1000 ms, a file rests at 1200; if it grows at 1150, it rests at 1350.
    if (state.since_ms == 0 || state.size != status->st_size || state.changed_ns != changed)
        state = {status->st_size, changed, monotonic_ms()};
    // What isn't a regular file, such as a folder named "x.json", is not waited for.
    if (S_ISREG(status->st_mode) && monotonic_ms() - state.since_ms < kRestMs) return false;
    return unfinished_.erase(file), true;
}

// Remembers an id as the first 8 bytes of a keyed digest, so each takes the same room in the
// handoff however long it is. The id is noted before the command is carried out; one that was
// answered "busy" therefore needs a new id to be sent again.
ControlFolder::Seen ControlFolder::see(const std::string& id) {
    const Digest digest = hmac_sha256(key_.key.reveal(), "zelk-control-command " + id);
    uint64_t print = 0;
    for (size_t i = 0; i < sizeof print; ++i) print = print << 8 | digest[i];
    // Looked up before the limit is tested, so a repeated id is still known as such when the list
    // is full.
    if (std::ranges::find(key_.seen, print) != key_.seen.end()) return Seen::before;
    if (key_.seen.size() >= ControlKey::kMostSeen) return Seen::too_many;
    key_.seen.push_back(print);
    return Seen::never;
}

void ControlFolder::look() {
    // Passes a copy, because publish() clears untold_ before it reads its argument.
    if (!untold_.empty()) publish(std::string(untold_));
    left_ = kMostAtOnce;
    // Names left from the last look are worked off before the inbox is listed again. With 40
    // files, three looks take 16, 16 and 8; interrupted_ then still makes next_look() ask at once
    // for a fourth, which finds what came meanwhile.
    interrupted_ = !found_.empty();
    if (interrupted_) return;
    auto names = session_.empty() ? Result<std::vector<std::string>>() : inbox_.names();
    if (!names) return;
    // Names with a leading dot are skipped, so a writer can fill such a file and rename it when it
    // is whole.
    std::erase_if(*names, [](const std::string& name) {
        return name.starts_with('.') || name.size() <= kEnding.size() || !name.ends_with(kEnding);
    });
    // Gives the order in which commands are handed out, and the binary search below relies on it.
    // The order is by bytes: "10.json" comes before "9.json".
    std::ranges::sort(*names);
    // An entry whose file is gone would otherwise keep next_look() asking every 200 ms.
    std::erase_if(unfinished_,
                  [&](const auto& file) { return !std::ranges::binary_search(*names, file.first); });
    found_.assign(names->begin(), names->end());
}

std::optional<ControlCommand> ControlFolder::next() {
    while (!found_.empty() && left_-- > 0) {
        const std::string file = std::move(found_.front());
        found_.pop_front();
        Read found = read(file);
        if (const auto* fault = std::get_if<std::string_view>(&found)) {
            // A half-written file looks just like a faulty one. It stays in the inbox for a later
            // look until it has stopped changing.
            if (!rests(file)) continue;
            acknowledge(id_of(file), "unknown", {Status::rejected, *fault});
            put_away(file, *fault);
        }
        auto* command = std::get_if<ControlCommand>(&found);
        if (!command) continue;
        unfinished_.erase(file);
        const Seen seen = see(command->id);
        if (seen == Seen::before) {
            // No new acknowledgement, so the one from the first time isn't overwritten.
            put_away(file, "replayed");
        } else if (seen == Seen::too_many && command->op != Op::quit) {
            // With the list full, other commands are turned away because a repeat could no longer
            // be told. Quit still gets through, so the session can be ended.
            answer(*command, {Status::rejected, "too_many_commands"});
        } else {
            return std::move(*command);
        }
    }
    return std::nullopt;
}

Deadline ControlFolder::next_look() const {
    if (!found_.empty() || interrupted_) return Deadline::in_ms(0);
    // A file that has merely stopped changing gives no further sign, so it takes a timed look to
    // find it at rest.
    return unfinished_.empty() && untold_.empty() ? Deadline() : Deadline::in_ms(kRestMs);
}

// Expects a command from next(), whose id read() has matched with the file name; the file is found
// again by that id.
void ControlFolder::answer(const ControlCommand& command, ControlOutcome outcome) {
    const std::string file = command.id + std::string(kEnding);
    acknowledge(command.id, kOps[command.op], outcome);
    if (outcome.status != Status::applied) return put_away(file, outcome.reason);
    // If the file stays, a later look meets it again, but its recorded id makes it a replay and it
    // isn't carried out twice.
    if (auto removed = inbox_.remove_file(file); !removed)
        trace("control", "{} stays: {}", file, removed.error().name);
}

void ControlFolder::acknowledge(std::string_view id, std::string_view op, ControlOutcome outcome) const {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("version", 1).member("id", id).member("op", op);
    out.member("status", kStatus[outcome.status]);
    write_or_null(out, "reason", outcome.reason);
    out.member("session_id", session_).member("at_ms", wall_ms()).end_object();
    text += '\n';
    auto written = replace_file(acks_, std::string(id) + std::string(kEnding), text, {.sync = false});
    if (!written) trace("control", "{} gets no answer: {}", id, written.error().name);
}

void ControlFolder::put_away(const std::string& file, std::string_view reason) const {
    trace("control", "{} is {}", file, reason);
    // When the move fails the file is deleted, since left in the inbox it would come up at every
    // look.
    if (!inbox_.rename(file, rejected_, file)) (void)inbox_.remove_tree(file);
}

}  // namespace zelk::tui
