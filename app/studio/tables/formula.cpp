/*
 * Turns formula text into steps that can be worked out, and rewrites its references when cells
 * move. tokenize_formula cuts what follows the "=" into tokens that keep their offsets, and
 * parse_formula has FormulaParser put them into postfix order; both answer with an error, or with
 * nothing where all went well. Rewriting needs only the tokens: rewrite_references copies the text
 * between references as it stands and asks its caller what each reference becomes.
 * ReferenceShift::apply answers for inserted or deleted rows and columns, move_own_references for
 * a row that moved.
 */
#include "app/studio/tables/formula.h"

#include <algorithm>
#include <array>
#include <tuple>

#include "app/studio/tables/cells.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

// Bounds the recursion of the parser. The outermost expression is level 1, so 63 nested
// parentheses still pass and 64 give #ERROR.
constexpr int kDeepest = 64;
constexpr uint32_t kLastRow = 10'000'000;

bool is_one(char c, std::string_view those) { return those.contains(c); }
bool is_letter_at(std::string_view text, size_t at) {
    return at < text.size() && is_letter(static_cast<unsigned char>(text[at]));
}
bool is_digit_at(std::string_view text, size_t at) {
    return at < text.size() && is_digit(static_cast<unsigned char>(text[at]));
}

// "$B$7", and its length; 0 where none begins there.
size_t read_reference(std::string_view text, CellRef& ref) {
    size_t at = 0;
    ref = {};
    if (text.starts_with('$')) ref.column_absolute = true, ++at;
    uint32_t column = 0;
    const size_t letters = at;
    // Base 26 without a zero digit: the low five bits are 1 for "A" and "a" alike, so "AB" is 1 *
    // 26 + 2 = 28 and is stored as column 27. A fourth letter ends the attempt.
    for (; is_letter_at(text, at); ++at) {
        if (at - letters == 3) return 0;
        column = column * 26 + static_cast<uint32_t>(text[at] & 0x1f);
    }
    if (at == letters) return 0;
    if (at < text.size() && text[at] == '$') ref.row_absolute = true, ++at;
    uint32_t row = 0;
    const size_t digits = at;
    // The cap after each digit keeps a long run of digits from overflowing, and one past the last
    // row is still turned down below.
    for (; is_digit_at(text, at); ++at)
        row = std::min(row * 10 + static_cast<uint32_t>(text[at] - '0'), kLastRow + 1);
    if (at == digits || row < 1 || row > kLastRow) return 0;
    // "LOG10(" begins like a cell but is a name; with 0 as the answer, tokenize_formula goes on to
    // read it as one.
    if (is_letter_at(text, at) || (at < text.size() && is_one(text[at], "(_"))) return 0;
    ref.row = row - 1, ref.column = column - 1;
    return at;
}

// Rows count from 0 in a CellRef and from 1 in the text. The sum is made in 64 bits because
// ReferenceShift may have capped the row at UINT32_MAX, where adding 1 would wrap.
std::string reference_text(const CellRef& ref) {
    std::string text;
    if (ref.column_absolute) text += '$';
    text += column_label(ref.column);
    if (ref.row_absolute) text += '$';
    return text += std::to_string(uint64_t{ref.row} + 1);
}

// A recursive descent with one method for each level of precedence, from expression (+ and -) down
// to primary. Each appends the steps of its operands before its own, so "1+2*3" becomes 1, 2, 3,
// multiply, add. A method that answers false has left the reason in error_.
class FormulaParser {
public:
    FormulaParser(std::string_view formula, const std::vector<FormulaToken>& tokens,
                  std::vector<FormulaStep>& steps)
        : formula_(formula), tokens_(tokens), steps_(steps) {}

    std::optional<CellError> parse() {
        if (!expression(0)) return error_;
        // An expression can end before the tokens do, as in "1 2" or "1)".
        if (at_ < tokens_.size()) return CellError::error;
        return std::nullopt;
    }

private:
    bool fail(CellError error) { return error_ = error, false; }
    bool sign(std::string_view signs) const {
        return at_ < tokens_.size() && tokens_[at_].kind == FormulaToken::operation &&
               is_one(tokens_[at_].operation_sign, signs);
    }
    void step(FormulaStep::Kind kind) { steps_.emplace_back().kind = kind; }

    bool expression(int depth) {
        if (++depth > kDeepest) return fail(CellError::error);
        if (!term(depth)) return false;
        // A loop, not a recursion, so a long chain stays at one depth. Each step directly follows
        // its right operand, which groups from the left: "10-3-2" is 10, 3, subtract, 2, subtract
        // and gives 5.
        while (sign("+-")) {
            const bool plus = tokens_[at_++].operation_sign == '+';
            if (!term(depth)) return false;
            step(plus ? FormulaStep::add : FormulaStep::subtract);
        }
        return true;
    }

    bool term(int depth) {
        if (!factor(depth)) return false;
        while (sign("*/")) {
            const bool times = tokens_[at_++].operation_sign == '*';
            if (!factor(depth)) return false;
            step(times ? FormulaStep::multiply : FormulaStep::divide);
        }
        return true;
    }

    bool factor(int depth) {
        bool negative = false;
        // Signs fold into at most one step: "--5" has none, "-+-+-5" a single negate. They bind
        // tighter than "*", so "-2*-3" negates both numbers before it multiplies.
        for (; sign("+-"); ++at_) negative ^= tokens_[at_].operation_sign == '-';
        if (!primary(depth)) return false;
        if (negative) step(FormulaStep::negate);
        return true;
    }

    bool primary(int depth) {
        if (at_ == tokens_.size()) return fail(CellError::error);
        const FormulaToken& token = tokens_[at_++];
        switch (token.kind) {
            case FormulaToken::number:
                step(FormulaStep::number), steps_.back().value = token.value;
                return true;
            case FormulaToken::text:
                step(FormulaStep::text);
                steps_.back().begin = token.begin, steps_.back().end = token.end;
                return true;
            case FormulaToken::cell: return cells(token.ref);
            case FormulaToken::name: return call(token, depth);
            case FormulaToken::operation: break;
        }
        // An inner expression that failed has set its own error, such as #NAME? for "(FOO)", and
        // that one has to survive. A stray sign has set none yet.
        if (token.operation_sign != '(' || !expression(depth)) return fail_unless_failed();
        if (!sign(")")) return fail(CellError::error);
        return ++at_, true;
    }
    bool fail_unless_failed() {
        if (!error_) error_ = CellError::error;
        return false;
    }

    bool cells(const CellRef& from) {
        const bool range = sign(":");
        CellRef to = from;
        if (range) {
            if (++at_ == tokens_.size() || tokens_[at_].kind != FormulaToken::cell)
                return fail(CellError::error);
            to = tokens_[at_++].ref;
        }
        step(range ? FormulaStep::range : FormulaStep::cell);
        FormulaStep& cells = steps_.back();
        // The corners may come in any order: "C5:A2" becomes rows 1 to 4 and columns 0 to 2. The
        // evaluator subtracts first from last without a check, so they must be sorted here.
        std::tie(cells.row, cells.last_row) = std::minmax(from.row, to.row);
        std::tie(cells.column, cells.last_column) = std::minmax(from.column, to.column);
        return true;
    }

    bool call(const FormulaToken& name, int depth) {
        static constexpr std::array<std::pair<std::string_view, FormulaStep::Function>, 6> kFunctions{
            {{"SUM", FormulaStep::sum},
             {"AVERAGE", FormulaStep::average},
             {"AVG", FormulaStep::average},
             {"MIN", FormulaStep::min},
             {"MAX", FormulaStep::max},
             {"COUNT", FormulaStep::count}}};
        const std::string_view written = formula_.substr(name.begin, name.end - name.begin);
        const auto* known = std::ranges::find_if(
            kFunctions, [&](const auto& function) { return equal_ignoring_case(function.first, written); });
        // A known name without its "(" counts as unknown too: "SUM" alone gives #NAME?.
        if (known == kFunctions.end() || !sign("(")) return fail(CellError::name);
        ++at_;
        uint32_t arguments = 0;
        if (sign(")")) {
            ++at_;
        } else {
            // Each pass reads one argument, and the loop's ++at_ takes the sign behind it, the
            // closing one included. After a separator another argument must follow, so "SUM(1,)"
            // fails inside expression().
            for (bool more = true; more; ++at_) {
                if (!expression(depth)) return false;
                ++arguments;
                if (!sign(",;)")) return fail(CellError::error);
                more = !sign(")");
            }
        }
        step(FormulaStep::call);
        steps_.back().function = known->second, steps_.back().arguments = arguments;
        return true;
    }

    std::string_view formula_;
    const std::vector<FormulaToken>& tokens_;
    std::vector<FormulaStep>& steps_;
    size_t at_ = 0;
    std::optional<CellError> error_;
};

}  // namespace

std::string_view error_text(CellError error) {
    // In the order of CellError, whose value is the index: a new error needs its text in the same
    // place.
    static constexpr std::string_view kTexts[] = {"#VALUE!", "#DIV/0!", "#ERROR", "#CYCLE",
                                                  "#LIMIT",  "#REF!",   "#NAME?"};
    return kTexts[static_cast<size_t>(error)];
}

std::optional<CellError> tokenize_formula(std::string_view formula, std::vector<FormulaToken>& tokens) {
    tokens.clear();
    for (size_t at = 0; at < formula.size();) {
        const char c = formula[at];
        if (is_one(c, "\t\n\f\r ")) {
            ++at;
            continue;
        }
        FormulaToken token;
        token.begin = static_cast<uint32_t>(at);
        if (c == '"') {
            token.kind = FormulaToken::text;
            // A doubled quote stands for one inside the text, so the search skips the pair and
            // goes on. The token keeps its outer quotes and the doubled ones; the evaluator undoes
            // them.
            for (++at;; at += 2) {
                at = formula.find('"', at);
                if (at == std::string_view::npos) return CellError::error;
                if (at + 1 == formula.size() || formula[at + 1] != '"') break;
            }
            ++at;
        } else if (is_digit_at(formula, at) || c == '.') {
            token.kind = FormulaToken::number;
            // Gathers freely and leaves the verdict to read_cell_number: "1.2.3" is taken whole.
            // An "e" belongs to the number where a sign or digit follows, so the plus in "1e+5" is
            // no addition.
            while (at < formula.size()) {
                if (is_digit_at(formula, at) || formula[at] == '.')
                    ++at;
                else if (is_one(formula[at], "eE") && at + 1 < formula.size() &&
                         (is_one(formula[at + 1], "+-") || is_digit_at(formula, at + 1)))
                    at += 2;
                else
                    break;
            }
            const std::optional<double> value =
                read_cell_number(formula.substr(token.begin, at - token.begin));
            if (!value) return CellError::error;
            token.value = *value;
        } else if (c == '$' || is_letter_at(formula, at)) {
            if (const size_t size = read_reference(formula.substr(at), token.ref)) {
                token.kind = FormulaToken::cell;
                at += size;
            } else if (c == '$') {
                return CellError::error;
            } else {
                token.kind = FormulaToken::name;
                while (is_letter_at(formula, at) || is_digit_at(formula, at) ||
                       (at < formula.size() && formula[at] == '_'))
                    ++at;
            }
        } else if (is_one(c, "()*+,-/:;")) {
            token.operation_sign = c;
            ++at;
        } else {
            // The "#REF!" that rewrite_references writes is met here when the formula is read
            // again, and gives the same error.
            return c == '#' ? CellError::ref : CellError::error;
        }
        token.end = static_cast<uint32_t>(at);
        tokens.push_back(token);
    }
    return std::nullopt;
}

std::optional<CellError> parse_formula(std::string_view formula, const std::vector<FormulaToken>& tokens,
                                       std::vector<FormulaStep>& steps) {
    // The tokens have to come from this very text, since names are looked up in it by their
    // offsets. After an error the steps may hold part of a formula.
    steps.clear();
    return FormulaParser(formula, tokens, steps).parse();
}

namespace {

// Writes the formula anew. `cell` and `range` answer what a reference becomes: nothing where its cells are
// gone.
template <typename Cell, typename Range>
std::string rewrite_references(std::string_view formula, Cell cell, Range range) {
    std::vector<FormulaToken> tokens;
    // The formula must have its "=": token offsets count from behind it, and substr would throw on
    // an empty text.
    const std::string_view after = formula.substr(1);
    if (tokenize_formula(after, tokens)) return std::string(formula);
    std::string text = "=";
    size_t copied = 0;
    for (size_t i = 0; i < tokens.size(); ++i) {
        if (tokens[i].kind != FormulaToken::cell) continue;
        text += after.substr(copied, tokens[i].begin - copied);
        CellRef from = tokens[i].ref;
        // Both ends of a range are judged together, as one may be gone while cells between them
        // remain. Spaces around the colon are not kept.
        const bool two = i + 2 < tokens.size() && tokens[i + 1].operation_sign == ':' &&
                         tokens[i + 2].kind == FormulaToken::cell;
        if (two) {
            CellRef to = tokens[i += 2].ref;
            text += range(from, to) ? reference_text(from) + ":" + reference_text(to) : "#REF!";
        } else {
            text += cell(from) ? reference_text(from) : "#REF!";
        }
        copied = tokens[i].end;
    }
    return text += after.substr(copied);
}

}  // namespace

ReferenceShift ReferenceShift::inserted(bool columns, size_t at, size_t count) {
    ReferenceShift shift;
    shift.columns_ = columns, shift.at_ = at, shift.count_ = count;
    return shift;
}

ReferenceShift ReferenceShift::deleted(bool columns, std::vector<Run> runs) {
    ReferenceShift shift;
    shift.columns_ = columns;
    size_t before = 0;
    // Runs (2, 3) and (10, 1) become {2, 5, 0} and {10, 11, 3}. This sum and the binary search in
    // gone_before() both need the runs in ascending order. at_ keeps its SIZE_MAX, so apply() adds
    // nothing.
    for (auto [first, count] : runs) {
        shift.gone_.push_back({first, first + count, before});
        before += count;
    }
    return shift;
}

// The last run that begins at the index or before it.
const ReferenceShift::Gone* ReferenceShift::gone_before(size_t index) const {
    auto next = std::ranges::upper_bound(gone_, index, {}, &Gone::begin);
    return next == gone_.begin() ? nullptr : &*std::prev(next);
}

std::string ReferenceShift::apply(std::string_view formula) const {
    auto on_axis = [&](CellRef& ref) -> uint32_t& { return columns_ ? ref.column : ref.row; };
    // Where the index goes; `lost` where it is gone: then it is where the next one comes to lie.
    auto moved = [&](uint32_t index, bool& lost) {
        lost = false;
        if (index >= at_) return static_cast<uint32_t>(std::min<size_t>(index + count_, UINT32_MAX));
        const Gone* run = gone_before(index);
        if (!run) return index;
        // With rows 2 to 4 and row 10 deleted, index 12 goes to 12 - 3 - 1 = 8. Index 3 is lost
        // and gives 2, where row 5 comes to lie.
        lost = index < run->end;
        return static_cast<uint32_t>(lost ? run->begin - run->before
                                          : index - run->before - (run->end - run->begin));
    };
    bool lost = false;
    return rewrite_references(
        formula,
        [&](CellRef& ref) {
            on_axis(ref) = moved(on_axis(ref), lost);
            return !lost;
        },
        [&](CellRef& from, CellRef& to) {
            // This may turn the corners about on the other axis, but the parser sorts each axis by
            // itself, so the range covers the same cells.
            if (on_axis(from) > on_axis(to)) std::swap(from, to);
            const uint32_t low = moved(on_axis(from), lost), high = moved(on_axis(to), lost);
            // Now `lost` tells of the far end, and `high` is then one past the last cell that
            // remains. With rows 2 to 4 deleted, A1:A4 has 0 and 2 and becomes A1:A2, while A3:A5
            // has 2 and 2 and is gone.
            if (lost && high <= low) return false;
            on_axis(from) = low, on_axis(to) = lost ? high - 1 : high;
            return true;
        });
}

std::string move_own_references(std::string_view formula, size_t from, size_t to) {
    auto move = [&](CellRef& ref) {
        // Here a "$" holds the row in place, whereas ReferenceShift moves absolute references as
        // well. The answer is always true, so no "#REF!" comes from this.
        if (ref.row == from && !ref.row_absolute) ref.row = static_cast<uint32_t>(to);
        return true;
    };
    return rewrite_references(formula, move,
                              [&](CellRef& first, CellRef& last) { return move(first) && move(last); });
}

std::optional<std::string> with_formulas(std::string_view row, char delimiter,
                                         const std::function<std::string(std::string_view)>& change) {
    std::string written, room;
    bool changed = false;
    size_t column = 0;
    for (CellWalk cells(row, delimiter); cells.next(); ++column) {
        if (column > 0) written += delimiter;
        // The text may lie in `room`, which the next cell uses again, so it has to be written out
        // before the walk goes on.
        const std::string_view text = cells.text(room);
        if (is_formula(text)) {
            const std::string moved = change(text);
            changed = changed || moved != text;
            append_cell(written, moved, delimiter);
        } else {
            append_cell(written, text, delimiter);
        }
    }
    if (!changed) return std::nullopt;
    return written;
}

}  // namespace zelk::app
