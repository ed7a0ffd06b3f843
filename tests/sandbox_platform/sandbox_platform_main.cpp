#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "tests/sandbox_platform/sandbox_platform.h"

// A platform with hosted sandboxes, to try the program with: what it prints goes before `zelk`.
int main(int argc, char** argv) {
    if (argc != 3) {
        std::puts("usage: sandbox_platform PORT REPOSITORY");
        return 2;
    }
    const zelk::test::SandboxPlatform platform(argv[2], static_cast<uint16_t>(std::atoi(argv[1])));
    for (const std::string& variable : platform.environment()) std::printf("%s ", variable.c_str());
    std::puts("");
    std::fflush(stdout);
    ::pause();
}
