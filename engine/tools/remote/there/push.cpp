#include "engine/tools/remote/there/push.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <optional>

#include "base/crypto/random.h"
#include "base/error_words.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/sync/thread.h"
#include "base/sync/workers.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/tools/remote/back/pending.h"
#include "engine/tools/remote/there/chunk.h"
#include "engine/tools/remote/there/manifest.h"
#include "engine/tools/remote/there/selection.h"
#include "engine/tools/remote/there/started_push.h"
#include "engine/tools/remote/there/withheld.h"

namespace zelk::tools::remote {
namespace {

constexpr uint64_t kMostBytes = 512 << 20, kMostInChunk = 32 << 20;
constexpr unsigned kHashingThreads = 8;
constexpr int kMostRepairs = 3;  // a command may be at work there, and somebody here

// Why the sandbox refused what can be repaired.
enum class Repair { folder, session };

std::string digest_of(std::string_view text) { return sha256_hex(text); }

// Whether the sandbox was told this text; without a digest it was told the empty one.
bool was_told(const std::string& digest, std::string_view text) {
    return digest_of(text) == (digest.empty() ? digest_of("") : digest);
}

std::unexpected<Refusal> refuse_packing(const Error& error) {
    if (error.text.empty()) return refuse("push", error);
    return refuse("push", error.text + ": " + error_reason(error.name));
}

std::string said_by_tar(const Answer& answer) {
    const auto body = json::Document::parse(answer.body);
    return std::string(body ? (*body)["error"]["stderr"].text() : std::string_view());
}

Refusal refusal_of(const SandboxApi& api, const Answer& answer) {
    Refusal refusal = api.refusal("push", answer);
    if (said_by_tar(answer).contains("No space left")) refusal.message = "the sandbox has no space left";
    return refusal;
}

class Push {
public:
    Push(Sandbox& sandbox, const PushOrder& order) : sandbox_(sandbox), order_(order) {}

    // Nothing: `repair` tells what is in the way.
    Step<std::optional<Pushed>> run() {
        if (auto read = read_both_sides(); !read) return std::unexpected(read.error());
        compare();
        if (auto texts = write_texts(); !texts) return std::unexpected(texts.error());
        Pushed result{files_.size(),       deleted_.size(), selection_.missing,
                      selection_.complete, withheld_,       selection_.only_first};
        if (files_.empty() && deleted_.empty() && texts_.empty()) {
            // Times that were looked into need no second look.
            if (refreshed_ && !sandbox_.isolated)
                if (auto saved = save_manifest(sandbox_.state, manifest_); !saved)
                    trace("sandbox", "the manifest keeps its old times: {}", saved.error().name);
            return result;
        }
        if (auto fits = check_size(); !fits) return std::unexpected(fits.error());
        if (auto begun = begin(); !begun) return std::unexpected(begun.error());
        const auto sent = send_all();
        if (!sent) return std::unexpected(sent.error());
        if (!*sent) return std::nullopt;
        if (auto ended = end(); !ended) return std::unexpected(ended.error());
        return result;
    }

    std::optional<Repair> repair;
    Refusal refusal;  // that it is about
    Texts paths() const {
        Texts paths;
        for (const LocalFile* file : files_) paths.emplace_back(file->path);
        return paths;
    }

    const Texts& deleted() const { return deleted_; }

private:
    Step<> read_both_sides() {
        const auto noted = withhold_unignored(sandbox_.state, sandbox_.folder, nullptr, sandbox_.api.stop());
        if (!noted) return std::unexpected(noted.error());
        Result<Manifest> manifest;
        bool damaged = false;
        // One reads the disk, the other a long text.
        auto reading = Thread::start("manifest", [&] {
            if (!sandbox_.isolated) manifest = load_manifest(sandbox_.state, damaged);
        });
        auto selected = select_files(sandbox_.folder, order_.include, sandbox_.api.stop());
        if (reading)
            reading->join();
        else if (!sandbox_.isolated)
            manifest = load_manifest(sandbox_.state, damaged);
        if (!selected) return std::unexpected(selected.error());
        selection_ = *std::move(selected);
        withheld_ = STEP("scan", leave_out_withheld(sandbox_.state, order_.include, selection_));
        manifest_ = STEP("manifest", std::move(manifest));
        sandbox_.manifest_was_damaged |= damaged;
        if (damaged)
            if (auto forgot = sandbox_.forget_what_was_sent(); !forgot) return forgot;
        if (sandbox_.isolated) return {};
        root_ = STEP("scan", Folder::open(sandbox_.folder));
        adopt_brought();
        // What an earlier push may have sent: unknown, but there.
        if (const auto started = load_started_push(sandbox_.state)) {
            for (const std::string& path : started->paths) manifest_.files.append(path, {});
            manifest_.files.sort();
            unfinished_ = true;
        }
        return {};
    }

    // What was made there and came back is a file like the others now: known, or removed here since.
    void adopt_brought() {
        auto adopted = [&](const Manifest::Brought& one) {
            if (manifest_.files.find(one.path)) return true;
            if (std::ranges::any_of(order_.bring_back,
                                    [&](const std::string& root) { return is_inside(one.path, root); }))
                return false;
            if (!std::ranges::binary_search(selection_.files, std::string_view(one.path), {},
                                            &LocalFile::path)) {
                const auto place = find_place(root_, one.path);
                if (place && open_file(*place)) return false;  // git ignores it
            }
            found_.emplace_back(one.path, one.state);
            return true;
        };
        std::erase_if(manifest_.brought, adopted);
        for (const auto& [path, state] : found_) manifest_.files.append(path, state);
        manifest_.files.sort();
    }

    // Both lists have the same order.
    void compare() {
        const auto& known = manifest_.files.entries();
        std::vector<std::pair<const LocalFile*, const FileState*>> doubtful;
        size_t at = 0;
        for (const LocalFile& file : selection_.files) {
            for (; at < known.size() && known[at].path < file.path; ++at) note_deleted(known[at].path);
            const FileState* state = nullptr;
            if (at < known.size() && known[at].path == file.path) state = &known[at++].state;
            const bool executable = !file.is_link && (file.mode & 0111);
            if (!state || state->size != file.size || state->executable != executable)
                files_.push_back(&file);
            else if (state->mtime_ns != file.mtime_ns)
                doubtful.emplace_back(&file, state);
            new_paths_ |= !state;
        }
        for (; at < known.size(); ++at) note_deleted(known[at].path);
        look_into(doubtful);
    }

    void note_deleted(std::string_view path) {
        if (!selection_.complete) return;
        // A folder of that name has come: the file has made way already.
        const std::string below = std::string(path) + "/";
        const auto next =
            std::ranges::lower_bound(selection_.files, std::string_view(below), {}, &LocalFile::path);
        deleted_.emplace_back(path);
        made_way_.push_back(next != selection_.files.end() && next->path.starts_with(below));
    }

    // Touched, perhaps with the same content.
    void look_into(const std::vector<std::pair<const LocalFile*, const FileState*>>& doubtful) {
        if (doubtful.empty()) return;
        std::vector<std::optional<FileState>> now(doubtful.size());
        std::atomic<size_t> next = 0;
        const unsigned threads =
            std::min<size_t>({processor_count(), kHashingThreads, doubtful.size() / 8 + 1});
        run_workers(threads, [&](unsigned) {
            const auto root = Folder::open(sandbox_.folder);
            for (size_t i; root && !sandbox_.api.stop().requested() && (i = next++) < doubtful.size();)
                if (auto state = read_state(*root, *doubtful[i].first)) now[i] = *state;
        });
        for (size_t i = 0; i < doubtful.size(); ++i) {
            const auto& [file, known] = doubtful[i];
            if (now[i] && now[i]->sha == known->sha && now[i]->size == known->size) {
                refreshed_ |= now[i]->mtime_ns != known->mtime_ns;
                manifest_.files.put(file->path, *now[i]);
            } else {
                files_.push_back(file);
            }
        }
        std::ranges::sort(files_, {}, &LocalFile::path);
    }

    // What the sandbox is told besides files.
    Step<> write_texts() {
        if (selection_.excludes_complete && !was_told(manifest_.excludes, selection_.excludes)) {
            texts_.push_back({".git/info/exclude", selection_.excludes});
            manifest_.excludes = digest_of(selection_.excludes);
        }
        const std::string roots = nul_terminated(order_.bring_back);
        if (!was_told(manifest_.bring_back_roots, roots)) {
            texts_.push_back({".git/zelk-bring-back", roots});
            manifest_.bring_back_roots = digest_of(roots);
        }
        if (sandbox_.isolated) return {};
        const std::string pending = nul_terminated(manifest_.pending_back);
        if (!was_told(manifest_.pending_sha, pending)) texts_.push_back({".git/zelk-pending-back", pending});
        manifest_.pending_sha = digest_of(pending);
        if (files_.empty()) return {};
        const auto runs = load_pending_runs(sandbox_.state);
        if (manifest_.pending_back.empty() && runs && runs->empty()) return {};
        texts_.push_back({".git/zelk-sent-" + order_.run_id, nul_terminated(paths())});
        return {};
    }

    Step<> check_size() const {
        uint64_t bytes = 0;
        for (const LocalFile* file : files_) bytes += file->size;
        if (bytes > kMostBytes)
            return refuse("push", fmt::format("more than {} bytes in one push", kMostBytes));
        if (!sandbox_.isolated && selection_.files.size() > kMostFiles)
            return refuse("push", fmt::format("{} files, more than the {} a sync record can hold",
                                              selection_.files.size(), kMostFiles));
        // What can't be read again mustn't be written.
        constexpr size_t kEach = 160;  // besides the path
        size_t record = 0;
        for (const LocalFile& file : selection_.files) record += file.path.size() + kEach;
        if (!sandbox_.isolated && record > kMostManifest)
            return refuse("push",
                          fmt::format("{} files make a sync record of {} bytes, more than the {} it can hold",
                                      selection_.files.size(), record, kMostManifest));
        return {};
    }

    // From here on the sandbox may be ahead of the manifest.
    Step<> begin() {
        std::string gone;
        for (size_t i = 0; i < deleted_.size(); ++i)
            if (!made_way_[i]) (gone += deleted_[i]) += '\0';
        if (!gone.empty()) texts_.push_back({".git/zelk-delete-" + order_.run_id, gone});
        if (sandbox_.isolated) {
            if (new_paths_) texts_.push_back({".git/zelk-pushed", nul_terminated(paths())});
            return {};
        }
        manifest_.generation = random_hex(16);
        StartedPush started{manifest_.generation, {}};
        for (const LocalFile* file : files_) started.paths.emplace_back(file->path);
        if (unfinished_) started.paths.insert(started.paths.end(), deleted_.begin(), deleted_.end());
        STEP("push", note_started_push(sandbox_.state, started));
        if (new_paths_ || !deleted_.empty()) {
            texts_.push_back({".git/zelk-pushed", all_paths()});
        }
        texts_.push_back({".git/zelk-generation", manifest_.generation});
        return {};
    }

    // Of what the sandbox holds then.
    std::string all_paths() const {
        std::vector<std::string_view> here, known, all;
        for (const LocalFile& file : selection_.files) here.push_back(file.path);
        if (!selection_.complete)
            for (const FileTable::Entry& entry : manifest_.files.entries()) known.push_back(entry.path);
        std::ranges::set_union(here, known, std::back_inserter(all));
        std::string text;
        for (const std::string_view path : all) (text += path) += '\0';
        return text;
    }

    struct Packed {
        Result<Chunk> chunk = Chunk();
        size_t end = 0;  // the first file that isn't in it
    };
    Packed pack(size_t begin) const {
        size_t end = begin;
        for (uint64_t bytes = 0; end < files_.size(); ++end) {
            bytes += files_[end]->size;
            if (end > begin && bytes > kMostInChunk) break;
        }
        const bool last = end == files_.size();
        return {pack_chunk(sandbox_.state, root_, std::span(files_).subspan(begin, end - begin),
                           last ? texts_ : std::vector<SyncText>(), sandbox_.api.stop()),
                end};
    }

    // While one part is sent the next is packed. False: something has to be repaired first.
    Step<bool> send_all() {
        if (!root_) root_ = STEP("scan", Folder::open(sandbox_.folder));
        Packed packed = pack(0);
        for (;;) {
            if (!packed.chunk) return refuse_packing(packed.chunk.error());
            const bool last = packed.end == files_.size();
            Packed next;
            Result<Thread> packing = Thread();
            if (!last) packing = Thread::start("pack", [&] { next = pack(packed.end); });
            const auto sent = send(*packed.chunk);
            if (!last && packing) packing->join();
            if (!sent || !*sent) return sent;
            for (const auto& [file, state] : packed.chunk->sent) sent_.emplace_back(file->path, state);
            if (last) return true;
            if (!packing) next = pack(packed.end);
            packed = std::move(next);
        }
    }

    Step<bool> send(const Chunk& chunk) {
        SandboxApi& api = sandbox_.api;
        const auto path = api.session_path("push", sandbox_.record.session.id, "fs/write");
        if (!path) return std::unexpected(path.error());
        http::Request request = api.request("POST", *path);
        request.headers.back().value = "application/gzip";
        request.headers.push_back({"x-cwd", sandbox_.folder});
        request.file = {chunk.file.get(), chunk.size};
        request.limits.total = Deadline::in_ms(30'000 + 1000 * static_cast<int64_t>(chunk.size >> 17));
        auto answered = api.send("push", request, api.stop());
        if (!answered) return refuse("push", answered.error().error);
        const Answer answer{answered->status, std::move(answered->body)};
        if (answer.ok()) return true;
        refusal = refusal_of(api, answer);
        // "Cannot open", but also a link or a folder that can't be made where something else is.
        if (answer.status == 400 && said_by_tar(answer).contains("Cannot ")) repair = Repair::folder;
        if (answer.status == 404 || answer.status == 410) repair = Repair::session;
        if (repair) return false;
        return std::unexpected(refusal);
    }

    Step<> end() {
        if (sandbox_.isolated) return {};
        manifest_.files.remove(deleted_);
        for (const auto& [path, state] : sent_) manifest_.files.append(path, state);
        manifest_.files.sort();
        STEP("manifest", save_manifest(sandbox_.state, manifest_));
        forget_started_push(sandbox_.state);
        return {};
    }

    Sandbox& sandbox_;
    const PushOrder& order_;
    Folder root_;
    Selection selection_;
    Manifest manifest_;
    std::vector<const LocalFile*> files_;  // to send
    Texts deleted_;
    std::vector<bool> made_way_;  // of those
    std::vector<SyncText> texts_;
    std::vector<std::pair<std::string_view, FileState>> sent_;
    std::vector<std::pair<std::string, FileState>> found_;
    size_t withheld_ = 0;
    bool new_paths_ = false, refreshed_ = false, unfinished_ = false;
};

// What is gone here may be what fills the disk there, and the list that would tell so finds no room any more.
Step<> make_room(Sandbox& sandbox, const Texts& deleted) {
    constexpr size_t kMostWords = 64 << 10;
    std::vector<std::string> words{"bash", "-c", R"(cd "$1" && shift && rm -f -- "$@")", "zelk",
                                   sandbox.folder};
    size_t size = 0;
    for (const std::string& path : deleted)
        if (is_utf8(path) && (size += path.size() + 1) <= kMostWords) words.push_back(path);
    if (size == 0) return {};
    const auto removed = sandbox.run({.step = "push", .words = std::move(words)});
    return removed ? Step<>() : std::unexpected(removed.error());
}

// What a command made there may have the name of a folder here, or the other way round: this machine's
// counts.
Step<> clear_the_way(Sandbox& sandbox, const Texts& paths) {
    const auto chunk =
        pack_chunk(sandbox.state, {}, {}, {{".git/zelk-clear", nul_terminated(paths)}}, sandbox.api.stop());
    if (!chunk) return refuse_packing(chunk.error());
    const auto path = sandbox.api.session_path("push", sandbox.record.session.id, "fs/write");
    if (!path) return std::unexpected(path.error());
    http::Request request = sandbox.api.request("POST", *path);
    request.headers.back().value = "application/gzip";
    request.headers.push_back({"x-cwd", sandbox.folder});
    request.file = {chunk->file.get(), chunk->size};
    request.limits.total = Deadline::in_ms(30'000);
    auto answered = sandbox.api.send("push", request, sandbox.api.stop());
    if (!answered) return refuse("push", answered.error().error);
    if (!answered->ok())
        return std::unexpected(refusal_of(sandbox.api, {answered->status, std::move(answered->body)}));
    const auto cleared = sandbox.run({.step = "push",
                                      .words = {"bash", "-c", R"(cd "$1" || exit 1
while IFS= read -r -d '' path; do
    [ -d "$path" ] && [ ! -L "$path" ] && rm -rf -- "$path"
    while [[ $path == */* ]]; do
        path=${path%/*}
        if [ -L "$path" ] || { [ -e "$path" ] && [ ! -d "$path" ]; }; then rm -f -- "$path"; fi
    done
done <.git/zelk-clear
rm -f .git/zelk-clear)",
                                                "zelk", sandbox.folder}});
    if (!cleared) return std::unexpected(cleared.error());
    return {};
}

}  // namespace

Step<Pushed> push_files(Sandbox& sandbox, const PushOrder& order) {
    bool made_folder = false;
    int cleared = 0;
    for (;;) {
        Push push(sandbox, order);
        auto pushed = push.run();
        if (!pushed) return std::unexpected(pushed.error());
        if (*pushed) {
            sandbox.lacks_files = false;
            return **std::move(pushed);
        }
        if (push.repair == Repair::session) {
            if (!sandbox.may_renew()) {
                if (!sandbox.isolated) sandbox.note_gone();
                return refuse("push", std::string("the sandbox session ended"), push.refusal.status);
            }
            if (auto renewed = sandbox.renew(); !renewed) return std::unexpected(renewed.error());
            continue;
        }
        const auto there = sandbox.run(
            {.step = "push", .words = {"bash", "-c", R"([ -d "$1/.git" ])", "zelk", sandbox.folder}});
        if (!there) return std::unexpected(there.error());
        if (there->exit_code == 0) {
            if (++cleared > kMostRepairs) return std::unexpected(push.refusal);
            if (auto made = make_room(sandbox, push.deleted()); !made) return std::unexpected(made.error());
            if (auto done = clear_the_way(sandbox, push.paths()); !done) return std::unexpected(done.error());
            continue;
        }
        if (std::exchange(made_folder, true))
            return refuse("push", std::string("the sandbox folder is still missing"), 400);
        if (auto made = sandbox.prepare_folder(); !made) return std::unexpected(made.error());
        if (!sandbox.isolated)
            if (auto begun = sandbox.begin_anew(); !begun) return std::unexpected(begun.error());
    }
}

}  // namespace zelk::tools::remote
