#include "base/process/opener.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk {
namespace {

TEST(Opener, StartsNoProgramOfAStrangers) {
    test::TempFolder folder;
    const std::string opened = folder / "opened";
    ::chmod(folder.write("xdg-open", "#!/bin/sh\nprintf '%s\\n' \"$1\" >> " + opened + "\n").c_str(), 0700);
    const std::string path = folder.path() + ":/usr/bin:/bin";
    const test::TempEnvironment only("PATH", path.c_str());
    std::string all;
    for (const char* target : {"/shop/Read me.Desktop", "/shop/notes.txt", "https://example.org/a.desktop"}) {
        ASSERT_TRUE(open_with_system(target));
        all += target == std::string_view("/shop/Read me.Desktop") ? "/shop\n" : std::string(target) + "\n";
        EXPECT_TRUE(test::until([&] { return folder.read("opened") == all; })) << folder.read("opened");
    }
}

}  // namespace
}  // namespace zelk
