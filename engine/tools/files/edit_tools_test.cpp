/*
 * Tests both tools on real files in temporary folders, comparing answers word for word and then
 * looking at what is left on disk. Approved keeps preparing and running apart, so that a test can
 * change the folder, the limits of the process or another call's file in between; where nothing
 * has to happen there, run_tool is used. The last two tests share one listener across several
 * calls and follow what it remembers from step to step.
 */
#include "engine/tools/files/edit_tools.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "base/crypto/hash.h"
#include "base/json/writer.h"
#include "engine/tools/files/apply_edit.h"
#include "engine/tools/files/read_file.h"
#include "engine/tools/files/seen_files.h"
#include "engine/tools/files/undo.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

// Built by the JSON writer, because the contents hold newlines that have to be escaped.
std::string write_call(std::string_view path, std::string_view content) {
    std::string json;
    json::Writer(json).begin_object().member("path", path).member("content", content).end_object();
    return json;
}

// A call between its approval and its run, where the world goes on.
class Approved {
public:
    // Prepares at once, so the preview is fixed when the object exists. The id is the same in the
    // call and in the context, as a run refuses a context with another one.
    Approved(const test::TempFolder& folder, const Tool& tool, const std::string& arguments) {
        context_.workspace_root = folder.path();
        context_.call_id = "call-1";
        auto prepared = tool.prepare(
            {.id = "call-1", .name = tool.definition.name, .arguments_json = arguments}, context_);
        auto& result = prepared.value();
        // Notes the refusal's words first; the std::get below then throws, so no test goes on
        // without a run.
        if (auto* refusal = std::get_if<std::string>(&result)) ADD_FAILURE() << *refusal;
        run_ = std::get<std::unique_ptr<ToolRun>>(std::move(result));
    }
    // Works for a real change only: std::get throws for the read-only run that reports a missed
    // match, which has no such detail.
    const policy::FileMutation mutation() const {
        return std::get<policy::FileMutation>(run_->action().detail);
    }
    // May be called twice on purpose, to see the second run refused. What the person would be told
    // is kept aside for told().
    std::string run(const Cancel& cancel = Cancel::never()) {
        context_.cancel = &cancel;
        ToolResult result = run_->run(context_).value().result;
        told_ = std::move(result.display_output);
        return result.output;
    }
    const std::string& told() const { return told_; }  // to the person

private:
    std::string told_;
    ToolContext context_;
    std::unique_ptr<ToolRun> run_;
};

// Counts one level, hidden names included, so a temporary file left beside the target shows up.
size_t entries(const std::string& folder) {
    return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
}

TEST(EditTools, WriteWhatWasShown) {
    test::TempFolder folder;
    std::string file = folder.write("src/main.c", "one\ntwo\nthree\n");
    // An unusual mode, so that a replacement made with default permissions would be noticed below.
    chmod(file.c_str(), 0750);

    // The second old_string exists only after the first edit: "one two three" becomes "one 2
    // three", where "2\nthree" is then found. This shows that edits are applied in order, each to
    // the result of the one before.
    Approved edit(folder, edit_file_tool(),
                  R"({"path":"src/main.c","edits":[{"old_string":"two","new_string":"2"},)"
                  R"({"old_string":"2\nthree","new_string":"2\n3"}]})");
    policy::FileMutation mutation = edit.mutation();
    EXPECT_EQ(mutation.path, file);
    // The two hashes tie the approval to the exact old bytes and the exact new ones.
    EXPECT_EQ(mutation.preimage, sha256("one\ntwo\nthree\n"));
    EXPECT_EQ(mutation.content, sha256("one\n2\n3\n"));
    ASSERT_EQ(mutation.entries.size(), 2u);
    EXPECT_EQ(mutation.entries[1].prefix_length, (folder / "src").size());
    std::string shown;
    for (const DiffLine& line : mutation.preview->lines) shown += line.text + "|";
    // One line of context, then both old lines, then both new ones: the two edits touch
    // neighbouring lines and appear as one change against the original file.
    EXPECT_EQ(shown, "one|two|three|2|3|");
    // Preparing alone must leave the file untouched.
    EXPECT_EQ(folder.read("src/main.c"), "one\ntwo\nthree\n");

    // Counted with newlines: 4 for "one", 2 for "2" and 2 for "3" make 8.
    EXPECT_EQ(edit.run(), "edited src/main.c (8 bytes)");
    EXPECT_EQ(folder.read("src/main.c"), "one\n2\n3\n");
    struct stat status;
    ASSERT_EQ(stat(file.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0750u);
    EXPECT_EQ(edit.run(), "file mutation result contract is invalid");  // once

    Approved create(folder, write_file_tool(), write_call("new/sub/file", "x"));
    using Relation = policy::ScopeEntry::Relation;
    // One entry more than for src/main.c, as the path has one folder more; the last one stands for
    // a folder that has yet to be made.
    EXPECT_EQ(create.mutation().entries.size(), 3u);
    EXPECT_EQ(create.mutation().entries.back().relation, Relation::create_parent);
    EXPECT_EQ(create.run(), "wrote new/sub/file (1 bytes)");
    EXPECT_EQ(folder.read("new/sub/file"), "x");
    // Nothing but the file itself may remain in the new folder.
    EXPECT_EQ(entries(folder / "new/sub"), 1u);

    EXPECT_EQ(Approved(folder, write_file_tool(), write_call("new/sub/file", "x")).run(),
              "No changes to new/sub/file; it already contains the requested content");
    // A file with CRLF endings keeps them, though the content given has bare newlines.
    folder.write("dos", "a\r\nb\r\n");
    Approved(folder, write_file_tool(), write_call("dos", "c\nd\n")).run();
    EXPECT_EQ(folder.read("dos"), "c\r\nd\r\n");
}

// Each case prepares a write to a file or folder that then changes before the run. A change to the
// file itself has to be answered as stale, a change to a folder on the way as a changed traversal.
TEST(EditTools, WriteNothingWhenTheWorldChangedSinceTheApproval) {
    const std::string stale =
        "file mutation rejected because the file changed after preview; make a new tool call "
        "for a fresh preview";
    const std::string moved = "file mutation rejected because the approved path traversal changed";
    struct Case {
        const char* change;  // in the folder
        const char* path;
        std::string answer;
    };
    for (const Case& c : {
             // "first" and "three" both have 5 bytes, and the redirection writes into the existing
             // file, so neither size nor identity gives the change away; the content has to be
             // compared. In the last case the content is the same but the file has become
             // read-only: it must not be replaced, even though its folder would permit that.
             Case{"printf three >sub/file", "sub/file", stale},                // same size, same file
             Case{"cp sub/file x && mv x sub/file", "sub/file", stale},        // same text, another file
             Case{"rm sub/file", "sub/file", stale},                           //
             Case{"ln sub/file other", "sub/file", stale},                     //
             Case{"mv sub/file x && ln -s ../x sub/file", "sub/file", stale},  //
             Case{"echo mine >sub/new", "sub/new", stale},            // not there when it was asked for
             Case{"mv sub old && ln -s old sub", "sub/file", moved},  // a link where a folder was
             Case{"mv sub old && cp -r old sub", "sub/new", moved},   //
             Case{"mkdir made && ln -s /tmp made/deep", "made/deep/file",
                  moved},  // where it would make folders
             Case{"chmod 400 sub/file", "sub/file", "file mutation failed before commit"},
         }) {
        test::TempFolder folder;
        folder.write("sub/file", "first");
        Approved call(folder, write_file_tool(), write_call(c.path, "new text"));
        ASSERT_EQ(system(("cd " + folder.path() + " && " + c.change).c_str()), 0);
        // Counted after the shell command, so that files made by the change itself aren't taken
        // for traces of the tool.
        size_t before = entries(folder.path()) + entries(folder / "sub/");
        EXPECT_EQ(call.run(), c.answer) << c.change;
        EXPECT_EQ(entries(folder.path()) + entries(folder / "sub/"), before) << c.change;  // no traces
        // The count would miss new text written into an existing file, so the content is searched
        // too. The "!" turns grep's "nothing found" into exit status 0.
        EXPECT_EQ(system(("! grep -r 'new text' " + folder.path()).c_str()), 0) << c.change;
    }
}

TEST(EditTools, LeaveAllAsItWasWhenTheDiskIsFullOrTheTurnIsCancelled) {
    test::TempFolder folder;
    folder.write("file", "old");
    // Both calls are prepared before the limit is set, so that only their runs meet it: 100,000
    // bytes are wanted where 70,000 fit.
    Approved call(folder, write_file_tool(), write_call("file", std::string(100'000, 'x')));
    Approved in_new_folder(folder, write_file_tool(), write_call("a/b/file", std::string(100'000, 'x')));
    // By default this signal ends the process when a write passes the limit. Ignored, it lets the
    // write fail with an error that the tool can report.
    auto old_action = signal(SIGXFSZ, SIG_IGN);
    struct rlimit old_limit, limit;
    getrlimit(RLIMIT_FSIZE, &old_limit);
    limit = old_limit;
    // Only the soft limit goes down, so an ordinary process can raise it again afterwards.
    limit.rlim_cur = 70'000;
    setrlimit(RLIMIT_FSIZE, &limit);
    // The answers are kept and checked after the limit is back, so that the test's own output
    // isn't subject to it.
    std::string answer = call.run(), other_answer = in_new_folder.run();
    setrlimit(RLIMIT_FSIZE, &old_limit);
    signal(SIGXFSZ, old_action);
    EXPECT_EQ(answer, "file mutation failed before commit");
    // This call would also have to make a and a/b; the count at the end shows that neither of them
    // stays behind.
    EXPECT_EQ(other_answer, answer);
    EXPECT_EQ(call.told(), "a file-size limit was reached");

    Cancel cancelled;
    // Requested before the run starts, so the commit finds it set and mustn't touch the file.
    cancelled.request();
    EXPECT_EQ(Approved(folder, write_file_tool(), write_call("file", "x")).run(cancelled),
              "file mutation cancelled before commit");
    EXPECT_EQ(folder.read("file"), "old");
    EXPECT_EQ(entries(folder.path()), 1u);
}

TEST(EditTools, RefuseInWordsThatHelp) {
    test::TempFolder folder, elsewhere, home;
    // Points the program's home to a folder of the test, so that the case about the trust file
    // doesn't depend on the machine.
    test::TempEnvironment zelk_home("ZELK_HOME", home.path().c_str());
    folder.write("file", "some text here\n");
    folder.write("linked", "x");
    elsewhere.write("file", "secret text here\n");
    // One link leads out of the workspace, one to a file within it, and one file has two
    // hard-linked names: three ways in which a path isn't simply the file it names.
    symlink(elsewhere.path().c_str(), (folder / "out").c_str());
    symlink("file", (folder / "link").c_str());
    link((folder / "linked").c_str(), (folder / "linked2").c_str());
    const std::string prepare = "file mutation preparation failed: ",
                      resolve = "file mutation target resolution failed: ";
    auto edit = [](const std::string& path, const std::string& rest) {
        return "{\"path\":\"" + path + "\"," + rest + "}";
    };
    // One letter off from the file's line, so it isn't found, yet close enough for that line to be
    // quoted.
    const std::string change = R"("old_string":"some text hare","new_string":"b")";
    struct Case {
        bool edit;
        std::string arguments, answer;
    };
    // The last case shows which text a failed edit is judged by. After "some" became "a", the line
    // is "a text here", with one e in "text" and two in "here": 3 found. The untouched line would
    // have given 4. The answer quotes the changed line for the same reason, although nothing was
    // written.
    for (
        const Case& c : {
            Case{false, R"({"path":"x"})", R"(write_file requires string field "content")"},
            Case{false, write_call(std::string(4097, 'x'), ""),
                 prepare + "path exceeds the preparation limit"},
            Case{false, write_call(" ", ""), resolve + "invalid_path"},
            Case{false, write_call("~someone/x", ""), resolve + "invalid_path"},
            Case{false, write_call("out/new", ""), resolve + "path_outside_workspace"},
            Case{false, write_call("file/x", ""), resolve + "not_directory"},
            Case{false, write_call("link", ""), prepare + "target is not a regular file"},
            Case{false, write_call(".", ""), prepare + "target is not a regular file"},
            Case{false, write_call(home / "Hooks-Trust.json", "{}"),
                 "the hooks trust file changes only through zelk hook trust"},
            Case{true, edit("gone", change), resolve + "file_not_found"},
            Case{true, edit("linked", change),
                 prepare +
                     "the file has other names (hard links); make the change with a shell command instead"},
            Case{true, edit("file", R"("edits":[])"), R"(edit_file field "edits" must be a non-empty array)"},
            Case{true, edit("file", change + R"(,"edits":[{}])"),
                 "edit_file takes either old_string and new_string, or edits, not both. Put every "
                 "replacement in edits."},
            Case{true, edit("file", R"("old_string":"","edits":[{"old_string":"a"}])"),
                 R"(edit_file requires string field "new_string")"},
            Case{true, edit("file", change + R"(,"replace_all":null)"),
                 R"(edit_file field "replace_all" must be a boolean)"},
            // Lines of the file only where a read of it would be fine as well.
            Case{true, edit("file", change),
                 "edit_file failed: old_string not found in file; the closest match is line 1.\nIt "
                 "currently reads:\n"
                 "some text here\nIf the change is already applied, do not retry this edit."},
            Case{
                true,
                edit(
                    "file",
                    R"("edits":[{"old_string":"some","new_string":"a"},{"old_string":"e","new_string":"b"}])"),
                "edit_file failed at edit 2 of 2, so none was made: old_string is not unique (found 3 "
                "occurrences, on line 1), provide more context\nLine 1 reads:\na text here"},
        }) {
        ToolOutput output =
            test::run_tool(c.edit ? edit_file_tool() : write_file_tool(), folder.path(), c.arguments);
        // Holds for both ways to fail: refused while preparing, or reported by a read-only run.
        EXPECT_TRUE(output.result.failed);
        EXPECT_EQ(output.result.output, c.answer) << c.arguments.substr(0, 200);
    }

    // Nobody was asked about the file elsewhere: no answer may depend on what it holds.
    auto miss = [&](const std::string& rest) {
        return test::run_tool(edit_file_tool(), folder.path(), edit(elsewhere / "file", rest)).result.output;
    };
    // Three different misses have to sound the same: a string that isn't there, one that occurs
    // five times in "secret text here", and a list whose strings occur once each but whose second
    // edit replaces x with itself.
    const std::string never = miss(change);
    EXPECT_TRUE(never.contains("exactly once")) << never;
    EXPECT_EQ(miss(R"("old_string":"e","new_string":"b")"), never);
    EXPECT_EQ(
        miss(R"("edits":[{"old_string":"secret","new_string":"b"},{"old_string":"x","new_string":"x"}])"),
        never);
}

// Of agents that edit one file at the same time, one is told to look again: none hears of a success that the
// other has written over.
TEST(EditTools, NoneIsLostBesideAnother) {
    const test::TempFolder folder, state;
    const test::TempEnvironment ours("ZELK_HOME", state.path().c_str());
    // The outcome depends on how the two threads meet, so the race is run many times, each time
    // from the same text.
    for (int i = 0; i < 60; ++i) {
        folder.write("a", "one two");
        const auto edit = [&](const char* arguments) {
            return Approved(folder, edit_file_tool(), arguments);
        };
        // Both are prepared against "one two" before either runs. Whichever commits second
        // therefore holds a preimage that is no longer true, even though the edits touch different
        // words.
        Approved first = edit(R"({"path":"a","old_string":"one","new_string":"1"})"),
                 second = edit(R"({"path":"a","old_string":"two","new_string":"2"})");
        std::string said;
        std::thread beside([&] { said = second.run(); });
        const bool is_first = first.run().starts_with("edited");
        // The other thread writes to said, which may be read only after the join.
        beside.join();
        // Unequal means that exactly one succeeded: two successes would be a lost edit, two
        // failures needless work for both.
        ASSERT_NE(is_first, said.starts_with("edited")) << folder.read("a");
    }
}

// Undo goes backwards through the noted changes, one for each call. Every write here makes a new
// tool, so the shared FileChanges is all that connects them.
TEST(EditTools, CanBeTakenBack) {
    using Kind = FileChanges::Undone::Kind;
    test::TempFolder folder;
    folder.write("old", "one\n");
    auto changes = std::make_shared<FileChanges>();
    auto write = [&](const char* name, const char* text) {
        Approved(folder, write_file_tool(changes), write_call(name, text)).run();
    };
    EXPECT_EQ(changes->undo(nullptr).kind, Kind::nothing);
    write("old", "two\n");
    write("new", "x");
    write("old", "three\n");
    // The newest change goes first: old returns from "three" to "two", not straight to "one".
    EXPECT_EQ(changes->undo(nullptr).kind, Kind::restored);
    EXPECT_EQ(folder.read("old"), "two\n");
    folder.write("new", "the person's");
    // The file no longer holds the "x" that the tool left, so taking it back would destroy the
    // person's text. The entry is used up all the same, and the next undo reaches the first write
    // to old.
    EXPECT_EQ(changes->undo(nullptr).kind, Kind::changed);
    EXPECT_EQ(folder.read("new"), "the person's");
    EXPECT_EQ(changes->undo(nullptr).kind, Kind::restored) << "it stands in no other one's way";
    EXPECT_EQ(folder.read("old"), "one\n");
    ::chmod((folder / "old").c_str(), 0700);
    write("old", "two\n");
    unlink((folder / "old").c_str());
    // A missing file holds nobody's work, so it is made again, with the old text and also the mode
    // 0700 it had before the change.
    EXPECT_EQ(changes->undo(nullptr).kind, Kind::restored) << "there is nothing to lose";
    EXPECT_EQ(folder.read("old"), "one\n");
    struct stat status{};
    ASSERT_EQ(::stat((folder / "old").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u);

    write("made", "x");
    // Taken before the formatter runs and handed back after it. At this moment the file is still
    // as the tool left it, so the formatted text is accepted as the new state to undo from.
    const Texts left = changes->as_left();
    folder.write("made", "x, formatted");
    changes->take_as_left(left);
    // Deleted and not restored, because the file didn't exist before the write.
    EXPECT_EQ(changes->undo(nullptr).kind, Kind::deleted) << "a hook's work goes with the change";
    write("made", "x");
    folder.write("made", "the person's");
    // Here the person's text was already in place when the state was taken. What the formatter
    // makes of it must not pass for the tool's work, so the undo below refuses.
    const Texts others = changes->as_left();
    folder.write("made", "the person's, formatted");
    changes->take_as_left(others);
    EXPECT_EQ(changes->undo(nullptr).kind, Kind::changed);
    // old, new and made: the last stays because its undo was refused.
    EXPECT_EQ(entries(folder.path()), 3u);
}

// Follows one file through reads, edits and writes that share one SeenFiles, and asks after each
// step whether a whole write is still let through.
TEST(EditTools, KeepWhatSomebodyElseDid) {
    test::TempFolder folder;
    auto seen = std::make_shared<SeenFiles>();
    auto read = [&] { test::run_tool(read_file_tool(seen), folder.path(), R"({"path":"a"})"); };
    auto edit = [&](std::string_view from, std::string_view to) {
        // The doubled braces are for fmt, which turns them into the single ones of the JSON.
        test::run_tool(edit_file_tool({}, seen), folder.path(),
                       fmt::format(R"({{"path":"a","old_string":"{}","new_string":"{}"}})", from, to));
    };
    auto write = [&](std::string_view text) {
        const ToolOutput output =
            test::run_tool(write_file_tool({}, seen), folder.path(), write_call("a", text));
        // False stands for one answer only, the refusal over a foreign change; the text of the
        // file is checked separately where it matters.
        return !output.result.output.contains("has changed since");
    };
    folder.write("a", "old");
    EXPECT_TRUE(write("1")) << "no tool has seen it";
    EXPECT_TRUE(write("2")) << "its own";
    folder.write("a", "the person's 3");
    EXPECT_FALSE(write("4"));
    // The edit succeeds and leaves "the person's 5", but it proves knowledge of the "3" alone. The
    // next whole write would still wipe out the rest, so it stays refused.
    edit("3", "5");
    EXPECT_FALSE(write("4")) << "an edit needs to know only a part";
    EXPECT_EQ(folder.read("a"), "the person's 5");
    // A read makes the whole text known. The edit after it builds on known text, so the write of
    // "7" may follow without another read.
    read();
    edit("5", "6");
    EXPECT_TRUE(write("7"));

    // The same pair of steps as for undo: the text was known before the formatter ran, so its
    // result counts as known too.
    const Texts known = seen->as_known();
    folder.write("a", "7, formatted");
    seen->take_as_left(known);
    EXPECT_TRUE(write("8")) << "hooks belong to the work";
    folder.write("a", "the person's 9");
    // The person's 9 wasn't known when this was taken, so formatting it afterwards doesn't make it
    // known, and the write is refused.
    const Texts others = seen->as_known();
    folder.write("a", "the person's 9, formatted");
    seen->take_as_left(others);
    EXPECT_FALSE(write("10"));
    unlink((folder / "a").c_str());
    EXPECT_TRUE(write("11")) << "there is nothing to lose";
}

}  // namespace
}  // namespace zelk::tools
