#include "engine/extensions/mods/candidate.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/random.h"
#include "base/files/copy_tree.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/fetch_tree.h"
#include "base/text/ascii.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "base/trace/trace.h"
#include "engine/config/mods/connections.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/extensions/mcp/config/mod_servers.h"
#include "engine/extensions/mods/digest.h"
#include "engine/extensions/mods/store.h"

namespace zelk::extensions::mods {
namespace {

using namespace config::mods;

constexpr std::string_view kFetch = ".fetch", kChecked = "mod", kCheckout = "checkout";
constexpr int64_t kStaleSeconds = 3600;

std::unexpected<Error> invalid_source(std::string_view why) {
    return fail("InvalidSource", std::string(why));
}
std::unexpected<Error> invalid_mod(std::string why) { return fail("InvalidMod", std::move(why)); }

bool is_ref(std::string_view text) {
    return !text.empty() && text.size() <= 200 && text[0] != '-' && !text.contains("..") &&
           std::ranges::all_of(
               text, [](char c) { return is_letter_or_digit(c) || std::string_view("+-._").contains(c); });
}

void sweep_stale(const Folder& fetches) {
    struct timespec now;
    ::clock_gettime(CLOCK_REALTIME, &now);
    auto names = fetches.names();
    if (!names) return trace("mods", "no sweep of old fetches: {}", names.error().name);
    for (const std::string& name : *names) {
        auto status = fetches.status(name);
        if (!status || now.tv_sec - status->st_mtim.tv_sec <= kStaleSeconds) continue;
        auto removed = fetches.remove_tree(name);
        if (!removed) return trace("mods", "old fetch {} stays: {}", name, removed.error().name);
    }
}

std::unexpected<Error> git_failure(const Error& git, std::string_view source) {
    if (git == "Timeout") return fail(git.name, fmt::format("git timed out while fetching '{}'.", source));
    if (git == "Cancelled") return fail(git.name, "cancelled.");
    if (git == "GitSignalled") return fail(git.name, "git exited on a signal.");
    if (git == "GitOutputTooLarge") return fail(git.name, "git output was larger than zelk reads.");
    if (git == "GitMissing") return fail(git.name, "could not start git.");
    if (git == "GitBadCommit") return fail(git.name, "git returned an invalid commit hash.");
    if (git != "GitFailed") return std::unexpected(git);
    return fail(git.name,
                git.text.empty() ? "git failed." : "git failed: " + printable(redact_secrets(git.text)));
}

std::unexpected<Error> manifest_failure(const Error& manifest) {
    if (manifest == "ManifestIrregular" || manifest == "ManifestUnreadable")
        return invalid_mod("mod.json must be a regular file, not a link or special file.");
    const std::string_view words = manifest_error_text(manifest.name);
    return words.empty() ? std::unexpected(manifest) : invalid_mod(std::string(words));
}

Result<void> copy_mod(const Folder& from, const Folder& to, const Cancel& cancel) {
    const CopyRules rules{
        .depth = kMostDepth,
        .files = kMostFiles,
        .bytes = kMostBytes,
        .keeps_modes = true,
        .leaves_out = [](std::string_view name, int depth) -> Result<bool> {
            if (depth == 0 && name == kSourceFile)
                return invalid_mod("mod folder contains a reserved .zelk-mod-source.json file.");
            return depth == 0 && name == ".git";
        }};
    auto copied = copy_tree(from, to, rules, cancel);
    if (copied) return {};
    const Error& error = copied.error();
    if (error == "SymLinkLoop")
        return invalid_mod("mod folder contains a symbolic link, which zelk refuses.");
    if (error == "NotAFile" || error == "DurablePathUnsafe")
        return invalid_mod("mod folder contains a special file, which zelk refuses.");
    if (error == "TooDeep" || error == "TooLarge")
        return invalid_mod("mod exceeds the 4096-file or 64 MiB limit.");
    if (error == "Cancelled") return fail("Cancelled", "cancelled.");
    return copied;
}

// Somebody may have thought about it for an hour, and another process swept it as stale.
Result<void> is_as_checked(const Candidate& candidate) {
    auto files = candidate.fetched.place.folder().folder(kChecked);
    auto digest = files ? digest_of(*files) : std::unexpected(files.error());
    return digest && *digest && *digest == candidate.digest
               ? Result<void>()
               : invalid_mod("its files changed while they waited; try again.");
}

}  // namespace

Result<ModSource> read_mod_source(std::string_view text) {
    if (text.empty()) return invalid_source("source path or URL cannot be empty.");
    if (text.size() > 1024) return invalid_source("source path or URL is too long.");
    const std::string_view odd = "source path or URL has characters zelk does not allow.";
    if (std::ranges::any_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7f; }))
        return invalid_source(odd);
    size_t path = std::string_view::npos;
    if (text.starts_with("git@"))
        path = text.find(':');
    else if (text.starts_with("https://") || text.starts_with("ssh://") || text.starts_with("file://"))
        path = std::min(text.find('/', text.find("://") + 3), text.size());
    if (path == std::string_view::npos) return ModSource{false, std::string(text), {}};
    if (text.contains(' ')) return invalid_source(odd);
    // A branch has no slash here, and the "@" of a login stands before the path.
    const size_t slash = text.rfind('/'),
                 at = path == text.size()
                          ? std::string_view::npos
                          : text.find('@', slash == std::string_view::npos ? path : std::max(slash, path));
    if (at == std::string_view::npos) return ModSource{true, std::string(text), {}};
    if (!is_ref(text.substr(at + 1))) return invalid_source("git ref is invalid.");
    return ModSource{true, std::string(text.substr(0, at)), std::string(text.substr(at + 1))};
}

Result<Workplace> Workplace::make(const std::string& mods) {
    const Folder folder = TRY(open_mods(mods, true));
    const Folder fetches = TRY(folder.folder(kFetch, Folder::Mode::repair_private, true));
    sweep_stale(fetches);
    Workplace place;
    const std::string name = random_hex(8);
    place.folder_ = TRY(fetches.folder(name, Folder::Mode::require_private, true));
    place.path_ = TRY(place.folder_.path());
    return place;
}

Workplace::~Workplace() {
    if (!path_.empty()) remove_path_tree(path_);
}

ModParts parts_of(ModRef mod) {
    ModParts parts{.mod = std::move(mod), .connections = {}, .servers = {}, .contents = {}, .problem = {}};
    if (auto connections = connections_of(parts.mod))
        parts.connections = *std::move(connections);
    else
        parts.problem = fmt::format("providers.{}.", printable(connections.error().text));
    if (auto servers = mcp::servers_of(*parts.mod)) {
        parts.servers = *std::move(servers);
    } else if (parts.problem.empty()) {
        const std::string& name = servers.error().server;
        parts.problem = fmt::format("mcp{}{}: {}.", name.empty() ? "" : ".", printable(name),
                                    mcp::words_for(servers.error().fault));
    }
    if (auto folder = Folder::open(parts.mod->folder)) parts.contents = scan_contents(*folder);
    return parts;
}

Result<Fetched> fetch_mod(const std::string& mods, const ModSource& source, const Cancel& cancel) {
    if (!source.git) {
        auto real = real_path(source.place);
        auto folder = real ? Folder::open(*real) : std::unexpected(real.error());
        if (!folder) {
            if (folder.error() != "FileNotFound" && folder.error() != "NotDir")
                return std::unexpected(std::move(folder).error());
            return fail("NotAFolder", printable(source.place) + " is not a folder.");
        }
        Workplace place = TRY(Workplace::make(mods));
        return Fetched{std::move(place), {.source = *std::move(real), .ref = {}, .commit = {}}};
    }
    Workplace place = TRY(Workplace::make(mods));
    auto commit = git::fetch_tree(source.place, source.ref, join_path(place.path(), kCheckout), cancel);
    if (!commit)
        return git_failure(commit.error(), printable(redact_secrets(source.place)) +
                                               (source.ref ? "@" + *source.ref : std::string()));
    return Fetched{std::move(place),
                   {.source = source.place, .ref = source.ref, .commit = *std::move(commit)}};
}

Result<Candidate> check_mod(const std::string& mods, Fetched fetched, const Cancel& cancel) {
    const std::string from =
        fetched.source.commit ? join_path(fetched.place.path(), kCheckout) : fetched.source.source;
    const Folder source = TRY(Folder::open(from));
    auto first = read_manifest(source);  // before anything is copied
    if (!first) return manifest_failure(first.error());
    const Folder files = TRY(fetched.place.folder().folder(kChecked, Folder::Mode::repair_private, true));
    TRY(copy_mod(source, files, cancel));
    auto manifest = read_manifest(files);
    if (!manifest) return manifest_failure(manifest.error());
    const std::string name = manifest->name;
    auto mod = std::make_shared<const Mod>(Mod{.name = name,
                                               .link = join_path(mods, name),
                                               .folder = join_path(fetched.place.path(), kChecked),
                                               .manifest = *std::move(manifest),
                                               .in_use = {}});
    ModParts parts = parts_of(std::move(mod));
    if (!parts.problem.empty()) return invalid_mod(std::move(parts.problem));
    const std::optional<Digest> digest = TRY(digest_of(files));
    TRY(replace_file(files, kSourceFile, source_record_text(fetched.source)));
    return Candidate{std::move(fetched), std::move(parts), digest};
}

Result<void> install(const std::string& mods, const Candidate& candidate) {
    TRY(is_as_checked(candidate));
    return install_mod(mods, candidate.parts.mod->name, {candidate.fetched.place.folder(), kChecked});
}
Result<void> replace(const std::string& mods, const Candidate& candidate) {
    TRY(is_as_checked(candidate));
    return replace_mod(mods, candidate.parts.mod->name, {candidate.fetched.place.folder(), kChecked});
}

}  // namespace zelk::extensions::mods
