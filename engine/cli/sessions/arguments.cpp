#include "engine/cli/sessions/arguments.h"

#include "base/files/folder.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "engine/config/words.h"
#include "engine/sessions/store/store.h"

namespace zelk::cli {
namespace {

// Folders of other layouts stand beside those of the current one: their names count too.
bool is_folder_id(std::string_view name) {
    return is_plain_name(name, 255, "-.") && name != "." && name != ".." && !equal_ignoring_case(name, "v2");
}

}  // namespace

std::optional<SessionReference> read_session_reference(std::span<const FlagSpec> flags,
                                                       std::span<const std::string> words) {
    SessionReference reference;
    std::optional<std::string_view> word, id;
    FlagReader reader(flags, words);
    while (auto item = reader.next()) {
        if (item->flag == "--json") reference.json = true;
        if (item->flag == "--id") id = item->value;
        if (item->flag == "--tail") {
            reference.tail = config::parse_count(item->value);
            if (!reference.tail || *reference.tail < 1 || *reference.tail > 1000) return std::nullopt;
        }
        if (!item->flag.empty()) continue;
        if (word) return std::nullopt;
        word = item->value;
    }
    if (reader.problem() || (word && id)) return std::nullopt;
    if (!word && !id) return reference;
    reference.session = trim(id ? *id : *word);
    reference.is_id = id.has_value();
    return reference.session.empty() ? std::nullopt : std::optional(std::move(reference));
}

Result<std::string> session_of_folder(const std::string& path) {
    auto store = sessions::SessionStore::of_home();
    std::string_view tidy = path;
    while (tidy.size() > 1 && (tidy.ends_with('/') || tidy.ends_with("/.")))
        tidy.remove_suffix(tidy.ends_with('/') ? 1 : 2);
    std::string name(file_name(tidy));
    auto root = real_path(store->path()), parent = real_path(std::string(parent_path(tidy)));
    if (!root || !parent || *root != *parent || !is_folder_id(name)) return fail("NotSessionFolder");
    const Folder* sessions = TRY(store->root());
    auto status = sessions->status(name);
    if (!status || !S_ISDIR(status->st_mode)) return fail("NotSessionFolder");
    return name;
}

}  // namespace zelk::cli
