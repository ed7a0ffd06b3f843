/*
 * Sorts a path into a document kind by its lower-cased name, and reads the file only for the
 * endings db and json, where the name leaves the question open. A file that can't be read gives
 * empty bytes there and so no kind. The board names are tried first, since one of them ends in
 * .json too.
 */
#include "app/studio/document_kind.h"

#include "app/studio/read_document.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

using namespace std::string_view_literals;

// Sixteen bytes: the sv literal keeps the NUL at the end, and exactly as many are read from the
// file to compare.
constexpr auto kDatabase = "SQLite format 3\0"sv;
constexpr size_t kMostLookedAt = 4096;

std::string first_bytes(const std::string& path, size_t most) {
    auto read = read_file_prefix(path, most);
    return read ? std::move(read->bytes) : std::string();
}

// It begins with a list of objects.
bool json_file_is_table(const std::string& path) {
    const std::string text = first_bytes(path, kMostLookedAt);
    // A set of single bytes, so blanks and the byte order mark are passed over in any order.
    // [{"a":1}] is a table, [1, 2] and [] are not.
    constexpr auto kSkipped = "\t\n\f\r \xef\xbb\xbf"sv;
    const size_t list = text.find_first_not_of(kSkipped);
    if (list == text.npos || text[list] != '[') return false;
    const size_t first = text.find_first_not_of(kSkipped, list + 1);
    return first != text.npos && text[first] == '{';
}

}  // namespace

std::optional<DocumentKind> document_kind(const std::string& path) {
    const std::string name = lower_letters(to_valid_utf8(file_name(path)));
    if (name.ends_with(".zelkboard.json") || name.ends_with(".zelkboard")) return DocumentKind::board;
    const std::string_view ending = file_ending(name);
    if (is_one_of(ending, {"csv", "tsv"})) return DocumentKind::sheet;
    if (is_one_of(ending, {"db3", "sqlite", "sqlite3", "jsonl", "ndjson", "xlsx"})) return DocumentKind::data;
    if (is_one_of(ending, {"md", "markdown"})) return DocumentKind::doc;
    if (is_one_of(ending, {"svg", "htm", "html"})) return DocumentKind::design;
    if (is_one_of(ending, {"obj", "stl", "glb", "gltf"})) return DocumentKind::model;
    if (ending == "db" && first_bytes(path, kDatabase.size()) == kDatabase) return DocumentKind::data;
    if (ending == "json" && json_file_is_table(path)) return DocumentKind::data;
    return {};
}

}  // namespace zelk::app
