#pragma once
#include <string_view>

namespace zelk::tools::remote {

// For bash, in the sandbox's copy: what this machine deleted goes there too, unless it has come back since.
// Before a command, and before files are looked for that are to come back: the command that was to do it may
// not have begun, or never will.
inline constexpr std::string_view kDeleteThere = R"(for f in .git/zelk-delete-*; do
    [ -f "$f" ] || continue
    LC_ALL=C comm -z -23 <(LC_ALL=C sort -z -u "$f") <(LC_ALL=C sort -z .git/zelk-pushed 2>/dev/null) |
        xargs -0 -r rm -f -- && rm -f -- "$f" || echo "zelk: could not apply $f" >&2
done
)";

}  // namespace zelk::tools::remote
