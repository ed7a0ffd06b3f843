#pragma once
#include "base/upgrade/release.h"

namespace zelk::config {

// Where new versions of this build come from. A test's server on this machine takes the place of the build's,
// but never brings a key.
upgrade::Source release_source();

// What a person can read about a release: its notes, or the changes of a dev build. Empty: this build knows
// no such page.
std::string release_page(const upgrade::Build& release, const upgrade::Build& before);

}  // namespace zelk::config
