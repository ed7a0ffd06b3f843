#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/office/zip_archive.h"

// XML as office programs write it: tags are looked for in the text, and no tree is built. An element ends at
// the first end tag of its name.
namespace zelk::app {

struct XmlElement {
    std::string_view start_tag;  // "<c r="A1">"
    std::string_view inner;      // empty where the tag closes itself
};

std::vector<XmlElement> find_xml_elements(std::string_view xml, std::string_view tag);
// What all elements of that name say, behind each other.
std::string collect_element_text(std::string_view xml, std::string_view tag);
std::optional<std::string> xml_attribute(std::string_view start_tag, std::string_view name);
std::string_view raw_xml_attribute(std::string_view start_tag, std::string_view name);  // as it is written
std::string decode_xml_entities(std::string_view text);                                 // valid UTF-8

// One tag, from "<" to ">".
struct XmlTag {
    std::string_view text;

    bool starts(std::string_view name) const;  // "<w:p>", "<w:p …>" and "<w:p/>"
    bool ends(std::string_view name) const;    // "</w:p>"
    bool is_empty() const { return text.ends_with("/>"); }
    explicit operator bool() const { return !text.empty(); }
};

XmlTag next_xml_tag(std::string_view xml, size_t from = 0);  // none: there is no whole one

// The XML of an archive's member, of which no more is in memory than the element at hand. What it answers
// holds until the next call.
class XmlReader {
public:
    explicit XmlReader(std::unique_ptr<ZipArchive::Member> member) : member_(std::move(member)) {}

    Result<XmlTag> next();         // none at the end
    Result<XmlElement> element();  // of the start tag that came last; no tag when it never ends

    // What stands before the names of the outermost element and its kin, "x:"; mostly nothing.
    const std::string& space() const { return space_; }

private:
    Result<size_t> find(std::string_view text, size_t from);  // counted from the tag at hand
    Result<bool> more();
    std::string_view at_hand() const { return {buffer_.get() + tag_, end_ - tag_}; }

    std::unique_ptr<ZipArchive::Member> member_;
    std::unique_ptr<char[]> buffer_;
    size_t room_ = 0, end_ = 0;      // of the buffer, and what it holds
    size_t tag_ = 0, tag_size_ = 0;  // the one that came last
    size_t next_ = 0;                // where the next one is looked for
    bool ended_ = false, has_root_ = false;
    std::string space_;
};

}  // namespace zelk::app
