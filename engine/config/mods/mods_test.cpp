/*
 * Tests mods from their text formats up to whole installed sets. The first two tests feed strings
 * to the manifest and source record parsers. The others use the InstalledMods fixture, which
 * builds a mods folder in a temporary home, holds it as a set and checks the faults, limits,
 * locks, connections and contents that come of it. Messages are compared as whole strings, so a
 * change of wording or order elsewhere shows up here.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "engine/config/mods/connections.h"
#include "engine/config/mods/contents.h"
#include "engine/config/mods/source_record.h"
#include "tests/installed_mod.h"

namespace zelk::config::mods {
namespace {

// Each case pairs a manifest with the error it must give, and an empty error means that it parses.
// Some cases break two rules to fix the order of the checks: {"skills": 1} also lacks a name, and
// 65537 spaces are also not JSON.
TEST(ModManifest, TellsItsFirstMistake) {
    struct Case {
        std::string text, error;
    };
    // good has no closing brace, so that a case can add fields and then close it. wide is a name
    // of the greatest length, 64, and one more letter makes it a BadName.
    const std::string good = R"({"name": "a", "version": "1")", wide(64, 'a');
    for (const Case& c :
         {Case{good + "}", ""}, Case{R"({"name": ")" + wide + R"(", "version": "1.0+b-7"})", ""},
          Case{R"({"name": ")" + wide + R"(a", "version": "1"})", "BadName"},
          Case{R"({"name": "-a", "version": "1"})", "BadName"},
          Case{R"({"name": "a", "name": "a", "version": "1"})", "NotJson"}, Case{"[]", "NotObject"},
          Case{R"({"skills": 1})", "UnknownField"}, Case{R"({"version": "1"})", "MissingName"},
          Case{R"({"name": "a", "version": 1})", "MissingVersion"},
          Case{R"({"name": "a", "version": "1 0"})", "BadVersion"},
          Case{good + R"(, "description": "to the \u202eleft"})", "BadDescription"},
          Case{good + R"(, "description": null})", "BadDescription"},
          Case{good + R"(, "providers": null})", "BadProviders"}, Case{good + R"(, "mcp": []})", "BadMcp"},
          Case{std::string((64 << 10) + 1, ' '), "TooLarge"}}) {
        auto manifest = parse_manifest(c.text);
        // Only the start of the text is printed, since the TooLarge case is over 64 KiB.
        EXPECT_EQ(manifest ? "" : manifest.error().name, c.error) << c.text.substr(0, 100);
    }
}

TEST(ModSourceRecord, ComesBackAsItWasWritten) {
    const SourceRecord record{"https://host/repo", "v1", std::string(40, 'a')};
    const std::string text = source_record_text(record);
    // pinned is true because the record has a ref; nobody sets it.
    EXPECT_EQ(text, R"({"source":"https://host/repo","ref":"v1","commit":")" + std::string(40, 'a') +
                        R"(","pinned":true})");
    auto read = parse_source_record(text);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->ref, "v1");
    // One fault each: pinned without a ref, a ref with "..", a commit that is not 40 hex digits,
    // and a fifth member.
    for (std::string_view bad : {R"({"source":"a","ref":null,"commit":null,"pinned":true})",
                                 R"({"source":"a","ref":"../b","commit":null,"pinned":true})",
                                 R"({"source":"a","ref":null,"commit":"A","pinned":false})",
                                 R"({"source":"a","ref":null,"commit":null,"pinned":false,"more":1})"})
        EXPECT_FALSE(parse_source_record(std::string(bad))) << bad;
}

class InstalledMods : public testing::Test {
protected:
    std::shared_ptr<const ModSet> hold() { return hold_mods(home_ / "mods").value(); }
    // symlink makes no parent folders, so the mods folder must be there before the first call. A
    // failed ASSERT leaves only this helper, and the test that called it goes on.
    void link(const std::string& to, const std::string& name) {
        ASSERT_EQ(::symlink(to.c_str(), (home_ / ("mods/" + name)).c_str()), 0);
    }
    test::TempFolder home_;
};

TEST_F(InstalledMods, TellWhyTheyAreNotUsed) {
    EXPECT_TRUE(hold()->mods.empty());
    test::install_mod(home_, "good");
    test::install_mod(home_, "both");
    // An enabled and a disabled link at once make the mod unusable, so "both" is told as a fault
    // and is not among the mods below.
    link(".store/both-aaaaaaaaaaaaaaa0", "both.off");
    link(".store/gone-aaaaaaaaaaaaaaa0", "broken");
    link(".store/gone-aaaaaaaaaaaaaaa0", "quiet.off");  // nobody misses it
    link("/tmp", "elsewhere");
    // The name of the link itself is at fault here, whatever it points to.
    link(".store/good-aaaaaaaaaaaaaaa0", "Capital");
    home_.write("mods/file", "");
    // Replaces the manifest of "other" with one that names "good", so the link and the manifest
    // disagree.
    home_.write(test::install_mod(home_, "other") + "/mod.json", R"({"name": "good", "version": "1"})");
    const auto set = hold();
    ASSERT_EQ(set->mods.size(), 1u);
    EXPECT_EQ(set->mods[0]->manifest.version, "1.0");
    std::string faults;
    for (const InstalledMod& mod : set->faults)
        faults += mod.name + ": " + std::string(fault_text(mod.fault->name)) + "\n";
    // The faults come sorted by byte, so the capital letter is first. The broken link that is
    // switched off, quiet.off, is not told at all.
    EXPECT_EQ(faults,
              "Capital: invalid mod name.\n"
              "both: mod has both enabled and disabled links.\n"
              "broken: mod link is broken.\n"
              "elsewhere: mod link is invalid.\n"
              "file: mod entry is not a symbolic link.\n"
              "other: mod.json names a different mod.\n");
}

TEST_F(InstalledMods, FirstByNameCountWhenThereAreTooMany) {
    // Installs m49 first and m10 last, so that the order of creation cannot pass for the order of
    // names. Of these 40 mods m10 to m41 are kept, which is 32, and m42 to m49 are left out.
    for (int i = 40; i-- > 0;) test::install_mod(home_, "m" + std::to_string(10 + i));
    const auto set = hold();
    EXPECT_EQ(set->mods.size(), kMostMods);
    EXPECT_EQ(set->mods.back()->name, "m41");
    EXPECT_TRUE(set->over_limit);
}

// Who removes a version asks for its lock alone first.
TEST_F(InstalledMods, KeepTheirVersionWhileHeld) {
    test::install_mod(home_, "a");
    const Folder pins = Folder::open(home_ / "mods/.locks/pins", Folder::Mode::any, true).value();
    // A deadline of 0 ms asks without waiting. The lock, if taken, is let go at the end of the
    // expression, so the question does not itself keep the version in use.
    auto is_free = [&] { return FileLock::take(pins, "a-aaaaaaaaaaaaaaa0", Deadline::in_ms(0)).has_value(); };
    auto held = hold();
    const uint64_t before = held->fingerprint;
    const std::string folder = held->mods[0]->folder;
    // Installs version 1.1 of the same mod while the first set still holds 1.0. The old version's
    // lock must stay taken and the held set must keep its folder, though a newly held set already
    // shows 1.1.
    test::install_mod(home_, "a", {}, '1');
    EXPECT_FALSE(is_free());
    EXPECT_NE(fingerprint(home_ / "mods"), before);
    EXPECT_EQ(hold()->mods[0]->manifest.version, "1.1");
    EXPECT_EQ(held->mods[0]->folder, folder);
    // Drops the only reference to the set, and with it the lock on the old version.
    held.reset();
    EXPECT_TRUE(is_free());
}

// Gives the tail of a manifest, starting with a comma, with one provider for each letter of names:
// "xy" defines providers x and y, alike but for their ids.
std::string connections(const std::string& names, const std::string& auth = R"({"type": "none"})") {
    std::string all;
    for (char name : names)
        all += (all.empty() ? "\"" : ", \"") + std::string(1, name) +
               R"(": {"protocol": "openai-responses", "base_url": "https://host", "auth": )" + auth + "}";
    return R"(, "providers": {)" + all + "}";
}

TEST_F(InstalledMods, BringConnectionsBesideTheSettings) {
    test::install_mod(home_, "one", connections("xyv"));
    test::install_mod(home_, "two", connections("xzv"));
    test::install_mod(home_, "three", connections("v"));
    test::install_mod(home_, "bad", connections("w", R"({"type": "command", "command": ["../token"]})"));
    // The settings already have z. Of the mods' providers, x is in two mods and v in three, so
    // none of those load; z loses to the settings; w names a program outside its mod. Only y is
    // left, and it goes after what was there: "zy".
    std::vector<Connection> all(1);
    all[0].id = "z";
    std::vector<SettingsProblem> problems;
    add_connections(*hold(), all, problems);
    std::string ids;
    for (const Connection& connection : all) ids += connection.id;
    EXPECT_EQ(ids, "zy");
    std::string told;
    for (const SettingsProblem& problem : problems) told += problem_text(problem) + "\n";
    EXPECT_EQ(
        told,
        "mod bad: providers.w.auth.command: auth is {\"type\": \"none\"}, {\"type\": \"bearer\", \"env\": "
        "\"VARIABLE\"}, or {\"type\": \"command\", \"command\": [\"program\", \"argument\"]}; a mod's "
        "program "
        "must stay inside the mod.\n"
        "provider x is defined by both mod one and mod two; neither loaded.\n"
        "provider v is defined by mods one, three, two; none loaded.\n"
        "mod two: provider z is already in " +
            user_settings_label() + "; using settings.\n");
}

// A session whose connection is a mod's goes on after an update, but not with another mod's.
TEST_F(InstalledMods, RunTheirOwnProgramsAndStayTheSameAfterAnUpdate) {
    const std::string command = connections("x", R"({"type": "command", "command": ["bin/token", "-v"]})");
    auto connection = [&](const std::string& mod, char version) {
        const std::string folder = home_ / test::install_mod(home_, mod, command, version);
        Connection found = connections_of(hold_mod(home_ / "mods", mod).value()).value().at(0);
        // The relative program path is resolved inside the folder of the installed version, while
        // the plain argument "-v" stays as it is.
        EXPECT_EQ(found.command, (Texts{folder + "/bin/token", "-v"}));
        return connection_fingerprint(found);
    };
    // The same manifest fields go into each mod, so only the version differs between the first two
    // fingerprints and only the mod between the first and the last.
    const Digest first = connection("a", '0');
    EXPECT_EQ(connection("a", '1'), first);
    EXPECT_NE(connection("b", '0'), first);
}

TEST_F(InstalledMods, BringFilesInFixedFolders) {
    const std::string folder = test::install_mod(home_, "a");
    // Each file tries one rule: a hidden folder, a skill without SKILL.md, the reserved name main,
    // a theme with nothing before .json, and an ending in capitals are all left out. The theme
    // a.b.json loses just its last ending, and review_bot is listed though it has only a prompt.
    for (const char* file : {"skills/deploy/SKILL.md", "skills/.hidden/SKILL.md", "skills/none/README.md",
                             "agents/review_bot/prompt.md", "agents/main/profile.json", "themes/a.b.json",
                             "themes/.json", "themes/c.JSON"})
        home_.write(folder + "/" + file, "{}");
    home_.write(folder + "/agents/bold/profile.json", R"({"permission_mode": null})");
    const Contents contents = scan_contents(Folder::open(home_ / folder).value());
    EXPECT_EQ(contents.skills.listed, Texts{"deploy"});
    EXPECT_EQ(contents.themes.listed, Texts{"a.b"});
    EXPECT_EQ(contents.profiles.listed,
              (std::vector<Contents::Profile>{{"bold", true}, {"review_bot", false}}));
}

}  // namespace
}  // namespace zelk::config::mods
