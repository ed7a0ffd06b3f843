/*
 * Feeds arbitrary bytes to the readers of all sources and to the two translators of streamed
 * events. Each input is written to the file where the chosen source would look for it, read back
 * through the ordinary entry point and then removed. A history without turns aborts the run.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>

#include "background/cli_bridge/cli_events.h"
#include "background/import/histories.h"
#include "base/files/file.h"

using namespace zelk;
using namespace zelk::background;

// What other agents keep and say. The first byte chooses whose file this is; the rest is also read as what
// two of them print while they work.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    // In the same order as kHistorySources, because one index picks from both: a first byte of 10
    // gives 10 % 8 = 2, the third file and the third source.
    static constexpr const char* kFiles[] = {
        ".claude/projects/p/a.jsonl", ".codex/sessions/2026/a.jsonl",
        ".opencode/sessions/a.json",  ".gemini/antigravity/brain/a/task.md",
        ".gemini/tmp/a/chats/a.json", ".config/Cursor/User/workspaceStorage/a/workspace.json",
        ".aider.chat.history.md",     ".continue/sessions/a.json"};
    // Runs once for the process, so all inputs share one folder. mkdtemp writes the final name
    // into `name`, which is why the array can be used as the path afterwards.
    static const std::string home = [] {
        char name[] = "/tmp/histories_XXXXXX";
        ::setenv("HOME", ::mkdtemp(name), 1);
        for (const char* file : kFiles)
            std::filesystem::create_directories(std::filesystem::path(name) /
                                                std::filesystem::path(file).parent_path());
        return std::string(name);
    }();
    const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    const size_t whose = data[0] % std::size(kFiles);
    const std::string path = home + "/" + kFiles[whose];
    const Fd file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600));
    // A failed write says nothing about the input, so it stops the run.
    if (!file || !write_all_at(file.get(), text, 0)) std::abort();
    read_histories(kHistorySources[whose], {},
                   {.conversation =
                        [](const History& history) {
                            if (history.turns.empty()) std::abort();
                        },
                    .project = [](const std::string&) {}},
                   Cancel::never());
    ::unlink(path.c_str());

    // Both states last for the whole input, so earlier events can affect how later ones are
    // handled.
    CliStreamState claude, agy;
    for (std::string_view rest = text; !rest.empty();) {
        const size_t end = std::min(rest.find('\n'), rest.size());
        if (auto event = json::Document::parse(std::string(rest.substr(0, end)))) {
            translate_claude_event(claude, event->root());
            translate_agy_event(agy, event->root());
        }
        // The last line may have no newline; then `end` is the whole length, and the minimum keeps
        // the step from going past it.
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    (void)compose_final_usage(claude);
    (void)find_denied_line(text);
    return 0;
}
