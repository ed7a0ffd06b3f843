#pragma once

namespace zelk::app {

// Skills that come with us lie among the person's own, for every agent. One that somebody wrote under such a
// name stays as it is. Reads and writes files.
void install_managed_skills();

}  // namespace zelk::app
