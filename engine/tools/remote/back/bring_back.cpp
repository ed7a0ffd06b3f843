/*
 * Fetches the files that a command left in a sandbox. bring_back runs a script there: its standard
 * output is a tar archive in gzip and base64, unpacked into a FilePlacer as it arrives, and its
 * standard error carries verdict lines. sync_back wraps this for a repository: it takes the lock,
 * folds the journal, loads the manifest, places files, counts the verdicts, and commits.
 * save_results does it for a folder of its own, with an empty manifest and nothing to commit.
 * Failures become words that are said to the person.
 */
#include "engine/tools/remote/back/bring_back.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/net/content_decoder.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/replace_all.h"
#include "base/trace/trace.h"
#include "engine/extensions/hooks/hooks.h"
#include "engine/policy/places.h"
#include "engine/tools/remote/back/script.h"
#include "engine/tools/remote/platform/command_stream.h"
#include "engine/tools/remote/there/deleted.h"
#include "engine/tools/remote/there/withheld.h"

namespace zelk::tools::remote {
namespace {

constexpr uint64_t kMostUnpacked = 2 * kMostBytesBack;  // headers and padding included
// Counts raw bytes of the answer, verdicts and wrapping included, so it is wider than the limit on
// the archive: eight times kMostBytesBack in all.
constexpr uint64_t kMostHeard = 4 * kMostUnpacked;      // whatever it is
constexpr size_t kMostVerdicts = 100'000, kLongestVerdict = 8 << 10;
constexpr std::chrono::milliseconds kQuiet{120'000};

std::string script() {
    std::string text = std::string(kDeleteThere) + kBringBackScript;
    // The script gets its limits from the constants on this side, so that the two can't drift
    // apart.
    replace_all(text, "@MOST_BYTES@", std::to_string(kMostBytesBack));
    replace_all(text, "@MOST_FILES@", std::to_string(kMostBack));
    return text;
}

std::string body_of(const Sandbox& sandbox, const BringBackOrder& order) {
    std::string body;
    json::Writer out(body);
    out.begin_object().member("command", "bash").key("args").begin_array();
    // After `bash -c SCRIPT` the next word becomes $0, so the stamp of this run is $1 and the
    // earlier runs start at $2.
    out.value("-c").value(script()).value("zelk").value(stamp_name(order.run_id));
    // The first letter tells the script whether a run has a baseline: "b" if so, "n" if not, with
    // the stamp right behind it.
    for (const PendingRun& run : order.earlier) out.value((run.baseline ? "b" : "n") + stamp_name(run.id));
    out.end_array().member("cwd", sandbox.folder).key("env").begin_object().end_object();
    out.member("wait", true).member("logs", true).end_object();
    return body;
}

// Base64 in lines, gzip, tar: each as it comes.
class Unpacker {
public:
    explicit Unpacker(FilePlacer& placer) : archive_(placer.receiver()) {}

    Result<void> add(std::string_view text) {
        // Made with the first piece, as a constructor couldn't return the error. finish also sees
        // from it whether any output came.
        if (!gzip_) gzip_ = TRY(http::ContentDecoder::make("gzip"));
        for (const char c : text)
            if (c != '\n' && c != '\r') encoded_ += c;
        // Base64 decodes in groups of four, and pieces may end anywhere. Of 10 characters, 10 / 4
        // * 4 = 8 are decoded now and 2 wait for the next piece.
        const std::string rest = encoded_.substr(encoded_.size() / 4 * 4);
        encoded_.resize(encoded_.size() - rest.size());
        const auto bytes = from_base64(encoded_);
        if (!bytes) return fail("BadBase64");
        encoded_ = rest;
        auto added = gzip_->add(*bytes, [&](std::string_view piece) -> Result<void> {
            unpacked_ += piece.size();
            // Checked while unpacking and before the archive sees the piece, so a small download
            // that expands enormously is stopped at the limit.
            if (unpacked_ > kMostUnpacked) return fail("ArchiveTooLarge");
            return archive_.add(piece);
        });
        return !added && added.error() == "HttpContentInvalid" ? fail("ArchiveDamaged") : added;
    }
    Result<void> finish() {
        // Characters left over here mean that the last group of four never became complete.
        if (!encoded_.empty()) return fail("BadBase64");
        return gzip_ && gzip_->finish() && archive_.ended() ? Result<void>() : fail("UnexpectedEndOfStream");
    }

private:
    TarReader archive_;
    std::unique_ptr<http::ContentDecoder> gzip_;
    std::string encoded_;
    uint64_t unpacked_ = 0;
};

// What of its verdicts counts, whoever they are for.
void count(const Verdicts& verdicts, Manifest& manifest, FilePlacer& placer) {
    placer.counts.not_regular += verdicts.linked;
    // Starts with what the manifest already holds, so a file skipped in an earlier run is neither
    // listed nor counted again.
    std::unordered_set<std::string> told(manifest.skipped.begin(), manifest.skipped.end());
    for (const std::string& skipped : verdicts.skipped) {
        if (manifest.skipped.size() >= kMostVerdicts || !told.insert(skipped).second) continue;
        manifest.skipped.push_back(skipped);
        ++placer.counts.over_size;
    }
    std::unordered_set<std::string> known(placer.deferred.begin(), placer.deferred.end());
    for (const std::string& text : verdicts.deferred) {
        const auto unescaped = unescape_path(text);
        std::string_view path = unescaped ? std::string_view(*unescaped) : std::string_view();
        // The path comes from the sandbox and would go into the manifest, so one inside .git or
        // outside the repository is only counted.
        const PathFault fault = check_repository_path(path);
        if (fault == PathFault::inside_git) ++placer.counts.inside_git;
        if (fault == PathFault::outside) ++placer.counts.outside;
        if (fault == PathFault::none && known.emplace(path).second) placer.deferred.emplace_back(path);
    }
    if (placer.deferred.size() > kMostPaths) {
        // Taken before the cut: with three paths more than kMostPaths, too_many is 3 and the last
        // three are dropped from the list.
        placer.counts.too_many = placer.deferred.size() - kMostPaths;
        placer.deferred.resize(kMostPaths);
    }
    // With 5 deferred and 2 refused this is 3. The min keeps the unsigned result from wrapping
    // when more were refused than are deferred: 2 and 5 give 0.
    placer.counts.past_limit =
        placer.deferred.size() - std::min(placer.deferred.size(), placer.counts.refused);
}

std::unexpected<std::string> in_words(const Error& error) {
    return std::unexpected(error_reason(error.name));
}

class SyncBack {
public:
    SyncBack(Sandbox& sandbox, const PendingRun& run, const Texts& roots)
        : sandbox_(sandbox), run_(run), roots_(roots) {}

    std::expected<BroughtBack, std::string> run(const Cancel& stop) {
        // Held until this method returns, so that loading, placing and committing are one step to
        // other runs in this repository.
        const auto lock = take_sync_lock(sandbox_.state, stop);
        if (!lock)
            return std::unexpected(lock.error().message == "cancelled" ? "the run was cancelled"
                                                                       : lock.error().message);
        const auto root = Folder::open(sandbox_.folder);
        if (!root) return std::unexpected("the repository folder could not be opened");
        // Has to come before the manifest is loaded: what the journal holds from a run that was
        // cut short would otherwise be missing from the copy in memory.
        if (!fold_journal(sandbox_.state, *root, sandbox_.journal_was_damaged))
            return std::unexpected("the manifest journal could not be folded");
        auto loaded = load_manifest(sandbox_.state, sandbox_.manifest_was_damaged);
        if (!loaded) return std::unexpected("the manifest could not be read");
        Manifest manifest = *std::move(loaded);
        if (manifest.generation.empty()) return std::unexpected("the sandbox has no generation");
        auto pending = load_pending_runs(sandbox_.state);
        if (!pending) return std::unexpected("the pending runs could not be read");
        // This run is named separately in the order, and commit removes it by itself at the end.
        std::erase_if(*pending, [&](const PendingRun& one) { return one.id == run_.id; });

        const auto hooks = std::make_shared<extensions::HookFiles>(sandbox_.folder);
        hooks->refresh();
        const std::string place = real_path(sandbox_.folder).value_or(sandbox_.folder);
        const policy::Places places({place}, hooks);
        FilePlacer placer(
            {.target = *root,
             .journal = &sandbox_.state,
             .manifest = manifest,
             .roots = roots_,
             .before = baselines(*pending),
             .off_limits = own_folder_below(sandbox_.folder),
             .before_rules = [&] { return note_selected(sandbox_.state, sandbox_.folder, stop); },
             .is_guarded =
                 [&](std::string_view path) {
                     return places.to_bring_back(join_path(place, path)) != policy::Guard::none;
                 }});
        Verdicts verdicts;
        // The order gets a copy of the pending runs; commit still needs the list afterwards.
        const auto done = bring_back(sandbox_, {run_.id, *pending}, placer, verdicts);
        // Also when only a part has come: what the person makes from now on is sent.
        placer.counts.withheld =
            withhold_unignored(sandbox_.state, sandbox_.folder, &manifest, Cancel::never()).value_or(0);
        // Leaves before count and commit: the manifest isn't saved here, and the journal and the
        // pending runs stay for the next sync.
        if (!done) return std::unexpected(done.error());
        count(verdicts, manifest, placer);
        return commit(verdicts, manifest, placer, *pending);
    }

private:
    std::map<std::string, Baseline, std::less<>> baselines(const std::vector<PendingRun>& pending) const {
        std::map<std::string, Baseline, std::less<>> all;
        if (run_.baseline) all[stamp_name(run_.id)] = *run_.baseline;
        for (const PendingRun& run : pending)
            if (run.baseline) all[stamp_name(run.id)] = *run.baseline;
        return all;
    }

    // Of what was sent: the sandbox may name anything.
    Texts still_here(Texts gone, const Manifest& manifest) const {
        std::ranges::sort(gone);
        gone.erase(std::ranges::unique(gone).begin(), gone.end());
        std::erase_if(gone, [&](const std::string& path) {
            return !manifest.files.find(path) ||
                   ::access(join_path(sandbox_.folder, path).c_str(), F_OK) != 0;
        });
        return gone;
    }

    // The manifest first: whatever comes behind it only repeats work when we are ended.
    std::expected<BroughtBack, std::string> commit(const Verdicts& verdicts, Manifest& manifest,
                                                   FilePlacer& placer,
                                                   const std::vector<PendingRun>& pending) {
        // Compared before the next line makes the two lists equal, which would hide a change.
        const bool changed = placer.changed || manifest.pending_back != placer.deferred ||
                             !verdicts.gone.empty() || !verdicts.skipped.empty();
        manifest.pending_back = placer.deferred;
        // Asked before the paths are removed, because still_here looks them up in the manifest.
        placer.counts.gone = still_here(verdicts.gone, manifest);
        manifest.files.remove(verdicts.gone);
        if (changed && !save_manifest(sandbox_.state, manifest))
            return std::unexpected("the manifest could not be written");
        // Only once the manifest is safely written: until then the journal is the record of what
        // was placed.
        if (!remove_journal(sandbox_.state)) return std::unexpected("the journal could not be removed");
        for (const PendingRun& run : pending) {
            const std::string stamp = stamp_name(run.id);
            // An earlier run is settled only if the sandbox called it covered or missing. Any
            // other stays pending and is asked about again.
            if (!contains(verdicts.covered, stamp) && !contains(verdicts.missing, stamp)) continue;
            if (!remove_pending_run(sandbox_.state, run.id))
                return std::unexpected("the pending runs could not be removed");
        }
        // Last, so that an end at any earlier point leaves this run pending.
        if (!remove_pending_run(sandbox_.state, run_.id))
            return std::unexpected("the pending runs could not be removed");
        return placer.counts;
    }

    Sandbox& sandbox_;
    const PendingRun& run_;
    const Texts& roots_;
};

void say_failure(const std::function<void(std::string_view)>& say, std::string_view why) {
    say(fmt::format("zelk: did not bring back the files: {}", why));
}

}  // namespace

std::optional<std::string> unescape_path(std::string_view text) {
    std::string path;
    for (size_t i = 0; i < text.size(); ++i) {
        // Paths are sent one to a line, with line breaks escaped. A raw one, an unknown escape or
        // a lone backslash at the end refuses the whole text; `a\nb` written as four characters
        // becomes a, a line break, b.
        if (text[i] == '\n' || text[i] == '\r') return std::nullopt;
        if (text[i] != '\\') {
            path += text[i];
            continue;
        }
        const char next = ++i < text.size() ? text[i] : '\0';
        if (next != '\\' && next != 'n' && next != 'r') return std::nullopt;
        path += next == 'n' ? '\n' : next == 'r' ? '\r' : '\\';
    }
    return path;
}

void Verdicts::read(std::string_view line) {
    // Only the first blank separates: "gone a b.txt" is the word "gone" and the path "a b.txt".
    // Lines without a value and unknown words are ignored.
    const size_t blank = line.find(' ');
    if (blank == line.npos || blank + 1 == line.size()) return;
    const std::string_view word = line.substr(0, blank), rest = line.substr(blank + 1);
    auto add = [&](Texts& texts) {
        // Past this limit further entries are dropped silently, so the sandbox can't fill our
        // memory.
        if (texts.size() < kMostVerdicts) texts.emplace_back(rest);
    };
    if (word == "root" && is_stamp_name(rest)) root = rest;
    if (word == "missing" && is_stamp_name(rest)) add(missing);
    if (word == "covered" && is_stamp_name(rest)) add(covered);
    if (word == "linked") linked = read_number<uint32_t>(rest).value_or(linked);
    // Kept in its escaped form; count unescapes and checks it. The paths of "gone" are unescaped
    // right here.
    if (word == "deferred") add(deferred);
    if (word == "gone")
        if (auto path = unescape_path(rest); path && gone.size() < kMostVerdicts)
            gone.push_back(*std::move(path));
    // Needs exactly two parts, the first a number: "5000 123" is kept as it is, "5000" alone is
    // not.
    if (word == "skipped" && rest.size() <= 128) {
        const auto parts = split(rest, ' ');
        if (parts.size() == 2 && read_number<uint64_t>(parts[0]) && !parts[1].empty()) add(skipped);
    }
}

std::expected<void, std::string> bring_back(Sandbox& sandbox, const BringBackOrder& order, FilePlacer& placer,
                                            Verdicts& verdicts) {
    SandboxApi& api = sandbox.api;
    const auto path = api.session_path("bring_back", sandbox.record.session.id, "cmd");
    if (!path) return std::unexpected(path.error().message);
    const std::string body = body_of(sandbox, order);
    http::Request request = api.request("POST", *path);
    request.body = body;
    request.limits.first_byte = request.limits.stall = kQuiet;

    Unpacker unpacker(placer);
    Result<void> placed;
    bool begun = false;
    std::string line;
    std::optional<int64_t> exit_code;
    CommandStream stream([&](const CommandNews& news) {
        if (news.kind == CommandNews::Kind::ended) exit_code = news.exit_code;
        if (news.kind != CommandNews::Kind::output) return;
        if (!news.to_stderr) {
            begun = true;
            // After the first failure the rest of the archive is ignored, and the first error is
            // the one reported.
            if (placed) placed = unpacker.add(news.data);
            return;
        }
        for (const char c : news.data) {
            if (c != '\n') {
                // Lets a line grow to one character past the limit, which marks it as too long:
                // 8192 are read, at 8193 the line is dropped whole.
                if (line.size() <= kLongestVerdict) line += c;
                continue;
            }
            if (line.size() <= kLongestVerdict) verdicts.read(line);
            line.clear();
            // The placer learns the root only until the first archive output; a root named later
            // no longer reaches it.
            if (!begun) placer.count_since(verdicts.root);
        }
    });
    bool well_formed = true;
    uint64_t heard = 0;
    int status = 200;
    // Any status but 200 stops the request before its body is read, and is kept for the check
    // below.
    const http::BodySink sink{
        .head = [&](const http::Response& head) { return (status = head.status) == 200; },
        .data =
            [&](std::string_view piece) {
                heard += piece.size();
                // Over the limit the stream no longer gets the piece. A failed placement also ends
                // the transfer here.
                return (well_formed = heard <= kMostHeard && stream.add(piece)) && placed;
            }};
    const auto answer = api.send("bring_back", request, api.stop(), &sink);
    // The order of these checks matters: our own sink ends the request on a bad status or a failed
    // placement, so send may then fail too. The real cause is named first, and a broken stream is
    // the last guess.
    if (status != 200) return std::unexpected("the sandbox did not accept the bring-back");
    if (!placed) return in_words(placed.error());
    if (!well_formed || !answer || !stream.finish()) {
        if (api.stop().requested()) return std::unexpected("the run was cancelled");
        if (!answer && answer.error().phase != http::Failure::Phase::body)
            return in_words(answer.error().error);
        return std::unexpected("the stream from the sandbox broke");
    }
    if (!exit_code) return std::unexpected("the sandbox did not report an exit code");
    if (*exit_code != 0) return std::unexpected("the bring-back script failed");
    // A script that reports success can still have sent too little: the base64, the gzip stream
    // and the tar archive must each have reached their end.
    if (auto whole = unpacker.finish(); !whole) return in_words(whole.error());
    return {};
}

Step<FileLock> take_sync_lock(const Folder& state, const Cancel& stop) {
    // The same 60 s that the message below names.
    auto lock = FileLock::take(state, "lock", Deadline::in_ms(60'000), stop);
    if (lock) return *std::move(lock);
    if (lock.error() == "LockBusy")
        return refuse("lock",
                      std::string("another remote run in this repository did not finish its file sync "
                                  "within 60 s"));
    return refuse("lock", lock.error());
}

std::optional<BroughtBack> sync_back(Sandbox& sandbox, const PendingRun& run, const Texts& roots,
                                     const Cancel& stop, const std::function<void(std::string_view)>& say) {
    auto done = SyncBack(sandbox, run, roots).run(stop);
    if (done) return *done;
    say_failure(say, done.error());
    return std::nullopt;
}

std::optional<BroughtBack> save_results(Sandbox& sandbox, const std::string& run_id,
                                        const std::function<void(std::string_view)>& say) {
    const auto runs = sandbox.state.folder("runs", Folder::Mode::any, true);
    // A failure to open the outer folder is carried along, so that one check covers both.
    const auto folder =
        runs ? runs->folder(run_id, Folder::Mode::any, true) : Result<Folder>(std::unexpected(runs.error()));
    if (!folder) {
        say_failure(say, error_reason(folder.error().name));
        return std::nullopt;
    }
    // Stays in memory only: the placer gets no journal here, and neither a manifest nor pending
    // runs are written afterwards.
    Manifest manifest;
    const Texts no_roots;
    FilePlacer placer({.target = *folder, .manifest = manifest, .roots = no_roots});
    Verdicts verdicts;
    const auto done = bring_back(sandbox, {run_id, {}}, placer, verdicts);
    if (!done) {
        say_failure(say, done.error());
        return std::nullopt;
    }
    count(verdicts, manifest, placer);
    return placer.counts;
}

}  // namespace zelk::tools::remote
