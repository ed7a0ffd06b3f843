/*
 * Checks that the record of a request too long to send whole stays bounded and keeps the text of
 * its newest messages rather than its oldest.
 */
#include "engine/server/event_records.h"

#include <gtest/gtest.h>

#include "base/files/file.h"
#include "base/json/json.h"
#include "engine/providers/provider.h"
#include "tests/temp_folder.h"

namespace zelk::server {
namespace {

// One record of a request, as the client reads it.
std::string record_of(const providers::ModelRequest& request) {
    test::TempFolder folder;
    {
        // The inner block ends before the file is read, so the records, the client and the
        // descriptor are gone by then.
        const Fd out = *open_for_append(folder / "out");
        Client client(out.get());
        EventRecords records(client, {"s", "s", {}}, true);
        records.hear({.kind = agent::Moment::Kind::request_sent, .number = 1, .request = &request});
    }
    return folder.read("out");
}

TEST(EventRecords, GiveTheNewestMessagesTheRoom) {
    providers::ModelRequest request;
    // 300 texts of just over 1,000 bytes come to more than 300,000, three times what the line may
    // hold.
    for (int i = 0; i < 300; ++i)
        request.messages.emplace_back(
            UserMessage{.content = {.text = std::to_string(i) + std::string(1000, ' ') + "é"}});
    const std::string line = record_of(request);
    EXPECT_LT(line.size(), 100'000u);
    const auto record = json::Document::parse(line);
    ASSERT_TRUE(record) << line;
    const json::Value params = record->root()["params"], messages = params["data"]["messages"];
    EXPECT_TRUE(params["contentTruncated"].boolean().value_or(false));
    EXPECT_EQ(params["data"]["messageCount"].integer(), 300);
    // The list is shorter than messageCount: 128 entries, the newest at index 127, the oldest of
    // them emptied of its text.
    ASSERT_EQ(messages.size(), 128u);
    EXPECT_TRUE(messages[127]["content"].text().starts_with("299 "));
    EXPECT_TRUE(messages[127]["content"].text().ends_with("é"));
    EXPECT_EQ(messages[0]["content"].text(), "");
}

}  // namespace
}  // namespace zelk::server
