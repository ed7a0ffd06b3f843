/*
 * Stores a terminal screen as bytes and builds one from them. store_screen collects the texts in
 * use, then runs describe with a Writer; restore_screen makes a screen of the stored size and runs
 * the same describe with a Reader. The order of calls in describe is thus the layout, and changing
 * it changes both directions. After a failed check the Reader yields zeros, and restore_screen
 * refuses the result at the end. Before that, places in the text lists become numbers in the new
 * screen's pools, and wide characters are checked for both halves.
 */
#include "engine/terminal/vt/screen_codec.h"

#include <algorithm>
#include <map>
#include <vector>

#include "base/text/utf8.h"
#include "engine/terminal/vt/screen_data.h"

namespace zelk::terminal {
namespace {

constexpr std::string_view kMagic = "ZKTE";
// Reading accepts at most 64 MiB in all, 4 KiB for one text, 1 MiB of held output and 4 MiB for
// each list of texts. The Writer enforces none of these.
constexpr size_t kLargest = 64 << 20, kMostText = 4096, kMostUpdate = 1 << 20, kMostPool = 4 << 20;
constexpr uint32_t kMostTexts = 65535;

// The format has one description, `describe`, for both directions. Numbers are little-endian.
class Writer {
public:
    static constexpr bool kWrites = true;
    std::string out;

    void raw(uint64_t value, int size) {
        for (int i = 0; i < size; ++i) out += static_cast<char>(value >> (8 * i) & 0xff);
    }
    template <typename T>
    void number(T& value, int size, int added = 0) {
        // With 1 added, a number that counts from 0 is stored counting from 1: row 0 becomes 1,
        // and the Reader takes the 1 off again.
        raw(static_cast<uint64_t>(value) + static_cast<uint64_t>(added), size);
    }
    void flag(bool value) { raw(value, 1); }
    void text(std::string_view value, size_t) {
        raw(value.size(), 4);
        out += value;
    }
    // Checks bind the Reader only, so describe can state them once for both directions.
    void require(bool) {}
};

class Reader {
public:
    static constexpr bool kWrites = false;
    explicit Reader(std::string_view bytes) : bytes_(bytes) {}
    // Once false it stays false. Code that uses a read value as an index or a length, or loops
    // over many, has to look at it first.
    bool good = true;

    uint64_t raw(int size) {
        uint64_t value = 0;
        // Tested before a byte is touched; on short input the caller gets 0 and nothing is
        // consumed.
        require(bytes_.size() >= static_cast<size_t>(size));
        if (!good) return 0;
        for (int i = 0; i < size; ++i) value |= uint64_t{static_cast<unsigned char>(bytes_[i])} << (8 * i);
        bytes_.remove_prefix(static_cast<size_t>(size));
        return value;
    }
    template <typename T>
    void number(T& value, int size, int added = 0) {
        // Signed on the way, so a stored 0 with 1 added becomes -1, which the range checks refuse.
        value = static_cast<T>(static_cast<int64_t>(raw(size)) - added);
    }
    template <typename Flag>  // also one of a std::vector<bool>
    void flag(Flag&& value) {
        const uint64_t byte = raw(1);
        // A byte above 1 is an error, not another way to say true.
        require(byte <= 1);
        value = byte == 1;
    }
    void text(std::string& value, size_t most) {
        const uint64_t size = raw(4);
        // The length is held against what is left before anything is copied, so a huge one cannot
        // ask for memory. On failure the value stays as it was.
        require(size <= most && size <= bytes_.size());
        if (!good) return;
        value = bytes_.substr(0, size);
        bytes_.remove_prefix(size);
    }
    void require(bool holds) { good = good && holds; }
    bool at_end() const { return bytes_.empty(); }

private:
    std::string_view bytes_;
};

// What is written is const, so describe cannot change the screen that it stores.
template <typename C, typename T>
using Of = std::conditional_t<C::kWrites, const T, T>;

// Cells name texts by their place in a list, which comes after them.
struct Texts {
    const TextPool* pool{};               // of who writes
    std::map<uint32_t, uint32_t> places;  // of the pool's numbers
    std::vector<std::string> list;

    uint32_t place(uint32_t number) {
        if (number == 0) return 0;
        // Places count from 1, because 0 means no text: the pool's numbers 7, 3, 7 get places 1,
        // 2, 1.
        auto [found, is_new] = places.try_emplace(number, list.size() + 1);
        if (is_new) list.emplace_back(pool->text(number));
        return found->second;
    }
};

template <typename C>
void colour(C& c, Of<C, Colour>& it) {
    using Kind = Colour::Kind;
    c.number(it.kind, 1);
    c.require(it.kind <= Kind::rgb);
    // The size depends on the kind: one byte for standard, two for indexed, four for rgb.
    if (it.kind != Kind::standard) c.number(it.r, 1);
    if (it.kind == Kind::rgb) c.number(it.g, 1), c.number(it.b, 1);
}

template <typename C>
void text_number(C& c, Texts& texts, Of<C, uint32_t>& number) {
    // Reading leaves the place in the field; it is no number of a pool until take_texts has
    // replaced it.
    if constexpr (C::kWrites)
        c.raw(texts.place(number), 4);
    else
        c.number(number, 4);
}

template <typename C>
void look(C& c, Texts& links, Of<C, Style>& style, Of<C, uint32_t>& link) {
    colour(c, style.text);
    colour(c, style.background);
    if constexpr (C::kWrites) {
        // Bold and underline together give 1 + 8 = 9. Inverse comes before strike here, unlike in
        // Style.
        c.raw(style.bold | style.dim << 1 | style.italic << 2 | style.underline << 3 | style.inverse << 4 |
                  style.strike << 5,
              1);
    } else {
        const uint64_t bits = c.raw(1);
        // The two highest bits have no meaning and must be clear.
        c.require(bits < 64);
        style.bold = bits & 1, style.dim = bits & 2, style.italic = bits & 4;
        style.underline = bits & 8, style.inverse = bits & 16, style.strike = bits & 32;
    }
    text_number(c, links, link);
}

struct Tables {
    Texts marks, links;
};

template <typename C>
void one_cell(C& c, Tables& tables, Of<C, VtCell>& cell) {
    c.number(cell.character, 4);
    c.number(cell.width, 1);
    // Character 0 and width 0 occur only together. Whether a cell of width 2 has its second half
    // is left to rows_fit, which sees whole rows.
    c.require(cell.character <= 0x10ffff && cell.width <= 2 && (cell.character == 0) == (cell.width == 0));
    text_number(c, tables.marks, cell.marks);
    look(c, tables.links, cell.style, cell.link);
}

template <typename C>
void cells(C& c, Tables& tables, Of<C, Page>& page) {
    uint32_t count = static_cast<uint32_t>(page.grid.columns() * page.grid.rows());
    // Reading overwrites count, so the number that the size demands is kept apart to compare.
    const uint32_t expected = count;
    c.number(count, 4);
    c.require(count == expected);
    for (int row = 0; row < page.grid.rows(); ++row)
        for (auto& cell : page.grid.row(row)) {
            one_cell(c, tables, cell);
            // Ends at the first failure instead of walking through the rest of the grid with
            // zeros.
            if constexpr (!C::kWrites)
                if (!c.good) return;
        }
}

// The format's screens are rings: the row that is shown first lies anywhere.
template <typename C>
int ring(C& c, Of<C, Page>& page) {
    // Written as 0, because cells stores the rows in the order shown. Reading fills a grid that is
    // not turned yet, so this must come after cells: with 3 here, the fourth stored row is shown
    // at the top.
    int first = 0;
    c.number(first, 2);
    c.require(first < page.grid.rows());
    if constexpr (!C::kWrites)
        if (c.good) page.grid.turn(first);
    return first;
}

template <typename C>
void cursor(C& c, Of<C, Page>& page) {
    c.number(page.row, 2, 1);
    c.number(page.column, 2, 1);
    c.require(page.row >= 0 && page.row < page.grid.rows() && page.column >= 0 &&
              page.column < page.grid.columns());
}

template <typename C>
void region(C& c, Of<C, Page>& page) {
    // The end is stored as it is: excluded and counted from 0, it equals the last row counted from
    // 1. A region of all 24 rows is stored as 1 and 24.
    c.number(page.top, 2, 1);
    c.number(page.end, 2);
    c.require(page.top >= 0 && page.top < page.end && page.end <= page.grid.rows());
}

template <typename C>
void shape(C& c, Of<C, Page>& page) {
    c.number(page.shape, 1);
    c.require(page.shape <= VtScreen::Cursor::Shape::bar);
    c.flag(page.blinks);
}

template <typename C>
void saved_cursor(C& c, Tables& tables, Of<C, Page>& page) {
    bool present = page.saved.has_value();
    c.flag(present);
    if (!present) return;
    // The fields below are read into it, so it has to exist first.
    if constexpr (!C::kWrites) page.saved.emplace();
    auto& saved = *page.saved;
    c.number(saved.row, 2, 1);
    c.number(saved.column, 2, 1);
    c.require(saved.row >= 0 && saved.row < page.grid.rows() && saved.column >= 0 &&
              saved.column < page.grid.columns());
    c.flag(saved.wraps_next);
    look(c, tables.links, saved.pen.style, saved.pen.link);
    c.flag(saved.origin);
}

// The parameters of the link that is open stand once more by themselves.
template <typename C>
void open_link(C& c, const Texts& links, const Page& page) {
    std::string parameters;
    if constexpr (C::kWrites) {
        const std::string_view link = links.pool->text(page.pen.link);
        // Without a semicolon find gives the largest size_t, which the limit then cuts down. On
        // reading, the text is only consumed and its length checked; the link itself comes back
        // through the pen.
        parameters = link.substr(0, std::min(link.find(';'), kMostText));
    }
    c.text(parameters, kMostText);
}

// The character that was printed last: the place of its cell.
template <typename C>
void last_cell(C& c, Of<C, std::optional<ScreenData::Last>>& last, const Page& page, int first) {
    bool present = last.has_value();
    c.flag(present);
    if (!present) return;
    const int columns = page.grid.columns(), rows = page.grid.rows();
    uint64_t place = 0;
    // Rows count as shown, which is also the stored order, since ring writes 0.
    if constexpr (C::kWrites) place = static_cast<uint64_t>(last->row * columns + last->column);
    c.number(place, 8);
    c.require(place < static_cast<uint64_t>(columns) * static_cast<uint64_t>(rows));
    if constexpr (!C::kWrites) {
        if (!c.good) return;
        const int at = static_cast<int>(place);
        // The place counts stored rows, and the screen wants the shown one. With 80 columns, 24
        // rows and first 23, place 165 is column 5 of stored row 2, shown as row (2 - 23 + 24) %
        // 24 = 3.
        last = ScreenData::Last{.column = at % columns, .row = (at / columns - first + rows) % rows};
        // It must be the first column of its character, not the second half of a wide one. This
        // looks into the grid, so cells and ring have to be done.
        c.require(page.grid.row(last->row)[static_cast<size_t>(last->column)].width != 0);
    }
}

// Links have an address and parameters, which are one text to us.
template <typename C>
void list_links(C& c, Texts& links, int revision) {
    uint32_t count = static_cast<uint32_t>(links.list.size());
    c.number(count, 4);
    c.require(count <= kMostTexts);
    size_t total = 0;
    for (uint32_t i = 0; i < count; ++i) {
        std::string address, parameters;
        if constexpr (C::kWrites) {
            const std::string& link = links.list[i];
            // Only the first semicolon divides: "id=a;x;y" has the parameters "id=a" and the
            // address "x;y".
            const size_t middle = link.find(';');
            parameters = link.substr(0, middle);
            address = link.substr(middle + 1);
        }
        c.text(address, kMostText);
        // Revision 1 has no parameters, so such a link becomes a semicolon and its address.
        if (revision > 1) c.text(parameters, kMostText);
        total += address.size() + parameters.size();
        c.require(!address.empty() && total <= kMostPool);
        if constexpr (!C::kWrites) {
            // Also ends the loop in its first round when count was refused, however large it is.
            if (!c.good) return;
            links.list.push_back(parameters + ";" + address);
        }
    }
}

template <typename C>
void list_marks(C& c, Texts& marks) {
    // As with links, the Reader's list starts empty, and the count read takes the place of 0.
    uint32_t count = static_cast<uint32_t>(marks.list.size());
    c.number(count, 4);
    c.require(count <= kMostTexts);
    size_t total = 0;
    for (uint32_t i = 0; i < count; ++i) {
        std::string text;
        if constexpr (C::kWrites) text = marks.list[i];
        c.text(text, kMostText);
        total += text.size();
        c.require(!text.empty() && total <= kMostPool);
        if constexpr (!C::kWrites) {
            if (!c.good) return;
            marks.list.push_back(std::move(text));
        }
    }
}

template <typename C>
void parser(C& c, Of<C, ScreenData>& s, int revision) {
    using In = ScreenData::In;
    // When reading, s is still a new screen, so the values worked out before each call are only
    // placeholders that the stored ones replace.
    const bool osc = s.string.starts_with(']');
    // 0 text, 1 escape, 2 control sequence, 3 and 4 strings, 5 the set that is being chosen
    int state = s.in == In::text      ? 0
                : s.in == In::escape  ? 1
                : s.in == In::control ? 2
                : s.in == In::string  ? (osc ? 3 : 4)
                                      : 5;
    c.number(state, 1);
    // State 5 is valid in revision 4 alone, which store_screen chooses for just that state.
    c.require(state < 5 || (state == 5 && revision == 4));
    for (auto& value : s.numbers) c.number(value, 2);
    // Capped at 15, the last index of numbers, since the parser may count beyond it.
    size_t index = std::min(s.number, ScreenData::kMostParameters - 1);
    c.number(index, 1);
    bool digits = s.any_number;
    c.flag(digits);
    c.number(s.marker, 1);
    char between[2]{};
    // Two bytes are stored in any case, then how many of them count.
    size_t betweens = std::min<size_t>(s.between.size(), 2);
    for (size_t i = 0; i < betweens; ++i) between[i] = s.between[i];
    for (char& each : between) c.number(each, 1);
    c.number(betweens, 1);
    c.require(index <= ScreenData::kMostParameters && betweens <= 2);
    std::string strings[2];
    bool escapes[2]{};
    // There are two slots, the first for strings that begin with ] and the second for the others;
    // an unused slot is stored empty. The first byte is left out, because the state implies it
    // when reading.
    if (s.in == In::string) {
        strings[osc ? 0 : 1] = s.string.substr(1, kMostText);
        escapes[osc ? 0 : 1] = s.string_escape;
    }
    for (int i = 0; i < 2; ++i) {
        c.flag(escapes[i]);
        c.text(strings[i], kMostText);
        // Only the slot of the string that is open may have a pending escape.
        c.require(!escapes[i] || state == 3 + i);
    }
    char pending[4]{};
    size_t size = std::min<size_t>(s.pending.size(), 4);
    for (size_t i = 0; i < size; ++i) pending[i] = s.pending[i];
    for (char& each : pending) c.number(each, 1);
    c.number(size, 1);
    const auto lead = static_cast<unsigned char>(pending[0]);
    // The first byte tells how many the character needs: with E2 82 waiting, size is 2 and whole
    // is 3. Reading derives it again from the stored bytes and compares.
    size_t whole = size == 0 ? 0 : lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : 2;
    const size_t expected = whole;
    c.number(whole, 1);
    // A character can be incomplete only within plain text, with at most three bytes there and a
    // first byte that can lead several.
    c.require(size < 4 && whole == expected && (size == 0 || (state == 0 && lead >= 0xc0 && lead < 0xf8)));
    if constexpr (!C::kWrites) {
        // Below, state is an index and betweens and size are lengths into small arrays, so none
        // may be used unless the checks held.
        if (!c.good) return;
        constexpr In kStates[] = {In::text, In::escape, In::control, In::string, In::string, In::designation};
        s.in = kStates[state];
        s.number = index;
        // An index past the first parameter implies that there was one, even when the flag is
        // clear.
        s.any_number = digits || index > 0;
        s.between.assign(between, betweens);
        if (s.in == In::string) {
            s.string = (state == 3 ? "]" : "P") + strings[state - 3];
            s.string_escape = escapes[state - 3];
        }
        s.pending.assign(pending, size);
        // The first byte was tested above; those after it must have the form 10xxxxxx. The minimum
        // keeps substr in range when nothing is pending.
        c.require(std::ranges::all_of(s.pending.substr(std::min<size_t>(size, 1)),
                                      [](char each) { return (each & 0xc0) == 0x80; }));
    }
}

template <typename C>
void primary_screen(C& c, Tables& tables, Of<C, ScreenData>& s) {
    bool present = s.primary.has_value();
    c.flag(present);
    if (!present) return;
    // Both screens have the same size, so the parked one is made like the shown one and the stored
    // size only has to agree.
    if constexpr (!C::kWrites) s.primary.emplace(s.page.grid.columns(), s.page.grid.rows());
    auto& page = *s.primary;
    int rows = page.grid.rows(), columns = page.grid.columns();
    c.number(rows, 2);
    c.number(columns, 2);
    c.require(rows == page.grid.rows() && columns == page.grid.columns());
    cells(c, tables, page);
    const int first = ring(c, page);
    cursor(c, page);
    c.flag(page.wraps);
    c.flag(page.wraps_next);
    // The screen has one such flag for both pages. This copy keeps its place in the format and is
    // dropped on reading, as is the last character below.
    bool visible = s.visible;
    c.flag(visible);
    shape(c, page);
    look(c, tables.links, page.pen.style, page.pen.link);
    open_link<C>(c, tables.links, page);
    std::optional<ScreenData::Last> last;
    last_cell<C>(c, last, page, first);
    region(c, page);
    c.flag(page.origin);
    c.flag(page.inserts);
    saved_cursor(c, tables, page);
}

// The revision decides how far the layout goes: below 2 links lack parameters, and below 3 it ends
// before the cells kept in before. Whatever names a text behind the two lists must have been
// placed by store_screen beforehand.
template <typename C>
void describe(C& c, Tables& tables, Of<C, ScreenData>& s, int revision) {
    auto& page = s.page;
    auto& modes = s.modes;
    cells(c, tables, page);
    const int first = ring(c, page);
    cursor(c, page);
    c.flag(page.wraps);
    c.flag(page.wraps_next);
    c.flag(s.visible);
    shape(c, page);
    region(c, page);
    c.flag(page.origin);
    c.flag(page.inserts);
    c.flag(modes.bracketed_paste);
    c.number(modes.mouse, 2);
    c.require(modes.mouse < 64);
    c.flag(modes.focus);
    c.flag(modes.cursor_keys);
    c.flag(modes.keypad);
    c.flag(modes.extended_keys);
    // No count is stored, so the new screen must have as many tab entries as the one that was
    // written.
    for (size_t i = 0; i < s.tabs.size(); ++i) c.flag(s.tabs[i]);
    c.flag(s.updating);
    // Written as 1; reading accepts either flag and does not use it.
    bool holds = true;
    c.flag(holds);
    c.text(s.held, kMostUpdate);
    look(c, tables.links, page.pen.style, page.pen.link);
    parser(c, s, revision);
    list_links(c, tables.links, revision);
    list_marks(c, tables.marks);
    open_link<C>(c, tables.links, page);
    primary_screen(c, tables, s);
    saved_cursor(c, tables, page);
    last_cell<C>(c, s.last, page, first);
    if (revision < 3) return;
    bool undo = s.last && s.last->before;
    c.flag(undo);
    c.require(!undo || s.last);
    // Without this, a flag with no last character would lead to s.last being used while empty.
    if constexpr (!C::kWrites)
        if (!c.good) return;
    if (!undo) return;
    // The number of cells in before, fixed by its type; another one is refused.
    uint32_t count = 2;
    c.number(count, 4);
    c.require(count == 2);
    if constexpr (!C::kWrites) s.last->before.emplace();
    for (auto& cell : *s.last->before) one_cell(c, tables, cell);
}

// A wide character has two cells that look alike, and no cell stands for half of one.
bool rows_fit(const VtGrid& grid) {
    for (int row = 0; row < grid.rows(); ++row) {
        const auto cells = grid.row(row);
        for (size_t i = 0; i < cells.size(); ++i) {
            if (cells[i].width == 1) continue;
            // A cell of width 0 gets here only without a 2 before it, because a good pair is
            // passed as one. The second half carries no marks but has the link and style of the
            // first.
            if (cells[i].width == 0 || i + 1 == cells.size() || cells[i + 1].width != 0 ||
                cells[i + 1].marks != 0 || cells[i + 1].link != cells[i].link ||
                !(cells[i + 1].style == cells[i].style))
                return false;
            ++i;
        }
    }
    return true;
}

// From places in the lists to the numbers of the screen's own pools.
bool take_texts(ScreenData& s, const Tables& tables) {
    bool fits = true;
    auto take = [&](const Texts& texts, TextPool& pool) {
        // Entry 0 stands for no text and stays 0, so place 1 finds the first text of the list.
        std::vector<uint32_t> numbers{0};
        for (const std::string& text : texts.list) numbers.push_back(pool.add(text));
        return [&fits, numbers = std::move(numbers)](uint32_t& place) {
            // A place beyond the list becomes 0 and spoils the whole result, while the walk goes
            // on.
            fits &= place < numbers.size();
            place = place < numbers.size() ? numbers[place] : 0;
        };
    };
    const auto mark = take(tables.marks, s.marks), link = take(tables.links, s.links);
    // Replaces places in the cell itself, so a second run would take pool numbers for places.
    auto cell = [&](VtCell& each) { mark(each.marks), link(each.link); };
    for (Page* page : {&s.page, s.primary ? &*s.primary : nullptr}) {
        if (!page) continue;
        std::ranges::for_each(page->grid.cells(), cell);
        link(page->pen.link);
        if (page->saved) link(page->saved->pen.link);
    }
    if (s.last && s.last->before) std::ranges::for_each(*s.last->before, cell);
    return fits;
}

}  // namespace

bool can_store(const VtScreen& screen) {
    const ScreenData& s = data_of(screen);
    // describe has no field for these, so a screen that uses them would come back without them.
    return s.set == 0 && !s.draws[0] && !s.draws[1];
}

std::string store_screen(const VtScreen& screen) {
    const ScreenData& s = data_of(screen);
    Writer out;
    // Revision 4 differs from 3 only in allowing the state for designation.
    const int revision = s.in == ScreenData::In::designation ? 4 : 3;
    out.out = kMagic;
    out.raw(static_cast<uint64_t>(revision), 2);
    out.raw(static_cast<uint64_t>(screen.rows()), 2);
    out.raw(static_cast<uint64_t>(screen.columns()), 2);
    Tables tables;
    tables.marks.pool = &s.marks;
    tables.links.pool = &s.links;
    // What is written behind the lists may name texts as well.
    for (const Page* page : {&s.page, s.primary ? &*s.primary : nullptr}) {
        if (!page) continue;
        for (int row = 0; row < page->grid.rows(); ++row)
            for (const VtCell& cell : page->grid.row(row))
                tables.marks.place(cell.marks), tables.links.place(cell.link);
        tables.links.place(page->pen.link);
        if (page->saved) tables.links.place(page->saved->pen.link);
    }
    // These cells may have been written over since, so their texts need not occur in the grids.
    if (s.last && s.last->before)
        for (const VtCell& cell : *s.last->before)
            tables.marks.place(cell.marks), tables.links.place(cell.link);
    // Every text already has its place by now, so the lists do not grow while or after they are
    // written.
    describe(out, tables, s, revision);
    return std::move(out.out);
}

uint16_t screen_revision(std::string_view bytes) {
    // Only the length is checked, not the magic. Too few bytes give 0, which restore_screen does
    // not accept as a revision.
    return bytes.size() < 6 ? 0 : static_cast<uint16_t>(Reader(bytes.substr(4)).raw(2));
}

Result<VtScreen> restore_screen(std::string_view bytes) {
    if (bytes.size() > kLargest) return fail("CheckpointTooLarge");
    if (!bytes.starts_with(kMagic) || bytes.size() < 6) return fail("InvalidEngineCheckpoint");
    const int revision = screen_revision(bytes);
    if (revision < 1 || revision > 4) return fail("UnsupportedEngineRevision");
    Reader in(bytes.substr(6));
    int rows = 0, columns = 0;
    in.number(rows, 2);
    in.number(columns, 2);
    // Comes before the screen is made, because its cells are allocated from these numbers.
    if (!VtScreen::is_size(columns, rows)) return fail("InvalidEngineCheckpoint");
    // The format does not hold line_feed_returns, so a restored screen has it off.
    VtScreen screen({.columns = columns, .rows = rows, .line_feed_returns = false});
    ScreenData& s = data_of(screen);
    Tables tables;
    describe(in, tables, s, revision);
    // The order matters: places are looked up only after a complete read, and bytes left over
    // count as an error. A wide character is whole only within its row, so both grids are checked
    // once filled.
    if (!in.good || !in.at_end() || !take_texts(s, tables) || !rows_fit(s.page.grid) ||
        (s.primary && !rows_fit(s.primary->grid)))
        return fail("InvalidEngineCheckpoint");
    return screen;
}

}  // namespace zelk::terminal
