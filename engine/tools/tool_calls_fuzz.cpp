/*
 * Feeds arbitrary bytes to the built-in tools and requires that refusals and results are valid
 * UTF-8. The folder and the set of tools last for the whole process, while the three files in the
 * folder are written anew for each input that isn't empty.
 */
#include <fcntl.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "base/files/file.h"
#include "base/text/utf8.h"
#include "engine/tools/workshop.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::tools;

// A call as a model makes it, of the tool that the first byte chooses: its arguments in the first line, and
// behind it what the files of the project hold. All are made ready; those that only read are done, too.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    // A tool that isn't named here stops after action(). Naming one that writes or starts commands
    // would let random input do so on this machine.
    static constexpr std::string_view kReaders[] = {"read_file",    "glob_files",  "grep_files",
                                                    "regex_search", "find_symbol", "file_outline",
                                                    "json_query",   "diff_files",  "folder_tree"};
    // The path must stay declared before the folder: members are initialised in that order, and
    // the folder opens what mkdtemp has just made.
    struct Place {
        std::string path = [] {
            char name[] = "/tmp/project_XXXXXX";
            return std::string(::mkdtemp(name));
        }();
        Folder folder = *Folder::open(path);
        ~Place() { std::filesystem::remove_all(path); }
    };
    static const Place place;
    static const ToolSet tools = built_in_tools(make_workshop({}));

    const Tool& tool = (*tools)[data[0] % tools->size()];
    const std::string text(reinterpret_cast<const char*>(data) + 1, size - 1);
    // Without a newline all of the text is arguments and the files are empty. The min below is for
    // that case, as substr throws when it starts past the end. "{}\nab" gives the arguments "{}"
    // and files that hold "ab".
    const std::string arguments = text.substr(0, text.find('\n'));
    for (const char* name : {"a.json", "b.cpp", "c.py"}) {
        const auto file = place.folder.file(name, O_WRONLY | O_CREAT | O_TRUNC);
        require(file &&
                write_all_at(file->get(), text.substr(std::min(arguments.size() + 1, text.size())), 0));
    }
    ToolContext context{.workspace_root = place.path, .cwd = place.path, .call_id = "c"};
    const Cancel never;
    context.cancel = &never;
    context.tools = tools;
    auto prepared =
        tool.prepare({.id = "c", .name = tool.definition.name, .arguments_json = arguments}, context);
    if (!prepared) return 0;
    if (const auto* refusal = std::get_if<std::string>(&*prepared)) {
        require(!refusal->empty() && is_utf8(*refusal));
        return 0;
    }
    ToolRun& run = *std::get<std::unique_ptr<ToolRun>>(*prepared);
    (void)run.action();
    if (std::ranges::find(kReaders, tool.definition.name) == std::end(kReaders)) return 0;
    // A run may fail; only the output of one that succeeds is checked.
    if (const auto done = run.run(context)) require(is_utf8(done->result.output));
    return 0;
}
