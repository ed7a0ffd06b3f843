/*
 * Takes the trace through start, writing and stop, with the environment and the clock set by the
 * test, and then reads the file. Lines before the start, after the stop or of an unlisted scope
 * must be missing.
 */
#include "base/trace/trace.h"

#include <gtest/gtest.h>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/sync/deadline.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

TEST(Trace, WritesTheWantedScopesSafely) {
    test::TempFolder temp;
    std::string path = join_path(temp.path(), "logs/trace.log");
    // The blank and the line break around the path must be trimmed off.
    test::TempEnvironment log_wish("ZELK_TRACE_LOG", (" " + path + "\n").c_str());
    test::TempEnvironment scopes("ZELK_TRACE_SCOPES", "http, mcp");
    TestClock clock(1700000000123);
    trace("http", "off until the start");
    start_trace();
    trace("http", "{} in {} ms\t\xc3\xa9", 200, 5);
    trace("agent", "not wanted");
    trace("mcp", "{}", std::string(70000, 'x'));
    stop_trace();
    trace("http", "off");

    std::string log = read_file(path, 1 << 20).value();
    std::string first = "1700000000123 [http] 200 in 5 ms\\x09\\xc3\\xa9\n";
    ASSERT_TRUE(log.starts_with(first)) << log.substr(0, 200);
    // The second record is cut at 65,533 bytes; "..." and the line break add 4. The exact sum also
    // shows that no other line got in.
    EXPECT_EQ(log.size(), first.size() + 65533 + 4);
    EXPECT_TRUE(log.ends_with("xxx...\n"));
}

}  // namespace
}  // namespace zelk
