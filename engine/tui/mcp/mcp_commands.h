#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/app/jobs.h"

namespace zelk::tools {
class FolderServers;
}

namespace zelk::tui {

struct Face;
struct PaletteWord;

// What /mcp has to do with this folder's servers: without words it shows them, else `zelk mcp` does it.
void run_mcp(Face& face, std::string_view words);
std::vector<PaletteWord> mcp_words(Face& face);

// The commands that run, and the servers that they are about.
class McpDesk {
public:
    explicit McpDesk(Face& face);

    std::shared_ptr<tools::FolderServers> servers() const;  // null until a session is open
    // `zelk mcp` with these words; `seen` is the launch that a yes is for.
    void run(const std::vector<std::string>& words, std::string_view seen = {});
    void look_again();  // the files may be others

    const std::string& signing_in() const { return signing_in_; }  // to that server; empty: to none
    const std::string& sign_in_page() const { return page_; }      // once it is known
    bool looking() const { return looking_ > 0; }                  // at changed files

private:
    Face& face_;
    std::string signing_in_, page_;
    int looking_{};
    Jobs jobs_;
};

}  // namespace zelk::tui
