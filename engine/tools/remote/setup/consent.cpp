#include "engine/tools/remote/setup/consent.h"

#include <algorithm>
#include <optional>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/put_in_place.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/trace/trace.h"

namespace zelk::tools::remote {
namespace {

constexpr std::string_view kName = "consent.json";
constexpr size_t kMostRecord = 4096;

struct Record {
    std::string_view team_id, project_id;
};

bool is_text(std::string_view text, size_t most) {
    return !text.empty() && text.size() <= most &&
           std::ranges::none_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7f; });
}

std::optional<Record> read(const json::Document& document) {
    const json::Value root = document.root();
    const Record record{root["team_id"].text(), root["project_id"].text()};
    const bool fits = root.is(json::Kind::object) && root.size() == 4 && root["version"].integer() == 1 &&
                      is_text(record.team_id, 256) && is_text(record.project_id, 256) &&
                      is_text(root["confirmed_at"].text(), 64);
    return fits ? std::optional(record) : std::nullopt;
}

}  // namespace

std::string repository_key(std::string_view user_id, std::string_view root) {
    return sha256_hex(std::string(user_id).append("\n").append(root)).substr(0, 16);
}

bool has_consent(const std::string& states, const std::string& key, const RemoteTarget& target) {
    const auto folder = Folder::open(join_path(states, key), Folder::Mode::require_private);
    auto text = folder ? read_file(*folder, kName, kMostRecord, true) : std::unexpected(folder.error());
    const auto document = text ? json::Document::parse(*std::move(text), {.refuse_duplicates = true})
                               : std::unexpected(text.error());
    if (!document) {
        trace("sandbox", "no consent: {}", document.error().name);
        return false;
    }
    const auto record = read(*document);
    return record && record->team_id == target.team_id && record->project_id == target.project_id;
}

Result<void> write_consent(const Folder& states, const std::string& key, const RemoteTarget& target) {
    const Folder folder = TRY(states.folder(key, Folder::Mode::repair_private, true));
    std::string text;
    json::Writer out(text);
    out.begin_object()
        .member("version", 1)
        .member("team_id", target.team_id)
        .member("project_id", target.project_id)
        .member("confirmed_at", target.confirmed_at)
        .end_object();
    remove_unfinished(folder, kName);
    return replace_file(folder, kName, text + "\n");
}

}  // namespace zelk::tools::remote
