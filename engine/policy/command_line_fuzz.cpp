/*
 * Checks the reading of command lines against two other judges. The fuzzer's bytes are first taken
 * as a text that the reader, the risk note, the routine check and the planner must get through
 * without a crash. Then the same bytes choose pieces for a second text, which a real bash runs in
 * a folder of its own, and a program that bash starts but CommandLine::started() doesn't list ends
 * the process. Last, if the first text counts as plain, two separate tokenizers must agree on its
 * words.
 */
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/process/child.h"
#include "base/text/cut.h"
#include "engine/policy/direct_plan.h"
#include "engine/policy/risk_note.h"
#include "engine/policy/routine_commands.h"
#include "engine/policy/shell_tokens.h"

using namespace zelk;
using namespace zelk::policy;

namespace {

// Pieces of which a line is made, all harmless: the programs only note their names.
constexpr std::string_view kPieces[]{"pa",       "pb",
                                     "pc",       "pd",
                                     " ",        " ",
                                     " ",        "\n",
                                     ";",        "|",
                                     "||",       "&&",
                                     "&",        "'",
                                     "\"",       "\\",
                                     "`",        "$(",
                                     ")",        "(",
                                     "{ ",       "; }",
                                     "<<E\n",    "\nE\n",
                                     "<<'E'\n",  "<",
                                     ">out",     "2>&1",
                                     "#",        "$'",
                                     "\\u0070",  "{",
                                     ",",        "\\'",
                                     "A=1 ",     "A+=1 ",
                                     "if ",      "; then ",
                                     "; fi",     "else ",
                                     "eval ",    "exec ",
                                     "command ", "builtin",
                                     "! ",       "time ",
                                     "f() ",     "function ",
                                     "f",        "case x in x) ",
                                     ";; esac",  "for i in x; do ",
                                     "; done",   "\t",
                                     "bash -c ", "trap ",
                                     " EXIT",    "$((",
                                     "))",       "[[ ",
                                     " ]]",      "<<<",
                                     "$\"",      "\\\n",
                                     "coproc ",  "${x:-",
                                     "}",        "<(",
                                     ">&2",      "x",
                                     "env ",     "xargs ",
                                     "$x"};

// The folder is named after the process id, so that fuzzers running side by side don't mix their
// notes.
class Stage {
public:
    Stage() : folder_(std::filesystem::temp_directory_path() / ("zelk-fuzz-" + std::to_string(getpid()))) {
        std::filesystem::create_directories(folder_ / "bin");
        for (std::string_view name : {"pa", "pb", "pc", "pd"}) {
            const auto program = folder_ / "bin" / name;
            // Appending keeps the names of all programs of a line: for "pa|pb" the file holds
            // both, in whichever order they ran.
            std::ofstream(program) << "#!/bin/sh\necho " << name << " >>\"$NOTES\"\n";
            std::filesystem::permissions(program, std::filesystem::perms::owner_all);
        }
        // PATH will name only this folder, so the programs that start others by name must be found
        // here too.
        for (const char* name : {"bash", "env", "xargs"})
            std::filesystem::create_symlink(std::string("/usr/bin/") + name, folder_ / "bin" / name);
    }
    ~Stage() { std::filesystem::remove_all(folder_); }

    // The programs that bash starts for the line.
    std::vector<std::string> run(const std::string& line) const {
        const std::string notes = folder_ / "notes";
        // Names left by the line before would count for this one. The result of the run is
        // ignored, since a line that fails or runs out of time may have started programs before
        // that.
        std::filesystem::remove(notes);
        (void)zelk::run({.argv = {"/bin/bash", "-c", line},
                         .cwd = folder_,
                         .environment = Texts{"PATH=" + (folder_ / "bin").string(), "NOTES=" + notes}},
                        {.deadline = Deadline::in_ms(2000), .out_bytes = 1 << 16});
        std::vector<std::string> started;
        // If nothing was noted there is no file, the stream fails at once and the list stays
        // empty.
        std::ifstream file(notes);
        for (std::string name; std::getline(file, name);) started.push_back(name);
        return started;
    }

private:
    const std::filesystem::path folder_;
};

void check_against_bash(const uint8_t* data, size_t size) {
    // Made once and used for all inputs of the process; run() clears the notes between them.
    static const Stage stage;
    std::string text;
    // The remainder makes any byte a valid index: 0, 9, 1 give "pa", "|", "pb", so the text
    // "pa|pb". Bytes behind the 24th don't count here.
    for (size_t i = 0; i < std::min<size_t>(size, 24); ++i) text += kPieces[data[i] % std::size(kPieces)];
    const CommandLine line(text);
    for (const std::string& name : stage.run(text)) {
        const auto& started = line.started();
        // Checked in one direction only: started() may list more than bash runs, but not less.
        if (std::ranges::any_of(started, [&](const Texts& words) { return program_name(words[0]) == name; }))
            continue;
        std::fprintf(stderr, "bash starts %s for:\n%s\n", name.c_str(), text.c_str());
        std::abort();
    }
}

}  // namespace

// Any text can be read, the readers agree on a command that is plain, and bash starts nothing that wasn't
// read.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    const CommandLine line(text);
    (void)risk_note(line);
    (void)is_routine_command(line, "/");
    // Planning a git command would go on to look up the repository of the folder, so such texts
    // are left out.
    if (!text.contains("git")) (void)plan_direct_command(line, "/");
    check_against_bash(data, size);
    if (!line.is_plain()) return 0;

    const auto tokens = shell_tokens(text);
    const ShellReading& reading = line.reading();
    // What is_plain() promises: the text splits into tokens, and the reader sees one simple
    // command in it, with the same words in the same order.
    if (!tokens || !reading.simple || reading.commands.size() != 1) std::abort();
    const Texts& words = reading.commands[0].words;
    if (*tokens != words) std::abort();
    return 0;
}
