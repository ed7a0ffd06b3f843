/*
 * Feeds arbitrary bytes to read_chat_request() and aborts, which the fuzzer reports as a crash,
 * when a result breaks one of its promises.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "background/cli_bridge/chat_request.h"
#include "base/files/file.h"

using namespace zelk;
using namespace zelk::background;

// A request for a chat completion, which becomes the prompt of another vendor's program. No word of it
// becomes a flag there.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // The first byte is taken off below, and size - 1 would wrap around at zero.
    if (size == 0) return 0;
    struct Home {
        Home() {
            char name[] = "/tmp/programs_XXXXXX";
            path = ::mkdtemp(name);
            for (const char* variable : {"HOME", "ZELK_HOME", "PATH"}) ::setenv(variable, path.c_str(), 1);
            (void)::symlink("/bin/true", (path + "/claude").c_str());
        }
        ~Home() { std::filesystem::remove_all(path); }
        std::string path;
        AgentPrograms programs;
    };
    // One home serves all inputs of the process and is removed at its end.
    static Home home;
    static constexpr CliKind kRoute = CliKind::claude_code;
    // A first byte that is a multiple of 4 leaves the choice of the program to the model's name;
    // others ask for Claude Code by its route.
    const auto request =
        read_chat_request(home.programs, data[0] % 4 ? &kRoute : nullptr,
                          {reinterpret_cast<const char*>(data) + 1, size - 1}, {.folder = home.path});
    if (!request) {
        if (request.error().message.empty()) std::abort();
        return 0;
    }
    if (request->model.empty() || request->model.starts_with('-') || request->prompt.empty()) std::abort();
    if (request->folder != home.path || (request->effort && request->effort->starts_with('-'))) std::abort();
    for (const PromptPart& part : request->prompt)
        if (part.is_image() && !part.media_type.starts_with("image/")) std::abort();
    return 0;
}
