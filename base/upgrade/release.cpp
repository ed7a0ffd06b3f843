/*
 * Finds out which release a server offers, whether it is newer than a given build, and which text
 * its signature covers. newest_release reads latest.txt for the stable channel or dev.json for the
 * other, and returns a release only once its version, and for dev its commit, have the right form,
 * since the path on the server is made of them. Comparison, labels and signed text work on the
 * Build alone, without network or shared state.
 */
#include "base/upgrade/release.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <tuple>

#include "base/json/json.h"
#include "base/net/url.h"
#include "base/text/cut.h"
#include "base/text/hex.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "base/upgrade/fetch.h"
#include "base/version.h"

namespace zelk::upgrade {
namespace {

// Cuts one v at most, and returns a view into the caller's text.
std::string_view without_v(std::string_view version) {
    if (version.starts_with('v')) version.remove_prefix(1);
    return version;
}

// Missing and broken parts are 0.
std::array<uint32_t, 3> numbers(std::string_view version) {
    // "v0.1" gives {0, 1, 0}. from_chars leaves a part at 0 when it has no digits or overflows,
    // and stops at the first other character, so "21-a" counts as 21. A fourth part is ignored.
    std::array<uint32_t, 3> parts{};
    size_t i = 0;
    for (std::string_view part : split(without_v(version), '.')) {
        if (i == parts.size()) break;
        std::from_chars(part.data(), part.data() + part.size(), parts[i++]);
    }
    return parts;
}

}  // namespace

bool is_commit(std::string_view text) { return is_any_hex(text, 7, 64); }

// Asks the parsed URL, not how the text begins: in the example below, what stands before the @ is
// user info, and the host is elsewhere.
bool Source::is_own() const {
    const auto url = Url::parse(address);  // "http://127.0.0.1:80@elsewhere" isn't
    return url && url->scheme == "http" && url->host == "127.0.0.1";
}

Build this_build() {
    return {.version = ZELK_VERSION, .commit = kBuildCommit, .number = kBuildNumber, .dev = kIsDevBuild};
}

// Stricter than numbers(), which takes anything. A leading v must be cut before, as "v0" is no
// number.
bool is_release_version(std::string_view text) {
    const auto parts = split(text, '.');
    return !text.empty() && text.size() <= 32 && parts.size() == 3 &&
           std::ranges::all_of(parts,
                               [](std::string_view part) { return read_number<uint32_t>(part).has_value(); });
}

std::string release_label(const Build& build) {
    return build.dev ? "dev " + build.commit.substr(0, 12) : std::string(without_v(build.version));
}

// A dev build without a usable commit goes by its version alone.
std::string release_name(const Build& build) {
    const std::string version = "v" + std::string(without_v(build.version));
    return build.dev && is_commit(build.commit) ? fmt::format("{} ({})", release_label(build), version)
                                                : version;
}

bool is_newer(const Build& build, const Build& than) {
    // Commits may be cut to different lengths, so only the shared length is compared: "08b7dd1b"
    // and "08b7dd1bff" are the same by 8 digits. Below 7 nothing counts as the same, or the empty
    // commit of a stable build would match all others.
    const size_t size = std::min(build.commit.size(), than.commit.size());
    const bool same = size >= 7 && equal_ignoring_case(std::string_view(build.commit).substr(0, size),
                                                       std::string_view(than.commit).substr(0, size));
    if (build.dev && same) return false;  // made of the same sources, whatever the channel
    // Comes after the commit check, so a dev build of the very commit that runs isn't newer, even
    // across channels.
    if (build.dev != than.dev) return true;
    // Arrays compare part by part as numbers, so 0.0.20 is above 0.0.9.
    if (!build.dev) return numbers(build.version) > numbers(than.version);
    // Number 0 means unknown. Two different commits can't be ordered then, and the offered one
    // counts as newer.
    return !build.number || !than.number || build.number > than.number;
}

// Signer and installer must arrive at the same bytes, so a change here voids the signatures made
// before. Stable 0.0.21 gives the lines "zelk release", "stable", "0.0.21", the platform and the
// digest. For a dev build the commit takes the version's place, followed by its number if it has
// one.
std::string signed_text(const Build& build, std::string_view archive_digest) {
    const std::string what = !build.dev     ? build.version
                             : build.number ? fmt::format("{} {}", build.commit, build.number)
                                            : build.commit;
    return fmt::format("zelk release\n{}\n{}\n{}\n{}\n", build.dev ? "dev" : "stable", what, kPlatform,
                       archive_digest);
}

Result<Release> newest_release(const Source& source, bool dev, const Cancel& cancel) {
    if (source.address.empty()) return fail("UpgradeUnavailable");
    Release release;
    release.build.dev = dev;
    if (!dev) {
        const std::string text = TRY(fetch_small(source.address + "/latest.txt", 128, cancel));
        // The path keeps the v, as the folder's name has it; the version loses it.
        release.path = trim(text);
        release.build.version = without_v(release.path);
        if (!is_release_version(release.build.version)) return fail("FetchFailed");
        return release;
    }
    std::string text = TRY(fetch_small(source.address + "/dev.json", 4096, cancel));
    const auto document = json::Document::parse(std::move(text));
    if (!document) return fail("FetchFailed");
    release.build.version = without_v((*document)["version"].text());
    release.build.commit = (*document)["commit"].text();
    if (!is_release_version(release.build.version) || !is_commit(release.build.commit))
        return fail("FetchFailed");
    const auto number = (*document)["build"].unsigned_();
    // A number that is missing or too large stays 0, which is_newer takes as unknown.
    if (number && *number <= UINT32_MAX) release.build.number = static_cast<uint32_t>(*number);
    release.path = "dev/" + release.build.commit;
    return release;
}

// Notes that can't be fetched or aren't UTF-8 are the same as none, so they can't stop an upgrade.
std::string release_notes(const Source& source, const Release& release, const Cancel& cancel) {
    const auto notes = fetch_small(source.address + "/" + release.path + "/notes.txt", 8192, cancel);
    return notes && is_utf8(*notes) ? std::string(trim(*notes)) : std::string();
}

std::string version_label(const Build& build) {
    if (!build.dev) return build.version;
    return build.version + (is_commit(build.commit) ? "-" + build.commit.substr(0, 7) : "") + " (dev)";
}

}  // namespace zelk::upgrade
