/*
 * Turns Markdown into a tree of blocks whose words carry style ranges counted in bytes.
 * read_markdown first rewrites the text where notes, terms, formula signs or stars beside words
 * need it, then lets md4c send its events to a Reader. The Reader keeps one stack of open blocks
 * and one of open spans, and gathers text in a single buffer that moves into a block when that
 * block ends or another begins. Signs added by the rewriting are taken out again as words are
 * appended. Text events point into the rewritten copy, and the Reader looks back from there at the
 * characters before them.
 */
#include "app/markdown/document.h"

#include <md4c.h>

#include <algorithm>
#include <functional>
#include <optional>
#include <unordered_set>
#include <utility>

#include "app/markdown/notes_and_terms.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/code_language.h"
#include "base/text/cut.h"
#include "base/text/formula.h"
#include "base/text/named_character.h"
#include "base/text/number.h"
#include "base/text/punctuation.h"
#include "base/text/replace_all.h"
#include "base/text/script.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

using Block = MarkdownBlock;

// Quotes in quotes, lists in lists, marks in marks. Views, layout and destructors follow a document down, and
// nobody reads deeper: what lies below stands there as text, with its own marks before it.
constexpr size_t kMostNested = 32;

// Of a table. Nobody reads more side by side, and each of its cells is laid out with its row.
constexpr size_t kMostColumns = 100;

// All addresses of a document together. One that was defined once may stand behind a thousand short names.
constexpr size_t kMostAddressBytes = 8 << 20;

struct AlertMarker {
    std::string_view marker, name;
};
// read_alert compares the markers without regard to case and gives the name to the block.
constexpr AlertMarker kAlertMarkers[] = {{"[!NOTE]", "note"},
                                         {"[!TIP]", "tip"},
                                         {"[!IMPORTANT]", "important"},
                                         {"[!WARNING]", "warning"},
                                         {"[!CAUTION]", "caution"}};

// The parser takes any two dollar signs for a formula's, and knows no other signs of one. Characters that no
// text has say what they were, for code and for what turns out to be none.
struct Disguise {
    // What the parser sees, what stood in the text, and what that means outside code, where a
    // backslash before a bracket is just the bracket.
    std::string_view shown, written, plain;
};
// disguise unpacks these five by position, so their order is fixed. The dollar signs stand on the
// outside and the mark within: the parser eats the dollars and leaves the mark at the edge of the
// formula.
constexpr Disguise kDisguises[] = {{"$$\ufdd4", "\\[", "["},
                                   {"\ufdd5$$", "\\]", "]"},
                                   {"$\ufdd6", "\\(", "("},
                                   {"\ufdd7$", "\\)", ")"},
                                   {"\ufdd3", "$", "$"}};  // as in "$5 and $10" and "$HOME/$USER"
constexpr std::string_view kDisguised = "\xef\xb7";        // how all of them begin, and some letters

// Empty where there is nothing to disguise.
std::string disguise(std::string_view text) {
    const auto& [square, square_end, round, round_end, dollar] = kDisguises;
    std::string marked;
    size_t done = 0;
    // Copies what lies between the last replacement and this one. Formulas already in dollar signs
    // need no call and go over untouched with the next piece.
    const auto put = [&](size_t at, std::string_view sign, size_t size) {
        marked.append(text.substr(done, at - done)).append(sign);
        done = at + size;
    };
    for (size_t at = 0; at < text.size();) {
        const bool is_dollar = text[at] == '$';
        if (!is_dollar && text[at] != '\\') {
            ++at;
            continue;
        }
        const auto formula = formula_at(text, at);
        if (!formula) {
            // A lone dollar sign is hidden, or two prices would enclose a formula. A backslash is
            // skipped together with the character it escapes, so the dollar in "\$5" is not looked
            // at by itself.
            if (is_dollar) put(at, dollar.shown, 1);
            at += is_dollar ? 1 : 2;
            continue;
        }
        if (!is_dollar) {
            // The closing sign has two bytes. Dollar signs before it are hidden too, or the parser
            // could end the formula at one of them. When none is left, find gives npos, which is
            // past end and stops the loop.
            const size_t end = formula->end - 2;
            put(at, (formula->apart ? square : round).shown, 2);
            while ((at = text.find('$', at)) < end) put(at++, dollar.shown, 1);
            put(end, (formula->apart ? square_end : round_end).shown, 2);
        }
        at = formula->end;
    }
    // put adds at least a sign, so an empty result means that nothing was replaced.
    return marked.empty() ? marked : marked.append(text.substr(done));
}

std::string undisguise(std::string text, std::string_view Disguise::* as) {
    if (!text.contains(kDisguised)) return text;
    for (const Disguise& sign : kDisguises) replace_all(text, sign.shown, sign.*as);
    return text;
}

std::string decode(const MD_ATTRIBUTE& attribute) {
    std::string out;
    // md4c's offsets have one entry more than there are pieces, equal to the size. It ends the
    // loop, and makes i + 1 valid for the last piece.
    for (int i = 0; attribute.text && attribute.substr_offsets[i] < attribute.size; ++i) {
        std::string_view part(attribute.text + attribute.substr_offsets[i],
                              attribute.substr_offsets[i + 1] - attribute.substr_offsets[i]);
        // An entity comes with its signs, as in "&amp;", and is looked up without them. One that
        // isn't known stays as it was written.
        const std::string known = attribute.substr_types[i] == MD_TEXT_ENTITY
                                      ? character_reference(part.substr(1, part.size() - 2))
                                      : std::string();
        out += known.empty() ? part : known;
    }
    return undisguise(std::move(out), &Disguise::plain);
}

// "<br>", without which the words on both sides would be one.
bool is_line_break(std::string_view tag) {
    // Blanks and slashes may fill the space up to the last character: in "<br />" the first other
    // one is at 5, and 5 + 1 is the size. A tag with attributes fails here, and is_html then has
    // it dropped.
    return equal_ignoring_case(tag.substr(0, 3), "<br") && tag.find_first_not_of(" /", 3) + 1 == tag.size();
}

// Or a comment. What else stands in angle brackets is text: "vector<int>", "<your-token>".
bool is_html(std::string_view tag) {
    constexpr std::string_view kElements =
        "a abbr address area article aside audio b base bdi bdo big blockquote body br button canvas caption "
        "center cite code col colgroup data datalist dd del details dfn dialog div dl dt em embed fieldset "
        "figcaption figure font footer form h1 h2 h3 h4 h5 h6 head header hgroup hr html i iframe img input "
        "ins kbd label legend li link main map mark menu meta meter nav noscript object ol optgroup option "
        "output p param picture pre progress q rp rt ruby s samp script section select slot small source "
        "span strike strong style sub summary sup svg table tbody td template textarea tfoot th thead time "
        "title tr track tt u ul var video wbr";
    const size_t begin = tag.starts_with("</") ? 2 : 1;
    // Comments have no letter after the bracket, and a piece without a bracket can be the rest of
    // HTML that began earlier. Both count as HTML and stay hidden.
    if (!tag.starts_with('<') || tag.size() <= begin || !is_letter(tag[begin])) return true;
    // The name runs up to a blank, a slash or the closing bracket: "</div>" gives "div", which is
    // listed, and "<int>" gives "int", which is not.
    return has_word(kElements, tag.substr(begin, tag.find_first_of(" \t\n/>", begin) - begin), true);
}

// The parser wants a word to end where emphasis does, and takes "**注意：**请" for signs: this one, which
// nobody writes, ends words in its eyes.
constexpr std::string_view kWordEnd = "\U00010af6";

// Empty where no word needs one.
std::string with_word_ends(std::string_view text) {
    std::string marked;
    size_t done = 0;
    const auto mark = [&](size_t at) {
        marked.append(text.substr(done, at - done)).append(kWordEnd);
        done = at;
    };
    // Goes from one run of stars to the next. A run at either end of the text needs no mark, since
    // the parser takes the edge for white space.
    for (size_t at = text.find('*'), end; at != text.npos; at = text.find('*', end)) {
        end = std::min(text.find_first_not_of('*', at), text.size());
        if (at == 0 || end == text.size()) continue;
        // Steps back over UTF-8 continuation bytes to the first byte of the character before the
        // stars.
        size_t before = at - 1;
        while (before > 0 && (text[before] & 0xc0) == 0x80) --before;
        const char32_t left = utf8_step(text, before).character, right = utf8_step(text, end).character;
        // The mark goes to the side where the word runs on: after the stars if the word ended
        // before them, before the stars if it is the other way round. Stars in code get marks too,
        // which append removes.
        if (runs_on(left) && ends_word(right)) mark(at);
        if (ends_word(left) && runs_on(right)) mark(end);
    }
    return marked.empty() ? marked : marked.append(text.substr(done));
}

// Where the next web address begins. Looks at no text twice: a document may be one long list of them.
size_t find_address(std::string_view text) {
    size_t at = text.find("http");
    while (at != text.npos && !text.substr(at + 4).starts_with("://") &&
           !text.substr(at + 4).starts_with("s://"))
        at = text.find("http", at + 4);
    return at;
}

// The end of the address that begins here: before white space, quotes and brackets, without a last stop.
size_t address_size(std::string_view text) {
    static constexpr std::string_view kEnds[] = {" ", "\t", "\r", "\n", "\"",     "'",      ")",
                                                 "<", ">",  "]",  "`",  "\u00a0", "\u3000", "\u2028"};
    const auto ends = [&](size_t at) {
        return std::ranges::any_of(kEnds, [&](auto end) { return text.substr(at).starts_with(end); });
    };
    size_t size = 0;
    while (size < text.size() && !ends(size)) ++size;
    text = text.substr(0, size);
    while (!text.empty() && std::string_view(",.:;").contains(text.back())) text.remove_suffix(1);
    return text.size();
}

// Takes the parser's events and puts the tree together.
class Reader {
public:
    std::vector<Block> blocks;
    std::string_view source;
    bool as_typed = false;
    std::vector<std::string> notes;                // the names of footnotes that there are
    // Holds views of the strings in notes, which must not change once this is filled.
    std::unordered_set<std::string_view> is_note;  // the same
    bool has_terms = false;
    bool has_word_ends = false;

    void enter(MD_BLOCKTYPE type, void* detail) {
        // Spans don't reach across blocks: what one block left open must not style the words of
        // the next.
        end_spans();
        switch (type) {
            case MD_BLOCK_QUOTE: open({.kind = Block::quote}, ">"); break;
            case MD_BLOCK_UL: open_list(-1); break;
            case MD_BLOCK_OL:
                // CommonMark allows a list number nine digits at most, so it fits an int and can't
                // be mistaken for the -1 of a list without numbers.
                open_list(static_cast<int>(static_cast<MD_BLOCK_OL_DETAIL*>(detail)->start));
                break;
            case MD_BLOCK_LI: item(*static_cast<MD_BLOCK_LI_DETAIL*>(detail)); break;
            case MD_BLOCK_HR: add({.kind = Block::rule}); break;
            case MD_BLOCK_H:
                // Earlier words are flushed while heading_ still has its old value. In the same
                // way, leave flushes the title before it sets heading_ back to 0.
                flush();
                heading_ = static_cast<int>(static_cast<MD_BLOCK_H_DETAIL*>(detail)->level);
                break;
            case MD_BLOCK_CODE:
                // Must come before in_code_ is set, because flush does nothing within code.
                finish();
                in_code_ = true;
                language_ = decode(static_cast<MD_BLOCK_CODE_DETAIL*>(detail)->lang);
                break;
            case MD_BLOCK_HTML: in_html_ = true; break;
            case MD_BLOCK_TABLE:
                // A table goes past open and its limit, since its cells need rows to go into. It
                // holds no further blocks, so it stays on top of open_ until it is closed.
                finish();
                open_.push_back({.kind = Block::table});
                break;
            case MD_BLOCK_TR: open_.back().rows.emplace_back(); break;
            case MD_BLOCK_P: flush(); break;
            default: break;
        }
    }

    void leave(MD_BLOCKTYPE type) {
        end_spans();
        switch (type) {
            case MD_BLOCK_UL:
            // Blocks end in reverse order, so those that lie too deep end first, and deeper_ is
            // counted down before close takes anything from open_. Deep lists have an entry in
            // numbers_ as well, so the pop belongs to both cases.
            case MD_BLOCK_OL: numbers_.pop_back(); [[fallthrough]];
            case MD_BLOCK_QUOTE:
            case MD_BLOCK_LI:
                finish();
                if (deeper_ > 0)
                    --deeper_;
                else
                    close();
                break;
            case MD_BLOCK_TABLE: close(); break;
            case MD_BLOCK_P: flush(); break;
            case MD_BLOCK_H:
                flush();
                heading_ = 0;
                break;
            case MD_BLOCK_CODE: {
                in_code_ = false;
                while (words_.text.ends_with('\n')) words_.text.pop_back();
                // The words are taken out before add is called, whose finish would otherwise make
                // a paragraph of them.
                Block code{
                    .kind = Block::code, .name = std::move(language_), .words = std::exchange(words_, {})};
                add(std::move(code));
                break;
            }
            case MD_BLOCK_HTML: in_html_ = false; break;
            case MD_BLOCK_TH:
            case MD_BLOCK_TD: {
                std::vector<InlineText>& row = open_.back().rows.back();
                // After a hundred cells one more is added with "…", and the rest of the row is
                // dropped.
                if (row.size() < kMostColumns)
                    row.push_back(std::move(words_));
                else if (row.size() == kMostColumns)
                    row.push_back({.text = "…"});
                words_ = {};
                break;
            }
            default: break;
        }
    }

    void enter(MD_SPANTYPE type, void* detail) {
        // Blocks of their own, but for a table's cells, which hold only words.
        if (type == MD_SPAN_IMG && !image_ && !in_table()) {
            // Words read so far become a block before the picture. What is read from here to the
            // end of the span is the picture's own text.
            finish();
            image_ = address(static_cast<MD_SPAN_IMG_DETAIL*>(detail)->src);
        }
        if (type == MD_SPAN_LATEXMATH_DISPLAY && !in_table()) {
            finish();
            in_math_ = true;
        }
        spans_.push_back(type);
        // spans_ goes on growing while styles_ stops here, so deeper spans look like the last one
        // that had room. This is why leave compares the two sizes before it takes off a style.
        if (styles_.size() == kMostNested) return;
        // Starting from the outer style makes the top of the stack complete by itself: in "**a
        // *b***" the b is bold and italic.
        InlineStyle style = styles_.empty() ? InlineStyle{} : styles_.back();
        switch (type) {
            case MD_SPAN_EM: style.italic = true; break;
            case MD_SPAN_STRONG: style.bold = true; break;
            case MD_SPAN_CODE: style.code = true; break;
            case MD_SPAN_A:
                style.link = address(static_cast<MD_SPAN_A_DETAIL*>(detail)->href);
                link_begin_ = words_.text.size();
                break;
            case MD_SPAN_IMG:
                if (in_table()) style.link = address(static_cast<MD_SPAN_IMG_DETAIL*>(detail)->src);
                break;
            case MD_SPAN_LATEXMATH:
            case MD_SPAN_LATEXMATH_DISPLAY: style.italic = true; break;
            default: break;
        }
        styles_.push_back(std::move(style));
    }

    void leave(MD_SPANTYPE type) {
        // Some ends come without a beginning: of a picture within a link's address, say.
        if (spans_.empty() || spans_.back() != type) return;
        spans_.pop_back();
        std::string told;
        // The target is worked out while the link's style is still there, but appended after that
        // style is gone, so it doesn't become part of the link. A picture within the link may have
        // emptied words_, and link_begin_ then lies past the end.
        if (type == MD_SPAN_A && styles_.size() > spans_.size() && !styles_.back().link.empty())
            told = undisclosed_target(
                std::string_view(words_.text).substr(std::min(link_begin_, words_.text.size())),
                styles_.back().link);
        if (styles_.size() > spans_.size()) styles_.pop_back();
        if (!told.empty()) append(" (" + told + ")");
        // The next span at this depth is a new one, whose tildes are still to be read. Lowering
        // ends with the span that began it: a lowered_from_ of 2 is reset when two spans are left.
        known_spans_ = std::min(known_spans_, spans_.size());
        if (lowered_from_ >= spans_.size()) lowered_from_ = kNone;
        if (type == MD_SPAN_LATEXMATH_DISPLAY && in_math_) {
            in_math_ = false;
            // Text and styles are replaced together, since ranges over the raw formula would not
            // fit the readable one.
            words_ = {.text = math_text(words_.text)};
            if (!words_.text.empty()) add_words({.kind = Block::math});
        }
        if (type == MD_SPAN_IMG && image_)
            add_words({.kind = Block::image, .name = *std::exchange(image_, std::nullopt)});
    }

    void text(MD_TEXTTYPE type, std::string_view part) {
        // Comes before anything is appended, because the tildes decide how these words look.
        read_tildes(part.data());
        switch (type) {
            case MD_TEXT_HTML:  // never shown, not even as text
                if (is_line_break(part))
                    append("\n");
                else if (!is_html(part))
                    append(part);
                break;
            case MD_TEXT_CODE:
                // A pipe in a cell's code is written "\|" and loses its backslash here: "a\|b" is
                // appended as "a" and "|b".
                for (size_t pipe; in_table() && (pipe = part.find("\\|")) != part.npos;) {
                    append(part.substr(0, pipe));
                    part.remove_prefix(pipe + 1);
                }
                append(part);
                break;
            case MD_TEXT_BR: append("\n"); break;
            case MD_TEXT_SOFTBR:
                if (!words_.text.empty()) append(as_typed ? "\n" : " ");  // else a block ended there
                break;
            case MD_TEXT_NULLCHAR: append("\ufffd"); break;
            case MD_TEXT_ENTITY: {
                const std::string known =
                    as_typed ? std::string() : character_reference(part.substr(1, part.size() - 2));
                append(known.empty() ? part : known);
                break;
            }
            case MD_TEXT_NORMAL:
                // Code and a picture's text are taken as they are. The others form a chain: notes,
                // then addresses, then powers, then append. Words of a link enter it at the
                // powers, so no second link is made inside the first.
                if (in_code_ || in_html_ || image_)
                    append(part);
                else if (is_type_name(part))
                    append("<"), append(part), append(">");
                else if (!styles_.empty() && !styles_.back().link.empty())
                    append_with_powers(part);
                else if (notes.empty())
                    append_with_addresses(part);
                else
                    append_with_notes(part);
                break;
            case MD_TEXT_LATEXMATH: {  // a formula of its own is read as a whole, at its end
                // The parser has eaten the dollar signs around the formula. The bare marks left at
                // its edges no longer match the longer signs that undisguise looks for, so they
                // are erased one by one.
                std::string tex = undisguise(std::string(part), &Disguise::plain);
                for (std::string_view mark : {"\ufdd4", "\ufdd5", "\ufdd6", "\ufdd7"})
                    if (const size_t at = tex.find(mark); at != tex.npos) tex.erase(at, mark.size());
                append(in_math_ ? tex : math_text(tex));
                break;
            }
            default: append(part); break;
        }
    }

    // What was read is a block of its own: marks that came before it don't belong to the next one.
    void finish() {
        // While marks_ waits, words_ is empty: open flushes before it adds a mark, and append puts
        // the marks ahead of the first word. So nothing is overwritten here.
        if (!marks_.empty()) words_.text = std::exchange(marks_, {});
        flush();
    }

private:
    void end_spans() {
        spans_.clear();
        styles_.clear();
        known_spans_ = 0;
        lowered_from_ = kNone;
        image_.reset();
        in_math_ = false;
    }

    bool in_table() const { return !open_.empty() && open_.back().kind == Block::table; }
    // Ask again after a block was opened or closed, since the stack may have moved.
    std::vector<Block>& target() { return open_.empty() ? blocks : open_.back().children; }
    void add(Block block) {
        finish();
        target().push_back(std::move(block));
    }
    // A block that takes what was just read as its words.
    void add_words(Block block) {
        block.words = std::exchange(words_, {});
        target().push_back(std::move(block));
    }
    void open(Block block, std::string_view mark) {
        // This is flush and not finish, so that waiting marks stay: two quotes in a row that lie
        // too deep give "> > " before their words.
        flush();
        if (open_.size() < kMostNested) return open_.push_back(std::move(block));
        ++deeper_;
        if (!mark.empty()) marks_.append(mark).append(" ");
    }
    void open_list(int first) {  // -1: without numbers
        numbers_.push_back(first);
        open({.kind = Block::list}, "");
    }
    void close() {
        Block block = std::move(open_.back());
        // Popped before target is asked, so that the block lands in its parent. A quote is
        // examined now because its first paragraph is complete.
        open_.pop_back();
        if (block.kind == Block::quote && !read_mark(block)) read_alert(block);
        target().push_back(std::move(block));
    }

    // What was read so far becomes a paragraph or a heading.
    void flush() {
        // Code keeps its words until it ends, and a cell until leave moves them into the row.
        if (in_code_ || words_.text.empty()) return;
        if (in_table()) return;
        if (words_.text == " ") return void(words_ = {});  // between pictures
        if (has_terms) read_term(words_);
        add_words({.kind = heading_ ? Block::heading : Block::paragraph, .level = heading_});
    }

    void item(const MD_BLOCK_LI_DETAIL& detail) {
        // A reference, so that the count goes on: a list that starts at 3 gives "3." and then
        // "4.". A task shows its box instead, but its number has been counted all the same.
        int& number = numbers_.back();
        std::string marker = number < 0 ? "•" : std::to_string(number++) + ".";
        if (detail.is_task) marker = detail.task_mark == ' ' ? "☐" : "☑";
        // The marker is the block's name, and also the text that stands for it if the item lies
        // too deep.
        open({.kind = Block::item, .name = marker}, marker);
    }

    // A quote that stands for something the parser doesn't know (notes_and_terms.h).
    bool read_mark(Block& quote) {
        if (notes.empty() && !has_terms) return false;
        if (quote.children.empty() || quote.children[0].kind != Block::paragraph) return false;
        std::string_view mark = quote.children[0].words.text;
        if (mark == kMeaningMark) {
            quote.kind = Block::meaning;
        } else if (mark.starts_with(kNoteMark)) {
            mark.remove_prefix(kNoteMark.size());
            // A number that can't be read becomes notes.size() and is turned away with those out
            // of range. The quote then stays a quote.
            const size_t number = read_number<size_t>(mark).value_or(notes.size());
            if (number >= notes.size()) return false;
            quote.kind = Block::note;
            quote.name = notes[number];
        } else {
            return false;
        }
        // mark looks into this paragraph and must not be used once it is erased.
        quote.children.erase(quote.children.begin());
        return true;
    }

    static void cut_start(InlineText& words, size_t size) {
        words.text.erase(0, size);
        // With 4 bytes cut, a style from 2 to 10 becomes 0 to 6. One from 1 to 3 becomes 0 to 0
        // and is dropped below.
        for (InlineStyle& style : words.styles)
            style.begin -= std::min(style.begin, size), style.end -= std::min(style.end, size);
        std::erase_if(words.styles, [](const InlineStyle& style) { return style.begin == style.end; });
    }

    static void read_term(InlineText& words) {
        if (!words.text.starts_with(kTermMark)) return;
        cut_start(words, kTermMark.size());
        // The gaps between styles are filled with bold: 10 bytes with italics from 3 to 6 become
        // bold 0 to 3, bold italics 3 to 6 and bold 6 to 10. This needs ranges in order and
        // without overlap, as append makes them.
        std::vector<InlineStyle> styles;  // all of it is bold
        size_t plain = 0;
        const auto fill_to = [&](size_t end) {
            if (plain < end) styles.push_back({.begin = plain, .end = end, .bold = true});
        };
        for (InlineStyle& style : words.styles) {
            fill_to(style.begin);
            plain = style.end;
            style.bold = true;
            styles.push_back(std::move(style));
        }
        fill_to(words.text.size());
        words.styles = std::move(styles);
    }

    static void read_alert(Block& quote) {
        if (quote.children.empty() || quote.children[0].kind != Block::paragraph) return;
        InlineText& first = quote.children[0].words;
        for (const AlertMarker& alert : kAlertMarkers) {
            if (!equal_ignoring_case(std::string_view(first.text).substr(0, alert.marker.size()),
                                     alert.marker))
                continue;
            // In "[!NOTE] Mind" the marker has 7 bytes and the cut is 8. If nothing follows the
            // marker, the whole text is cut and the empty paragraph is removed.
            size_t cut =
                std::min(first.text.find_first_not_of(" \n", alert.marker.size()), first.text.size());
            cut_start(first, cut);
            if (first.text.empty()) quote.children.erase(quote.children.begin());
            quote.kind = Block::alert;
            quote.name = alert.name;
            return;
        }
    }

    bool has_room_for(size_t address) {
        // Compared before subtracting, or the unsigned room would wrap around to a huge one.
        if (address > address_room_) return false;
        address_room_ -= address;
        return true;
    }
    std::string address(const MD_ATTRIBUTE& attribute) {
        // Counted before decoding, so an address that doesn't fit isn't copied. It becomes empty,
        // and the words stay without a link.
        return has_room_for(attribute.size) ? decode(attribute) : std::string();
    }

    void append(std::string_view part) {
        // Appends the pieces between the word ends. They contain no such sign themselves, so the
        // calls don't nest further for it.
        for (size_t at; has_word_ends && (at = part.find(kWordEnd)) != part.npos;
             part.remove_prefix(at + kWordEnd.size()))
            append(part.substr(0, at));
        if (part.contains(kDisguised)) {
            // Code gets back what was written, other text what it means: "\[" in code stays "\["
            // and is "[" elsewhere. The comparison below keeps letters that merely share the
            // marks' first two bytes from calling append forever.
            const bool code = in_code_ || (!styles_.empty() && styles_.back().code);
            const std::string real =
                undisguise(std::string(part), code ? &Disguise::written : &Disguise::plain);
            if (real != part) return append(real);
        }
        if (part.empty() || in_html_) return;
        if (!marks_.empty()) words_.text = std::exchange(marks_, {});
        // Taken after the marks are in, so that they stay outside the first style.
        size_t begin = words_.text.size();
        if (lowered_from_ == kNone || in_code_)
            words_.text += part;
        else
            words_.text += lowered_text(part);
        if (styles_.empty() || in_code_) return;
        InlineStyle style = styles_.back();
        style.begin = begin, style.end = words_.text.size();
        if (style == InlineStyle{.begin = style.begin, .end = style.end}) return;
        if (!words_.styles.empty() && words_.styles.back().end == begin) {  // it goes on
            style.begin = words_.styles.back().begin;
            // A piece that touches the last range and differs from it in nothing but its ends
            // lengthens it: 0 to 5 and 5 to 8 become 0 to 8. An address is then stored and counted
            // once for both.
            InlineStyle before = words_.styles.back();
            before.end = style.end;
            if (before == style) return void(words_.styles.back().end = style.end);
            style.begin = begin;
        }
        // A stored range has its own copy of the address, so a link with several styles inside is
        // counted several times. When the room is used up, the words stay and the link goes.
        if (!has_room_for(style.link.size())) style.link.clear();
        words_.styles.push_back(std::move(style));
    }

    // "<std::string>", which the parser takes for an address. It is a link no more.
    bool is_type_name(std::string_view part) {
        if (styles_.empty() || styles_.back().link != part || !part.contains("::")) return false;
        // part may lie outside source, and std::less gives an order even for unrelated pointers.
        // The first test also rules out the very start of source, which has no character before
        // it.
        const char* const begin = source.data();
        if (!std::less<>()(begin, part.data()) || std::less<>()(begin + source.size(), part.data()) ||
            part.data()[-1] != '<')
            return false;
        // Cleared before the words are appended, so the brackets and the name come out without a
        // link, and leave has no target to tell.
        styles_.back().link.clear();
        return true;
    }

    // "[^1]" is a small 1, where there is such a note.
    void append_with_notes(std::string_view part) {
        while (true) {
            const size_t at = part.find("[^"), end = std::min(part.find(']', at), part.size());
            if (at == part.npos || end == part.size()) return append_with_addresses(part);
            const std::string_view name = part.substr(at + 2, end - at - 2);
            if (is_note.contains(name)) {
                append_with_addresses(part.substr(0, at));
                // This style lies on top just for the name of the note and is popped right after,
                // so spans_ needs no entry for it.
                InlineStyle small = styles_.empty() ? InlineStyle{} : styles_.back();
                small.muted = true;
                styles_.push_back(std::move(small));
                const bool is_number = name.find_first_not_of("0123456789") == name.npos;
                append(is_number ? raised_text(name) : std::string(name));
                styles_.pop_back();
            } else {
                append_with_addresses(part.substr(0, end + 1));
            }
            part.remove_prefix(end + 1);
        }
    }

    void append_with_addresses(std::string_view part) {
        while (true) {
            const size_t at = find_address(part);
            if (at == std::string_view::npos) return append_with_powers(part);
            append_with_powers(part.substr(0, at));
            part.remove_prefix(at);
            std::string_view address = part.substr(0, address_size(part));
            InlineStyle link = styles_.empty() ? InlineStyle{} : styles_.back();
            // A dollar sign in an address was hidden from the parser; the link needs the real one.
            link.link = undisguise(std::string(address), &Disguise::plain);
            styles_.push_back(std::move(link));
            append(shorten_url(styles_.back().link));
            styles_.pop_back();
            part.remove_prefix(address.size());
        }
    }

    // "x^2^" is a raised 2, without blanks and brackets in it; "a^2+b^2" stays as it is.
    void append_with_powers(std::string_view part) {
        // In "x^2^" at becomes 2 and end is 3: "x" is appended, then the raised 2, and the search
        // starts anew in the rest. In "a^2+b^2" the second sign is at 5 with a digit after it, so
        // it closes nothing, and no third sign is found.
        for (size_t at = part.find('^'); at != part.npos; at = part.find('^', at)) {
            const size_t end = part.find_first_of("^ \t[]", ++at);
            if (end == part.npos) break;
            if (part[end] != '^' || end == at) continue;
            if (end + 1 < part.size() && is_letter_or_digit(part[end + 1])) continue;
            append(part.substr(0, at - 1));
            const std::string_view power = part.substr(at, end - at);
            const std::string raised = raised_text(power);
            append(raised.empty() ? power : raised);  // "2^nd^": never half of a word
            part.remove_prefix(end + 1);
            at = 0;
        }
        append(part);
    }

    // The parser takes "H~2~O" for "~~gone~~". What stands around the first text of such a span tells: words
    // that can't stand below the line are crossed out with one sign, too.
    void read_tildes(const char* text) {
        const char *const begin = source.data(), *const end = begin + source.size();
        // Text that the parser supplies itself doesn't lie in source and tells nothing.
        // known_spans_ stays as it is, so the span's next text is tried.
        if (std::less<>()(text, begin) || std::less<>()(end, text)) return;
        const std::string_view rest(text, end);
        // Goes from the innermost new span outwards, and text moves back over the tildes of one
        // before the next is examined. "H~2~O" has one tilde and "2" up to the next, so it is
        // lowered. In "~~**gone**~~" the stars are passed over and two tildes counted.
        for (size_t i = spans_.size(); i-- > known_spans_;) {
            if (spans_[i] != MD_SPAN_DEL) continue;
            while (text > begin && text[-1] != '~') --text;  // marks of what begins within
            size_t tildes = 0;
            for (; text > begin && text[-1] == '~'; --text) ++tildes;
            const std::string_view inner = rest.substr(0, rest.find('~'));
            const bool is_low = tildes == 1 && !inner.contains(' ') && !lowered_text(inner).empty();
            if (is_low) lowered_from_ = std::min(lowered_from_, i);
            // Spans within this one copied its style before the tildes were read, so they are
            // crossed out as well.
            for (size_t k = i; !is_low && k < styles_.size(); ++k) styles_[k].strike = true;
        }
        known_spans_ = spans_.size();
    }

    // Greater than any index, so std::min prefers a real one.
    static constexpr size_t kNone = std::string::npos;
    std::vector<Block> open_;
    std::vector<int> numbers_;         // of the next item, for each open list
    std::vector<MD_SPANTYPE> spans_;   // that are open…
    std::vector<InlineStyle> styles_;  // …and what the first of them make of the words
    size_t known_spans_ = 0;           // had text: their tildes are read
    size_t lowered_from_ = kNone;      // the first span that stands below the line
    size_t link_begin_ = 0;            // in the words
    size_t deeper_ = 0;                // open blocks that lie too deep
    std::string marks_;                // theirs, until their words come
    size_t address_room_ = kMostAddressBytes;
    InlineText words_;
    std::string language_;
    // Has a value while a picture with a block of its own is read, even if the address is empty.
    std::optional<std::string> image_;
    int heading_ = 0;
    bool in_code_ = false, in_html_ = false, in_math_ = false;
};

}  // namespace

std::string shorten_url(std::string_view url) {
    // Repeated starts are taken off too, in this order.
    for (std::string_view start : {"https://", "http://", "www."})
        while (url.starts_with(start)) url.remove_prefix(start.size());
    size_t slash = url.find('/');
    std::string_view host = url.substr(0, slash),
                     path = slash == std::string_view::npos ? "" : url.substr(slash + 1);
    while (path.ends_with('/')) path.remove_suffix(1);
    if (path.empty()) return std::string(host);
    size_t end = 0;
    // Counts characters and not bytes, so that none is cut in half. A path of 28 is shown whole,
    // one of 29 as its first 28 and "...".
    for (int characters = 0; characters < 28 && end < path.size(); ++characters)
        end += utf8_step(path, end).size;
    std::string shown = std::string(host) + "/" + std::string(path.substr(0, end));
    return end < path.size() ? shown + "..." : shown;
}

std::vector<MarkdownBlock> read_markdown(std::string_view text, bool as_typed) {
    Reader reader;
    reader.as_typed = as_typed;
    // marked, disguised and word_ends must live until the parse is over: text is a view of the
    // last of them that isn't empty.
    MarkedText marked = mark_notes_and_terms(text);
    if (!marked.text.empty()) {
        text = marked.text;
        // The names have to be in their final place before is_note takes views of them.
        reader.notes = std::move(marked.notes);
        reader.is_note.insert(reader.notes.begin(), reader.notes.end());
        reader.has_terms = text.contains(kTermMark);
    }
    const std::string disguised = disguise(text);
    if (!disguised.empty()) text = disguised;
    const std::string word_ends = with_word_ends(text);
    if (!word_ends.empty()) text = word_ends;
    reader.has_word_ends = !word_ends.empty();
    MD_PARSER parser{};
    // md4c's own search for bare web addresses is left off; the Reader finds them in the text.
    parser.flags = MD_FLAG_TABLES | MD_FLAG_STRIKETHROUGH | MD_FLAG_TASKLISTS | MD_FLAG_LATEXMATHSPANS;
    if (as_typed) parser.flags |= MD_FLAG_NOHTML;
    // Returning 0 lets md4c go on, while another value would stop it. The Reader comes back as the
    // last argument of these calls.
    parser.enter_block = [](MD_BLOCKTYPE type, void* detail, void* to) {
        return static_cast<Reader*>(to)->enter(type, detail), 0;
    };
    parser.leave_block = [](MD_BLOCKTYPE type, void*, void* to) {
        return static_cast<Reader*>(to)->leave(type), 0;
    };
    parser.enter_span = [](MD_SPANTYPE type, void* detail, void* to) {
        return static_cast<Reader*>(to)->enter(type, detail), 0;
    };
    parser.leave_span = [](MD_SPANTYPE type, void*, void* to) {
        return static_cast<Reader*>(to)->leave(type), 0;
    };
    parser.text = [](MD_TEXTTYPE type, const MD_CHAR* part, MD_SIZE size, void* to) {
        return static_cast<Reader*>(to)->text(type, {part, size}), 0;
    };
    // Must be the very text that md4c gets, since read_tildes and is_type_name compare pointers
    // with it.
    reader.source = text;
    md_parse(text.data(), static_cast<MD_SIZE>(text.size()), &parser, &reader);
    // Words or marks that still wait become a last block.
    reader.finish();
    return std::move(reader.blocks);
}

}  // namespace zelk::app
