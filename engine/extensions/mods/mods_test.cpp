#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <set>

#include "base/files/path.h"
#include "engine/extensions/mods/candidate.h"
#include "engine/extensions/mods/digest.h"
#include "engine/extensions/mods/store.h"
#include "engine/extensions/mods/summary.h"
#include "tests/recorded_disk/recorded_disk.h"
#include "tests/temp_folder.h"

namespace zelk::extensions::mods {
namespace {

using config::mods::hold_mod;
using config::mods::Which;

TEST(ModSource, IsAFolderOrAGitAddress) {
    struct Case {
        std::string text, place, ref;
        bool git;
    };
    for (const Case& c :
         {Case{"https://host/o/r@release-2", "https://host/o/r", "release-2", true},
          Case{"https://me@host/o/r", "https://me@host/o/r", "", true},
          Case{"https://me@host", "https://me@host", "", true},
          Case{"ssh://host/o@x/r", "ssh://host/o@x/r", "", true},
          Case{"git@host:r@main", "git@host:r", "main", true}, Case{"git@host:o/r", "git@host:o/r", "", true},
          Case{"git@host", "git@host", "", false}, Case{"http://host/o/r@x", "http://host/o/r@x", "", false},
          Case{"a folder@x", "a folder@x", "", false}}) {
        auto source = read_mod_source(c.text);
        ASSERT_TRUE(source) << c.text;
        EXPECT_EQ(source->git, c.git) << c.text;
        EXPECT_EQ(source->place, c.place);
        EXPECT_EQ(source->ref.value_or(""), c.ref);
    }
    for (const std::string& bad :
         {std::string(), std::string(1025, 'a'), std::string("a\tb"), std::string("https://host/a b"),
          std::string("https://host/r@"), std::string("https://host/r@-x"),
          std::string("https://host/r@a..b"), "https://host/r@" + std::string(201, 'a')})
        EXPECT_FALSE(read_mod_source(bad)) << bad;
}

class ModStore : public testing::Test {
protected:
    void write(const std::string& name, std::string_view members = {}, const std::string& version = "1") {
        work_.write(name + "/mod.json", R"({"name": ")" + name + R"(", "version": ")" + version + "\"" +
                                            std::string(members) + "}");
    }
    Result<Candidate> check(const std::string& name) {
        auto fetched = fetch_mod(mods_, {false, work_ / name, {}});
        if (!fetched) return std::unexpected(fetched.error());
        return check_mod(mods_, *std::move(fetched));
    }
    std::string add(const std::string& name) {
        auto candidate = check(name);
        auto done = candidate ? install(mods_, *candidate) : std::unexpected(candidate.error());
        return done ? "" : done.error().text;
    }
    std::string update(const std::string& name) {
        auto candidate = check(name);
        auto done = candidate ? replace(mods_, *candidate) : std::unexpected(candidate.error());
        return done ? "" : done.error().text;
    }
    size_t stored() const { return entries(".store"); }
    size_t entries(const std::string& name) const {
        std::error_code none;
        return static_cast<size_t>(
            std::distance(std::filesystem::directory_iterator(mods_ + "/" + name, none), {}));
    }

    test::TempFolder home_, work_;
    const std::string mods_ = home_ / "mods";
};

TEST_F(ModStore, KeepsAVersionAsLongAsSomebodyReadsIt) {
    write("a");
    ::chmod(work_.write("a/bin/run", "#!/bin/sh\n").c_str(), 0755);
    work_.write("a/.git/config", "");
    EXPECT_EQ(add("a"), "");
    EXPECT_EQ(add("a"), "mod 'a' is already installed.");
    EXPECT_EQ(entries(".fetch"), 0u);

    auto held = hold_mod(mods_, "a").value();
    EXPECT_EQ(::access((held->folder + "/bin/run").c_str(), X_OK), 0);
    EXPECT_NE(::access((held->folder + "/.git").c_str(), F_OK), 0);
    struct stat status;
    ASSERT_EQ(::stat(held->folder.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u);

    write("a", "", "2");
    EXPECT_EQ(update("a"), "");
    EXPECT_EQ(stored(), 2u);
    EXPECT_EQ(::access((held->folder + "/bin/run").c_str(), X_OK), 0);
    EXPECT_EQ(hold_mod(mods_, "a").value()->manifest.version, "2");
    held.reset();
    sweep_store(mods_);
    EXPECT_EQ(stored(), 1u);

    EXPECT_TRUE(switch_mod(mods_, "a", false));
    EXPECT_TRUE(switch_mod(mods_, "a", false));
    EXPECT_EQ(update("a"), "");
    EXPECT_EQ(hold_mod(mods_, "a").error().name, "Removed");
    EXPECT_EQ(hold_mod(mods_, "a", Cancel::never(), Which::any).value()->manifest.version, "2");
    EXPECT_TRUE(switch_mod(mods_, "a", true));
    EXPECT_TRUE(remove_mod(mods_, "a"));
    EXPECT_EQ(stored(), 0u);
    EXPECT_EQ(entries(".locks/pins"), 0u);
    EXPECT_EQ(remove_mod(mods_, "a").error().text, "mod 'a' is not installed.");
}

// Whenever the power fails: the old version or the new one, and each of them whole.
TEST_F(ModStore, SurvivesAPowerFailure) {
    auto version = [&](const std::string& number) {
        write("a", "", number);
        work_.write("a/skills/s/SKILL.md", std::string(9000, number[0]));
    };
    version("1");
    ASSERT_EQ(add("a"), "");
    version("2");
    test::RecordedDisk disk(mods_);
    const size_t began = disk.now();
    ASSERT_EQ(update("a"), "");
    disk.stop();
    std::set<std::string> seen;
    for (size_t moment = began; moment <= disk.now(); moment += 3)
        for (unsigned chance : {0u, 1u, static_cast<unsigned>(moment + 2)}) {
            const test::TempFolder left;
            disk.leave(moment, chance, left / "mods");
            auto mod = hold_mod(left / "mods", "a");
            ASSERT_TRUE(mod) << moment << " " << chance << " " << mod.error().name;
            const std::string& number = (*mod)->manifest.version;
            const std::string file =
                "mods/.store/" + std::string(file_name((*mod)->folder)) + "/skills/s/SKILL.md";
            ASSERT_EQ(left.read(file), std::string(9000, number[0])) << moment << " " << chance;
            seen.insert(number);
        }
    EXPECT_EQ(seen.size(), 2u);
}

TEST_F(ModStore, IsChangedByOneAtATime) {
    write("pins");  // also the name of a folder beside the locks
    EXPECT_EQ(add("pins"), "");
    const Folder locks = Folder::open(mods_ + "/.locks").value();
    auto other = FileLock::take(locks, "pins.lock", {});
    EXPECT_EQ(switch_mod(mods_, "pins", false).error().text,
              "another zelk is changing mod 'pins'; try again.");
}

TEST_F(ModStore, TakesNothingThatItRefuses) {
    struct Case {
        std::string_view what, why;
        std::function<void()> make;
    };
    auto members = [&](std::string_view text) { return [=, this] { write("bad", text); }; };
    for (const Case& c :
         {Case{"no manifest", "mod.json is missing.", [&] { work_.write("bad/x", ""); }},
          Case{"a linked manifest", "mod.json must be a regular file, not a link or special file.",
               [&] {
                   work_.write("bad/x", "{}");
                   (void)!::symlink("x", (work_ / "bad/mod.json").c_str());
               }},
          Case{"a link", "mod folder contains a symbolic link, which zelk refuses.",
               [&] {
                   write("bad");
                   (void)!::symlink("/etc", (work_ / "bad/etc").c_str());
               }},
          Case{"a pipe", "mod folder contains a special file, which zelk refuses.",
               [&] {
                   write("bad");
                   ::mkfifo((work_ / "bad/SKILL.md").c_str(), 0600);
               }},
          Case{"a record of its own", "mod folder contains a reserved .zelk-mod-source.json file.",
               [&] {
                   write("bad");
                   work_.write("bad/.zelk-mod-source.json", "{}");
               }},
          Case{"too much", "mod exceeds the 4096-file or 64 MiB limit.",
               [&] {
                   write("bad");
                   (void)!::truncate(work_.write("bad/big", "").c_str(), (64 << 20) + 1);
               }},
          Case{"a program outside", "mcp.x: its \"command\" must stay inside the mod.",
               members(R"(, "mcp": {"x": {"command": "bin/../../x"}})")},
          Case{"a broken reference", "mcp.x: a ${...} in it isn't valid.",
               members(R"(, "mcp": {"x": {"command": "x", "args": ["${1}"]}})")},
          Case{"a hidden name", "mcp.\\x1b[2J: its name has a character zelk won't print.",
               members(R"(, "mcp": {"\u001b[2J": {"command": "x"}})")},
          Case{"no name", "mcp: its name cannot be empty.", members(R"(, "mcp": {"": {"command": "x"}})")}}) {
        remove_path_tree(work_ / "bad");
        c.make();
        EXPECT_EQ(add("bad"), c.why) << c.what;
    }
    EXPECT_EQ(stored(), 0u);
    EXPECT_EQ(entries(".fetch"), 0u);
}

TEST_F(ModStore, TellsWhatAModRunsReadsAndSends) {
    write("a", R"(, "description": "does  things", "providers": {"p": {"protocol": "openai-responses",
        "base_url": "https://host", "auth": {"type": "command", "command": ["bin/token", "-v"]},
        "headers": {"X-Team": {"env": "TEAM"}}}}, "mcp": {"files": {"command": "bin/serve", "args": ["${ROOT:-/}"],
        "env": {"A": "${ROOT} ${KEY}"}}, "web": {"type": "http", "url": "https://mcp",
        "headers": {"X-Id": "7"}, "header_env": {"X-Key": "WEB_KEY"}, "bearer_token_env": "WEB_TOKEN"}})");
    work_.write("a/skills/deploy/SKILL.md", "");
    work_.write("a/agents/bold/profile.json", R"({"permission_mode": "auto"})");
    work_.write("a/themes/night.json", "{}");
    const Candidate candidate = check("a").value();
    EXPECT_EQ(describe(candidate.parts, {"https://me:word@host/r", {}, std::string(40, 'a')}),
              R"(Mod: a (1)
  source       https://[redacted]@host/r
  commit       aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa
  description  does things
  providers    1
    p  openai-responses  https://host
      runs bin/token -v
      sends $TEAM in header X-Team
  skills       1
    deploy
  profiles     1
    bold  (zelk ignores its permission_mode)
  themes       1
    night
  mcp          2
    files  stdio  bin/serve ${ROOT:-/}
      with A=${ROOT} ${KEY}
      uses $ROOT, $KEY
    web  http  https://mcp
      uses $WEB_KEY, $WEB_TOKEN
      header X-Id: 7
      header X-Key from $WEB_KEY
)");
}

TEST_F(ModStore, AsksAgainWhenAnUpdateRunsOrSendsSomethingElse) {
    const std::string provider = R"("p": {"protocol": "openai-responses", "base_url": "https://)",
                      server = R"("s": {"command": "./serve", "env": {"A": "1", "B": "2"}})";
    auto providers = [&](const std::string& host, const std::string& auth) {
        return R"(, "providers": {)" + provider + host + R"(", "auth": )" + auth + "}}";
    };
    auto servers = [](const std::string& all) { return R"(, "mcp": {)" + all + "}"; };
    const std::string none = R"({"type": "none"})", bearer = R"({"type": "bearer", "env": "KEY"})";
    struct Case {
        std::string before, after, asks_for;
    };
    for (const Case& c : {
             Case{"", "", ""},
             Case{providers("a", none), "", ""},
             Case{providers("a", none), providers("b", none), "sends, or where"},
             Case{providers("a", none), providers("a", bearer), "sends, or where"},
             Case{providers("a", bearer), providers("a", none), ""},
             Case{providers("a", none), providers("a", R"({"type": "command", "command": ["x"]})"),
                  "a sign-in command.|a mod that runs a program."},
             Case{servers(server), servers(server), "a mod that runs a program."},
             Case{"", servers(R"("s": {"type": "http", "url": "https://host"})"), "an MCP server."},
             Case{servers(server), servers(R"("s": {"command": "./serve", "env": {"B": "2", "A": "1"}})"),
                  "an MCP server.|a mod that runs a program."},
         }) {
        write("a", c.before);
        const Candidate before = check("a").value();
        write("a", c.after, "2");
        const Candidate after = check("a").value();
        const auto reasons = reasons_to_ask(before.parts, after.parts, before.digest == after.digest);
        size_t at = 0;
        for (std::string_view reason : reasons) {
            const std::string part = c.asks_for.substr(at, c.asks_for.find('|', at) - at);
            EXPECT_TRUE(!part.empty() && reason.contains(part)) << reason << "\n" << c.after;
            at += part.size() + 1;
        }
        EXPECT_EQ(std::min(at, c.asks_for.size()), c.asks_for.size()) << c.after;
    }
}

TEST_F(ModStore, KnowsTheSameFilesAgain) {
    auto digest = [&] { return digest_of(Folder::open(work_ / "a").value()).value(); };
    write("a");
    const std::string file = work_.write("a/b/c", "text");
    const auto first = digest();
    ASSERT_TRUE(first);
    work_.write("a/.git", "");
    work_.write("a/.zelk-mod-source.json", "");
    EXPECT_EQ(digest(), first);
    ::chmod(file.c_str(), 0700);
    EXPECT_NE(digest(), first);
    (void)!::symlink("b", (work_ / "a/link").c_str());
    EXPECT_FALSE(digest());
}

}  // namespace
}  // namespace zelk::extensions::mods
