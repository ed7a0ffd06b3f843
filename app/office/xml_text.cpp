/*
 * Finds tags, elements and attributes by searching the text, without building a tree: an element
 * ends at the first end tag of its name. The free functions work on text wholly in memory.
 * XmlReader does the same for an archive member that arrives in pieces: next() gives a tag, and
 * element(), called after it, the element this tag opens. Both return views into a buffer that
 * later reads move or replace, so use or copy them before the next call.
 */
#include "app/office/xml_text.h"

#include <algorithm>
#include <cstring>

#include "base/text/ascii.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kPiece = 64 << 10, kLongestElement = 16 << 20;

// Keeps a name from matching the start of a longer one: w:t must not find w:tab.
bool ends_name(std::string_view rest) {
    return !rest.empty() && std::string_view("\t\n\r />").contains(rest[0]);
}

std::string_view name_of(std::string_view start_tag) {
    return start_tag.substr(1, start_tag.find_first_of("\t\n\r />", 1) - 1);
}

std::string end_tag(std::string_view name) { return std::string("</").append(name).append(">"); }

// Calls `found` with each element of that name.
template <typename Found>
void each_element(std::string_view xml, std::string_view tag, Found found) {
    const std::string begin = std::string("<").append(tag), end = end_tag(tag);
    for (size_t at = 0; (at = xml.find(begin, at)) != std::string_view::npos;) {
        if (!ends_name(xml.substr(at + begin.size()))) {  // a longer one
            at += begin.size();
            continue;
        }
        const XmlTag start = next_xml_tag(xml, at);
        if (!start) return;
        at += start.text.size();
        if (start.is_empty()) {
            found(XmlElement{start.text, {}});
            continue;
        }
        const size_t close = xml.find(end, at);
        if (close == std::string_view::npos) return;
        found(XmlElement{start.text, xml.substr(at, close - at)});
        at = close + end.size();
    }
}

// The character of "#65" or "#x41"; none for what names none.
std::string numbered_character(std::string_view number) {
    number.remove_prefix(1);
    const bool hexadecimal = number.starts_with('x') || number.starts_with('X');
    if (hexadecimal) number.remove_prefix(1);
    if (number.starts_with('+')) number.remove_prefix(1);
    const auto code = read_number<uint32_t>(number, hexadecimal ? 16 : 10);
    std::string character;
    // Surrogates and numbers past the end of Unicode give an empty string, so the reference
    // vanishes from the text.
    if (code && *code <= 0x10ffff && (*code < 0xd800 || *code > 0xdfff)) append_utf8(character, *code);
    return character;
}

}  // namespace

bool XmlTag::starts(std::string_view name) const {
    return text.size() > name.size() && text.substr(1).starts_with(name) &&
           ends_name(text.substr(name.size() + 1));
}

bool XmlTag::ends(std::string_view name) const {
    // The exact length, name plus three, leaves no room for a longer name and makes sure that
    // text[1] exists.
    return text.size() == name.size() + 3 && text[1] == '/' && text.substr(2).starts_with(name);
}

XmlTag next_xml_tag(std::string_view xml, size_t from) {
    const size_t begin = xml.find('<', from);
    if (begin == std::string_view::npos) return {};
    const size_t end = xml.find('>', begin);
    if (end == std::string_view::npos) return {};
    return {xml.substr(begin, end + 1 - begin)};
}

std::vector<XmlElement> find_xml_elements(std::string_view xml, std::string_view tag) {
    std::vector<XmlElement> all;
    each_element(xml, tag, [&](const XmlElement& element) { all.push_back(element); });
    return all;
}

std::string collect_element_text(std::string_view xml, std::string_view tag) {
    std::string text;
    each_element(xml, tag, [&](const XmlElement& element) { text += decode_xml_entities(element.inner); });
    return text;
}

std::string_view raw_xml_attribute(std::string_view start_tag, std::string_view name) {
    for (size_t at = 0; (at = start_tag.find(name, at)) != std::string_view::npos; at += name.size()) {
        const std::string_view rest = start_tag.substr(at + name.size());
        // The name must follow white space and be followed directly by = and a quote, so val isn't
        // found inside w:val.
        if (!at || !is_white_space(static_cast<unsigned char>(start_tag[at - 1])) || rest.size() < 2 ||
            rest[0] != '=' || (rest[1] != '"' && rest[1] != '\''))
            continue;
        const size_t end = rest.find(rest[1], 2);
        if (end != std::string_view::npos) return rest.substr(2, end - 2);
    }
    return {};
}

std::optional<std::string> xml_attribute(std::string_view start_tag, std::string_view name) {
    const std::string_view value = raw_xml_attribute(start_tag, name);
    // A null pointer means no such attribute; one that is there but empty has a view of no length
    // into the tag.
    if (!value.data()) return std::nullopt;
    return decode_xml_entities(value);
}

std::string decode_xml_entities(std::string_view text) {
    std::string plain;
    while (!text.empty()) {
        const size_t begin = text.find('&');
        const size_t end = begin == std::string_view::npos ? begin : text.find(';', begin);
        if (end == std::string_view::npos) break;
        plain += text.substr(0, begin);
        const std::string_view name = text.substr(begin + 1, end - begin - 1);
        if (name == "lt")
            plain += '<';
        else if (name == "gt")
            plain += '>';
        else if (name == "amp")
            plain += '&';
        else if (name == "quot")
            plain += '"';
        else if (name == "apos")
            plain += '\'';
        else if (name.starts_with('#'))
            plain += numbered_character(name);
        else
            plain += text.substr(begin, end + 1 - begin);
        // Decoded text isn't looked at again, so an escaped ampersand followed by lt; doesn't turn
        // into a bracket.
        text.remove_prefix(end + 1);
    }
    plain += text;
    return is_utf8(plain) ? plain : to_valid_utf8(plain);
}

Result<XmlTag> XmlReader::next() {
    for (;;) {
        tag_ = next_;
        const size_t begin = at_hand().find('<');
        if (begin != std::string_view::npos) {
            // next_ must not lie before tag_, because more() subtracts tag_ from it.
            next_ = tag_ += begin;
            break;
        }
        next_ = tag_ = end_;
        const bool goes_on = TRY(more());
        if (!goes_on) return XmlTag();
    }
    const size_t end = TRY(find(">", 1));
    // A tag cut off by the end of the member counts as the end, not as an error.
    if (end == std::string_view::npos) {
        next_ = tag_ = end_;
        return XmlTag();
    }
    tag_size_ = end + 1;
    next_ = tag_ + tag_size_;
    const std::string_view tag = at_hand().substr(0, tag_size_);
    if (!has_root_ && tag[1] != '?' && tag[1] != '!') {
        has_root_ = true;
        const std::string_view name = name_of(tag);
        // The root's prefix with its colon: w:document gives w:. Without a colon npos + 1 is 0 and
        // the prefix is empty.
        space_ = name.substr(0, name.find(':') + 1);
    }
    return XmlTag{tag};
}

Result<XmlElement> XmlReader::element() {
    if (XmlTag{at_hand().substr(0, tag_size_)}.is_empty())
        return XmlElement{at_hand().substr(0, tag_size_), {}};
    // A copy, since find() may read more and move the bytes the name lies in.
    const std::string close = end_tag(name_of(at_hand().substr(0, tag_size_)));
    const size_t end = TRY(find(close, tag_size_));
    // Without an end tag the caller gets an empty element, and the following next() reports the
    // end.
    if (end == std::string_view::npos) {
        next_ = end_;
        return XmlElement();
    }
    next_ = tag_ + end + close.size();
    return XmlElement{at_hand().substr(0, tag_size_), at_hand().substr(tag_size_, end - tag_size_)};
}

Result<size_t> XmlReader::find(std::string_view text, size_t from) {
    for (;;) {
        const size_t at = at_hand().find(text, from);
        if (at != std::string_view::npos) return at;
        // The text may be split between two pieces, so the search steps back by its length less
        // one: with 100 bytes at hand and 6 sought, it goes on from 95. Offsets count from tag_,
        // so they hold even if more() moves the buffer.
        from = std::max(from, at_hand().size() - std::min(at_hand().size(), text.size() - 1));
        const bool goes_on = TRY(more());
        if (!goes_on) return std::string_view::npos;
    }
}

Result<bool> XmlReader::more() {
    if (ended_) return false;
    if (room_ - end_ < kPiece) {
        // What was read before the tag at hand makes room; a long element gets more of it.
        const size_t held = end_ - tag_, wanted = std::max(4 * kPiece, 2 * held);
        if (held > kLongestElement) return fail("FileTooBig");
        // Either way at least two pieces are free afterwards, enough for a whole read. With
        // 100,000 bytes held a buffer of 262,144 is kept; with 200,000 it grows to 400,000.
        if (wanted > room_) {
            auto larger = std::make_unique_for_overwrite<char[]>(wanted);
            if (held) std::memcpy(larger.get(), buffer_.get() + tag_, held);
            buffer_ = std::move(larger);
            room_ = wanted;
        } else {
            std::memmove(buffer_.get(), buffer_.get() + tag_, held);
        }
        // Rebased while tag_ still has its old value.
        next_ -= tag_;
        end_ = held;
        tag_ = 0;
    }
    const size_t got = TRY(member_->read(buffer_.get() + end_, kPiece));
    // A read of nothing marks the end, and after it the member isn't read again.
    ended_ = !got;
    end_ += got;
    return got > 0;
}

}  // namespace zelk::app
