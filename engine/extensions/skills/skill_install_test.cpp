/*
 * Runs install_skills, create_skill and remove_skill against real folders, and against a git
 * repository on the local disk. The fixture lays out a source folder, "repo", beside an empty
 * "home", and install() turns each result into one string, either the installed names or the
 * error's name, so that a test compares plain text. left() then shows what the root really holds,
 * staging folders included. The tests cover copying and replacing, the forms a source may take,
 * replacement under concurrent readers and writers, and creating and removing.
 */
#include "engine/extensions/skills/skill_install.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <thread>

#include "base/files/file.h"
#include "base/process/child.h"
#include "engine/extensions/skills/skill_scan.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

namespace fs = std::filesystem;

// The folder "pdf" holds a skill named "pdf-tools", so a test can tell whether a folder's name or
// a header's name was used. The other files are there for what copying must do with them: keep the
// mode of bin/run, drop .gitignore and drop the link.
struct SkillInstallTest : testing::Test {
    SkillInstallTest() {
        write("repo/skills/pdf", "pdf-tools", "First.");
        write("repo/skills/docx", "docx", "Word.");
        folder.write("repo/.github/x/SKILL.md", "---\nname: hidden\n---\n");
        folder.write("repo/skills/pdf/.gitignore", "*");
        folder.write("repo/skills/pdf/bin/run", "#!/bin/sh\n");
        fs::permissions(folder / "repo/skills/pdf/bin/run", fs::perms::owner_all);
        fs::create_symlink("/etc", folder / "repo/skills/pdf/etc");
    }
    void write(const std::string& where, const std::string& name, const std::string& body) const {
        folder.write(where + "/SKILL.md", "---\nname: " + name + "\n---\n" + body);
    }
    // Names of what was installed, or the error.
    std::string install(const SkillToInstall& wanted) {
        // Short names are looked up under this prefix, so "owner/name" leads to a folder of the
        // test and not to the network. The function writes no member, which lets two threads call
        // it at once.
        auto installed = install_skills(root, wanted, Cancel::never(), "file://" + folder.path() + "/");
        if (!installed) return std::string(installed.error().name);
        std::string names;
        for (const std::string& name : *installed) names += name + " ";
        return names;
    }
    // Names come from the disk in no fixed order, hence the sort. A root that does not exist yet
    // makes the iterator throw, so something must have been installed or created first.
    std::string left() const {  // in the root, and what hides there
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(root)) names.push_back(entry.path().filename());
        std::ranges::sort(names);
        std::string text;
        for (const std::string& name : names) text += name + " ";
        return text;
    }

    // Must stay before root, which is made from it; members are initialized in the order of their
    // declaration.
    test::TempFolder folder;
    const std::string root = folder / "home/skills";
};

TEST_F(SkillInstallTest, TakesAllThatAFolderHas) {
    EXPECT_EQ(install({.source = folder / "repo"}), "hidden docx pdf-tools ");
    // Installed folders keep the names of their source folders (pdf, x), while the result above
    // gives the names in the headers (pdf-tools, hidden).
    EXPECT_EQ(left(), "docx pdf x ");
    EXPECT_FALSE(fs::exists(root + "/pdf/.gitignore"));
    EXPECT_FALSE(fs::exists(fs::symlink_status(root + "/pdf/etc"))) << "no links";
    EXPECT_EQ(fs::status(root + "/pdf/bin/run").permissions(), fs::perms::owner_all);

    write("repo/skills/pdf", "pdf-tools", "Second.");
    fs::remove_all(folder / "repo/skills/pdf/bin");
    EXPECT_EQ(install({.source = "./skills/pdf", .folder = folder / "repo"}), "pdf-tools ");
    EXPECT_TRUE(folder.read("home/skills/pdf/SKILL.md").ends_with("Second."));
    EXPECT_FALSE(fs::exists(root + "/pdf/bin")) << "nothing of the old one stays";

    write("repo/skills/pdf", "pdf-tools", "Third.");
    write("repo/skills/new", "new", "New.");
    // With a single candidate that is spared nothing is installed, which is an error; in the next
    // line "new" still goes in and the others are passed over without one.
    EXPECT_EQ(install({.source = folder / "repo/skills/pdf", .spares_installed = true}), "SkillExists");
    EXPECT_EQ(install({.source = folder / "repo", .spares_installed = true}), "new ");
    EXPECT_TRUE(folder.read("home/skills/pdf/SKILL.md").ends_with("Second."));
}

TEST_F(SkillInstallTest, ReadsEverySource) {
    const std::string repo = folder / "repo";
    // The -f is needed because the fixture's .gitignore in skills/pdf matches everything there,
    // and git would leave that skill out of the commit.
    for (std::vector<std::string> words :
         {std::vector<std::string>{"init", "-q"},
          {"add", "-A", "-f"},
          {"-c", "user.name=a", "-c", "user.email=a@b", "commit", "-qm", "x"}}) {
        words.insert(words.begin(), {"git", "-C", repo});
        ASSERT_TRUE(run({.argv = words}, {})->end.ok());
    }
    fs::create_directories(folder / "owner");
    // The short name "owner/name" is expected to be found as "owner/name.git" under the prefix
    // that install() passes.
    fs::create_directory_symlink(repo, folder / "owner/name.git");
    struct Case {
        SkillToInstall wanted;
        std::string installed;
    };
    // A filter may match the folder's name (pdf) or the header's (pdf-tools). One that matches
    // nothing gives an empty list and no error, unlike a repository that can't be fetched. The
    // last source names git's ext transport, which runs a command, and has to be refused as a
    // source.
    for (const Case& c : {
             Case{{.source = "owner/name@docx"}, "docx "},
             Case{{.source = "owner/name", .skill = "pdf"}, "pdf-tools "},
             Case{{.source = " npx skills add owner/name --skill pdf-tools -g -y\n"}, "pdf-tools "},
             Case{{.source = "bunx -y skills add owner/name --skill=docx"}, "docx "},
             Case{{.source = "file://" + repo, .skill = "docx"}, "docx "},
             Case{{.source = "owner/name@none"}, ""},
             Case{{.source = "owner/name@pdf", .skill = "docx"}, "ConflictingSkillInstallFilter"},
             Case{{.source = " \n"}, "InvalidSkillInstallSource"},
             Case{{.source = "owner/nothing"}, "SkillInstallFailed"},
             Case{{.source = "./nothing"}, "SkillInstallFailed"},
             Case{{.source = "http://127.0.0.1:1/x.git"}, "SkillInstallFailed"},
             Case{{.source = "ext::sh -c true% x/y"}, "InvalidSkillInstallSource"},
         })
        EXPECT_EQ(install(c.wanted), c.installed) << c.wanted.source;
    EXPECT_EQ(left(), "docx pdf ") << "nothing else stays";
}

TEST_F(SkillInstallTest, LeavesTheOldSkillOrTheNewOne) {
    // The reader counts a missing file as broken, so the skill has to be there before the thread
    // starts.
    install({.source = folder / "repo/skills/pdf"});
    std::atomic<bool> over = false;
    std::atomic<int> broken = 0, seen = 0;
    std::thread reader([&] {
        while (!over) {
            const auto text = read_file(root + "/pdf/SKILL.md", 1 << 20);
            // Each body ends with a full stop, so a text that was only partly written shows by its
            // last character.
            broken += !text || !text->ends_with(".");
            ++seen;
        }
    });
    std::vector<std::thread> writers;
    for (int i = 0; i < 2; ++i)
        writers.emplace_back([&] {
            for (int round = 0; round < 15; ++round) {
                std::string installed;
                do installed = install({.source = folder / "repo/skills/pdf"});
                while (installed == "SkillInstallLockBusy");  // the disk may be slow
                EXPECT_EQ(installed, "pdf-tools ");
            }
        });
    for (std::thread& writer : writers) writer.join();
    over = true;
    reader.join();
    EXPECT_EQ(broken, 0);
    // Without this the test would also pass if the reader had never got a turn.
    EXPECT_GT(seen, 0);
    EXPECT_EQ(left(), "pdf ");

    // Processes that were killed: one with the old skill aside, on a disk that can't exchange two names.
    fs::create_directories(root + "/.skill-install-00/old");
    // The next install, though of another skill, has to put "pdf" back from "old" and clear away
    // both leftover folders.
    fs::rename(root + "/pdf", root + "/.skill-install-00/old/pdf");
    fs::create_directories(root + "/.skill-install-01/staged");
    install({.source = folder / "repo/skills/docx"});
    EXPECT_EQ(left(), "docx pdf ");

    const Folder locks = *Folder::open(folder / "home/.skill-install-locks");
    // The lock bears the name of the skill's folder and lies beside the root, not in it, so left()
    // doesn't show it. It is held until the test ends.
    const auto lock = FileLock::take(locks, "pdf", Deadline::in_ms(0));
    EXPECT_EQ(install({.source = folder / "repo/skills/pdf"}), "SkillInstallLockBusy");
    EXPECT_EQ(left(), "docx pdf ");
}

TEST_F(SkillInstallTest, CreatesAndRemoves) {
    EXPECT_EQ(*create_skill(root, "my skill"), root + "/my skill/SKILL.md");
    EXPECT_EQ(create_skill(root, "my skill").error().name, "SkillExists");
    // A blank within a name is fine, as "my skill" shows; separators, "..", an empty name, a quote
    // and a line break are not.
    for (const char* name : {"a/b", "..", "", "'", "a\nb"})
        EXPECT_EQ(create_skill(root, name).error().name, "InvalidSkillName") << name;
    EXPECT_TRUE(remove_skill(root + "/my skill"));
    EXPECT_EQ(left(), "");
    EXPECT_FALSE(remove_skill(root + "/my skill"));
}

}  // namespace
}  // namespace zelk::extensions
