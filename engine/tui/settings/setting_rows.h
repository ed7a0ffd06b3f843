#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::tui {

struct Face;

// A setting that people change while they work: what the panel shows, and what commands and keys change.
struct SettingRow {
    std::string_view name, about, group;

    // Of one that is on or off in the settings:
    std::string_view key{}, hook_name{};  // hook_name: as hooks know it, where that isn't its key
    // Of the others:
    std::vector<std::string> (*other_choices)(Face& face) = nullptr;
    std::string (*other_now)(Face& face) = nullptr;
    void (*other_choose)(Face& face, const std::string& choice) = nullptr;

    std::vector<std::string> choices(Face& face) const;  // none: it can only be read now
    std::string now(Face& face) const;
    // Holds at once; says nothing where all went well.
    void choose(Face& face, const std::string& choice) const;
    bool is_model() const;  // its choices are a list of their own
};
std::span<const SettingRow> setting_rows();

}  // namespace zelk::tui
