#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::policy {

// Zelk's own folder, wherever it lies: who writes there gives himself permissions, and keys are in it. Its
// files may be links to where their owner keeps them; those places count too.
class OwnFiles {
public:
    static OwnFiles find();

    // The real place of the folder, or of the link's target, that holds the path; empty for all other paths.
    std::string_view place_of(std::string_view path) const;
    bool is_itself(std::string_view path) const;  // Zelk's folder with all that is in it
    // Settings, hooks, skills, saved sessions: all but what is there to be written by anyone.
    bool is_protected(std::string_view path) const;
    // Keys, sign-ins, and settings, which may hold some: all but what is there to be read by models.
    bool is_secret(std::string_view path) const;
    // Whether a walk through the folder can come by one of these.
    bool meets(std::string_view folder) const;

private:
    struct Place {
        std::string path, name;  // name: from Zelk's folder on, empty for itself
    };
    void add_links(const std::string& folder);
    const Place* find_place(std::string_view path) const;
    static std::string_view first_name(const Place& place, std::string_view path);

    std::vector<Place> places_;
};

}  // namespace zelk::policy
