#include "engine/tools/remote/there/manifest.h"

#include <algorithm>
#include <unordered_set>

#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/hex.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::tools::remote {
namespace {

using json::Kind;
using json::Value;

constexpr std::string_view kManifestName = "manifest.json", kStamp = "zelk-stamp-";
constexpr size_t kMostSkipped = 100'000;

// Whether they are texts of such sizes.
bool read_texts(Value list, Texts& into, size_t most, size_t most_bytes) {
    if (!list) return true;
    if (!list.is(Kind::array) || list.size() > most) return false;
    into.clear();
    for (const Value item : list.items()) {
        std::string text = path_from_text(item.text());
        if (text.empty() || text.size() > most_bytes) return false;
        into.push_back(std::move(text));
    }
    return true;
}

bool read_text(Value value, std::string& into, size_t most_bytes) {
    if (!value) return true;
    into = value.text();
    return !into.empty() && into.size() <= most_bytes;
}

template <typename Take>
bool read_files(Value files, const Take& take) {
    if (!files) return true;
    if (!files.is(Kind::object) || files.size() > kMostFiles) return false;
    for (const auto [path, file] : files.members()) {
        const auto size = file["size"].integer(), time = file["mtime_ns"].integer();
        const auto sha = digest_from_hex(file["sha256"].text());
        if (!size || *size < 0 || !time || !sha) return false;
        const FileState state{static_cast<uint64_t>(*size), *time, *sha,
                              file["executable"].boolean().value_or(false)};
        if (path.starts_with('\0'))
            take(path_from_text(path), state);
        else
            take(path, state);
    }
    return true;
}

bool read(Value root, Manifest& manifest) {
    if (!root.is(Kind::object) || !read_text(root["generation"], manifest.generation, 128) ||
        !read_text(root["excludes"], manifest.excludes, 64) ||
        !read_text(root["bring_back_roots"], manifest.bring_back_roots, 64) ||
        !read_text(root["pending_sha"], manifest.pending_sha, 64) ||
        !read_texts(root["pending_back"], manifest.pending_back, kMostPaths, kLongestPath) ||
        !read_texts(root["skipped"], manifest.skipped, kMostSkipped, 128))
        return false;
    if (!read_files(root["files"], [&](std::string_view path, const FileState& state) {
            manifest.files.append(path, state);
        }))
        return false;
    manifest.files.sort();
    return read_files(root["brought"], [&](std::string_view path, const FileState& state) {
        manifest.brought.push_back({std::string(path), state});
    });
}

template <typename Files>
void write_files(json::Writer& out, std::string_view name, const Files& files) {
    out.key(name).begin_object();
    for (const auto& [path, state] : files) {
        const std::string odd = is_utf8(path) ? std::string() : path_as_text(path);
        out.key(odd.empty() ? std::string_view(path) : std::string_view(odd))
            .begin_object()
            .member("size", state.size)
            .member("mtime_ns", state.mtime_ns)
            .member("sha256", hex(state.sha));
        if (state.executable) out.member("executable", true);
        out.end_object();
    }
    out.end_object();
}

void write_paths(json::Writer& out, std::string_view name, const Texts& texts) {
    out.key(name).begin_array();
    for (const std::string& text : texts) out.value(path_as_text(text));
    out.end_array();
}

}  // namespace

const FileState* FileTable::find(std::string_view path) const {
    const auto found = std::ranges::lower_bound(entries_, path, {}, &Entry::path);
    return found != entries_.end() && found->path == path ? &found->state : nullptr;
}

void FileTable::put(std::string_view path, const FileState& state) {
    const auto found = std::ranges::lower_bound(entries_, path, {}, &Entry::path);
    if (found != entries_.end() && found->path == path)
        found->state = state;
    else
        entries_.insert(found, {texts_->keep(path), state});
}

void FileTable::remove(const Texts& paths) {
    const std::unordered_set<std::string_view> gone(paths.begin(), paths.end());
    if (!gone.empty()) std::erase_if(entries_, [&](const Entry& entry) { return gone.contains(entry.path); });
}

void FileTable::sort() {
    if (!std::ranges::is_sorted(entries_, {}, &Entry::path))
        std::ranges::stable_sort(entries_, {}, &Entry::path);
    // Of equals the last one stays.
    size_t kept = 0;
    for (size_t i = 0; i < entries_.size(); ++i)
        if (i + 1 == entries_.size() || entries_[i].path != entries_[i + 1].path)
            entries_[kept++] = entries_[i];
    entries_.resize(kept);
}

Result<std::optional<std::string>> read_state_file(const Folder& state, std::string_view name, size_t most) {
    auto text = read_file(state, name, most, true);
    if (text) return std::optional(*std::move(text));
    if (text.error() == "FileNotFound") return std::nullopt;
    return std::unexpected(std::move(text).error());
}

Result<Manifest> load_manifest(const Folder& state, bool& was_damaged) {
    auto text = TRY(read_state_file(state, kManifestName, kMostManifest));
    if (!text) return Manifest();
    Manifest manifest;
    const auto document = json::Document::parse(*std::move(text));
    if (document && read(document->root(), manifest)) return manifest;
    trace("sandbox", "the manifest is damaged, and begins anew");
    was_damaged = true;
    return Manifest();
}

std::string manifest_text(const Manifest& manifest) {
    std::string text;
    text.reserve(manifest.files.entries().size() * 180 + 1024);
    json::Writer out(text);
    out.begin_object();
    if (!manifest.generation.empty()) out.member("generation", manifest.generation);
    write_paths(out, "pending_back", manifest.pending_back);
    write_files(out, "files", manifest.files.entries());
    write_files(out, "brought", manifest.brought);
    write_paths(out, "skipped", manifest.skipped);
    for (const auto& [name, digest] :
         {std::pair<std::string_view, const std::string&>("excludes", manifest.excludes),
          {"bring_back_roots", manifest.bring_back_roots},
          {"pending_sha", manifest.pending_sha}})
        if (!digest.empty()) out.member(name, digest);
    out.end_object();
    return text;
}

Result<void> save_manifest(const Folder& state, const Manifest& manifest) {
    return replace_file(state, kManifestName, manifest_text(manifest));
}

std::string stamp_name(std::string_view run_id) { return std::string(kStamp).append(run_id); }

bool is_stamp_name(std::string_view name) {
    return name.starts_with(kStamp) && is_hex(name.substr(kStamp.size()), 16);
}

std::string path_as_text(std::string_view path) {
    return is_utf8(path) ? std::string(path) : '\0' + hex(path);
}

std::string path_from_text(std::string_view text) {
    if (!text.starts_with('\0')) return std::string(text);
    std::string path;
    for (size_t i = 1; i + 1 < text.size(); i += 2)
        path += static_cast<char>(read_number<uint8_t>(text.substr(i, 2), 16).value_or('?'));
    return path;
}

std::string nul_terminated(const Texts& texts) {
    std::string joined;
    for (const std::string& text : texts) (joined += text) += '\0';
    return joined;
}

}  // namespace zelk::tools::remote
