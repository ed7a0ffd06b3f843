#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/hash.h"
#include "base/error.h"
#include "base/files/file_stamp.h"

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

std::optional<FileStamp> document_stamp(const std::string& path);  // a database's log included
bool is_sqlite_path(std::string_view path);

Result<std::optional<Digest>> content_hash(const std::string& path);  // none: it isn't there

// Why a text is no JSON, for the person: "not a value at line 2 column 7".
std::string json_fault(const Error& error);
Result<json::Document> read_json_document(std::string text);  // its error's text is that sentence

}  // namespace zelk::app
