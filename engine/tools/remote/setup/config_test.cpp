#include "engine/tools/remote/setup/config.h"

#include <gtest/gtest.h>

namespace zelk::tools::remote {
namespace {

std::string said(const std::string& text, std::string_view home = "/home/a/") {
    const auto config = parse_sandbox_config(text, home);
    return config ? "fine" : config.error().text;
}

TEST(SandboxConfig, NamesWhatIsWrong) {
    EXPECT_EQ(said("{}"), "fine");
    std::string paths = "\"p\"";
    for (int i = 1; i < 51; ++i) paths += ",\"p\"";
    for (const auto& [text, fault] : std::initializer_list<std::pair<std::string, std::string_view>>{
             {"[]", "config: must be a JSON object"},
             {R"({"Provider":1})", "Provider: unknown key"},
             {R"({"provider":[]})", "provider: must name a program"},
             {R"({"provider":["bin/run"]})", "provider[0]: must be an absolute path or a bare program name"},
             {R"({"grace_ms":1.5})", "grace_ms: must be an integer"},
             {R"({"grace_ms":999})", "grace_ms: must be from 1000 to 60000"},
             {R"({"rules":[{"command":"  ","runner":"local"}]})", "rules[0].command: must not be empty"},
             {R"({"rules":[{"command":"make","runner":"isolated:gpu"}]})",
              "rules[0].runner: profile \"gpu\" is not in profiles"},
             {R"({"workspaces":{"/a/./b/":"local","/a/b":"remote"}})",
              "workspaces[\"/a/b\"]: duplicate folder"},
             {R"({"env":["PATH","PATH"]})", "env[1]: duplicate \"PATH\""},
             {R"({"env":["BRANTEL_TOKEN"]})",
              "env[0]: \"BRANTEL_TOKEN\" is a Brantel token name, and env refuses it"},
             {R"({"include":{"/a":["a/.git/b"]}})", "include[\"/a\"][0]: must not contain a .git component"},
             {R"({"bring_back":{"~/a":[)" + paths + "]}}",
              "bring_back[\"~/a\"]: must have at most 50 entries"},
             {R"({"remote":{"backend":"other"}})", "remote.backend: must be \"brantel\""},
             {R"({"vcpus":3})", "vcpus: must be 1, 2, 4, 6, or 8"}})
        EXPECT_EQ(said(text), fault) << text;
    EXPECT_EQ(said(R"({"provider":["~/run"]})", ""), "provider[0]: ~/ needs a home folder");
    EXPECT_EQ(parse_sandbox_config(R"({"provider":["~/run"]})", "/home/a/")->provider[0], "/home/a/run");
}

TEST(SandboxConfig, DecidesWhereACommandRuns) {
    const auto config = parse_sandbox_config(R"({"profiles":{"net":[]},
        "workspaces":{"/src":"remote","/src/odd":"isolated:net","/src/near":"local"},
        "rules":[{"command":"make *","runner":"remote"},{"command":"rm *","runner":"local"},
                 {"command":"danger*","runner":"isolated"}]})",
                                             "");
    ASSERT_TRUE(config) << config.error().text;
    using enum Placement;
    struct Case {
        std::string workspace, command;
        std::optional<Placement> wish;
        Placement where;
        std::string_view note;
    };
    for (const Case& c :
         {Case{"/src/app", "ls", {}, remote, ""}, Case{"/srcs", "ls", {}, local, ""},
          Case{"/other", "  make all\n", {}, remote, ""}, Case{"/other", "make", {}, local, ""},
          Case{"/src/near", "make x", local, remote, "make *"},
          Case{"/src/app", "rm x", remote, local, "rm *"}, Case{"/src/app", "ls", local, local, ""},
          Case{"/src/odd/deep", "rm x", local, isolated, "/src/odd"},
          Case{"/src/odd", "danger", {}, isolated, ""}}) {
        const PlaceDecision decision = decide_place(*config, {c.workspace}, c.command, c.wish);
        EXPECT_EQ(decision.runner.where, c.where) << c.workspace << " " << c.command;
        EXPECT_EQ(decision.against_wish, c.note) << c.workspace << " " << c.command;
    }
    // A link to a folder that is to be isolated doesn't lead out of it.
    EXPECT_EQ(decide_place(*config, {"/home/link", "/src/odd"}, "ls", {}).runner.profile, "net");
}

}  // namespace
}  // namespace zelk::tools::remote
