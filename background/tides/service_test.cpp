/*
 * Installs and removes the service in a temporary home, with a script in place of systemctl, and
 * checks the calls, the unit's file and the errors.
 */
#include "background/tides/service.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/process/child.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

TEST(TidesService, IsAUnitThatSystemdTakes) {
    test::TempFolder home;
    // The space and the percent sign put the quoting of ExecStart to the test.
    const std::string program = home.write("100% mine", "#!/bin/sh\n");
    // Comes first in PATH and notes its arguments, so the order of the calls can be compared.
    const std::string helper = home.write("bin/systemctl", "#!/bin/sh\necho \"$*\" >>\"$HOME/calls\"\n");
    ::chmod(program.c_str(), 0755);
    ::chmod(helper.c_str(), 0755);
    const std::string usual_path = ::getenv("PATH");
    test::TempEnvironment place("HOME", home.path().c_str()), state("ZELK_HOME", nullptr),
        zelk("ZELK_BIN", program.c_str()), packed("APPIMAGE", nullptr),
        path("PATH", (home / "bin:" + usual_path).c_str()), runtime("XDG_RUNTIME_DIR", home.path().c_str());
    ASSERT_TRUE(install_tides_service());
    EXPECT_TRUE(has_tides_service());
    EXPECT_EQ(home.read("calls"), "--user daemon-reload\n--user enable --now zelk-tides-runner.service\n");
    const auto verified =
        run({.argv = {"systemd-analyze", "--user", "verify", tides_service_path()}}, {.deadline = {}});
    // Where systemd-analyze can't be run, this check is passed over.
    if (verified) {
        EXPECT_TRUE(verified->end.ok() && verified->err.empty()) << verified->err;
    }

    // From here on systemctl fails: removing must still work, and installing must leave no unit
    // behind.
    home.write("bin/systemctl", "#!/bin/sh\nexit 1\n");
    EXPECT_TRUE(remove_tides_service());
    EXPECT_FALSE(has_tides_service());
    EXPECT_EQ(install_tides_service().error().text, "Could not start the background runner with systemd");
    EXPECT_FALSE(has_tides_service()) << "nothing would run it";
    EXPECT_TRUE(remove_tides_service()) << "it may be gone already";
}

}  // namespace
}  // namespace zelk::background
