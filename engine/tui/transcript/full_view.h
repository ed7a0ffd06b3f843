#pragma once
#include <functional>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "engine/sessions/load/turn_pages.h"
#include "engine/tui/input/key.h"
#include "engine/tui/transcript/transcript.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

// The whole conversation with nothing folded, as ctrl+o shows it. It begins at the end; only what is looked
// at is laid out, however long the conversation is. What is older than the transcript comes from the log,
// page by page as one gets there, and goes with the view.
class FullView : public Layer {
public:
    // Reads turns between two places in the log, those at the end or at the start of it, and hands them to
    // add().
    enum class Side : uint8_t { end, start };
    using Read = std::function<void(uint64_t begin, uint64_t end, Side side)>;
    // Runs beside the loop what reads long outputs, and hands its answer to add_part().
    using Pieces = std::vector<Transcript::Piece>;
    using Beside = std::function<void(std::function<Pieces()> read)>;
    explicit FullView(const Transcript& transcript, Read read = {}, Beside beside = {})
        : transcript_(transcript),
          read_(std::move(read)),
          beside_(std::move(beside)),
          forgotten_(transcript.forgotten()) {
        to_end();
    }
    void add(Result<sessions::TurnPage> page);
    void add_part(Pieces pieces);

    bool key(const Key& key) override;
    bool takes_text() const override { return false; }
    View view(const Room& room, const Theme& theme) override;  // with a line on what the keys do

    std::vector<Line> rows(int height);  // the part of the conversation that shows
    void move(int rows);                 // below 0: up
    void to_start();
    void to_end();

private:
    // A page of the log, by where it begins there; behind them all the transcript.
    static constexpr uint64_t kTranscript = ~uint64_t{0};
    struct Place {  // a row
        uint64_t page = kTranscript;
        size_t part{}, piece{}, row{};
    };
    struct Part {
        Pieces pieces;
        std::vector<std::optional<std::vector<Line>>> rows;  // of those that were looked at
        uint64_t revision{};
    };
    size_t parts(uint64_t page) const;
    Part* part(uint64_t page, size_t index);  // null: it is still being read
    const std::vector<Line>& rows(Part& part, size_t piece);
    Transcript::Part stored_part(const sessions::TurnPage& read, size_t index) const;
    bool waits() const { return reading_ || part_read_; }
    void follow_transcript();
    void lay_out_anew();
    // The page beside that one, if it is there yet; else it is asked for.
    std::optional<uint64_t> before(uint64_t page);
    std::optional<uint64_t> behind(uint64_t page);
    void ask(uint64_t begin, uint64_t end, Side side);
    bool up();
    bool down();

    const Transcript& transcript_;
    const Read read_;
    const Beside beside_;
    std::map<uint64_t, sessions::TurnPage> pages_;
    bool reading_{}, failed_{}, start_wanted_{};
    int owed_{};  // rows to move once they are there

    size_t forgotten_;  // parts that the transcript let go since
    uint64_t generation_{};
    std::map<std::pair<uint64_t, size_t>, Part> laid_out_;
    size_t pieces_made_{};
    std::optional<std::pair<uint64_t, size_t>> part_read_;  // beside the loop, one at a time
    uint64_t part_revision_{};
    Place at_;  // the first row that shows
    int page_rows_ = 20;
};

}  // namespace zelk::tui
