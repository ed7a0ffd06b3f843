/*
 * Turns the XML inside Word and slide archives into plain text: blocks for a document, titled
 * lines for a slide. Both loaders pull tags from an XmlReader and stop at those that open a row or
 * a paragraph; they then take the whole element, which also moves the reader past it, and flatten
 * it with plain_text. A running count of text bytes limits what a file may take up in memory.
 * Errors end a Word load, while a deck drops a damaged slide and goes on.
 */
#include <algorithm>

#include "app/office/readers.h"
#include "app/office/xml_text.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/number.h"

namespace zelk::app {
namespace {

constexpr size_t kMostBlocks = 1'000'000, kMostText = 64 << 20;

// What a paragraph or a cell says: tabs, breaks and the ends of its paragraphs part words. `space` is "w:" in
// Word files, "a:" in slides.
std::string plain_text(std::string_view xml, const std::string& space) {
    const std::string text_tag = space + "t", paragraph = space + "p", properties = space + "pPr";
    const std::string blanks[] = {space + "tab", space + "br", space + "cr"};
    std::string text;
    size_t at = 0;
    while (const XmlTag tag = next_xml_tag(xml, at)) {
        at = static_cast<size_t>(tag.text.end() - xml.begin());
        // Takes everything up to the end tag and leaves `at` on that tag. Without one, `end` is
        // npos: the rest of the text is taken and the loop finishes.
        auto inner = [&](std::string_view name) {
            const size_t end = xml.find(std::string("</").append(name).append(">"), at);
            const std::string_view all = xml.substr(at, end - at);
            at = std::min(end, xml.size());
            return all;
        };
        // An empty tag has no end tag of its own, so inner() would run on to that of a later
        // element and swallow what lies between.
        if (tag.starts(text_tag) && !tag.is_empty())
            text += decode_xml_entities(inner(text_tag));
        else if (tag.starts(properties) && !tag.is_empty())
            inner(properties);  // its tabs are stops on the ruler
        else if (tag.ends(paragraph) ||
                 std::ranges::any_of(blanks, [&](const std::string& name) { return tag.starts(name); }))
            text += ' ';
    }
    return std::string(trim_white_space(text));
}

DocBlock read_paragraph(std::string_view xml) {
    DocBlock block;
    block.text = plain_text(xml, "w:");
    const std::vector<XmlElement> styles = find_xml_elements(xml, "w:pStyle");
    const std::string style =
        styles.empty() ? "" : lower_ascii(xml_attribute(styles[0].start_tag, "w:val").value_or(""));
    // Order matters: heading1 and heading2 are taken out first, so the prefix test gives level 3
    // to the deeper ones, such as heading4.
    if (style.contains("title") || is_one_of(style, {"heading1", "heading 1"}))
        block.level = 1;
    else if (is_one_of(style, {"heading2", "heading 2"}))
        block.level = 2;
    else if (style.starts_with("heading"))
        block.level = 3;
    // A numbered heading stays a heading, since the level is looked at before the list marks.
    if (block.level)
        block.kind = DocBlock::heading;
    else if (xml.contains("<w:numPr") || style.contains("list"))
        block.kind = DocBlock::list_item;
    return block;
}

}  // namespace

Result<WordDocument> load_word_document(ZipArchive archive) {
    auto damaged = [](const Error& error) {
        return error == "ZipDamaged" || error == "FileNotFound"
                   ? Error{"ZipDamaged", translate("Could not read word/document.xml")}
                   : error;
    };
    auto member = archive.open("word/document.xml");
    if (!member) return std::unexpected(damaged(member.error()));
    XmlReader xml(std::move(*member));
    WordDocument document;
    // It points into document.blocks, whose items may move when it grows. Paragraphs aren't added
    // while it is set, and a new table sets it anew, so it stays valid.
    DocBlock* table = nullptr;  // in which the reader is
    size_t texts = 0;
    for (;;) {
        const Result<XmlTag> tag = xml.next();
        if (!tag) return std::unexpected(damaged(tag.error()));
        if (!*tag) return document;
        const bool is_row = table && tag->starts("w:tr");
        if (tag->starts("w:tbl")) {
            table = &document.blocks.emplace_back();
            table->kind = DocBlock::table;
        } else if (table && tag->ends("w:tbl")) {
            // An open table is the last block, so pop_back() removes just this one.
            if (table->rows.empty()) document.blocks.pop_back();
            table = nullptr;
        } else if (is_row || (!table && tag->starts("w:p")) || tag->starts("mc:Fallback")) {
            // Worked out before element(), which may move the reader's buffer and leave `tag`
            // pointing at old bytes.
            const bool is_twin =
                tag->starts("mc:Fallback");  // says for older programs what stood just before
            const Result<XmlElement> element = xml.element();
            if (!element) return std::unexpected(damaged(element.error()));
            if (is_twin) continue;
            if (is_row) {
                std::vector<std::string> cells;
                for (const XmlElement& cell : find_xml_elements(element->inner, "w:tc")) {
                    cells.push_back(plain_text(cell.inner, "w:"));
                    // The size of the string itself counts too, so that masses of empty cells also
                    // reach the limit.
                    texts += cells.back().size() + sizeof(std::string);
                }
                if (!cells.empty()) table->rows.push_back(std::move(cells));
            } else if (DocBlock block = read_paragraph(element->inner); !block.text.empty()) {
                texts += block.text.size();
                document.blocks.push_back(std::move(block));
            }
            if (document.blocks.size() > kMostBlocks || texts > kMostText) return fail("FileTooBig");
        }
    }
}

// Sorts by number, not by letters: ppt/slides/slide10.xml gives 10 and so comes after slide2.xml.
// A name without a readable number gets the largest key and goes last.
uint64_t slide_number_key(std::string_view member) {
    member = member.substr(member.rfind('/') + 1);
    while (member.starts_with("slide")) member.remove_prefix(5);
    while (member.ends_with(".xml")) member.remove_suffix(4);
    if (member.starts_with('+')) member.remove_prefix(1);
    return read_number<uint64_t>(member).value_or(UINT64_MAX);
}

Result<SlideDeck> load_slide_deck(ZipArchive archive) {
    std::vector<const ZipEntry*> members;
    for (const ZipEntry& entry : archive.entries())
        if (entry.name.size() >= 16 && entry.name.starts_with("ppt/slides/slide") &&
            entry.name.ends_with(".xml"))
            members.push_back(&entry);
    std::ranges::stable_sort(members, {},
                             [](const ZipEntry* entry) { return slide_number_key(entry->name); });

    size_t texts = 0;
    // `number` counts from 1 in sorted order and need not match the file's name: slide3.xml and
    // slide7.xml alone become 1 and 2. `texts` lies outside, so the limit holds for the deck as a
    // whole.
    auto read_slide = [&](size_t number) -> Result<Slide> {
        XmlReader xml(TRY(archive.open(*members[number - 1])));
        std::vector<std::string> lines;
        for (;;) {
            const XmlTag tag = TRY(xml.next());
            if (!tag) break;
            if (!tag.starts("a:p")) continue;
            const XmlElement paragraph = TRY(xml.element());
            std::string text = plain_text(paragraph.inner, "a:");
            texts += text.size() + sizeof text;
            if (texts > kMostText) return fail("FileTooBig");
            if (!text.empty()) lines.push_back(std::move(text));
        }
        Slide slide;
        slide.number = number;
        if (lines.empty()) {
            slide.title = "Slide " + std::to_string(number);
        } else {
            slide.title = std::move(lines.front());
            lines.erase(lines.begin());
            slide.lines = std::move(lines);
        }
        return slide;
    };
    SlideDeck deck;
    for (size_t number = 1; number <= members.size(); ++number) {
        Result<Slide> slide = read_slide(number);
        // A dropped slide leaves a gap: with the second of three damaged, the deck holds numbers 1
        // and 3.
        if (slide)
            deck.slides.push_back(std::move(*slide));
        else if (slide.error() != "ZipDamaged" && slide.error() != "FileNotFound")
            return std::unexpected(slide.error());
    }
    if (deck.slides.empty()) return fail("ZipDamaged", translate("No readable slides found in .pptx"));
    return deck;
}

}  // namespace zelk::app
