/*
 * Keeps one repository's remote session usable from run to run. open() takes the stored session,
 * or resumes or creates one, and a "gone" answer in run(), fit_size() or extend_where_due() leads
 * to one replacement through renew(). The shared state is `record`, saved after each change unless
 * the sandbox is isolated. A generation marker in the copy there is compared with the manifest
 * here; where they disagree, begin_anew() resets both sides and sets lacks_files, so that the
 * caller sends the files again. A session must be there before the other calls.
 */
#include "engine/tools/remote/platform/sandbox.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/plain_name.h"
#include "base/trace/trace.h"
#include "engine/tools/remote/back/pending.h"
#include "engine/tools/remote/there/manifest.h"
#include "engine/tools/remote/there/started_push.h"

namespace zelk::tools::remote {
namespace {

constexpr std::string_view kRecord = "sandbox.json", kManifest = "manifest.json";
// In the sandbox: what was sent goes with the next command, unless it has been sent again by then.
constexpr std::string_view kForget =
    "[ ! -f .git/zelk-pushed ] || cat .git/zelk-pushed >>.git/zelk-delete-anew\n"
    "rm -f .git/zelk-pushed .git/zelk-bring-back .git/zelk-pending-back .git/info/exclude\n";
// Half an hour in milliseconds. The extend request spells the same number in its JSON, so the two
// change together.
constexpr int64_t kSoon = 1'800'000;  // a session that ends earlier gets more time

// The lower bound also refuses the 0 that read_record() puts in place of a missing number, and the
// upper one lets the value fit uint32_t.
bool is_size(int64_t vcpus) { return vcpus >= 1 && vcpus <= 1024; }

std::optional<SandboxRecord> read_record(const std::string& text) {
    const auto document = json::Document::parse(text);
    if (!document) return std::nullopt;
    const json::Value root = document->root(), wanted = root["vcpus_requested"];
    const std::string_view name = root["name"].text(), session = root["session_id"].text();
    const int64_t vcpus = root["vcpus"].integer().value_or(0),
                  end = root["expires_at_ms"].integer().value_or(-1);
    const bool wants = wanted && !wanted.is(json::Kind::null);
    // The id becomes part of a request path in extend_where_due(), where "." or ".." would mean
    // another path.
    if (name.empty() || name.size() > 256 || session.empty() || session.size() > 128 || session == "." ||
        session == ".." || end < 0 || !is_size(vcpus) || (wants && !is_size(wanted.integer().value_or(0))))
        return std::nullopt;
    SandboxRecord record{std::string(name), {std::string(session), end, static_cast<uint32_t>(vcpus)}, {}};
    if (wants) record.vcpus_wanted = static_cast<uint32_t>(*wanted.integer());
    return record;
}

// Nothing as well for a damaged one.
Result<std::optional<SandboxRecord>> load_record(const Folder& state) {
    // A failed read is an error and ends open(); no text, or text that read_record() refuses,
    // makes open() create a sandbox.
    const auto text = TRY(read_state_file(state, kRecord, 16 << 10));
    return text ? read_record(*text) : std::nullopt;
}

}  // namespace

Result<void> save_record(const Folder& state, const SandboxRecord& record) {
    std::string text;
    json::Writer out(text);
    out.begin_object()
        .member("name", record.name)
        .member("session_id", record.session.id)
        .member("expires_at_ms", record.session.expires_at_ms)
        .member("vcpus", record.session.vcpus);
    write_or_null(out, "vcpus_requested", record.vcpus_wanted);
    out.end_object();
    return replace_file(state, kRecord, text);
}

Sandbox::Sandbox(SandboxApi& api_, std::string name, std::string folder_, Folder state_, bool isolated_)
    : api(api_), folder(std::move(folder_)), state(std::move(state_)), isolated(isolated_) {
    record.name = std::move(name);
}

Step<> Sandbox::save() {
    if (isolated) return {};
    STEP("state", save_record(state, record));
    return {};
}

// An end of 0 lies before any present time, so the next open() resumes or creates instead of using
// the kept id. A failed save is just traced, since the caller has its own result to give.
void Sandbox::note_gone() {
    record.session.expires_at_ms = 0;
    if (auto saved = save(); !saved) trace("sandbox", "its end isn't noted: {}", saved.error().message);
}

Step<> Sandbox::accept(Session session) {
    record.session = std::move(session);
    return save();
}

// The stored end is compared with this machine's clock, without asking the platform. A session
// that ended early is thus found out later, by the first call that is answered with "gone". The
// stored name is not taken over: the constructor's stays.
Step<> Sandbox::open() {
    const auto kept = STEP("state", load_record(state));
    if (!kept) return create();
    record.session = kept->session;
    record.vcpus_wanted = kept->vcpus_wanted;
    return record.session.expires_at_ms > wall_ms() ? Step<>() : take_up();
}

Step<> Sandbox::create() {
    auto session = api.create(record.name, vcpus);
    if (!session) {
        // A 409 may mean that the sandbox exists, and so may a 400, unless its message is about
        // vcpus. Then resuming is tried before giving up.
        const Refusal first = session.error();
        // There is one of that name: that of this repository.
        const bool may_exist =
            first.status == 409 || (first.status == 400 && !first.message.starts_with("vcpus: "));
        if (!may_exist) return std::unexpected(first);
        auto resumed = api.resume(record.name);
        if (resumed) {
            if (auto taken = accept(*std::move(resumed)); !taken) return taken;
            return check_generation();
        }
        if (resumed.error().status != 404) return std::unexpected(resumed.error());
        // Neither created nor resumed: after a 400 the first refusal stands. After a 409 the
        // sandbox went away between the two calls, so creating gets one more try.
        if (first.status != 409) return std::unexpected(first);
        session = api.create(record.name, vcpus);
        if (!session) return std::unexpected(session.error());
    }
    if (auto taken = accept(*std::move(session)); !taken) return taken;
    // The two steps below use run(), which may renew the session. With this flag take_up() leaves
    // out check_generation(), which could otherwise start begin_anew() inside itself.
    setting_up_ = true;
    auto ready = prepare_folder();
    if (ready) ready = begin_anew();
    setting_up_ = false;
    return ready;
}

Step<> Sandbox::take_up() {
    auto resumed = api.resume(record.name);
    if (!resumed) {
        if (resumed.error().status != 404) return std::unexpected(resumed.error());
        return create();
    }
    if (auto taken = accept(*std::move(resumed)); !taken) return taken;
    return setting_up_ ? Step<>() : check_generation();  // who sets it up goes on with that
}

Step<> Sandbox::renew() {
    // Set before take_up(), whose own commands go through run(): they find may_renew() false and
    // can't renew again from within.
    renewed_ = true;
    return take_up();
}

// A refusal is final here, with no attempt to resume. The folder isn't made either; that is left
// to prepare_folder().
Step<> Sandbox::create_isolated(const NetworkRule& network) {
    auto session = api.create(record.name, vcpus, network);
    if (!session) return std::unexpected(session.error());
    return accept(*std::move(session));
}

// The command is sent a second time only after a "gone" answer and a successful renewal. Without a
// renewal left, the end is noted for the next run and the first error is returned.
Step<HelperEnd> Sandbox::run(const HelperCommand& command) {
    auto end = run_helper(api, record.session.id, command);
    if (end || !end.error().gone()) return end;
    if (!may_renew()) {
        note_gone();
        return end;
    }
    if (auto renewed = renew(); !renewed) return std::unexpected(renewed.error());
    return run_helper(api, record.session.id, command);
}

Step<> Sandbox::prepare_folder() {
    const auto who = run({.step = "user", .words = {"id", "-un"}});
    if (!who) return std::unexpected(who.error());
    if (who->exit_code != 0) return refuse("user", std::string("id -un failed"));
    const std::string user(trim(who->output));
    if (!is_plain_name(user, 64, "-.")) return refuse("user", std::string("the user name is not valid"));
    // Bash takes "zelk" as $0, so the folder is $1 and the user $2; as arguments they need no
    // quoting inside the script. chown isn't recursive: it changes the folder alone.
    const auto made =
        run({.step = "setup",
             .words = {"bash", "-c", R"(mkdir -p "$1" && chown "$2" "$1")", "zelk", folder, user},
             .sudo = true});
    if (!made) return std::unexpected(made.error());
    if (made->exit_code != 0) return refuse("setup", std::string("the sandbox folder could not be set up"));
    // A kept sandbox gets its repository from begin_anew().
    if (!isolated) return {};
    const auto repository =
        run({.step = "setup", .words = {"bash", "-c", R"(cd "$1" && git init -q)", "zelk", folder}});
    if (!repository) return std::unexpected(repository.error());
    if (repository->exit_code != 0) return refuse("setup", std::string("the repository could not be set up"));
    return {};
}

// The old manifest goes first and the new one is saved last, after the marker was written there. A
// stop in between leaves no manifest here that vouches for a copy it doesn't match.
Step<> Sandbox::begin_anew() {
    if (auto removed = state.remove_file(kManifest); !removed && removed.error() != "FileNotFound")
        return refuse("manifest", removed.error());
    forget_started_push(state);
    const uint64_t dropped = STEP("pending", drop_pending_runs(state));
    // Added up, because a renewal can lead here again before the runner has told of the earlier
    // ones.
    dropped_runs += dropped;
    Manifest manifest;
    manifest.generation = random_hex(16);
    // git init leaves an existing repository's content alone. The braces make all that follows
    // depend on cd and init, and printf, being last, gives the exit code.
    const auto marked = run({.step = "generation",
                             .words = {"bash", "-c",
                                       "cd \"$1\" && git init -q && {\n" + std::string(kForget) +
                                           "printf %s \"$2\" >.git/zelk-generation; }",
                                       "zelk", folder, manifest.generation}});
    if (!marked) return std::unexpected(marked.error());
    if (marked->exit_code != 0) return refuse("generation", std::string("the marker could not be written"));
    STEP("manifest", save_manifest(state, manifest));
    lacks_files = true;
    return {};
}

// The generation marker stays, unlike in begin_anew(), so the copy is still recognized.
Step<> Sandbox::forget_what_was_sent() {
    const auto done =
        run({.step = "manifest",
             .words = {"bash", "-c", "cd \"$1\" || exit 1\n" + std::string(kForget), "zelk", folder}});
    if (!done) return std::unexpected(done.error());
    return {};
}

// Whether the copy there is the one that the manifest speaks of.
Step<> Sandbox::check_generation() {
    const auto marker = run({.step = "generation", .words = {"cat", folder + "/.git/zelk-generation"}});
    if (!marker) return std::unexpected(marker.error());
    const std::string_view there = marker->exit_code == 0 ? trim(marker->output) : std::string_view();
    const Manifest manifest = STEP("manifest", load_manifest(state, manifest_was_damaged));
    const auto started = load_started_push(state);
    // An empty marker matches nothing. With "a1" in the manifest and "b2" there, the copy still
    // counts as known if the started push names "b2"; otherwise all begins anew.
    const bool known = !there.empty() && !manifest.generation.empty() &&
                       (there == manifest.generation || (started && there == started->generation));
    return known ? Step<>() : begin_anew();
}

Step<std::string> Sandbox::fit_size() {
    if (!vcpus) return {};
    if (*vcpus == record.session.vcpus) {
        if (!record.vcpus_wanted) return {};
        record.vcpus_wanted.reset();
        if (auto saved = save(); !saved) return std::unexpected(saved.error());
        return {};
    }
    // This wish was already put to the platform, and is neither sent nor told again.
    if (record.vcpus_wanted == vcpus) return {};
    auto sized = api.resize(record.name, *vcpus);
    if (!sized && sized.error().gone() && may_renew()) {
        if (auto renewed = renew(); !renewed) return std::unexpected(renewed.error());
        sized = api.resize(record.name, *vcpus);
    }
    // Apart from a rejected login, a failed resize doesn't stop the run: it goes on with the
    // present size and a notice.
    if (!sized) {
        if (sized.error().of_login()) return std::unexpected(sized.error());
        return fmt::format("zelk: could not change the sandbox size to {}: {}", *vcpus,
                           printable(sized.error().message));
    }
    // Asked for 8 and answered 4, the record holds 4 with 8 still wanted. The next run that wants
    // 8 stays silent, and once a session has 8 the wish is cleared.
    record.session.vcpus = *sized;
    record.vcpus_wanted.reset();
    if (*sized != *vcpus) record.vcpus_wanted = vcpus;
    if (auto saved = save(); !saved) return std::unexpected(saved.error());
    if (!record.vcpus_wanted) return {};
    return fmt::format(
        "zelk: vcpus {} applies from the next session of this repository's sandbox; it now has {}", *vcpus,
        *sized);
}

Step<> Sandbox::extend_where_due() {
    if (record.session.expires_at_ms - wall_ms() >= kSoon) return {};
    // Two rounds at most: after one renewal may_renew() is false, and another "gone" answer ends
    // in a refusal.
    for (;;) {
        const auto path = api.session_path("extend", record.session.id, "extend-timeout");
        if (!path) return std::unexpected(path.error());
        const auto answer = api.ask("extend", "POST", *path, R"({"duration":1800000})");
        if (!answer) {
            warning = answer.error().message;
            return {};
        }
        if (answer->ok()) {
            // Ten minutes left become forty. If the end has already passed by this clock, the half
            // hour counts from now.
            record.session.expires_at_ms = std::max(record.session.expires_at_ms, wall_ms()) + kSoon;
            return save();
        }
        if (answer->status == 401 || answer->status == 403)
            return refuse("extend", std::string("the login was rejected"), answer->status);
        if (answer->status != 404 && answer->status != 410) {
            warning = fmt::format("HTTP {}", answer->status);
            return {};
        }
        // Noted before renewing, so that a failed renewal doesn't leave the dead session in the
        // record as a live one.
        if (!isolated) note_gone();
        if (!may_renew())
            return refuse("extend", std::string("the session ended before the command started; run it again"),
                          answer->status);
        if (auto renewed = renew(); !renewed) return renewed;
    }
}

}  // namespace zelk::tools::remote
