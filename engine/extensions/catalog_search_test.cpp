/*
 * Searches four made-up tools and compares places in that list, so the order of kTools is part of
 * what is expected.
 */
#include "engine/extensions/catalog_search.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace zelk::extensions {
namespace {

// The capital in "Mcp_hub_profile" is there for the sort: by bytes it would come first, with case
// ignored it comes last.
const std::vector<SearchCandidate> kTools{
    {"read_file",
     "mcp_files_read_file",
     "mcp_files_read_file",
     {"files", "read_file"},
     {"Reads one file from the disk"}},
    {"list", "mcp_files_list", "mcp_files_list", {"files", "list"}, {"Lists a folder, newest first"}},
    {"create_issue",
     "mcp_hub_create_issue",
     "mcp_hub_create_issue",
     {"hub", "create_issue"},
     {"Opens an issue in a project"}},
    {"profile", "mcp_hub_profile", "Mcp_hub_profile", {"hub", "profile"}, {"Who somebody is"}},
};

std::vector<size_t> found(std::string_view text) {
    return search_catalog(kTools, {.text = text}).value().found;
}

TEST(CatalogSearch, FindsByNameAndByWhatIsSaid) {
    using Places = std::vector<size_t>;
    struct Case {
        std::string_view text;
        Places found;
    };
    // "disk" is in a text only, which is too little for a single word; "read disk" adds a hit in a
    // name. "hub" names two tools, and the one with fewer words in its names scores higher.
    for (const Case& c :
         {Case{"", {2 - 1, 0, 2, 3}}, Case{"file", {0}}, Case{"FILE", {0}}, Case{"disk", {}},
          Case{"read disk", {0}}, Case{"open an issue", {2}}, Case{"use list, then a file", {1, 0}},
          Case{"mcp_files_list_all", {1}}, Case{"naïve", {}}, Case{"what does hub offer", {3, 2}}})
        EXPECT_EQ(found(c.text), c.found) << c.text;
}

TEST(CatalogSearch, PagesGoOnWhileNothingChanged) {
    SearchWords words{.text = "", .limit = 3};
    const SearchPage first = search_catalog(kTools, words).value();
    EXPECT_EQ(first.total, 4u);
    const std::string cursor = first.cursor(3);
    words.cursor = cursor;
    const SearchPage rest = search_catalog(kTools, words).value();
    EXPECT_EQ(rest.found, std::vector<size_t>{3});
    EXPECT_EQ(rest.cursor(1), "");

    std::vector<SearchCandidate> other = kTools;
    std::reverse(other.begin(), other.end());
    // The hash of the candidates doesn't depend on their order, so the cursor still holds.
    EXPECT_TRUE(search_catalog(other, words));
    other.pop_back();
    EXPECT_EQ(search_catalog(other, words).error(), "StaleCursor");
    // The server is hashed with the words, which makes this another search.
    words.server = "files";
    EXPECT_EQ(search_catalog(kTools, words).error(), "InvalidCursor");
    // In turn: too few parts, another first part, one part too many, another kind.
    for (std::string_view bad : {"x", "c2:m:0:0:0", "c1:m:0:0:0:0", "c1:s:0:0:0"}) {
        words.cursor = bad;
        EXPECT_EQ(search_catalog(kTools, words).error(), "InvalidCursor") << bad;
    }
}

}  // namespace
}  // namespace zelk::extensions
