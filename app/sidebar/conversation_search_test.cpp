/*
 * Checks the search against two small logs in a temporary home folder, covering letter case,
 * quotes, context blocks, an unfinished last line and a session with no log.
 */
#include "app/sidebar/conversation_search.h"

#include <gtest/gtest.h>

#include "tests/session_log.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

TEST(ConversationSearch, FindsWhatWasSaid) {
    const test::TempFolder home;
    const test::TempEnvironment state("ZELK_HOME", home.path().c_str());
    home.write("sessions/v2/a/log.jsonl",
               test::log_of_talk({{"Who drinks ÉCLAIRS?", "Nobody \"drinks\" them."}}));
    home.write("sessions/v2/b/log.jsonl",
               test::log_of_talk({{"<environment_context>\nthem\n</environment_context>\n\nhello", ""},
                                  {"and éclairs?", ""}}) +
                   "{\"v\":1,\"se");  // being written
    using Found = std::set<std::string>;
    const std::vector<std::string> all = {"a", "b", "gone"};
    // "them" stands in b only inside a context block, so only a counts. "text" finds nothing, as
    // field names of the log are not searched.
    for (const auto& [words, found] :
         {std::pair("Éclairs", Found{"a", "b"}), {"\"drinks\" THEM", {"a"}}, {"them", {"a"}}, {"text", {}}})
        EXPECT_EQ(search_conversations(all, words, Cancel::never()), found) << words;
    // a says it too, but was not asked about.
    EXPECT_EQ(search_conversations({"b"}, "éclairs", Cancel::never()), Found{"b"});
}

}  // namespace
}  // namespace zelk::app
