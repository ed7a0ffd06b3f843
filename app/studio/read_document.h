#pragma once
#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/hash.h"
#include "base/error.h"

namespace zelk::json {
class Document;
}

// How documents are read and told apart, on whatever thread. Errors of these functions carry their sentence
// for the person as text.
namespace zelk::app {

struct FilePrefix {
    std::string bytes;
    bool whole = true;  // there is no more
};
// Of a regular file: a pipe or a device is never waited for.
Result<FilePrefix> read_file_prefix(const std::string& path, size_t most);

struct DecodedText {
    std::string text;  // without a byte-order mark
    bool had_bom = false;
    bool crlf = false;  // as the first line ends
};
Result<DecodedText> decode_document_text(std::string bytes);
std::string encode_document_text(std::string_view text, bool with_bom);

// Size and time of a file, a database's log included. None: it isn't there.
struct FileStamp {
    uint64_t size = 0;
    int64_t seconds = 0;
    uint32_t nanoseconds = 0;
    bool operator==(const FileStamp&) const = default;
};
std::optional<FileStamp> file_stamp(const std::string& path);
bool is_sqlite_path(std::string_view path);

Result<std::optional<Digest>> content_hash(const std::string& path);  // none: it isn't there

// Why a text is no JSON, for the person: "not a value at line 2 column 7".
std::string json_fault(const Error& error);
Result<json::Document> read_json_document(std::string text);  // its error's text is that sentence

}  // namespace zelk::app
