#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

// The documents that a task's agent keeps beside the conversation, each a file of its own.
namespace zelk::app {

struct Folio {
    std::string id, title;
    std::string kind;     // "markdown", "html", "table", "chart"…: how it shows
    std::string content;  // as it was written
    uint64_t updated_ms = 0;
    uint32_t version = 1;
};

// "Release notes!" reads release-notes; "folio" where nothing is left.
std::string folio_slug(std::string_view text);

struct SavedFolio : Folio {
    std::optional<Folio> kept{};  // what a person had made of the one before: a folio of its own now
};
// `scope` is the task's id. With the id of one that is there it is changed; else it is a new one, which
// replaces only one of the same title.
Result<SavedFolio> save_folio(std::string_view scope, std::string_view id, std::string_view title,
                              std::string_view kind, std::string_view content);
// What a person made of the version that it names. Where another was written meanwhile, both stay.
Result<Folio> save_edited_folio(std::string_view scope, Folio edited);
std::vector<Folio> list_folios(std::string_view scope);  // the newest first
void delete_folio(std::string_view scope, std::string_view id);
void delete_folios(std::string_view scope);  // with the task
void copy_folios(std::string_view from, std::string_view to);

std::string folio_kind_label(std::string_view kind);
std::string_view folio_ending(std::string_view kind);  // of a file with its content

// A page that a browser can show without the page reaching anything. Its path.
Result<std::string> write_folio_preview(std::string_view scope, const Folio& folio);
std::string folio_preview_page(const Folio& folio);
// The folio as a file of the project, or of Zelk's own folder without one. Its path.
Result<std::string> export_folio(const Folio& folio, const std::string& folder);

}  // namespace zelk::app
