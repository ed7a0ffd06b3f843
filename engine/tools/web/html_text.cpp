/*
 * Turns HTML into Markdown-like text in one forward pass, without building a tree. The loop in
 * read cuts the page into text and tags. Text goes through add_text, which routes it to the title,
 * drops it or cleans it; tags go through take_tag, which deals with titles and hidden elements and
 * leaves the rest to take_visible. Body text and markup are written by add, which remembers
 * whether the last byte was white, so that blanks collapse across tags as well. At the end finish
 * puts the title in front and cuts the result to the limit.
 */
#include "engine/tools/web/html_text.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <utility>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/named_character.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::tools {
namespace {

using std::string, std::string_view;

constexpr string_view kWhite = " \t\n\v\f\r";
// The two extra bytes are "&" and ";". The search for ";" goes no further than this, so a stray
// "&" costs little.
constexpr size_t kLongestReference = kLongestCharacterName + 2;

// "&eacute;" with its ends; what is unknown stands for itself.
string decode_reference(string_view reference) {
    string_view name = reference.substr(1, reference.size() - 2);
    if (!name.starts_with('#')) {
        // A no-break space becomes an ordinary blank.
        const string_view character = name == "nbsp" ? " " : named_character(name);
        return string(character.empty() ? reference : character);
    }
    name.remove_prefix(1);
    const bool hexadecimal = name.starts_with('x') || name.starts_with('X');
    if (hexadecimal) name.remove_prefix(1);
    // Digits that can't be read give 0, which the test below turns away together with a real 0.
    const uint32_t code = read_number<uint32_t>(name, hexadecimal ? 16 : 10).value_or(0);
    string text;
    // Surrogates and codes above 0x10ffff have no valid UTF-8 form, so the reference is left as it
    // was written.
    if (code == 0 || code > 0x10ffff || (code >= 0xd800 && code <= 0xdfff)) return string(reference);
    append_utf8(text, code);
    return text;
}

// Tells the text with its references decoded, and each run of white space as one blank, in as few pieces as
// it can. None follows white space.
template <typename Add>
void read_text(string_view text, bool after_white, const Add& add) {
    // Built at compile time, so a plain byte costs one lookup. The casts matter because a char of
    // a UTF-8 sequence may be negative.
    static constexpr auto kSpecial = [] {
        std::array<bool, 256> special{};
        for (char c : string_view(" \t\n\v\f\r&")) special[static_cast<unsigned char>(c)] = true;
        return special;
    }();
    size_t from = 0;  // what is plain since then waits to be told
    for (size_t at = 0; at < text.size(); ++at) {
        const char c = text[at];
        if (!kSpecial[static_cast<unsigned char>(c)]) {
            after_white = false;
            continue;
        }
        // A single blank is already what should come out, so it stays in the waiting piece and "a
        // b" is told in one go.
        if (c == ' ' && !after_white) {
            after_white = true;
            continue;
        }
        if (c == '&') {
            // If nothing is found, npos + 1 wraps to 0. For "&amp;" the ";" is at 4 and the length
            // is 5.
            const size_t length = text.substr(at, kLongestReference).find(';') + 1;
            if (length != 0) {
                add(text.substr(from, at - from));
                const string character = decode_reference(text.substr(at, length));
                add(character);
                // The result is never empty, since an unknown reference comes back as itself, so
                // back() has a byte to read.
                after_white = is_white_space(character.back());
                from = at + length;
                // The loop adds one again, which lands on the byte after the ";".
                at = from - 1;
            } else {
                after_white = false;
            }
            continue;
        }
        // Reached by white space other than a lone blank. In "a", blank, newline, blank, "b" the
        // first blank stays with "a", the other two are dropped, and "a b" comes out. Pieces may
        // be empty.
        add(text.substr(from, at - from));
        if (!after_white) add(" ");
        after_white = true;
        from = at + 1;
    }
    add(text.substr(std::min(from, text.size())));
}

string plain_text(string_view text) {
    string out;
    // Starting as if after white space drops leading blanks; one at the end may remain.
    read_text(text, true, [&](string_view piece) { out += piece; });
    return out;
}

// Of the text behind a tag's name.
std::optional<string> attribute(string_view tag, string_view wanted) {
    // The hyphen belongs to the name, so data-href isn't taken for href.
    const auto is_name = [](char c) { return is_word_byte(c) || c == '-'; };
    const auto skip_white = [&] { tag.remove_prefix(std::min(tag.find_first_not_of(kWhite), tag.size())); };
    while (!tag.empty()) {
        const string_view name = tag.substr(0, std::ranges::find_if_not(tag, is_name) - tag.begin());
        // At least one byte goes each round, or a stray "/" or quote would hold the loop forever.
        tag.remove_prefix(std::max<size_t>(name.size(), 1));
        if (name.empty()) continue;
        skip_white();
        // A name without a value; what follows is read as the next name.
        if (!tag.starts_with('=')) continue;
        tag.remove_prefix(1);
        skip_white();
        const bool is_quoted = tag.starts_with('"') || tag.starts_with('\'');
        const char quote = is_quoted ? tag[0] : ' ';
        if (is_quoted) tag.remove_prefix(1);
        // Without a closing quote the value runs to the end of the tag.
        const size_t end = std::min(is_quoted ? tag.find(quote) : tag.find_first_of(kWhite), tag.size());
        // Compared only once the value's end is known, so text inside another attribute's quotes,
        // such as title="href=x", is passed over whole.
        if (equal_ignoring_case(name, wanted)) return plain_text(tag.substr(0, end));
        tag.remove_prefix(std::min(end + 1, tag.size()));
    }
    return std::nullopt;
}

// A number for each name of up to twelve letters and digits, in any case.
constexpr uint64_t tag_code(string_view name) {
    // Letters count 1 to 26 and digits 27 to 36, so no character counts as 0. "h1" gives 8 * 37 +
    // 28 = 324. Twelve characters stay below 37^12, which fits in 64 bits.
    uint64_t code = 0;
    // Longer names could overflow; 0 matches none of the cases in the switches.
    if (name.size() > 12) return 0;
    for (char c : name) code = code * 37 + (is_digit(c) ? c - '0' + 27u : (c | 0x20) - 'a' + 1u);
    return code;
}

// Good for one read, which moves the result out. It keeps views into the page, so the page has to
// outlive it.
class HtmlReader {
public:
    HtmlReader(string_view html, size_t limit) : html_(html), limit_(limit) {
        out_.reserve(std::min(limit, html.size() / 2));  // about what is text
    }

    string read() && {
        size_t at = 0;
        while (at < html_.size() && out_.size() < limit_) {
            // With no "<" left this is the page's end, where begins_tag is false. The rest is then
            // added as text and the loop stops.
            const size_t tag = std::min(html_.find('<', at), html_.size());
            if (!begins_tag(tag)) {
                // The "<" itself goes along as text: "1 < 2" is added as "1 <" and " 2".
                add_text(html_.substr(at, tag + 1 - at));
                at = tag + 1;
                continue;
            }
            if (tag > at) add_text(html_.substr(at, tag - at));
            const bool is_comment = html_.substr(tag, 4) == "<!--";
            const size_t end = is_comment ? html_.find("-->", tag + 4) : end_of_tag(tag);
            // A tag that never ends is kept as text, while a comment that never ends is dropped
            // with all that follows.
            if (end == html_.npos && !is_comment) add_text(html_.substr(tag));
            if (end == html_.npos) break;
            at = end + (is_comment ? 3 : 1);
            if (!is_comment) take_tag(trim(html_.substr(tag + 1, end - tag - 1)));
            // Only a script or style that take_tag has just opened sets this. The jump stops at
            // the closing tag, which the next round reads as usual, bringing skip_depth_ back
            // down.
            if (!code_of_.empty()) at = end_of_code(at);
        }
        return finish();
    }

private:
    // "1 < 2" is text, whatever follows.
    bool begins_tag(size_t at) const {
        return at + 1 < html_.size() &&
               (is_letter(html_[at + 1]) || string_view("/!?").contains(html_[at + 1]));
    }

    // A quoted value may hold ">" itself.
    size_t end_of_tag(size_t tag) {
        const size_t first = html_.find('>', tag);
        // After one scan that found no closing quote, later tags end at their first ">". Otherwise
        // each could search to the end of the page again.
        if (first == html_.npos || !quotes_close_) return first;
        size_t doubles = 0, singles = 0;
        for (const char c : html_.substr(tag, first - tag)) doubles += c == '"', singles += c == '\'';
        // Even counts mean the ">" is taken to be outside quotes. In <a title="a > b"> there is
        // one double quote before it, so the slower scan decides.
        if (doubles % 2 == 0 && singles % 2 == 0) return first;
        for (size_t at = tag; (at = html_.find_first_of("\"'>", at)) != html_.npos; ++at) {
            if (html_[at] == '>') return at;
            // Only a quote after "=" opens a value, so the apostrophe in <i don't> is passed over.
            // The "<" of the tag ensures there is a byte to find.
            if (html_[html_.find_last_not_of(kWhite, at - 1)] != '=') continue;
            at = html_.find(html_[at], at + 1);
            if (at == html_.npos) break;
        }
        quotes_close_ = false;  // nor will they further on, and nobody looks again
        return first;
    }

    // A script may hold anything, "i<n" too: only its own end ends it.
    size_t end_of_code(size_t at) {
        // Cleared at once, so one opening tag causes one jump.
        const string_view name = std::exchange(code_of_, {});
        while ((at = html_.find("</", at)) != html_.npos &&
               !equal_ignoring_case(html_.substr(at + 2, name.size()), name))
            ++at;
        // Without an end tag the rest of the page counts as code.
        return std::min(at, html_.size());
    }

    void add(string_view text) {
        // Link text is held back until the link closes, because the brackets go around it trimmed.
        // Inside pre it is written straight out.
        string& into = link_ && pre_depth_ == 0 ? link_text_ : out_;
        // Cuts at a whole character. The inner min keeps the subtraction from wrapping.
        text = utf8_prefix(text, limit_ - std::min(limit_, out_.size()));
        // Has to come before back(), and leaves at_white_ as it was.
        if (text.empty()) return;
        into += text;
        at_white_ = is_white_space(text.back());
    }

    void add_text(string_view text) {
        // Asked before skip_depth_, because a title usually sits in the head, whose text is
        // skipped.
        if (in_title_) {
            read_text(text, title_.empty() || is_white_space(title_.back()),
                      [&](string_view piece) { title_ += piece; });
        } else if (skip_depth_ > 0) {
            return;
        } else if (pre_depth_ == 0) {
            read_text(text, at_white_, [&](string_view piece) { add(piece); });
        } else {
            // Inside pre white space is kept as it is, and only references are decoded.
            for (size_t at; (at = text.find('&')) != text.npos;) {
                const size_t length = text.substr(at, kLongestReference).find(';') + 1;
                add(text.substr(0, at));
                add(length ? decode_reference(text.substr(at, length)) : "&");
                text.remove_prefix(at + std::max<size_t>(length, 1));
            }
            add(text);
        }
    }

    // If nothing else is left, npos + 1 is 0 and the text becomes empty.
    void trim_out(string_view what) { out_.resize(out_.find_last_not_of(what) + 1); }

    // Adds only the newlines that are lacking for a blank line, so a closing tag followed by an
    // opening one leaves a single gap. At the start nothing is added.
    void paragraph() {
        trim_out(" \t");
        if (out_.empty())
            at_white_ = true;
        else if (!out_.ends_with("\n\n"))
            add(out_.ends_with('\n') ? "\n" : "\n\n");
    }

    void line_break() {
        trim_out(" \t");
        if (!out_.empty() && !out_.ends_with('\n')) add("\n");
    }

    void close_cell() {
        if (std::exchange(cell_open_, false)) add(" ");
    }

    void close_link() {
        if (!link_) return;
        // Emptied before the add below, which would otherwise write the finished link into
        // link_text_.
        const string target = *std::exchange(link_, std::nullopt);
        const string_view text = trim(link_text_, kWhite);
        // A link around nothing readable leaves no trace.
        if (text.empty()) return;
        add("[" + string(text) + "](" + target + ")");
    }

    // Stops at 0, so a stray closing tag can't wrap the count.
    void change(size_t& depth, bool opens) { depth = opens ? depth + 1 : depth - std::min<size_t>(depth, 1); }

    void take_tag(string_view tag) {
        if (tag.empty() || tag[0] == '!' || tag[0] == '?') return;
        const bool closes = tag[0] == '/', closes_itself = tag.ends_with('/');
        if (closes) tag = trim(tag.substr(1));
        const auto is_part = [](char c) { return is_letter_or_digit(c); };
        const string_view name = tag.substr(0, std::ranges::find_if_not(tag, is_part) - tag.begin());
        const string_view rest = tag.substr(name.size());
        const uint64_t code = tag_code(name);
        switch (code) {
            case tag_code("title"):
                if (closes) in_title_ = false;
                // Only while no title has been read, so a second one isn't joined to the first.
                if (!closes && !closes_itself && title_.empty()) in_title_ = true;
                return;
            case tag_code("script"):
            case tag_code("style"):
                // A view into the page. Falling through counts the element as hidden too, which
                // its end tag undoes.
                if (!closes && !closes_itself) code_of_ = name;
                [[fallthrough]];
            case tag_code("head"):
            case tag_code("noscript"):
            case tag_code("template"):
            case tag_code("svg"):
            case tag_code("canvas"):
                // A count and not a flag, since these elements nest. One that closes itself has no
                // end tag to come and changes nothing.
                if (closes || !closes_itself) change(skip_depth_, !closes);
                return;
            default:
                if (skip_depth_ == 0) take_visible(code, name, rest, !closes);
        }
    }

    void take_visible(uint64_t code, string_view name, string_view rest, bool opens) {
        switch (code) {
            case tag_code("h1"):
            case tag_code("h2"):
            case tag_code("h3"):
            case tag_code("h4"):
            case tag_code("h5"):
            case tag_code("h6"):
                paragraph();
                // The digit in the name gives the number of marks: "h2" writes "## ".
                if (opens) add(string(static_cast<size_t>(name[1] - '0'), '#') + " ");
                return;
            case tag_code("p"):
            case tag_code("div"):
            case tag_code("section"):
            case tag_code("article"):
            case tag_code("main"):
            case tag_code("header"):
            case tag_code("footer"):
            case tag_code("blockquote"):
            case tag_code("ul"):
            case tag_code("ol"): return paragraph();
            case tag_code("br"): return line_break();
            case tag_code("li"):
                paragraph();
                if (opens) add("- ");
                return;
            case tag_code("a"):
                if (!opens) return close_link();
                // A link inside an open link is ignored and the first target stays.
                if (link_) return;
                // Without href this stays empty, and the text goes out as plain words.
                link_ = attribute(rest, "href");
                link_text_.clear();
                return;
            case tag_code("code"):
                // Written for both the opening and the closing tag, but not inside pre, where a
                // fence already marks the code.
                if (pre_depth_ == 0) add("`");
                return;
            case tag_code("pre"):
                if (opens) {
                    paragraph();
                    add("```\n");
                    ++pre_depth_;
                } else {
                    change(pre_depth_, false);
                    // Trailing white space goes, so the closing fence follows the code on the very
                    // next line.
                    trim_out(kWhite);
                    at_white_ = true;
                    add("\n```");
                    paragraph();
                }
                return;
            case tag_code("tr"):
                if (!opens) {
                    // Closes a cell whose own end tag was left out; after a proper one this does
                    // nothing.
                    close_cell();
                    add("|");
                }
                return paragraph();
            case tag_code("th"):
            case tag_code("td"):
                if (!opens) return close_cell();
                add("| ");
                cell_open_ = true;
                return;
            case tag_code("img"):
                if (auto words = opens ? attribute(rest, "alt") : std::nullopt) add_text(*words);
                return;
            default: return;
        }
    }

    string finish() {
        trim_out(kWhite);
        const string_view title = trim(title_, kWhite);
        // With a title the text gets no newline at its end; without one it gets exactly one,
        // unless it is empty.
        if (!title.empty())
            out_.insert(0, "# " + string(title) + (out_.empty() ? "" : "\n\n"));
        else if (!out_.empty())
            out_ += '\n';
        // The title, or the last newline, is put in after add has done its counting, so the limit
        // is applied once more.
        out_.resize(utf8_prefix(out_, limit_).size());
        return std::move(out_);
    }

    string_view html_;
    size_t limit_;
    string_view code_of_;  // the name of an element that was just opened and holds no markup
    string out_, title_, link_text_;
    std::optional<string> link_;  // where the open one leads
    // How many hidden elements, and how many pre elements, are open around the current place.
    size_t skip_depth_ = 0, pre_depth_ = 0;
    bool in_title_ = false, cell_open_ = false, quotes_close_ = true;
    bool at_white_ = true;  // the last byte that was added, and the start
};

}  // namespace

string html_to_text(string_view html, size_t limit) { return HtmlReader(html, limit).read(); }

}  // namespace zelk::tools
