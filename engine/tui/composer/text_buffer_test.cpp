/*
 * Drives one TextBuffer through thousands of pseudo-random steps and, after each, compares its
 * placeholders with the text under their labels. Inserts, cuts, undo and cursor moves are mixed,
 * and kept carries a copied piece from one step to later ones, so edits meet labels that earlier
 * steps left behind.
 */
#include "engine/tui/composer/text_buffer.h"

#include <gtest/gtest.h>

#include <set>

#include "engine/conversation/image.h"
#include "engine/tui/composer/motion.h"

using namespace zelk::tui;

// Whatever is written, cut, put back and undone: each label stands whole where its placeholder says, and no
// two images have one number.
TEST(TextBuffer, LabelsStayWithWhatTheyStandFor) {
    // A fixed start gives the same run each time, so a failing step can be met again.
    uint64_t random = 11;
    auto next = [&](uint64_t below) {
        random = random * 6364136223846793005 + 1442695040888963407;
        return (random >> 33) % below;
    };
    TextBuffer buffer;
    Passage kept;
    for (int step = 0; step < 5000; ++step) {
        const auto motion = static_cast<Motion>(next(9));
        switch (next(12)) {
            // The same id for each image: the numbers checked below have to come from the buffer.
            case 0: buffer.insert_image({.id = 9}); break;
            case 1: buffer.insert_paste("some\npasted text " + std::to_string(step)); break;
            case 2: kept = buffer.expanded(doomed(buffer, motion)); break;
            case 3: buffer.insert(kept); break;
            case 4: buffer.undo(); break;
            case 5: buffer.redo(); break;
            case 6: buffer.erase(doomed(buffer, motion)); break;
            case 7: buffer.insert(next(2) ? " " : "a word\n"); break;
            case 8: buffer.take_blank(); break;
            // Three of the twelve draws end here, and one move in four selects.
            default: buffer.move(moved(buffer, motion), next(4) == 0);
        }
        if (buffer.text().size() > 400) buffer.erase({0, buffer.text().size()});
        size_t end = 0;
        std::set<uint64_t> numbers;
        for (const Placeholder& label : buffer.placeholders()) {
            // Checks the order by place and that no two labels overlap.
            ASSERT_GE(label.start, end) << step;
            end = label.end;
            const std::string text = buffer.text().substr(label.start, end - label.start);
            if (label.image) {
                ASSERT_EQ(text, zelk::conversation::image_label(label.number)) << step;
                ASSERT_TRUE(numbers.insert(label.number).second) << step;
                ASSERT_TRUE(!label.blank_after || buffer.text()[end] == ' ') << step;
            } else {
                ASSERT_EQ(text, "[Pasted text #" + std::to_string(label.number) + ", 2 lines]") << step;
            }
        }
    }
}
