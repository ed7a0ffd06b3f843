/*
 * Builds workbooks from .xlsx archives, from delimited text and from rows given by the program. In
 * each case the cells are gathered first, with views into a Texts store that the workbook then
 * holds, and settle brings them into the order that OfficeSheet::cell searches. Cells of an .xlsx
 * may only give the number of a shared text; these are noted while the sheets are read and filled
 * in after the last one. That has to happen before settle, which drops empty cells and moves the
 * others, so that the noted positions would no longer fit.
 */
#include <algorithm>
#include <map>

#include "app/office/readers.h"
#include "app/office/xml_text.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/number.h"
#include "base/text/plain_run.h"
#include "base/text/text_store.h"

namespace zelk::app {
namespace {

constexpr size_t kMostCells = 5'000'000, kMostRows = 1 << 20, kMostSheets = 4096;

// Cells only have views into this, so it must live as long as they do. `shared` has to be complete
// before a view of it is taken, because growing may move its bytes.
struct Texts {
    TextStore own;
    std::string shared;  // those that cells name by number, behind each other
};

// A cell whose text is one of the shared ones.
struct Numbered {
    // Positions instead of pointers: both the sheets and their cells are in vectors that still
    // grow while these are gathered.
    uint32_t sheet, cell, text;
};

// Some programs write "<x:c>" for "<c>".
struct Names {
    // `before` is the prefix with its colon, "x:", or empty. `spoken` has the "<" in it because it
    // is searched for in raw markup and not compared with a tag.
    explicit Names(const std::string& before)
        : space(before),
          row(before + "row"),
          cell(before + "c"),
          value(before + "v"),
          formula(before + "f"),
          text(before + "t"),
          shared(before + "si"),
          sheet(before + "sheet"),
          spoken("<" + before + "rPh") {}
    std::string space, row, cell, value, formula, text, shared, sheet, spoken;
};

// What the elements of that name say: mostly one alone, without anything to decode.
std::string_view value_text(std::string_view xml, std::string_view tag, std::string& room) {
    // The short way for "<v>42</v>": the start tag has 3 characters, the rest is "42</v>", its
    // first "<" is at 2, and 2 + 4 is its whole length, so "42" is returned as a view of `xml`. A
    // prefix, an attribute, an entity or a second element leads to the long way below.
    if (const XmlTag first = next_xml_tag(xml); first.text.size() == 3 && first.starts(tag)) {
        const std::string_view rest = xml.substr(static_cast<size_t>(first.text.end() - xml.begin()));
        const size_t plain = plain_run(rest, 0), end = rest.find_first_of("<&");
        if (end < plain && rest.size() == end + 4 && rest.substr(end + 2).starts_with(tag))
            return rest.substr(0, end);
    }
    // The view is into `room`, so it ends with the next call that uses the same one.
    return room = collect_element_text(xml, tag);
}

// From "B12", counted from 0.
bool read_place(std::string_view reference, OfficeCell& cell) {
    // Letters are digits from 1 to 26, and & 31 gives the same for both cases. "AZ1": 1, then 1 *
    // 26 + 26 = 52, which is column 51 and row 0. Adding stops once the value reaches UINT32_MAX,
    // so any number of letters fits into 64 bits, and the result is capped.
    uint64_t column = 0;
    size_t letters = 0;
    for (; letters < reference.size() && is_letter(static_cast<unsigned char>(reference[letters])); ++letters)
        if (column < UINT32_MAX) column = column * 26 + (reference[letters] & 31);
    reference.remove_prefix(letters);
    if (reference.starts_with('+')) reference.remove_prefix(1);
    const auto row = read_number<uint32_t>(reference);
    // Refuses "12", "B", "B0" and "$C$1", which has no letter at its start.
    if (!letters || !row || !*row) return false;
    cell.row = *row - 1;
    cell.column = static_cast<uint32_t>(std::min<uint64_t>(column, UINT32_MAX) - 1);
    return true;
}

// The cells' order and the rows' beginnings, once all texts are known.
void settle(OfficeSheet& sheet) {
    auto& cells = sheet.cells;
    // This also drops cells whose shared text was never found, as their text is still empty.
    std::erase_if(cells, [](const OfficeCell& cell) { return cell.text.empty() && cell.formula.empty(); });
    auto place = [](const OfficeCell& cell) { return std::pair(cell.row, cell.column); };
    // With less_equal two equal neighbours count as unsorted, so duplicates get into this branch
    // as well. The stable sort keeps them in file order; going backwards, unique keeps the last of
    // each place and gathers the survivors at the end, and what is in front of them is erased.
    // B2=1, A1, B2=2 becomes A1, B2=2.
    if (!std::ranges::is_sorted(cells, std::less_equal(), place)) {
        std::ranges::stable_sort(cells, {}, place);
        // Of two in one place the later one counts.
        const auto rest = std::unique(cells.rbegin(), cells.rend(),
                                      [&](const auto& a, const auto& b) { return place(a) == place(b); });
        cells.erase(cells.begin(), rest.base());
    }
    sheet.row_begins.reserve(cells.empty() ? 0 : cells.back().row + 2);
    // row_begins[r] becomes the index of the first cell in row r or below it. Cells in rows 0, 0
    // and 2 give {0, 2, 2} and, with the closing entry, {0, 2, 2, 3}: row 1 spans 2 to 2 and is
    // empty.
    for (size_t i = 0; i < cells.size(); ++i) {
        sheet.row_begins.resize(cells[i].row + 1, static_cast<uint32_t>(i));
        sheet.columns = std::max<size_t>(sheet.columns, cells[i].column + 1);
    }
    if (!cells.empty()) sheet.row_begins.push_back(static_cast<uint32_t>(cells.size()));
}

// Reads one archive, once: read() gives its texts away at the end. The sheets' list comes first,
// then the cells, then the shared texts, and settle last.
class XlsxReader {
public:
    XlsxReader(ZipArchive archive, const SheetLimits& limits)
        : archive_(std::move(archive)), limits_(limits) {
        // row_begins has an entry for each row up to the last, even for empty ones, so a single
        // cell in a very high row would otherwise make it huge.
        limits_.rows = std::min(limits_.rows, kMostRows);
    }

    Result<OfficeWorkbook> read() {
        if (archive_.entries().empty()) return fail("ZipDamaged", translate("Not a valid .xlsx archive"));
        std::vector<std::pair<std::string, std::string>> parts = TRY(list_sheets());
        // list_sheets never succeeds with an empty list, so size() - 1 doesn't wrap around.
        const size_t only = std::min(limits_.only, parts.size() - 1);
        OfficeWorkbook workbook;
        for (size_t i = 0; i < parts.size(); ++i) {
            OfficeSheet sheet;
            sheet.name = std::move(parts[i].first);
            // A sheet that isn't asked for still goes into the list, with its name and no cells.
            if (limits_.only == SheetLimits::kAll || i == only) {
                // A damaged sheet is left out, and the next one takes its index. The numbers noted
                // for it have to go too, or they would be written into cells of that next sheet.
                // Errors other than damage end the whole reading.
                const size_t known = numbered_.size();
                const Result<void> done =
                    read_cells(parts[i].second, static_cast<uint32_t>(workbook.sheets.size()), sheet);
                if (!done && !is_damage(done.error())) return std::unexpected(done.error());
                if (!done) {
                    numbered_.resize(known);
                    continue;
                }
            }
            workbook.sheets.push_back(std::move(sheet));
        }
        if (workbook.sheets.empty())
            return fail("ZipDamaged", translate("No readable worksheets found in .xlsx"));
        TRY(read_shared_texts(workbook));
        for (OfficeSheet& sheet : workbook.sheets) settle(sheet);
        workbook.texts = std::move(texts_);
        return workbook;
    }

private:
    static bool is_damage(const Error& error) { return error == "ZipDamaged" || error == "FileNotFound"; }

    // Calls `found` with each tag, as long as it wants more. A member that is missing or damaged ends there.
    template <typename Found>
    Result<void> each_tag(std::string_view member, Found found) {
        auto content = archive_.open(member);
        if (!content) return {};
        XmlReader xml(std::move(*content));
        for (;;) {
            const Result<XmlTag> tag = xml.next();
            if (!tag && !is_damage(tag.error())) return std::unexpected(tag.error());
            if (!tag || !*tag) return {};
            // The prefix belongs to the member and is known from its tags, so the names are
            // brought up to date before `found` compares with them.
            if (names_.space != xml.space()) names_ = Names(xml.space());
            const Result<bool> goes_on = found(xml, *tag);
            if (!goes_on && !is_damage(goes_on.error())) return std::unexpected(goes_on.error());
            if (!goes_on || !*goes_on) return {};
        }
    }

    // Names and members, in the workbook's order.
    Result<std::vector<std::pair<std::string, std::string>>> list_sheets() {
        std::map<std::string, std::string> targets;
        TRY(each_tag("xl/_rels/workbook.xml.rels", [&](XmlReader&, const XmlTag& tag) -> Result<bool> {
            if (!tag.starts("Relationship")) return true;
            const auto id = xml_attribute(tag.text, "Id"), target = xml_attribute(tag.text, "Target");
            if (!id || !target) return true;
            // Targets may be absolute or relative to "xl/": "/xl/worksheets/sheet1.xml" and
            // "worksheets/sheet1.xml" both lead to "xl/worksheets/sheet1.xml".
            const std::string path = target->substr(std::min(target->find_first_not_of('/'), target->size()));
            targets[*id] = path.starts_with("xl/") ? path : "xl/" + path;
            // This error is not damage, so each_tag passes it on instead of ending quietly.
            if (targets.size() > 2 * kMostSheets) return fail("FileTooBig");
            return true;
        }));
        std::vector<std::pair<std::string, std::string>> sheets;
        TRY(each_tag("xl/workbook.xml", [&](XmlReader&, const XmlTag& tag) -> Result<bool> {
            if (!tag.starts(names_.sheet)) return true;
            // A sheet whose id leads nowhere is left out. If that leaves none, the archive's own
            // names are used below.
            const auto found = targets.find(xml_attribute(tag.text, "r:id").value_or(""));
            if (found != targets.end())
                sheets.emplace_back(xml_attribute(tag.text, "name").value_or("Sheet"), found->second);
            if (sheets.size() > kMostSheets) return fail("FileTooBig");
            return true;
        }));
        if (!sheets.empty()) return sheets;
        for (const ZipEntry& entry : archive_.entries())
            if (entry.name.starts_with("xl/worksheets/sheet") && entry.name.ends_with(".xml"))
                sheets.emplace_back("", entry.name);
        if (sheets.size() > kMostSheets) return fail("FileTooBig");
        // The first of each pair is still empty here, so the member's name decides the order.
        std::ranges::sort(sheets);
        for (size_t i = 0; i < sheets.size(); ++i) sheets[i].first = "Sheet" + std::to_string(i + 1);
        if (sheets.empty()) return fail("ZipDamaged", translate("No readable worksheets found in .xlsx"));
        return sheets;
    }

    Result<void> read_cells(const std::string& member, uint32_t index, OfficeSheet& sheet) {
        XmlReader xml(TRY(archive_.open(member)));
        uint64_t row = 0, column = 0;  // the last one, from 1: what doesn't say where it is follows it
        for (;;) {
            const Result<XmlTag> tag = xml.next();
            if (!tag && sheet.has_more && tag.error() == "FileTooBig")
                return {};  // nothing that shows is missing
            if (!tag) return std::unexpected(tag.error());
            if (!*tag) return {};
            if (names_.space != xml.space()) names_ = Names(xml.space());
            if (!tag->starts(names_.cell)) {
                if (tag->starts(names_.row)) {
                    row = read_number<uint32_t>(raw_xml_attribute(tag->text, "r")).value_or(row + 1);
                    column = 0;
                }
                continue;
            }
            // Takes in the whole cell up to its end tag, so the tags inside it don't come up in
            // this loop.
            const XmlElement element = TRY(xml.element());
            const std::string_view reference = raw_xml_attribute(element.start_tag, "r");
            OfficeCell cell;
            if (reference.empty()) {
                // A cell before any row counts as being in the first. `column` is the last one
                // counted from 1, which is the next one counted from 0: after B2 it is 2, so the
                // following cell is C2.
                cell.row = static_cast<uint32_t>(std::clamp<uint64_t>(row, 1, UINT32_MAX) - 1);
                cell.column = static_cast<uint32_t>(std::min<uint64_t>(column, UINT32_MAX - 1));
            } else if (!read_place(reference, cell)) {
                continue;
            }
            row = cell.row + uint64_t{1};
            column = cell.column + uint64_t{1};
            const std::optional<uint32_t> shared = read_text(element, cell);
            // A cell with nothing but a style has moved the position by now, but doesn't count as
            // content beyond the limits.
            if (!shared && cell.text.empty() && cell.formula.empty()) continue;
            const bool below = cell.row >= limits_.rows;
            // A cell too far right only sets the mark, since later rows may still have cells that
            // fit; one below the limit ends the reading.
            if (below || cell.column >= limits_.columns || sheet.cells.size() >= kMostCells) {
                sheet.has_more = true;
            } else {
                // Noted before the cell is added, while size() is still the index it will get.
                if (shared) numbered_.push_back({index, static_cast<uint32_t>(sheet.cells.size()), *shared});
                sheet.cells.push_back(cell);
            }
            // Rows come in their order: what follows isn't even unpacked.
            if (below || sheet.cells.size() >= kMostCells) return {};
        }
    }

    // Or the number of the shared text that the cell has.
    std::optional<uint32_t> read_text(const XmlElement& element, OfficeCell& cell) {
        if (element.inner.empty()) return std::nullopt;
        // A quick test that spares most cells the search: the letter may also stand in other text,
        // and find_xml_elements decides.
        if (element.inner.contains(names_.formula)) {
            const std::vector<XmlElement> formulas = find_xml_elements(element.inner, names_.formula);
            const std::string formula =
                formulas.empty() ? "" : decode_xml_entities(trim_white_space(formulas[0].inner));
            if (!formula.empty()) cell.formula = texts_->own.keep("=", formula);
        }
        const std::string_view type = raw_xml_attribute(element.start_tag, "t");
        std::string_view text =
            value_text(element.inner, type == "inlineStr" ? names_.text : names_.value, room_);
        // The cell's text stays empty until read_shared_texts. If the number can't be read,
        // nothing is noted, and the cell survives only if it has a formula.
        if (type == "s") {
            text = trim_white_space(text);
            if (text.starts_with('+')) text.remove_prefix(1);
            return read_number<uint32_t>(text);
        }
        if (type == "b")
            cell.text = trim_white_space(text) == "1" ? "TRUE" : "FALSE";
        else
            cell.text = texts_->own.keep(text);
        return std::nullopt;
    }

    // As far as cells name them.
    Result<void> read_shared_texts(OfficeWorkbook& workbook) {
        // Text n lies between ends[n] and ends[n + 1]. "x" and "tokyo" make "xtokyo" with ends {0,
        // 1, 6}, so number 1 is the 5 bytes from 1.
        std::vector<uint32_t> ends{0};
        std::string& all = texts_->shared;
        size_t most = 0;
        for (const Numbered& cell : numbered_) most = std::max(most, size_t{cell.text} + 1);
        auto add = [&](XmlReader& xml, const XmlTag& tag) -> Result<bool> {
            if (!tag.starts(names_.shared)) return true;
            const XmlElement element = TRY(xml.element());
            // How it is pronounced stands behind it.
            all += value_text(element.inner.substr(0, element.inner.find(names_.spoken)), names_.text, room_);
            ends.push_back(static_cast<uint32_t>(all.size()));
            // After k texts `ends` has k + 1 entries, so this stops as soon as the highest number
            // asked for is there.
            return ends.size() <= most;
        };
        if (most) TRY(each_tag("xl/sharedStrings.xml", add));
        // `all` no longer grows here, so views of it are good. A number beyond the last text
        // leaves its cell empty; size_t keeps the sum from wrapping around at the highest number.
        for (const auto& [sheet, cell, text] : numbered_)
            if (text + size_t{1} < ends.size())
                workbook.sheets[sheet].cells[cell].text =
                    std::string_view(all).substr(ends[text], ends[text + 1] - ends[text]);
        return {};
    }

    ZipArchive archive_;
    SheetLimits limits_;
    std::shared_ptr<Texts> texts_ = std::make_shared<Texts>();
    std::vector<Numbered> numbered_;
    Names names_{""};  // of the member at hand
    std::string room_;
};

}  // namespace

// Relies on settle: columns ascend within a row, with no place twice. Where there is no cell, even
// outside the sheet, the answer is an empty one with the place that was asked for.
OfficeCell OfficeSheet::cell(size_t row, size_t column) const {
    if (row < rows()) {
        const std::span<const OfficeCell> all = this->row(row);
        const auto found = std::ranges::lower_bound(all, column, {}, &OfficeCell::column);
        if (found != all.end() && found->column == column) return *found;
    }
    return {static_cast<uint32_t>(row), static_cast<uint32_t>(column), {}, {}};
}

Result<OfficeWorkbook> load_xlsx_workbook(ZipArchive archive, const SheetLimits& limits) {
    return XlsxReader(std::move(archive), limits).read();
}

OfficeDocument build_table_document(std::string title, const std::vector<std::vector<std::string>>& rows) {
    auto texts = std::make_shared<Texts>();
    OfficeSheet sheet;
    sheet.name = title.empty() ? "Sheet1" : title;
    for (uint32_t row = 0; row < rows.size(); ++row)
        for (uint32_t column = 0; column < rows[row].size(); ++column)
            sheet.cells.push_back({row, column, texts->own.keep(rows[row][column]), {}});
    settle(sheet);
    // settle counts columns only up to the last cell with text. {"a", "", ""} gives 1 there and 3
    // here, so the empty columns of a table still show.
    for (const auto& row : rows) sheet.columns = std::max(sheet.columns, row.size());
    OfficeWorkbook workbook;
    workbook.sheets.push_back(std::move(sheet));
    workbook.texts = std::move(texts);
    return {std::move(title), std::move(workbook)};
}

OfficeWorkbook load_delimited_workbook(std::string_view text, std::string name, char separator) {
    auto texts = std::make_shared<Texts>();
    OfficeSheet sheet;
    sheet.name = std::move(name);
    std::string field;
    uint32_t row = 0, column = 0;
    bool quoted = false, says = false;  // the record: whether a field of it does
    size_t widest = 0;
    auto end_field = [&] {
        // A blank field makes no cell but still takes its column, so the fields behind it keep
        // their places.
        const std::string_view shown = trim_white_space(field);
        if (!shown.empty()) {
            says = true;
            sheet.cells.push_back({row, column, texts->own.keep(shown), {}});
        }
        ++column;
        field.clear();
    };
    auto end_record = [&] {
        end_field();
        // A record that says nothing doesn't advance `row`, so blank lines and ",," leave no gap,
        // nor do they make the sheet wider.
        if (says) ++row, widest = std::max<size_t>(widest, column);
        column = 0;
        says = false;
    };
    size_t at = 0;
    for (; at < text.size() && sheet.cells.size() < kMostCells; ++at) {
        const char c = text[at];
        if (quoted) {
            // Inside quotes separators and line breaks are ordinary text, two quotes stand for
            // one, and a single one closes. What comes after that, up to the separator, is added
            // to the same field.
            if (c != '"')
                field += c;
            else if (at + 1 < text.size() && text[at + 1] == '"')
                field += text[++at];
            else
                quoted = false;
        } else if (c == '"' && field.empty()) {
            quoted = true;
        } else if (c == separator) {
            end_field();
        } else if (c == '\n' || c == '\r') {
            // "\r\n" ends one record, not two; "\r" alone ends one as well.
            if (c == '\r' && at + 1 < text.size() && text[at + 1] == '\n') ++at;
            end_record();
        } else {
            field += c;
        }
    }
    // The last record may have no line break. `column` covers a text that ends in a separator,
    // where the field is empty but the record has begun.
    if (!field.empty() || column) end_record();
    // Something is left only if the loop stopped at the limit of cells.
    sheet.has_more = at < text.size();
    settle(sheet);
    // Replaces what settle counted, so that blank fields at the end of a record still count: "a,,"
    // is 3 columns wide.
    sheet.columns = widest;
    OfficeWorkbook workbook;
    workbook.sheets.push_back(std::move(sheet));
    workbook.texts = std::move(texts);
    return workbook;
}

}  // namespace zelk::app
