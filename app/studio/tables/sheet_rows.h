#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

// The rows of a table, in their order. A row is a place in a text: in the file's until it is edited, then in
// one that the edit wrote. Places lie in shared blocks, so a copy costs next to nothing and stays as it is
// while the other changes.
namespace zelk::app {

using SharedText = std::shared_ptr<const std::string>;
enum class LineEnd : uint8_t { as_file, lf, crlf };

class SheetRows {
public:
    struct Row {
        std::string_view text;  // without its line end
        LineEnd end = LineEnd::as_file;
    };

    explicit SheetRows(char delimiter = ',') : delimiter_(delimiter) {}

    char delimiter() const { return delimiter_; }
    size_t size() const { return starts_.empty() ? 0 : starts_.back(); }
    bool empty() const { return size() == 0; }
    Row operator[](size_t row) const;
    size_t widest() const;  // the most cells in a row; 0 without rows

    template <typename Take>
    void each(size_t from, size_t to, Take take) const {  // the number, and the row
        for (size_t block = from < to ? block_of(from) : 0; from < to; ++block)
            for (const size_t end = std::min<size_t>(to, starts_[block + 1]); from < end; ++from)
                take(from, blocks_[block]->row(from - starts_[block]));
    }

    SheetRows slice(size_t from, size_t count) const;
    void replace(size_t from, size_t count, const SheetRows& others);

    struct Block {
        size_t first, count;
        bool formulas;  // there may be some in it
    };
    size_t blocks() const { return blocks_.size(); }
    Block block(size_t number) const;
    size_t block_of(size_t row) const;
    bool formulas() const {
        return std::ranges::any_of(blocks_, [](const auto& block) { return block->formulas; });
    }

    // About the memory that these hold beside what the others do.
    size_t bytes_beside(const SheetRows& others) const;

private:
    friend class RowsBuilder;
    struct Place {
        uint32_t begin, size;
        uint16_t text;
        LineEnd end;
    };
    struct Places {
        std::vector<Place> rows;
        std::vector<SharedText> texts;
        uint32_t widest = 0;
        bool formulas = false;
        Row row(size_t at) const {
            const Place& place = rows[at];
            return {std::string_view(*texts[place.text]).substr(place.begin, place.size), place.end};
        }
    };

    char delimiter_;
    std::vector<std::shared_ptr<const Places>> blocks_;
    std::vector<uint32_t> starts_;  // of each block, and the end
};

class RowsBuilder {
public:
    // Without formulas a text stays what it is, whatever it begins with.
    explicit RowsBuilder(char delimiter, bool formulas = true) : rows_(delimiter), formulas_(formulas) {}
    // For the same rows in another order, which aren't looked at again.
    explicit RowsBuilder(const SheetRows& same) : rows_(same.delimiter()) {
        widest_ = same.widest();
        formulas_ = same.formulas();
    }

    void add(const SharedText& text, size_t begin, size_t size, LineEnd end = LineEnd::as_file);
    void add(const SheetRows& rows, size_t row);
    void add_all(const SheetRows& rows, size_t from, size_t count);  // shares what it can
    size_t size() const { return rows_.size() + open_.rows.size(); }
    SheetRows finish();

private:
    void push(const SharedText& text, SheetRows::Place place);
    void close();
    void seal();

    SheetRows rows_;
    SheetRows::Places open_;
    bool formulas_ = true;
    std::optional<size_t> widest_;
    uint16_t last_text_ = 0;
    std::unordered_map<const std::string*, uint16_t> numbers_;  // of the texts in `open_`
};

// New rows, written one behind the other.
class RowsWriter {
public:
    explicit RowsWriter(char delimiter) : delimiter_(delimiter) {}

    void cell(std::string_view text);
    template <typename... Parts>
    void raw(const Parts&... parts) {  // as they stand
        (text_.append(parts), ...);
    }
    void end_row(LineEnd end = LineEnd::as_file);
    template <typename... Parts>
    void row(LineEnd end, const Parts&... parts) {
        raw(parts...);
        end_row(end);
    }
    void drop_row();  // the last one
    size_t size() const { return ends_.size(); }
    size_t bytes() const { return text_.size(); }
    SheetRows finish(bool formulas = true);

private:
    char delimiter_;
    bool begun_ = false;
    std::string text_;
    std::vector<std::pair<size_t, LineEnd>> ends_;
};

}  // namespace zelk::app
