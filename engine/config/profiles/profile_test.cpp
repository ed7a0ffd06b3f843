/*
 * Runs profile reading, lookup and listing against real files in temporary folders. The fixture's
 * helpers turn a result into one string, either what was found or the error text, so a test can
 * compare success and failure alike. The tests cover the wording of mistakes, the limits on mods
 * and projects, the order of places and the size limit of a list; the last one checks is_listed
 * without files.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "engine/config/profiles/find_profile.h"
#include "tests/installed_mod.h"

namespace zelk::config {
namespace {

class AgentProfiles : public testing::Test {
protected:
    // Gives "" when the profile is accepted, else the error text. Each call overwrites the same
    // profile "p", so cases don't add up.
    std::string read(const std::string& settings, ProfileSource source = ProfileSource::home) {
        home_.write("agents/p/profile.json", settings);
        auto profile =
            read_profile(home_ / "agents", "p", source, source == ProfileSource::home ? "" : home_.path());
        return profile ? "" : profile.error().text;
    }
    // The places are built anew on each call, so a mod installed between two calls counts in the
    // second. The answer is "source:description" or the error text.
    std::string find(const std::string& name) {
        const ProfilePlaces places{home_ / "agents", *mods::hold_mods(home_ / "mods"), work_.path()};
        auto profile = find_profile(places, name);
        return profile ? std::string(profile_source_word(profile->source)) + ":" + profile->description
                       : profile.error().text;
    }
    // The description goes into the JSON unescaped, so it must hold no double quote or backslash.
    void write(const test::TempFolder& where, const std::string& name, const std::string& description) {
        where.write(name + "/profile.json", R"({"description": ")" + description + R"("})");
    }

    // home_ holds the person's agents and mods, work_ is the workspace. GoogleTest makes a new
    // fixture for each test, so nothing is carried over.
    test::TempFolder home_, work_;
};

TEST_F(AgentProfiles, TellTheFirstMistake) {
    struct Case {
        std::string settings, told;
    };
    // The last case expects "" because it is accepted: an unknown key is only ignored, and the
    // effort word may be in capitals.
    for (const Case& c :
         {Case{"[", "profile 'p': profile.json is not valid JSON"},
          Case{"[]", "profile 'p': profile.json must be a JSON object"},
          Case{"{}", "profile 'p' needs a description"},
          Case{R"({"model": "", "description": "d"})", "profile 'p': model must be a non-empty string"},
          Case{R"({"description": "d", "effort": "very high"})", "profile 'p': unknown effort 'very high'"},
          Case{R"({"description": "d", "permission_mode": 7})",
               "profile 'p': permission_mode must be a non-empty string"},
          Case{R"({"description": "d", "tools": ["shell", ""]})",
               "profile 'p': tools must be a list of names"},
          Case{R"({"description": "d", "prompt": "Append"})",
               "profile 'p': prompt must be 'append' or 'replace'"},
          Case{R"({"description": "d", "color": "red", "effort": "AUTO"})", ""}})
        EXPECT_EQ(read(c.settings), c.told) << c.settings;
}

// What comes with a repository or a mod reads no other file of the person, and raises nothing.
TEST_F(AgentProfiles, OfOthersStayInTheirFolderAndRights) {
    // One file is read under different sources. The empty tools list must come back as a present,
    // empty list, not as an absent one.
    home_.write("agents/p/profile.json", R"({"description": "d", "permission_mode": "yolo", "tools": []})");
    auto own = read_profile(home_ / "agents", "p", ProfileSource::home).value();
    EXPECT_EQ(own->permission_mode, PermissionMode::full_access);
    EXPECT_EQ(own->tools, Texts());
    auto theirs = read_profile(home_ / "agents", "p", ProfileSource::project, home_.path()).value();
    EXPECT_FALSE(theirs->permission_mode);
    EXPECT_EQ(theirs->ignored.at(0).reason, "project_cannot_set_permissions");

    work_.write("secret", "the person's");
    // prompt.md now links from home_ into work_. The person's own profile follows the link, while
    // the one confined to home_ must fail. The assertion stops the test if there is no link, since
    // what follows would prove nothing.
    ASSERT_EQ(::symlink((work_ / "secret").c_str(), (home_ / "agents/p/prompt.md").c_str()), 0);
    EXPECT_EQ(read_profile(home_ / "agents", "p", ProfileSource::home).value()->prompt, "the person's");
    auto outside = read_profile(home_ / "agents", "p", ProfileSource::mod, home_.path());
    ASSERT_FALSE(outside);
    EXPECT_TRUE(outside.error().text.ends_with(
        "it links outside the mod, and a mod's profile may read only its own files"));
}

TEST_F(AgentProfiles, AreFoundInTheirOrder) {
    // Each step adds "review" in a place that wins over those before it, so the earlier files stay
    // and must be passed over. "only" is there for the list of names at the end.
    write(work_, ".zelk/agents/review", "the project's");
    write(work_, ".zelk/agents/only", "the project's");
    EXPECT_EQ(find("review"), "project:the project's");
    write(home_, test::install_mod(home_, "one") + "/agents/review", "one's");
    EXPECT_EQ(find("review"), "mod:one's");
    write(home_, test::install_mod(home_, "two") + "/agents/review", "two's");
    // Two mods with the same name are an error rather than a choice between them; the person's own
    // profile, written next, settles it.
    EXPECT_EQ(find("review"),
              "profile 'review' is defined by multiple mods (one, two); remove or disable one");
    write(home_, "agents/review", "my own");
    write(home_, "agents/main", "never");
    EXPECT_EQ(find("review"), "home:my own");
    EXPECT_EQ(find("main"), "builtin:zelk itself, with every tool");
    EXPECT_EQ(find("agent"), "builtin:A copy of the agent that starts it");
    // The names come sorted and once each, though "review" now lies in four folders.
    EXPECT_EQ(find("none"), "no profile named 'none'. Profiles: agent, main, only, review");
    EXPECT_EQ(find("Review"), "profile name 'Review' must use lowercase letters, digits, '-', or '_'");
}

TEST_F(AgentProfiles, SayWhenTheyAreTooManyToList) {
    // 128 profiles still fit and the 129th sets the mark. Without mods and a workspace, only the
    // home folder is looked through.
    for (int i = 0; i < 128; ++i) write(home_, "agents/p" + std::to_string(i), "d");
    const ProfilePlaces places{home_ / "agents", nullptr, {}};
    EXPECT_FALSE(list_profiles(places).limited);
    write(home_, "agents/q", "one more");
    EXPECT_TRUE(list_profiles(places).limited);
}

TEST(ProfileLists, NameWhatTheyAllow) {
    struct Case {
        std::optional<Texts> list;
        bool allows_a;
    };
    // Each case asks about "a". The first two tell an absent list from an empty one, and the pair
    // with "!a" shows that order doesn't matter.
    for (const Case& c : {Case{{}, true}, Case{Texts{}, false}, Case{Texts{"a"}, true},
                          Case{Texts{"b"}, false}, Case{Texts{"*"}, true}, Case{Texts{"!a", "*"}, false},
                          Case{Texts{"*", "!a"}, false}, Case{Texts{"*", "!b"}, true}})
        EXPECT_EQ(is_listed(c.list, "a"), c.allows_a);
}

}  // namespace
}  // namespace zelk::config
