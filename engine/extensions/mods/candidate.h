#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/crypto/hash.h"
#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/config/connections.h"
#include "engine/config/mods/contents.h"
#include "engine/config/mods/installed.h"
#include "engine/config/mods/source_record.h"
#include "engine/extensions/mcp/config/server_entry.h"

// A mod on its way in. What people must know of is an error with a sentence as its text.
namespace zelk::extensions::mods {

// Where a mod comes from, as people write it: a folder, or a git address with perhaps "@REF" at its end.
struct ModSource {
    bool git{};
    std::string place;
    std::optional<std::string> ref;
};
Result<ModSource> read_mod_source(std::string_view text);  // InvalidSource

// A private folder beside the installed mods, for files that may become one. It goes with this; one that a
// crash left behind goes an hour later.
class Workplace {
public:
    static Result<Workplace> make(const std::string& mods);
    Workplace(Workplace&& other) noexcept
        : folder_(std::move(other.folder_)), path_(std::exchange(other.path_, {})) {}
    ~Workplace();

    const Folder& folder() const { return folder_; }
    const std::string& path() const { return path_; }

private:
    Workplace() = default;
    Folder folder_;
    std::string path_;
};

// What a mod declares and brings.
struct ModParts {
    config::mods::ModRef mod;
    std::vector<config::Connection> connections;
    std::vector<mcp::ServerConfig> servers;
    config::mods::Contents contents;
    std::string problem;  // with a connection or a server: none of those then. A sentence
};
// Of an installed one, or of files that lie as one.
ModParts parts_of(config::mods::ModRef mod);

// A copy of the files of a source, so that what is checked and shown is what will run.
struct Fetched {
    Workplace place;
    config::mods::SourceRecord source;
};
Result<Fetched> fetch_mod(const std::string& mods, const ModSource& source,
                          const Cancel& cancel = Cancel::never());

struct Candidate {
    Fetched fetched;
    ModParts parts;
    std::optional<Digest> digest;
};
// Copies what a mod may hold, and checks all of it. InvalidMod.
Result<Candidate> check_mod(const std::string& mods, Fetched fetched, const Cancel& cancel = Cancel::never());

// Puts it among the installed mods, in place of its former version when there is one. The errors of store.h.
Result<void> install(const std::string& mods, const Candidate& candidate);
Result<void> replace(const std::string& mods, const Candidate& candidate);

}  // namespace zelk::extensions::mods
