#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"

// New versions of the program, from the server that its build names.
namespace zelk::upgrade {

struct Build {
    std::string version;  // "0.0.21"
    std::string commit;   // of a dev build
    uint32_t number{};
    bool dev{};
    bool operator==(const Build&) const = default;
};
Build this_build();

struct Source {
    std::string address;  // without a slash at its end; empty: this build knows none
    // The public key (Ed25519, base64) that vouches for a release. Without one only this machine's own server
    // may install anything.
    std::string key;
    std::string folder;  // private: downloads, and what came of the last look
    bool is_own() const;
};

struct Release {
    Build build;
    std::string path;  // its folder on the server
};
// FetchFailed, UpgradeUnavailable for a build without an address, Cancelled.
Result<Release> newest_release(const Source& source, bool dev, const Cancel& cancel);

// What its maker says of it, from notes.txt in its folder. Not signed: to be shown, and nothing else. Empty:
// there are none.
std::string release_notes(const Source& source, const Release& release, const Cancel& cancel);

bool is_newer(const Build& build, const Build& than);  // one of the other channel always is
bool is_release_version(std::string_view text);        // three numbers
bool is_commit(std::string_view text);                 // its whole id, or how that begins
std::string release_label(const Build& build);         // "0.0.21", "dev 08b7dd1b3939"
std::string release_name(const Build& build);          // "v0.0.21", "dev 08b7dd1b3939 (v0.0.21)"
std::string version_label(const Build& build);         // as it runs: "0.0.21-08b7dd1 (dev)"

// What is signed, so that no release can pose as another one.
std::string signed_text(const Build& build, std::string_view archive_digest);
inline constexpr std::string_view kPlatform = "linux-x86_64";

}  // namespace zelk::upgrade
