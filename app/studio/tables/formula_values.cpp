/*
 * Works out the value of each formula in a sheet. evaluate_formulas makes a FormulaRun, which
 * first collects the formula cells in order of row and column and then evaluates them, those in
 * the wanted rows before the rest. For each cell it reads the formula into steps, puts the
 * formulas it still needs on a stack, and runs the steps once those have values. Ranges are summed
 * through several caches, which rely on a value never changing once it is known. The cells and
 * their values lie in two parallel vectors, and find() searches the first to index the second.
 */
#include "app/studio/tables/formula_values.h"

#include <algorithm>
#include <array>
#include <bit>
#include <chrono>
#include <cmath>
#include <limits>
#include <map>
#include <unordered_map>

#include "app/studio/tables/cells.h"

namespace zelk::app {

std::string CellValue::shown() const {
    switch (kind) {
        case number: return format_number(amount);
        case text: return *words;
        case error: return std::string(error_text(fault));
        case unknown:
        case empty: break;
    }
    return {};
}

const CellValue* FormulaValues::find(size_t row, size_t column) const {
    const Cell cell{static_cast<uint32_t>(row), static_cast<uint32_t>(column)};
    // The search relies on collect() having added the cells row by row and, within a row, column
    // by column. Null means that no formula stands there.
    auto at = std::ranges::lower_bound(cells_, cell);
    return at == cells_.end() || *at != cell ? nullptr : &values_[static_cast<size_t>(at - cells_.begin())];
}

std::string_view SheetSnapshot::display_text(size_t row, size_t column, std::string_view raw,
                                             std::string& room) const {
    const std::string_view text = CellWalk::plain_cell(raw, room);
    if (!is_formula(text) || !values) return text;
    const CellValue* value = values->find(row, column);
    // The view now points into `room`, so it lasts until that string is changed. Where there are
    // no values yet, the formula's own text is shown.
    return value ? std::string_view(room = value->shown()) : text;
}

namespace {

constexpr size_t kMostRangeCells = 4'000'000;  // for one cell and all that it needs
// Each cap is tested before something is added, and a cache that has reached it is emptied as a
// whole. The numbers take 8 bytes each, so about 64 MB, though one load may go past that.
constexpr size_t kMostNumbersKept = 8'000'000, kMostTotalsKept = 4096, kMostColumnsKept = 4096;
constexpr size_t kMostAddedSingly = 10'000'000;  // cells of all ranges; then whole blocks are added

// Marks among the numbers of a column: no number there, and a formula whose value has to be asked for.
constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
// Also a NaN, with other bits: std::isnan finds both marks in one test, and comparing the bits
// tells them apart. So a column stays a plain vector of doubles.
constexpr uint64_t kAsk = std::bit_cast<uint64_t>(kNone) + 1;

CellValue number_value(double amount) {
    CellValue value;
    value.kind = CellValue::number, value.amount = amount;
    return value;
}
CellValue error_value(CellError fault) {
    CellValue value;
    value.kind = CellValue::error, value.fault = fault;
    return value;
}
// Gathers all that the functions need at once, so SUM and MAX over the same range can share one
// kept total. `least` and `most` are NaN until there is a number.
struct Totals {
    double sum = 0, least = kNone, most = kNone;
    size_t count = 0;
    std::optional<CellError> fault;

    void add(double amount) {
        ++count;
        sum += amount;
        if (std::isnan(amount)) return;
        // Written with a negation because comparing with NaN is false: the first number then
        // replaces the NaN.
        if (!(amount >= least)) least = amount;
        if (!(amount <= most)) most = amount;
    }
    // Texts and empty cells add nothing, not even to the count. Of several errors the first one
    // met is kept.
    void add(const CellValue& value) {
        if (value.kind == CellValue::number) add(value.amount);
        if (value.kind == CellValue::error && !fault) fault = value.fault;
    }
    void add(const Totals& others) {
        count += others.count;
        sum += others.sum;
        if (!(others.least >= least) && !std::isnan(others.least)) least = others.least;
        if (!(others.most <= most) && !std::isnan(others.most)) most = others.most;
        if (!fault) fault = others.fault;
    }
    CellValue result(FormulaStep::Function function) const {
        // Comes before the error check because COUNT passes over errors: COUNT(1/0,1) is 1, where
        // SUM would give #DIV/0!.
        if (function == FormulaStep::count) return number_value(static_cast<double>(count));
        if (fault) return error_value(*fault);
        switch (function) {
            case FormulaStep::average:
                return count == 0 ? error_value(CellError::div)
                                  : number_value(sum / static_cast<double>(count));
            case FormulaStep::min: return number_value(std::isnan(least) ? 0 : least);
            case FormulaStep::max: return number_value(std::isnan(most) ? 0 : most);
            default: return number_value(sum);
        }
    }
};

}  // namespace

// The state of one evaluation. The rows are held by reference and must outlive it. The value of a
// cell goes from unknown to known once and then stays, and the shared buffers at the end belong to
// whichever formula was read last.
class FormulaRun {
public:
    explicit FormulaRun(const SheetRows& rows) : rows_(rows) { collect(); }

    bool evaluate_all(size_t first, size_t last, const Cancel& stop,
                      const std::function<void(SharedValues)>& so_far) {
        const size_t end = std::min(last + 1, rows_.size());
        std::chrono::milliseconds pause(30);
        auto next = std::chrono::steady_clock::now() + pause;
        auto evaluate_some = [&](size_t from, size_t to) {
            for (size_t cell = from; cell < to; ++cell) {
                evaluate(static_cast<uint32_t>(cell), stop);
                // The clock and the stop are looked at once in 64 cells. A single long chain is
                // watched inside evaluate() instead.
                if ((cell & 63) != 0) continue;
                if (stop.requested()) return false;
                if (!so_far || std::chrono::steady_clock::now() < next) continue;
                // This copies all values so far, with the open ones still unknown. The pause
                // doubles from 30 ms to 60, 120 and so on, so that copying takes an ever smaller
                // share of a long run.
                so_far(std::make_shared<FormulaValues>(result));
                next = std::chrono::steady_clock::now() + (pause *= 2);
            }
            return !stop.requested();
        };
        // The check for no formulas has to come first, since collect() then leaves row_first_
        // empty. The second pass covers all cells; those done in the first return at once.
        return result.cells_.empty() ||
               ((first >= end || evaluate_some(row_first_[first], row_first_[end])) &&
                evaluate_some(0, result.cells_.size()));
    }

    FormulaValues result;

private:
    struct Column {
        std::vector<uint32_t> cells;  // its formulas, from the first row on
        size_t known = 0;             // so many of them, from the first one on, have their value
    };
    struct Frame {
        uint32_t cell;
        bool waited;  // for the cells that it needs
    };
    struct Operand {
        CellValue value;
        // Points into steps_, so it is valid until the next formula is read.
        const FormulaStep* range = nullptr;

        // A range can only be a direct argument of a function; where one value is needed, as in
        // "=B1:C1", it becomes #VALUE!.
        CellValue single() const { return range ? error_value(CellError::value) : value; }
    };
    struct Running {
        uint32_t next_row;
        Totals totals;
    };

    void collect() {
        std::string room;
        for (size_t number = 0; number < rows_.blocks(); ++number) {
            const SheetRows::Block block = rows_.block(number);
            if (!block.formulas) continue;
            for (size_t row = block.first; row < block.first + block.count; ++row) {
                CellWalk cells(rows_[row].text, rows_.delimiter());
                for (uint32_t column = 0; cells.next(); ++column) {
                    const std::string_view raw = cells.raw();
                    // A cheap look at the first two characters spares most cells the unquoting;
                    // is_formula then decides on the plain text.
                    if (raw.size() < 2 || (raw[0] != '=' && (raw[0] != '"' || raw[1] != '='))) continue;
                    if (!is_formula(cells.text(room))) continue;
                    columns_[column].cells.push_back(static_cast<uint32_t>(result.cells_.size()));
                    result.cells_.push_back({static_cast<uint32_t>(row), column});
                }
            }
        }
        if (result.cells_.empty()) return;
        result.values_.resize(result.cells_.size());
        open_.resize(result.cells_.size());
        row_first_.reserve(rows_.size() + 1);
        // For each row, the index of the first formula in it or after it. Formulas in rows 0, 0
        // and 2 of three rows give 0, 2, 2, 3, so row r has those from entry r up to entry r + 1,
        // and the additional entry closes the last row.
        for (size_t row = 0, cell = 0; row <= rows_.size(); ++row) {
            while (cell < result.cells_.size() && result.cells_[cell].row < row) ++cell;
            row_first_.push_back(static_cast<uint32_t>(cell));
        }
    }

    bool known(uint32_t cell) const { return result.values_[cell].kind != CellValue::unknown; }
    CellValue text_value(std::string_view text) {
        CellValue value;
        // The value keeps a pointer to the new element, so texts_ must leave its elements in place
        // as it grows.
        value.kind = CellValue::text, value.words = &result.texts_->emplace_back(text);
        return value;
    }
    static constexpr uint32_t kNoFormula = UINT32_MAX;
    uint32_t formula_at(uint32_t row, uint32_t column) const {
        if (row >= rows_.size()) return kNoFormula;
        const auto at = first_formula(row, column);
        // The end of the row is tested first: there the iterator may be the end of all cells,
        // which must not be read.
        return at == result.cells_.begin() + row_first_[row + 1] || at->column != column
                   ? kNoFormula
                   : static_cast<uint32_t>(at - result.cells_.begin());
    }
    std::vector<FormulaValues::Cell>::const_iterator first_formula(size_t row, uint32_t column) const {
        return std::lower_bound(result.cells_.begin() + row_first_[row],
                                result.cells_.begin() + row_first_[row + 1],
                                FormulaValues::Cell{static_cast<uint32_t>(row), column});
    }

    // Walks the row from a cell shortly before that column, which `column` becomes: in a wide row, a walk
    // from the first cell to each would take the square of their number.
    CellWalk walk_near(size_t row, uint32_t& column) {
        constexpr uint32_t kStep = 64;
        const std::string_view text = rows_[row].text;
        // Column 200 gives step 3, so the walk begins at cell 192 and `column` becomes 192.
        const uint32_t step = column / kStep;
        if (step == 0) return column = 0, CellWalk(text, rows_.delimiter());
        std::vector<uint32_t>& starts = starts_[row];
        // The first far look into a row notes the offsets of cells 0, 64, 128 and so on; later
        // looks reuse them.
        if (starts.empty()) {
            CellWalk cells(text, rows_.delimiter());
            for (uint32_t number = 0; cells.next(); ++number)
                if (number % kStep == 0)
                    starts.push_back(static_cast<uint32_t>(cells.raw().data() - text.data()));
        }
        // In a row too short for the column, the walk begins at the last noted cell and runs out
        // before reaching it.
        column = std::min(step, static_cast<uint32_t>(starts.size()) - 1) * kStep;
        return CellWalk(text.substr(starts[column / kStep]), rows_.delimiter());
    }

    std::string_view raw_at(uint32_t row, uint32_t column) {
        uint32_t at = column;
        CellWalk cells = walk_near(row, at);
        while (cells.next())
            if (at++ == column) return cells.raw();
        return {};
    }

    // An explicit stack: a chain of cells may be as long as the table.
    void evaluate(uint32_t root, const Cancel& stop) {
        if (known(root)) return;
        // One budget for the root and all formulas it has to wait for. Those already known are not
        // visited again and cost nothing.
        size_t budget = kMostRangeCells, turns = 0;
        stack_.assign(1, {root, false});
        while (!stack_.empty()) {
            // A copy, since pushing onto stack_ may move its frames. The reference to the value is
            // fine: values_ keeps its size after collect().
            const Frame frame = stack_.back();
            CellValue& value = result.values_[frame.cell];
            // A cell can be on the stack twice when two others need it; the lower frame then finds
            // the work done.
            if (known(frame.cell)) {
                stack_.pop_back();
                continue;
            }
            if ((++turns & 1023) == 0 && stop.requested()) return;
            // The formula is read again when its frame comes back after waiting, because the cells
            // above it have overwritten formula_, tokens_ and steps_.
            if (const auto fault = read(frame.cell)) {
                value = error_value(*fault);
            } else if (!frame.waited) {
                needed_.clear();
                if (open_[frame.cell]) {
                    value = error_value(CellError::cycle);
                } else if (open_[frame.cell] = true; !collect_references(budget)) {
                    value = error_value(CellError::limit);
                } else if (std::ranges::any_of(needed_, [&](uint32_t cell) { return open_[cell]; })) {
                    value = error_value(CellError::cycle);
                } else if (needed_.empty()) {
                    value = work_out();
                } else {
                    // Has to be set before the pushes, while this frame is still the last. When it
                    // is on top again, all that it needs has a value, and it goes straight to
                    // work_out().
                    stack_.back().waited = true;
                    for (const uint32_t cell : needed_) stack_.push_back({cell, false});
                    continue;
                }
            } else {
                value = work_out();
            }
            open_[frame.cell] = false;
            stack_.pop_back();
        }
    }

    std::optional<CellError> read(uint32_t cell) {
        const FormulaValues::Cell& place = result.cells_[cell];
        // The view may point into room_, a member, so that work_out() can still cut the quoted
        // texts out of it.
        formula_ = CellWalk::plain_cell(raw_at(place.row, place.column), room_).substr(1);
        if (const auto fault = tokenize_formula(formula_, tokens_)) return fault;
        return parse_formula(formula_, tokens_, steps_);
    }

    // The formulas that this one needs and whose values aren't there.
    bool collect_references(size_t& budget) {
        for (const FormulaStep& step : steps_) {
            if (step.kind == FormulaStep::cell) {
                const uint32_t cell = formula_at(step.row, step.column);
                if (cell != kNoFormula && !known(cell)) needed_.push_back(cell);
            } else if (step.kind == FormulaStep::range) {
                // Only cells within the table count: A1:A5000000 in a table of 100 rows costs 100.
                // The charge is made on the first visit, not again after waiting.
                const size_t rows = clipped(step.row, step.last_row, rows_.size());
                const size_t columns = clipped(step.column, step.last_column, widest_);
                if (rows * columns > budget) return false;
                budget -= rows * columns;
                if (rows > 0) collect_range(step);
            }
        }
        return true;
    }
    static size_t clipped(size_t first, size_t last, size_t size) {
        return first >= size ? 0 : std::min(last, size - 1) - first + 1;
    }

    void collect_range(const FormulaStep& range) {
        auto look_at = [&](Column& column) {
            while (column.known < column.cells.size() && known(column.cells[column.known])) ++column.known;
            auto from = std::lower_bound(
                column.cells.begin() + static_cast<long>(column.known), column.cells.end(), range.row,
                [&](uint32_t cell, uint32_t row) { return result.cells_[cell].row < row; });
            for (; from != column.cells.end() && result.cells_[*from].row <= range.last_row; ++from)
                if (!known(*from)) needed_.push_back(*from);
        };
        // Goes through whichever is shorter, the columns of the range or those that have formulas.
        if (range.last_column - range.column < columns_.size()) {
            for (uint32_t column = range.column; column <= range.last_column; ++column)
                if (auto found = columns_.find(column); found != columns_.end()) look_at(found->second);
        } else {
            for (auto& [number, column] : columns_)
                if (number >= range.column && number <= range.last_column) look_at(column);
        }
    }

    CellValue cell_value(uint32_t row, uint32_t column) {
        if (const uint32_t cell = formula_at(row, column); cell != kNoFormula) return result.values_[cell];
        CellValue value;
        // An empty cell keeps the amount 0 for calculations but shows no text: "=D9" gives nothing
        // and "=-D9" gives 0.
        value.kind = CellValue::empty;
        if (row >= rows_.size()) return value;
        std::string room;
        const std::string_view text = CellWalk::plain_cell(raw_at(row, column), room);
        if (text.empty()) return value;
        if (const auto amount = read_cell_number(text)) return number_value(*amount);
        // A long text that many cells repeat is kept once.
        CellValue& kept = texts_[uint64_t{row} << 32 | column];
        // The lookup above makes an entry where there was none, and `unknown` marks it as new.
        if (kept.kind == CellValue::unknown) kept = text_value(text);
        return kept;
    }

    // Runs the steps on a stack of operands. For "=1+2*3" it holds 1, 2, 3, then 1, 6, then 7. The
    // parser sees to it that each step finds its operands and that one is left at the end.
    CellValue work_out() {
        operands_.clear();
        for (const FormulaStep& step : steps_) {
            Operand made;
            switch (step.kind) {
                case FormulaStep::number: made.value = number_value(step.value); break;
                case FormulaStep::text: {
                    std::string room;
                    // A quoted text follows the same rules as a quoted cell, so the same function
                    // takes off the quotes and halves the doubled ones.
                    made.value = text_value(
                        CellWalk::plain_cell(formula_.substr(step.begin, step.end - step.begin), room));
                    break;
                }
                case FormulaStep::cell: made.value = cell_value(step.row, step.column); break;
                case FormulaStep::range: made.range = &step; break;
                case FormulaStep::negate: made.value = negative(operands_.back().single()); break;
                case FormulaStep::call: made.value = call(step); break;
                default: {
                    // The right operand is on top. It is taken off here, while the left one stays
                    // until the result replaces it below.
                    const CellValue right = operands_.back().single();
                    operands_.pop_back();
                    made.value = calculate(step.kind, operands_.back().single(), right);
                }
            }
            // Depends on the order of FormulaStep::Kind: what comes after `range` works on
            // operands and replaces the last one. A call has already removed its own arguments.
            const bool replaces = step.kind > FormulaStep::range && step.kind != FormulaStep::call;
            if (replaces) operands_.pop_back();
            operands_.push_back(std::move(made));
        }
        return operands_.back().single();
    }

    static CellValue negative(const CellValue& value) {
        if (value.kind == CellValue::error) return value;
        if (value.kind == CellValue::text) return error_value(CellError::value);
        return number_value(value.kind == CellValue::number ? -value.amount : -0.0);
    }

    static CellValue calculate(FormulaStep::Kind how, const CellValue& left, const CellValue& right) {
        // The left side is judged first, so its error wins over one on the right. A text is never
        // read as a number here, not even "12" in quotes.
        for (const CellValue* side : {&left, &right}) {
            if (side->kind == CellValue::error) return *side;
            if (side->kind == CellValue::text) return error_value(CellError::value);
        }
        const double a = left.amount, b = right.amount;  // 0 where the cell is empty
        switch (how) {
            case FormulaStep::add: return number_value(a + b);
            case FormulaStep::subtract: return number_value(a - b);
            case FormulaStep::multiply: return number_value(a * b);
            default: return b == 0 ? error_value(CellError::div) : number_value(a / b);
        }
    }

    CellValue call(const FormulaStep& step) {
        Totals totals;
        // The arguments are the last operands on the stack; those below belong to the expression
        // around the call.
        const size_t first = operands_.size() - step.arguments;
        for (size_t i = first; i < operands_.size(); ++i) {
            if (operands_[i].range)
                add_range(*operands_[i].range, totals);
            else
                totals.add(operands_[i].value);
        }
        operands_.resize(first);
        return totals.result(step.function);
    }

    // A range that only grew goes on from where the last one ended: running totals cost one row each.
    void add_range(const FormulaStep& range, Totals& totals) {
        const size_t end = std::min<size_t>(range.last_row + size_t{1}, rows_.size());
        if (range.row >= end || range.column >= widest_) return;
        const auto last_column = static_cast<uint32_t>(std::min<size_t>(range.last_column, widest_ - 1));
        // The kept totals replace `totals` at the end, so they serve only while nothing has been
        // added. SUM(B1:B4,1) can use them; SUM(1,B1:B4) adds its rows one after the other.
        if (totals.count > 0 || totals.fault)
            return add_rows(range.row, end, range.column, last_column, totals);
        if (running_.size() >= kMostTotalsKept) running_.clear();
        // The last row is not part of the key: after SUM(A$1:A9), SUM(A$1:A10) finds the same
        // entry and adds one row.
        auto [kept, fresh] =
            running_.try_emplace({range.row, range.column, last_column}, Running{range.row, {}});
        Running& running = kept->second;
        // The kept total already goes past this range, and a total can't be taken back, so it
        // starts anew.
        if (running.next_row > end) running = {range.row, {}};
        add_rows(running.next_row, end, range.column, last_column, running.totals);
        running.next_row = static_cast<uint32_t>(end);
        totals = running.totals;
    }

    // Tells of the row's cells in these columns: the number, or a mark.
    template <typename Tell>
    void read_row(size_t row, uint32_t first_column, uint32_t last_column, Tell tell) {
        auto formula = first_formula(row, first_column);
        const auto end = result.cells_.begin() + row_first_[row + 1];
        uint32_t column = first_column;
        for (CellWalk cells = walk_near(row, column); column <= last_column && cells.next(); ++column) {
            // walk_near may begin up to 63 cells too early. Cells past the end of a short row are
            // not told of at all.
            if (column < first_column) continue;
            if (formula != end && formula->column == column)
                ++formula, tell(column, std::bit_cast<double>(kAsk));
            else
                tell(column, read_cell_number(cells.text(room_for_cell_)).value_or(kNone));
        }
    }

    void add_rows(size_t from, size_t end, uint32_t first_column, uint32_t last_column, Totals& totals) {
        auto add = [&](size_t row, uint32_t column, double amount, Totals& to) {
            if (!std::isnan(amount))
                to.add(amount);
            else if (std::bit_cast<uint64_t>(amount) == kAsk)
                to.add(result.values_[formula_at(static_cast<uint32_t>(row), column)]);
        };
        // Such wide ranges are read straight from the text and leave no columns in the cache.
        if (last_column - first_column >= kMostColumnsKept) {
            for (; from < end; ++from)
                read_row(from, first_column, last_column,
                         [&](uint32_t column, double amount) { add(from, column, amount, totals); });
            return;
        }
        for (size_t stop = 0; from < end; from = stop) {
            const size_t number = rows_.block_of(from);
            const SheetRows::Block block = rows_.block(number);
            stop = std::min(end, block.first + block.count);
            // The totals of a block are kept only where the range covers all of it, as every
            // formula in it then has its final value. Before ten million cells have been added one
            // by one, the keeping isn't begun.
            const bool whole = stop - from == block.count && added_singly_ > kMostAddedSingly;
            if (whole) {
                const auto known = whole_blocks_.find({number, first_column, last_column});
                if (known != whole_blocks_.end()) {
                    totals.add(known->second);
                    continue;
                }
            }
            Totals own;
            Totals& to = whole ? own : totals;
            load_numbers(number, first_column, last_column);
            // Row by row and then by column, as in the wide case above, so the first error met is
            // the same.
            for (size_t row = from; row < stop; ++row)
                for (uint32_t i = 0; i < loaded_.size(); ++i)
                    add(row, first_column + i, loaded_[i][row - block.first], to);
            added_singly_ += (stop - from) * loaded_.size();
            if (!whole) continue;
            if (whole_blocks_.size() >= 16 * kMostTotalsKept) whole_blocks_.clear();
            whole_blocks_.emplace(std::array<size_t, 3>{number, first_column, last_column}, own);
            totals.add(own);
        }
    }

    // The numbers of these columns in one block of rows, into `loaded_`.
    void load_numbers(size_t number, uint32_t first_column, uint32_t last_column) {
        const SheetRows::Block block = rows_.block(number);
        auto key = [&](uint32_t column) { return uint64_t{number} << 32 | column; };
        loaded_.clear();
        for (uint32_t column = first_column; column <= last_column; ++column) {
            auto found = numbers_.find(key(column));
            // One missing column is enough to read them all again, since each row has to be walked
            // anyway.
            if (found == numbers_.end()) break;
            loaded_.push_back(found->second.data());
        }
        const size_t columns = size_t{last_column} - first_column + 1;
        if (loaded_.size() == columns) return;

        // Emptied before the new pointers are gathered: loaded_ points into these vectors, and
        // clearing later would leave it dangling. Each call makes the pointers of the last one
        // void.
        if (kept_numbers_ > kMostNumbersKept) numbers_.clear(), kept_numbers_ = 0;
        kept_numbers_ += columns * block.count;
        // Rows that end before a column tell nothing of it, so their places keep the mark for no
        // number.
        std::vector<std::vector<double>> read(columns, std::vector<double>(block.count, kNone));
        for (size_t row = block.first; row < block.first + block.count; ++row)
            read_row(row, first_column, last_column, [&](uint32_t column, double amount) {
                read[column - first_column][row - block.first] = amount;
            });
        loaded_.clear();
        for (uint32_t column = first_column; column <= last_column; ++column) {
            std::vector<double>& kept = numbers_[key(column)];
            kept = std::move(read[column - first_column]);
            // Growing the map leaves its vectors where they are, so pointers taken earlier in this
            // loop hold.
            loaded_.push_back(kept.data());
        }
    }

    const SheetRows& rows_;
    // Has to be declared after rows_, which it is computed from: members are initialized in this
    // order.
    size_t widest_ = rows_.widest();
    std::vector<uint32_t> row_first_;                           // the first formula of each row, and the end
    std::unordered_map<size_t, std::vector<uint32_t>> starts_;  // of each 64th cell, in wide rows
    std::unordered_map<uint32_t, Column> columns_;
    std::vector<bool> open_;  // their value waits for others
    std::unordered_map<uint64_t, CellValue> texts_;
    std::unordered_map<uint64_t, std::vector<double>> numbers_;
    size_t kept_numbers_ = 0;
    // The key is the first row, the first column and the last column.
    std::map<std::array<uint32_t, 3>, Running> running_;
    std::map<std::array<size_t, 3>, Totals> whole_blocks_;  // by their number and the columns
    size_t added_singly_ = 0;

    // What one step needs, kept for the next.
    std::vector<Frame> stack_;
    std::vector<uint32_t> needed_;
    std::string room_, room_for_cell_;
    std::string_view formula_;
    std::vector<FormulaToken> tokens_;
    std::vector<FormulaStep> steps_;
    std::vector<Operand> operands_;
    std::vector<const double*> loaded_;
};

SharedValues evaluate_formulas(const SheetRows& rows, size_t first, size_t last, const Cancel& stop,
                               const std::function<void(SharedValues)>& so_far) {
    FormulaRun run(rows);
    // A stopped run gives null, not the values found so far; those go out through `so_far` alone.
    if (!run.evaluate_all(first, last, stop, so_far)) return nullptr;
    return std::make_shared<FormulaValues>(std::move(run.result));
}

}  // namespace zelk::app
