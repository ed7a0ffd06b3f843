#include <gtest/gtest.h>

#include "base/json/writer.h"
#include "tests/model_server/model_server.h"
#include "tests/program.h"

namespace zelk {
namespace {

using test::ModelAnswer;
using test::ModelServer;
using Words = std::vector<std::string>;

// The real program with a declared connection to a model of the test's own.
class Ask : public testing::Test {
protected:
    explicit Ask(std::vector<ModelAnswer> script = {}) : model(std::move(script)) {
        zelk.home.write(".zelk/settings.json",
                        R"({"provider":"local","models":{"local":"tiny"},"providers":{"local":{)"
                        R"("protocol":"openai-chat-completions","auth":{"type":"none"},"base_url":")" +
                            model.url("/v1") + R"("}}})");
    }

    RunResult ask(Words words, std::string_view input = {}) const {
        words.insert(words.begin(), "ask");
        return zelk.run(std::move(words), {}, input);
    }

    test::Program zelk;
    ModelServer model;
};

TEST_F(Ask, AnswersReadsFilesAndGoesOn) {
    model.add({.text = "An answer.\n"});
    RunResult first = ask({"what", "is", "this?"});
    EXPECT_EQ(first.end.value, 0) << first.err;
    EXPECT_EQ(first.out, "An answer.\n");
    EXPECT_EQ(model.requests().back().prompt, "what is this?");

    zelk.home.write("note.txt", "remember the milk\n");
    model.add({.calls = {{"read_file", R"({"path":"note.txt"})"}}});
    model.add({.text = "Milk."});
    RunResult second = ask({"--resume", "last"}, "and the note?\n");
    EXPECT_EQ(second.end.value, 0) << second.err;
    EXPECT_EQ(second.out, "Milk.");
    auto requests = model.requests();
    ASSERT_EQ(requests.size(), 3u);
    EXPECT_TRUE(requests[2].http.body.contains("An answer.")) << "the conversation goes on";
    ASSERT_EQ(requests[2].results.size(), 1u);
    EXPECT_TRUE(requests[2].results[0].contains("remember the milk"));
}

}  // namespace
}  // namespace zelk
