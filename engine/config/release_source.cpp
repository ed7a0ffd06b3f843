/*
 * Puts together where upgrades come from and which page tells about a release, from constants set
 * at build time. A test's address replaces the address alone; key and folder stay the build's.
 */
#include "engine/config/release_source.h"

#include <algorithm>

#include "base/files/home.h"
#include "base/test_switches.h"
#include "engine/config/service.h"

namespace zelk::config {

upgrade::Source release_source() {
    upgrade::Source source{.address = std::string(kReleaseOrigin),
                           .key = std::string(kReleaseKey),
                           .folder = state_path("upgrades")};
    const upgrade::Source own{
        .address = std::string(test_switch(TestSwitch::release_origin)), .key = {}, .folder = {}};
    if (own.is_own()) source.address = own.address;
    while (source.address.ends_with('/')) source.address.pop_back();
    return source;
}

std::string release_page(const upgrade::Build& release, const upgrade::Build& before) {
    if (!release.dev)
        return kReleaseNotesPage.empty() ? "" : std::string(kReleaseNotesPage) + "/" + release.version;
    if (kSourcePage.empty()) return {};
    // "unknown" has seven characters itself, so the length doesn't rule it out. Without a known
    // earlier commit the page shows the new one alone.
    const bool known = before.commit.size() >= 7 && before.commit != "unknown";
    return std::string(kSourcePage) +
           (known ? "/compare/" + before.commit + "..." + release.commit : "/commit/" + release.commit);
}

}  // namespace zelk::config
