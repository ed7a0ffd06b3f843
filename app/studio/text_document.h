#pragma once
#include <memory>
#include <optional>
#include <string>

#include "base/crypto/hash.h"
#include "base/error.h"

namespace zelk::app {

struct TextDocument {
    std::string text;                              // lines end with a line feed
    std::shared_ptr<const std::string> as_read{};  // where the file has other ends, too; none: as `text`
    bool had_bom = false, crlf = false;
    std::optional<std::string> read_only_reason{};
    std::optional<Digest> digest{};
};
Result<TextDocument> load_text_document(const std::string& path);

// The bytes of a text that was edited with plain line feeds: lines that nobody touched stay as they were
// `as_read`, whatever their ends; new ones end as the file's first line does.
std::string encode_text_for_save(std::string_view as_read, std::string_view edited, bool with_bom, bool crlf);

}  // namespace zelk::app
