#include "engine/policy/routine_commands.h"

#include <gtest/gtest.h>

#include "tests/temp_folder.h"

namespace zelk::policy {
namespace {

TEST(RoutineCommands, AreTheProjectsOwn) {
    test::TempFolder folder;
    folder.write("package.json", R"({"scripts": {"build": "vite build"}})");
    for (std::string_view command :
         {"npm test 2>&1", "npm ci && npm run build -- --x", "yarn install", "which node npm", "node -v",
          "zig build test -Doptimize=Debug", "zelk session current --tail 1000 --json",
          "zelk session current --tail=007", "npm install -D vite @types/node@22 --no-audit", "bun run build",
          "pnpm test src/a"})
        EXPECT_TRUE(is_routine_command(command, folder.path())) << command;
    for (std::string_view command : {"",
                                     "npm",
                                     "npm run",
                                     "npm test 2> err",
                                     "npm install --prefix=/opt",
                                     "npm run --prefix /elsewhere build",
                                     "npm test --script-shell=./x.sh",
                                     "npm run -- build",
                                     "npm install ./x",
                                     "npm install x.tgz",
                                     "npm install somebody/x",
                                     "npm install x@https://example.org/x",
                                     "npm test -- -e 'a b'",
                                     "bun run x.ts",
                                     "bun run other",
                                     "bun test --preload ./x.ts",
                                     "zig build --build-file x.zig",
                                     "pnpm ci",
                                     "npm -v x",
                                     "npm test; ls",
                                     "npm test | head",
                                     "npm test & ls",
                                     "npm test &&",
                                     "npm test\nls",
                                     "A=1 npm test",
                                     "git status",
                                     "npm test && git fetch --all",
                                     "which -a node",
                                     "node -e x",
                                     "zelk session current --tail 1001",
                                     "zelk session current --tail=00",
                                     "zelk session current --tail +5"})
        EXPECT_FALSE(is_routine_command(command, folder.path())) << command;
}

}  // namespace
}  // namespace zelk::policy
