/*
 * Reports the workspace and the running binary with its version and channel, then walks PATH for
 * other copies of zelk. Copies are told apart by their resolved path. If the own binary is unknown
 * the walk is left out, as there is nothing to compare with.
 */
#include <fmt/format.h>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/upgrade/release.h"
#include "base/version.h"
#include "engine/cli/doctor/findings.h"
#include "engine/config/service.h"

namespace zelk::cli {

void check_install(const DoctorRun& run, DoctorFindings& findings) {
    findings.ok("workspace", "using workspace " + run.workspace);
    const std::string& program = own_program();
    if (program.empty())
        return findings.warn("install", "zelk " ZELK_VERSION "; zelk could not find its own binary",
                             then_again(fmt::format("reinstall zelk from {}", config::kHomePage), "install"));
    findings.ok("install", fmt::format("zelk {} at {} ({} channel)", ZELK_VERSION, program,
                                       upgrade::this_build().dev ? "dev" : "stable"));

    std::vector<std::string> known{real_path(program).value_or(program)};
    for (std::string_view folder : split(environment_variable("PATH"), ':')) {
        if (folder.empty() || run.time_is_up()) continue;
        const std::string other = join_path(folder, "zelk");
        const auto real = real_path(other);
        // Nothing resolves where the folder has no zelk. Each new path is remembered, so /a/zelk
        // and /b/zelk that both link to /opt/zelk give one warning, which names /a/zelk.
        if (!real || contains(known, *real)) continue;
        known.push_back(*real);
        findings.warn(
            "install",
            fmt::format("another zelk at {} is on PATH; a shell may run it instead of this one", other),
            "remove the copy you do not use, so one zelk is on PATH");
    }
}

}  // namespace zelk::cli
