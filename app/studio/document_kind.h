#pragma once
#include <cstdint>
#include <optional>
#include <string>

namespace zelk::app {

enum class DocumentKind : uint8_t {
    sheet,   // comma- or tab-separated tables
    data,    // databases, lists of JSON objects, workbooks: tables that are only read
    board,   // whiteboards
    doc,     // Markdown
    design,  // SVG and HTML
    model,   // 3D models
};

// By the file's name; two endings say too little, so the first bytes decide. None: no document of ours.
std::optional<DocumentKind> document_kind(const std::string& path);

}  // namespace zelk::app
