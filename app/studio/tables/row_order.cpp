/*
 * Finds the rows of a snapshot that match a filter and puts rows in order by one column. The
 * filter's words become terms, which are held against the blocks of rows on several threads; each
 * block collects into a list of its own, and the lists are joined in block order. The row numbers
 * therefore ascend, as the sort needs them to when it looks up those of a block. Sorting the table
 * itself uses the same sort on the rows behind the header, then builds new rows whose formulas
 * follow them. A cancelled run gives no result, not a part of one.
 */
#include "app/studio/tables/row_order.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <numeric>

#include "app/studio/tables/cells.h"
#include "base/sync/workers.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/text_store.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kRowsForOne = 20'000;  // are read by one thread alone
// Also the number of parts in which keys are sorted. It has to be a power of two, because the
// joined parts double in size until one is left.
constexpr unsigned kMostThreads = 8;

// "price>10" or "north": a word of the filter.
struct FilterTerm {
    std::optional<size_t> column;  // none: any
    char operation = ':';          // holds the text; also =, > and <
    std::string text;              // in small letters
};

// Unsigned, as the result is an index of the skip table: where char is signed, bytes from 0x80 up
// would be negative.
unsigned char folded(char c) { return static_cast<unsigned char>(small_letter(c)); }

// Looks for a text in small letters, whatever those of the other are.
class LetterSearch {
public:
    // Keeps a view of the wanted text, which has to be in small letters already and must outlive
    // the search.
    explicit LetterSearch(std::string_view wanted) : wanted_(wanted) {
        skip_.fill(wanted.size());
        // How far the search may move on when this letter stands under the last wanted one. For
        // "bob" that is 2 for b, 1 for o and 3 for others. The last letter is left out: its
        // distance would be 0, and the search would stand still.
        for (size_t i = 0; i + 1 < wanted.size(); ++i) skip_[folded(wanted[i])] = wanted.size() - 1 - i;
        ascii_ = std::ranges::all_of(wanted, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
    }

    bool in(std::string_view text) const {
        if (wanted_.empty()) return true;
        // Letters beyond ASCII take several bytes, and the small one can differ in length, so
        // comparing byte by byte isn't enough. The whole text is converted instead, which costs a
        // copy.
        if (!ascii_) return lower_letters(text).contains(wanted_);
        const size_t last = wanted_.size() - 1;
        // `at` is the place in the text under the last wanted letter. Looking for "bob" in "a
        // Bobby" starts at 2, where the B fits but "a " before it doesn't; b moves it by 2 to
        // place 4, and there "Bo" fits as well.
        for (size_t at = last; at < text.size();) {
            const unsigned char c = folded(text[at]);
            if (c == static_cast<unsigned char>(wanted_[last]) &&
                std::ranges::equal(text.substr(at - last, last), wanted_.substr(0, last),
                                   [](char a, char b) { return folded(a) == static_cast<unsigned char>(b); }))
                return true;
            at += skip_[c];
        }
        return false;
    }

private:
    std::string_view wanted_;
    std::array<size_t, 256> skip_{};
    bool ascii_ = false;
};

// Refers to the term, and its search to the term's text, so the list of terms must neither go away
// nor grow while matchers are in use.
struct Matcher {
    explicit Matcher(const FilterTerm& term)
        : term(term), search(term.text), amount(read_cell_number(term.text)) {}

    bool matches(std::string_view text) const {
        if (term.operation == ':') return search.in(text);
        // A word such as "price>" that is still being typed hides no rows. "price=" does select:
        // it wants cells that are empty.
        if (term.operation != '=' && term.text.empty()) return true;
        // Numbers are compared as numbers where both sides are some, so 5 equals " 5.0 ".
        // Otherwise = compares the whole text in small letters, while > and < match nothing.
        const std::optional<double> value = amount ? read_cell_number(text) : std::nullopt;
        if (term.operation == '=') return value ? *value == *amount : lower_letters(text) == term.text;
        return value && (term.operation == '>' ? *value > *amount : *value < *amount);
    }

    const FilterTerm& term;
    LetterSearch search;
    std::optional<double> amount;
};

class RowMatcher {
public:
    RowMatcher(const SheetSnapshot& sheet, const std::vector<FilterTerm>& terms) : sheet_(sheet) {
        for (const FilterTerm& term : terms) matchers_.emplace_back(term);
    }

    // Each word of the filter has to match, though in any cell and not the same one. Threads share
    // this object, so the buffer `room` comes from the caller, who has one for each block.
    bool matches(size_t number, std::string_view row, bool formulas, std::string& room) const {
        return std::ranges::all_of(matchers_, [&](const Matcher& matcher) {
            const char delimiter = sheet_.rows.delimiter();
            if (matcher.term.column) {
                const std::string_view raw = raw_cell(row, delimiter, *matcher.term.column);
                return matcher.matches(sheet_.display_text(number, *matcher.term.column, raw, room));
            }
            // A row without quotes and formulas is searched whole.
            if (!formulas && !row.contains('"') && !matcher.term.text.contains(delimiter))
                return matcher.matches(row);
            // Cell by cell for the others. A word with the delimiter comes here, too: "12," stands
            // in the raw row 12,Bob but in none of its cells. Words without a column just look for
            // text, so searching a whole row can't mix up comparisons.
            CellWalk cells(row, delimiter);
            for (size_t column = 0; cells.next(); ++column)
                if (matcher.matches(sheet_.display_text(number, column, cells.raw(), room))) return true;
            return false;
        });
    }

private:
    const SheetSnapshot& sheet_;
    std::vector<Matcher> matchers_;
};

// Calls `work` with each part of the rows, on several threads where there are many. False: it was cancelled.
template <typename Work>
bool in_parts(const SheetRows& rows, const Cancel& stop, Work work) {
    // Threads take the number of the next block from here until none is left, so slow blocks don't
    // hold up the others. `work` runs on several threads at once and may write only to what
    // belongs to its block.
    std::atomic<size_t> next = 0;
    const unsigned threads = rows.size() < kRowsForOne ? 1 : std::min(processor_count(), kMostThreads);
    run_workers(threads, [&](unsigned) {
        for (size_t part; (part = next++) < rows.blocks() && !stop.requested();) work(part, rows.block(part));
    });
    // Blocks may have been skipped after a request to stop, so what was collected is of no use
    // then.
    return !stop.requested();
}

// What a row is sorted by. Equal ones stay in the order in which they were.
struct SortKey {
    uint64_t head;          // sorts like the number, or like the text's first letters
    std::string_view text;  // in small letters; empty for numbers
    uint32_t row;
};

// Makes the bits of a double sort as an unsigned number. Positive ones get the top bit set,
// negative ones are inverted, as their bits grow while their value falls. 1 goes from 0x3FF0... to
// 0xBFF0..., -1 from 0xBFF0... to 0x400F..., which is less. -0 comes right before 0.
SortKey number_key(double amount, uint32_t row) {
    const auto bits = std::bit_cast<uint64_t>(amount);
    return {bits >> 63 ? ~bits : bits | uint64_t{1} << 63, {}, row};
}
SortKey text_key(std::string_view text, uint32_t row) {
    // The first letter goes to the highest byte, so comparing the numbers is comparing the first
    // eight bytes. Shorter texts are filled up with zeros: "b" is 0x62 and seven zero bytes.
    // Longer texts with the same start are told apart by the whole text.
    uint64_t head = 0;
    for (size_t i = 0; i < 8; ++i)
        head = head << 8 | (i < text.size() ? static_cast<unsigned char>(text[i]) : 0);
    return {head, text, row};
}

// What one block gives, so that threads share nothing. The texts of the keys lie in `letters`, and
// these objects have to stay until the sorting is done, even after the keys were copied out.
struct SortKeys {
    std::vector<SortKey> numbers, texts;
    std::vector<uint32_t> empty;
    TextStore letters;
};

// Many are sorted in parts, which are then joined two by two.
void sort_keys(std::vector<SortKey>& keys, bool descending) {
    // Only the head and the text turn round when descending. The row number never does, so equal
    // ones keep their order both ways, and no two keys are equal for a sort that isn't stable.
    auto comes_before = [descending](const SortKey& a, const SortKey& b) {
        if (a.head != b.head) return (a.head < b.head) != descending;
        if (const int order = a.text.compare(b.text); order != 0) return (order < 0) != descending;
        return a.row < b.row;
    };
    if (keys.size() < kRowsForOne) return std::ranges::sort(keys, comes_before), void();
    // Multiplies before it divides, so the parts differ by one key at most and the last edge is
    // the end: 20,001 keys have edges at 2500, 5000 and so on to 20,001. It asks `keys` anew each
    // time, which matters after the swap below.
    auto edge = [&](size_t part) {
        return keys.begin() + static_cast<long>(keys.size() * part / kMostThreads);
    };
    auto in_threads = [](size_t count, auto work) {
        std::atomic<size_t> next = 0;
        run_workers(std::min(processor_count(), static_cast<unsigned>(count)), [&](unsigned) {
            for (size_t part; (part = next++) < count;) work(part);
        });
    };
    in_threads(kMostThreads, [&](size_t part) { std::sort(edge(part), edge(part + 1), comes_before); });
    std::vector<SortKey> joined(keys.size());
    // Three rounds: eight sorted parts become four, two and one. Each pair is written to the same
    // range of `joined` that it has in `keys`, so threads don't touch each other's keys, and the
    // swap makes the result the input of the next round.
    for (size_t size = 1; size < kMostThreads; size *= 2) {
        in_threads(kMostThreads / size / 2, [&](size_t pair) {
            const auto first = edge(2 * pair * size), middle = edge((2 * pair + 1) * size),
                       last = edge((2 * pair + 2) * size);
            std::merge(first, middle, middle, last, joined.begin() + (first - keys.begin()), comes_before);
        });
        keys.swap(joined);
    }
}

// Sorts the rows, which are in the table's order.
bool sort_numbers(const SheetSnapshot& sheet, const RowQuery& query, std::vector<uint32_t>& rows,
                  const Cancel& stop) {
    std::vector<SortKeys> parts(sheet.rows.blocks());
    const bool went = in_parts(sheet.rows, stop, [&](size_t part, const SheetRows::Block& block) {
        SortKeys& keys = parts[part];
        std::string room;
        // Finds this block's share of the rows by halving, which is right only while the row
        // numbers ascend. They aren't changed before all the blocks are done.
        for (auto at = std::ranges::lower_bound(rows, block.first);
             at != rows.end() && *at < block.first + block.count; ++at) {
            const std::string_view raw =
                raw_cell(sheet.rows[*at].text, sheet.rows.delimiter(), query.sort_column);
            // The shown text decides, so a formula sorts by its value: =1+1 is a number here.
            const std::string_view text = sheet.display_text(*at, query.sort_column, raw, room);
            if (const auto amount = read_cell_number(text))
                keys.numbers.push_back(number_key(*amount, *at));
            else if (trim_white_space(text).empty())
                keys.empty.push_back(*at);
            else
                keys.texts.push_back(text_key(keys.letters.keep(lower_letters(text)), *at));
        }
    });
    if (!went) return false;
    std::array<std::vector<SortKey>, 2> kinds;
    std::vector<uint32_t> empty;
    for (const SortKeys& part : parts) {
        kinds[0].insert(kinds[0].end(), part.numbers.begin(), part.numbers.end());
        kinds[1].insert(kinds[1].end(), part.texts.begin(), part.texts.end());
        empty.insert(empty.end(), part.empty.begin(), part.empty.end());
    }
    const bool descending = query.direction == SortDirection::descending;
    for (std::vector<SortKey>& keys : kinds) sort_keys(keys, descending);
    // Descending turns round the kinds as well: texts, then numbers. Empty cells come last in both
    // directions.
    if (descending) std::swap(kinds[0], kinds[1]);
    rows.clear();
    for (const std::vector<SortKey>& keys : kinds)
        for (const SortKey& key : keys) rows.push_back(key.row);
    rows.insert(rows.end(), empty.begin(), empty.end());
    // The rows are already in their new order here; a caller who gets false has to drop them.
    return !stop.requested();
}

// The names by which a filter can call the columns. White space is taken out, since it separates
// the filter's words: "Unit Price" is called unitprice. Without a header they are a, b, c and so
// on.
std::vector<std::string> filter_names(const SheetSnapshot& sheet, bool header_row) {
    std::vector<std::string> names;
    if (!header_row || sheet.rows.empty()) {
        for (size_t column = 0; column < sheet.column_count; ++column)
            names.push_back(lower_ascii(column_label(column)));
        return names;
    }
    std::string room;
    for (CellWalk cells(sheet.rows[0].text, sheet.rows.delimiter()); cells.next();) {
        const std::string lower = lower_letters(cells.text(room));
        std::string& name = names.emplace_back();
        // Goes by letters, not bytes, as some white space, such as the no-break space, has several
        // bytes. Trimming such a letter leaves nothing, and other letters stay whole.
        for (size_t at = 0; at < lower.size();) {
            const size_t size = utf8_step(lower, at).size;
            const std::string_view letter = std::string_view(lower).substr(at, size);
            name += trim_white_space(letter);
            at += size;
        }
    }
    return names;
}

FilterTerm parse_filter_term(std::string_view word, const std::vector<std::string>& column_names) {
    FilterTerm term;
    // Splits at the first sign, and only if there is a name in front that a column has: "price>10"
    // becomes that column, > and "10". In "=10", or in "x=1" without a column x, the whole word is
    // text to look for. Of columns with the same name the leftmost is taken.
    if (const size_t at = word.find_first_of(":><="); at != std::string_view::npos && at > 0) {
        const auto name = std::ranges::find(column_names, lower_letters(word.substr(0, at)));
        if (name != column_names.end()) {
            term.column = static_cast<size_t>(name - column_names.begin());
            term.operation = word[at];
            word.remove_prefix(at + 1);
        }
    }
    term.text = lower_letters(word);
    return term;
}

}  // namespace

std::optional<std::vector<uint32_t>> filter_and_sort_rows(const SheetSnapshot& sheet, const RowQuery& query,
                                                          const Cancel& stop) {
    std::vector<FilterTerm> terms;
    const std::vector<std::string> names = filter_names(sheet, query.header_row);
    std::string_view words = trim_white_space(query.filter);
    while (!words.empty()) {
        size_t end = 0;
        // A word ends at the next white space, again found letter by letter.
        while (end < words.size()) {
            const size_t size = utf8_step(words, end).size;
            if (trim_white_space(words.substr(end, size)).empty()) break;
            end += size;
        }
        terms.push_back(parse_filter_term(words.substr(0, end), names));
        words = trim_white_space(words.substr(end));
    }

    // From here on `terms` must not change, as the matcher refers to it.
    const RowMatcher matcher(sheet, terms);
    std::vector<std::vector<uint32_t>> parts(sheet.rows.blocks());
    const bool went = in_parts(sheet.rows, stop, [&](size_t part, const SheetRows::Block& block) {
        std::string room;
        sheet.rows.each(block.first, block.first + block.count, [&](size_t number, SheetRows::Row row) {
            if (number == 0 && query.header_row) return;
            if (matcher.matches(number, row.text, block.formulas, room))
                parts[part].push_back(static_cast<uint32_t>(number));
        });
    });
    if (!went) return std::nullopt;
    std::vector<uint32_t> rows;
    // In the order of the blocks, whichever thread was done first, so the numbers ascend for the
    // sort.
    for (const std::vector<uint32_t>& part : parts) rows.insert(rows.end(), part.begin(), part.end());
    if (query.direction != SortDirection::none && !sort_numbers(sheet, query, rows, stop))
        return std::nullopt;
    return rows;
}

std::optional<SheetRows> sort_rows(const SheetSnapshot& sheet, const RowQuery& query, const Cancel& stop) {
    const size_t first = query.header_row ? 1 : 0;
    if (sheet.rows.size() <= first) return std::nullopt;
    std::vector<uint32_t> order(sheet.rows.size() - first);
    std::iota(order.begin(), order.end(), static_cast<uint32_t>(first));
    // Rows in order already count as no result, so the caller has nothing to replace.
    if (!sort_numbers(sheet, query, order, stop) || std::ranges::is_sorted(order)) return std::nullopt;

    RowsBuilder sorted(sheet.rows);
    for (size_t i = 0; i < order.size(); ++i) {
        const size_t from = order[i], to = first + i;
        // Both numbers count the header, as they are rows of the table. Only a row that moves,
        // from a block with formulas, has to be rewritten: =A2*2 in the sheet's second row becomes
        // =A4*2 in its fourth. Other rows are taken over as they are.
        if (from != to && sheet.rows.block(sheet.rows.block_of(from)).formulas) {
            const SheetRows::Row row = sheet.rows[from];
            if (auto moved = with_formulas(row.text, sheet.rows.delimiter(), [&](std::string_view formula) {
                    return move_own_references(formula, from, to);
                })) {
                // Taken before the call, as the arguments of a call have no fixed order and the
                // text could already be moved away.
                const size_t size = moved->size();
                sorted.add(std::make_shared<const std::string>(*std::move(moved)), 0, size, row.end);
                continue;
            }
        }
        sorted.add(sheet.rows, from);
    }
    return sorted.finish();
}

}  // namespace zelk::app
