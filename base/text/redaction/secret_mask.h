#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace zelk {

// Secrets that some texts gave away, masked wherever they stand: elsewhere without the words that gave them
// away, broken over two lines, or in part. For reports that others will read.
class SecretMask {
public:
    static constexpr std::string_view kRedacted = "[redacted]";

    // Knows those that this process was started with, by the names of their variables.
    static SecretMask of_environment();

    void learn(std::string_view text);                     // all texts, before the first is masked
    std::string mask(std::string_view text) const;         // without terminal sequences
    void mask_rows(std::vector<std::string>& rows) const;  // of a screen: a text goes on in the next row

private:
    struct Range {
        size_t begin{}, end{};
    };
    void learn_value(const std::string& value);
    void find_known(std::string_view text, std::vector<Range>& ranges) const;
    static std::vector<Range> find(std::string_view text);
    static void find_below_labels(std::string_view text, std::vector<Range>& ranges);
    static void merge(std::vector<Range>& ranges);

    static constexpr size_t kPiece = 8;  // what is shorter says too little
    std::unordered_set<uint64_t> pieces_;
    std::vector<bool> first_ =
        std::vector<bool>(1 << 16);  // by the first two bytes of those: most texts have few
    std::unordered_set<std::string> values_;
    bool overflowed_ = false;
};

}  // namespace zelk
