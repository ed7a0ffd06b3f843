/*
 * Runs the way back against real temporary folders: entries go through a TarWriter into a
 * TarReader and on to a FilePlacer, and the tests look at the counts and at what then lies on
 * disk. The fixture holds what outlives one archive, namely the manifest, the journal's folder and
 * the baselines, so a test can place twice and see the second run build on the first. The last two
 * tests leave the archive out: one folds a journal by hand, one reads verdict lines.
 */
#include "engine/tools/remote/back/place_files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "engine/tools/remote/back/bring_back.h"
#include "tests/temp_folder.h"

namespace zelk::tools::remote {
namespace {

// project_ stands for the person's folder, kept_ for the private state beside it.
class PlaceFiles : public testing::Test {
protected:
    // What the sandbox sends, in one archive.
    void place(const std::vector<std::pair<TarEntry, std::string>>& entries) {
        const Folder target = *Folder::open(project_.path());
        FilePlacer placer({.target = target,
                           .journal = &state_,
                           .manifest = manifest_,
                           .roots = roots_,
                           .before = before_});
        placer.count_since("s");
        TarReader reader(placer.receiver());
        TarWriter writer([&](std::string_view bytes) { return reader.add(bytes); });
        for (const auto& [entry, bytes] : entries) EXPECT_TRUE(writer.add(entry, bytes)) << entry.path;
        EXPECT_TRUE(writer.finish());
        // Copied out, as the placer ends with this call.
        counts_ = placer.counts;
        deferred_ = placer.deferred;
    }
    void place(const std::string& path, const std::string& bytes) { place({{{.path = path}, bytes}}); }
    void sent(const std::string& path, const std::string& bytes) {
        project_.write(path, bytes);
        // The time is put down as 0, which no file written now has, so size and time can't be what
        // makes it match; the hash has to.
        manifest_.files.put(path, {bytes.size(), 0, sha256(bytes)});
    }
    mode_t mode(const std::string& path) const {
        struct stat status{};
        // 0 stands for a file that isn't there, which is how a test sees that one stayed removed.
        return stat((project_ / path).c_str(), &status) == 0 ? status.st_mode & 0777 : 0;
    }

    test::TempFolder project_, kept_;
    Folder state_ = *Folder::open(kept_.path(), Folder::Mode::repair_private);
    Manifest manifest_;
    Texts roots_;
    std::map<std::string, Baseline, std::less<>> before_;
    BroughtBack counts_;
    Texts deferred_;
};

TEST_F(PlaceFiles, AFolderThatRefusesHoldsUpNoOther) {
    project_.write("shut/a", "x");
    ASSERT_EQ(chmod((project_ / "shut").c_str(), 0555), 0);
    // After the switch of user below, both folders belong to somebody else and must be open to
    // all, or "c" would be refused as well.
    ASSERT_EQ(chmod(project_.path().c_str(), 0777), 0);
    ASSERT_EQ(chmod(kept_.path().c_str(), 0777), 0);
    const bool root = geteuid() == 0;  // who may write everywhere
    // Root passes over permission bits, so 0555 would stop nothing. Just the user for file access
    // changes, and it is set back before the checks.
    if (root) setfsuid(65534);
    place({{{.path = "shut/b"}, "x"}, {{.path = "c"}, "y"}});
    if (root) setfsuid(0);
    EXPECT_EQ(counts_.refused, 1u);
    EXPECT_EQ(deferred_, Texts{"shut/b"});
    EXPECT_EQ(project_.read("c"), "y");
    // Writable again, so that the temporary folder can be emptied at the end.
    ASSERT_EQ(chmod((project_ / "shut").c_str(), 0755), 0);
}

TEST_F(PlaceFiles, NothingGetsOutNorIntoGit) {
    const test::TempFolder outside;
    ASSERT_EQ(symlink(outside.path().c_str(), (project_ / "way").c_str()), 0);
    using Kind = TarEntry::Kind;
    // Eleven entries, each counted once below: four bad paths, one through a link that lies here,
    // three spellings of .git, one link, and two that may land.
    place({{{.path = "../a"}, "x"},
           {{.path = "/tmp/a"}, "x"},
           {{.path = "a//b"}, "x"},
           {{.path = std::string(1025, 'p')}, "x"},
           {{.path = "way/a"}, "x"},
           {{.path = "src/.GIT/config"}, "x"},
           {{.path = ".g\u200dit/hooks/post-checkout"}, "x"},
           {{.path = ".g\u0131t"}, "x"},
           {{.kind = Kind::link, .path = "link", .target = "/etc"}, ""},
           {{.path = "link/passwd"}, "x"},
           {{.path = "src/.gitignore"}, "x"}});
    EXPECT_EQ(counts_.outside, 4u);
    EXPECT_EQ(counts_.folder_blocked, 1u);
    EXPECT_EQ(counts_.inside_git, 3u);
    EXPECT_EQ(counts_.not_regular, 1u);
    // The link was not made, so "link/passwd" gets a real folder of that name and doesn't reach
    // /etc. The other one is src/.gitignore, which merely starts like .git.
    EXPECT_EQ(counts_.back, 2u) << "link/ is a folder here";
    EXPECT_TRUE(Folder::open(outside.path())->names()->empty());
}

TEST_F(PlaceFiles, WhatSomebodyChangedHereStays) {
    sent("same", "1");
    sent("edited", "1");
    sent("removed", "1");
    sent("untouched", "1");
    project_.write("edited", "mine");
    project_.write("unknown", "mine");
    ASSERT_EQ(unlink((project_ / "removed").c_str()), 0);
    ASSERT_EQ(chmod((project_ / "same").c_str(), 0640), 0);
    // Six entries, but 2 back and 3 kept: "untouched" arrives with the bytes it already has and
    // counts as neither.
    place({{{.path = "same", .mode = 0755}, "2"},
           {{.path = "edited"}, "2"},
           {{.path = "removed"}, "2"},
           {{.path = "untouched"}, "1"},
           {{.path = "unknown"}, "2"},
           {{.path = "new/deep"}, "2"}});
    EXPECT_EQ(counts_.back, 2u);
    EXPECT_EQ(counts_.kept, 3u);
    EXPECT_EQ(project_.read("same") + project_.read("edited") + project_.read("unknown") +
                  project_.read("new/deep"),
              "2minemine2");
    EXPECT_EQ(mode("removed"), 0u);
    // 0640 here and 0755 from there give 0750: the right to run is taken over, but others get
    // nothing that they didn't have.
    EXPECT_EQ(mode("same"), 0750u) << "it was nobody else's to read";
    // What came back counts as known the next time.
    place({{{.path = "new/deep"}, "3"}, {{.path = "same"}, "3"}});
    EXPECT_EQ(project_.read("new/deep") + project_.read("same"), "33");
}

TEST_F(PlaceFiles, AnEditorThatSavesMeanwhileKeepsItsWork) {
    sent("a", "1");
    // Held open for writing across the whole placement, though nothing has been written yet.
    const Fd editor(open((project_ / "a").c_str(), O_WRONLY));
    place("a", "2");
    EXPECT_EQ(counts_.kept, 1u);
    ASSERT_TRUE(write_all(editor.get(), "3"));
    EXPECT_EQ(project_.read("a"), "3");
    // Just "a" is left, so no hidden file stays behind when a placement is given up.
    EXPECT_EQ(Folder::open(project_.path())->names()->size(), 1u);
}

TEST_F(PlaceFiles, KnowsHowFilesWereThatAreAlwaysWanted) {
    roots_ = {"out"};
    for (const char* name : {"out/old", "out/edited", "out/gone"}) {
        project_.write(name, "1");
        struct stat status{};
        ASSERT_EQ(stat((project_ / name).c_str(), &status), 0);
        // Size and time without a hash: how these files stood when run "s" began, which is the run
        // that place() counts from.
        before_["s"].files[name] = {1, ns_of(status.st_mtim)};
    }
    // Two bytes instead of one, so the change shows even if the clock gives both writes the same
    // time.
    project_.write("out/edited", "22");
    ASSERT_EQ(unlink((project_ / "out/gone").c_str()), 0);
    place({{{.path = "out/old"}, "3"},
           {{.path = "out/edited"}, "3"},
           {{.path = "out/gone"}, "3"},
           {{.path = "out/new"}, "3"}});
    // "old" stands as it did and "new" is nowhere yet, so both come. "edited" has changed and
    // "gone" was removed here, so both are kept as they are.
    EXPECT_EQ(counts_.back, 2u);
    EXPECT_EQ(counts_.kept, 2u);
}

// Killed between two steps: what lies there belongs to the person, or is removed.
TEST_F(PlaceFiles, TheNextRunPutsRightWhatAKillLeft) {
    const Folder root = *Folder::open(project_.path());
    manifest_.generation = "g";
    // To be called once the file is written, since it takes the time from the disk. The 3 is the
    // size of "new".
    const auto record = [&](const std::string& path, const std::string& hidden, const std::string& before) {
        struct stat status{};
        (void)stat((project_ / path).c_str(), &status);
        return JournalRecord{.tracked = true,
                             .path = path,
                             .state = {3, ns_of(status.st_mtim), sha256("new")},
                             .hidden = hidden,
                             .before = sha256(before)};
    };
    sent("placed", "new"), project_.write(".1", "old");     // exchanged, and the old one not removed
    sent("waiting", "old"), project_.write(".2", "new");    // not exchanged yet
    sent("theirs", "new"), project_.write(".3", "edited");  // an editor had saved just then
    ASSERT_TRUE(save_manifest(state_, manifest_));
    for (const auto& one :
         {record("placed", ".1", "old"), record("waiting", ".2", "old"), record("theirs", ".3", "old")})
        ASSERT_TRUE(add_to_journal(state_, one));
    bool damaged = false;
    ASSERT_TRUE(fold_journal(state_, root, damaged));
    EXPECT_FALSE(damaged);
    // In the first two the hidden file holds one of the two recorded contents and can go. In the
    // third it holds "edited", which neither hash knows, so it goes back under its name.
    EXPECT_EQ(project_.read("placed") + project_.read("waiting") + project_.read("theirs"), "newoldedited");
    EXPECT_EQ(root.names()->size(), 3u);
}

TEST_F(PlaceFiles, VerdictsAreReadStrictly) {
    Verdicts verdicts;
    // After C++ has read the literals, "x\\\\y" is an escaped backslash and gives x\y, while
    // "x\\z" holds an escape that doesn't exist and is dropped.
    for (const char* line :
         {"covered zelk-stamp-0123456789abcdef", "covered zelk-stamp-../../etc", "missing ..",
          "deferred a\\nb", "gone x\\\\y", "gone x\\z", "skipped 70000000 17.5", "skipped 1 2 3",
          "skipped x 2", "linked 2", "linked -1", "root zelk-stamp-0123456789ABCDEF", "nonsense", ""})
        verdicts.read(line);
    EXPECT_EQ(verdicts.covered, Texts{"zelk-stamp-0123456789abcdef"});
    EXPECT_TRUE(verdicts.missing.empty());
    EXPECT_EQ(verdicts.gone, Texts{"x\\y"});
    EXPECT_EQ(verdicts.skipped, Texts{"70000000 17.5"});
    // The later "linked -1" doesn't disturb the 2 that was read before it.
    EXPECT_EQ(verdicts.linked, 2u);
    EXPECT_EQ(verdicts.root, "");
}

}  // namespace
}  // namespace zelk::tools::remote
