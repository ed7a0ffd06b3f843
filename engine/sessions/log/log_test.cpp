/*
 * Tests a log from its single line up to its summary: the text and checksum of lines, both readers
 * on whole and damaged files, the records, the state they add up to, and the summing up from a
 * snapshot. line_of() builds lines the way a writer does, and the fixture puts them into one file
 * that each case overwrites. Results are mostly compared as text, such as "1 2 end", so one
 * expectation shows the lines, their order and how the reading ended.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>

#include "base/files/file.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/log/state.h"
#include "engine/sessions/log/summary.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

// The order that a writer has to keep: header, members, closing. The line starts at 0, so the
// checksum covers all of it up to the closing.
std::string line_of(const Record& record, uint64_t seq, uint64_t ts = 0) {
    std::string line;
    begin_line(line, 1, seq, ts, kind_word(record));
    write_members(line, record);
    EXPECT_TRUE(finish_line(line, 0));
    return line;
}

class LogTest : public testing::Test {
protected:
    test::TempFolder temp;
    Fd file{::open((temp.path() + "/log").c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600)};

    uint64_t put(std::string_view text) {
        // Emptied first, or a shorter text would leave the tail of a longer one behind it.
        EXPECT_EQ(::ftruncate(file.get(), 0), 0);
        EXPECT_TRUE(write_all_at(file.get(), text, 0));
        return text.size();
    }
    // The numbers of the lines read, and how it ended.
    std::string forward(std::string_view text) {
        // put() runs before the reader exists, and its size is the reader's limit. No first number
        // is given, so a log may begin with any.
        LogReader reader(file.get(), 0, put(text));
        std::string seen;
        for (;;) {
            auto line = reader.next();
            if (!line)
                return seen + std::string(line.error().name) + " at " + std::to_string(reader.stopped_at());
            if (!*line) return seen + "end";
            seen += std::to_string((*line)->seq) + " ";
        }
    }
    std::string backward(std::string_view text) {
        BackwardLogReader reader(file.get(), put(text));
        std::string seen;
        for (;;) {
            auto line = reader.previous();
            if (!line) return seen + std::string(line.error().name);
            if (!*line) return seen + "start";
            seen += std::to_string((*line)->seq) + " ";
        }
    }
};

TEST_F(LogTest, WritesLinesThatOtherProgramsRead) {
    // Checksum and text as the first version wrote them: stored logs hold such lines.
    EXPECT_EQ(line_of(TurnStarted{3}, 12, 1700000000000),
              "{\"v\":1,\"seq\":12,\"ts\":1700000000000,\"kind\":\"turn_started\",\"turn\":3,\"crc\":"
              "\"b520a5d2\"}\n");
    EXPECT_NE(line_of(InputAccepted{.id = 1, .text = "a\b\n\"é"}, 2).find(R"("text":"a\u0008\n\"é")"),
              std::string::npos);
}

TEST_F(LogTest, ReadsBothWaysUpToTheDamage) {
    // 700,000 bytes are more than one piece of 256 KiB, so both readers have to fill their buffers
    // several times for this line.
    const std::string a = line_of(TurnStarted{1}, 1), b = line_of(Item{"note", std::string(700'000, '1')}, 2),
                      c = line_of(TurnCommitted{1}, 3), d = line_of(Closed{}, 4);
    std::string broken = b;
    // The length and the line feed stay, so only the checksum can tell.
    broken[broken.size() / 2] = '2';
    const std::string at = " at " + std::to_string(a.size());

    EXPECT_EQ(forward(a + b + c + d), "1 2 3 4 end");
    EXPECT_EQ(backward(a + b + c + d), "4 3 2 1 start");
    EXPECT_EQ(forward(""), "end");
    EXPECT_EQ(backward(""), "start");
    EXPECT_EQ(forward(a + b + c.substr(0, c.size() - 1)), "1 2 end");  // torn
    // The same damage is the end when nothing follows it, and Corrupt when c does.
    EXPECT_EQ(forward(a + broken), "1 end");                           // never all on the disk
    EXPECT_EQ(forward(a + broken + c), "1 Corrupt" + at);
    // Seen from the end, the line behind the damage is still read.
    EXPECT_EQ(backward(a + broken + c), "3 Corrupt");
    EXPECT_EQ(forward(a + c), "1 Corrupt" + at);  // a line is missing
    // A changed byte, zeros without a line feed that are longer than a line may be, and half a
    // line with a line feed of its own. The zeros and c form one stretch up to c's line feed, so c
    // has to be found inside it.
    for (const std::string& damage : {broken, std::string(5 << 20, '\0'), b.substr(0, 9) + "\n"}) {
        LogReader reader(file.get(), 0, put(a + damage + c + d));
        ASSERT_TRUE(reader.next());
        EXPECT_EQ(reader.next().error(), "Corrupt");
        // Only moves the reader in front of c; the next call hands c out.
        EXPECT_TRUE(reader.skip_damage().value());
        EXPECT_EQ(reader.next().value()->seq, 3u);
        EXPECT_EQ(reader.next().value()->seq, 4u);
    }
    EXPECT_EQ(backward(a + c), "3 Corrupt");
    // The last byte is no line feed, so not even the right line before it is handed out.
    EXPECT_EQ(backward(a + "{"), "Corrupt");
}

// A process's memory is a file with holes that can't be read, as a disk with bad sectors is.
TEST_F(LogTest, GoesOnBehindBadSectors) {
    constexpr size_t kSector = 4096;
    std::string text;
    for (uint64_t seq = 1; seq <= 40; ++seq)
        text += line_of(Item{"note", '"' + std::string(900, 'x') + '"'}, seq);
    // Rounded up to whole sectors, since memory is mapped and unmapped in pages.
    const size_t size = (text.size() / kSector + 1) * kSector;
    void* memory = ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(memory, MAP_FAILED);
    std::ranges::copy(text, static_cast<char*>(memory));
    // Takes out the bytes from 12288 up to 20480, in the midst of the lines.
    ASSERT_EQ(::munmap(static_cast<char*>(memory) + 3 * kSector, 2 * kSector), 0);
    Fd disk(::open("/proc/self/mem", O_RDONLY));
    // In this file an address is the offset, so the log begins at the mapping's address.
    const auto start = reinterpret_cast<uint64_t>(memory);

    LogReader strict(disk.get(), start, start + text.size(), 1);
    // All the text fits into one piece, so the very first call already runs into the hole.
    EXPECT_EQ(strict.next().error(), "InputOutput");
    LogReader reader(disk.get(), start, start + text.size(), 1, BadSectors::zeros);
    std::vector<uint64_t> read;
    for (;;) {
        auto line = reader.next();
        if (line && *line)
            read.push_back((*line)->seq);
        else if (!reader.skip_damage().value())
            break;
    }
    EXPECT_EQ(read.front(), 1u);
    EXPECT_EQ(read.back(), 40u);
    // The hole's 8192 bytes hold 8 lines of about 1000 bytes, and two more may be cut at its
    // edges. That makes 10, so at least 30 of the 40 must be read.
    const size_t line_size = text.size() / 40, lost = 2 * kSector / line_size + 2;
    EXPECT_GE(read.size(), 40 - lost);
    ::munmap(memory, 3 * kSector);
    ::munmap(static_cast<char*>(memory) + 5 * kSector, size - 5 * kSector);
}

TEST_F(LogTest, RefusesLinesThatNoWriterWrote) {
    std::string line = line_of(Item{"note", "1"}, 1);
    EXPECT_TRUE(check_line(line));
    // The 8 digits stand before the last three bytes, so from 11 to 4 bytes before the end.
    for (size_t i = line.size() - 11; i < line.size() - 3; ++i)
        if (line[i] >= 'a') line[i] = static_cast<char>(line[i] - 'a' + 'A');
    // A checksum without letters is the same in upper case and stays right, so the line is
    // compared with a fresh one.
    EXPECT_EQ(check_line(line).has_value(), line == line_of(Item{"note", "1"}, 1));

    // Each breaks one rule: a leading zero, the number 0, a space, the order, an upper case kind,
    // and text after the kind that begins no member.
    for (std::string_view header :
         {R"({"v":01,"seq":1,"ts":0,"kind":"closed")", R"({"v":1,"seq":0,"ts":0,"kind":"closed")",
          R"({"v":1,"seq": 1,"ts":0,"kind":"closed")", R"({"seq":1,"v":1,"ts":0,"kind":"closed")",
          R"({"v":1,"seq":1,"ts":0,"kind":"Closed")", R"({"v":1,"seq":1,"ts":0,"kind":"closed"x)"})
        EXPECT_EQ(read_header(header).error(), "BadHeader") << header;
    // A kind that read_record() doesn't know is still a good header.
    EXPECT_TRUE(read_header(R"({"v":1,"seq":1,"ts":0,"kind":"turn_paused","turn":1)"));

    std::string longest;
    // What the longest line leaves for the data. One byte more must fail and exactly this much
    // must fit, with the same number and time so that the header's length is the same.
    const size_t room = kMaxLineBytes - line_of(Item{"note", ""}, 1).size();
    begin_line(longest, 1, 1, 0, "item");
    write_members(longest, Item{"note", std::string(room + 1, '1')});
    EXPECT_EQ(finish_line(longest, 0).error(), "TooLarge");
    EXPECT_TRUE(longest.empty());
    EXPECT_EQ(line_of(Item{"note", std::string(room, '1')}, 1).size(), kMaxLineBytes);
}

// Every kind comes back as it was written.
TEST(LogRecord, KeepsWhatItSays) {
    const std::string digest(64, 'a');
    // The first item's data has commas, quotes and brackets inside a string, which mustn't end the
    // value early.
    for (const Record& record : std::initializer_list<Record>{
             SessionCreated{"id", "/a \"b\"", SessionRole::child, SessionHost::sdk, "up",
                            ForkOrigin{"from", 9}},
             SessionCreated{"id", "/a", SessionRole::root, SessionHost::app, {}, {}}, TurnStarted{7},
             Item{"user", R"({"text":"a, \"b\"}] \\","n":[1,{"x":null}]})", {digest}, 7},
             Item{"note", "null", {}, 7}, Compacted{"{}", 7}, Compacted{"[]", {}}, TurnCommitted{7},
             TurnInterrupted{InterruptReason::crash, 7},
             SettingChanged{SessionSettingKey::title, R"("A \u0007 title")", {}},
             ChildSpawned{"kid", "work", "{}"}, ChildFinished{"kid", "work", ChildOutcome::lost, {}},
             Snapshot{6, "{}", 12}, Closed{},
             InputAccepted{5, "two\nlines", {digest}, {{1, "/p", "image/png", "/s", digest}}},
             InputDelivered{5}, InputWithdrawn{5}, TurnCancelling{7}}) {
        std::string members;
        write_members(members, record);
        auto read = read_record(kind_word(record), members);
        ASSERT_TRUE(read && *read) << members;
        // Written, read and written again: the two texts must agree, and so must the kind of
        // record.
        std::string again;
        write_members(again, **read);
        EXPECT_EQ(again, members);
        EXPECT_EQ((*read)->index(), record.index());
    }
}

TEST(LogRecord, RefusesMembersThatDontFit) {
    struct Case {
        std::string_view kind, members;
        bool fits;
    };
    // The biggest number of 64 bits is refused and the one below it taken. Null counts as data but
    // missing data doesn't, a setting may be named by its place, and a member too many is ignored.
    for (const Case& c :
         {Case{"turn_started", R"(,"turn":18446744073709551615)", false},
          Case{"turn_started", R"(,"turn":18446744073709551614)", true},
          Case{"turn_started", R"(, "tu\u0072n" : 3 )", true},  // written by another program
          Case{"item", R"(,"turn":1,"type":"a")", false},
          Case{"item", R"(,"turn":1,"type":"a","data":null)", true},
          Case{"item", R"(,"turn":1,"type":"a","data":1,"blobs":["a",2])", false},
          Case{"item", R"(,"turn":1,"type":"a","data":{"b":1)", false},
          Case{"set", R"(,"key":"theme","value":1)", false}, Case{"set", R"(,"key":1,"value":1)", true},
          Case{"turn_interrupted", R"(,"turn":1,"reason":"timeout")", false},
          Case{"session_created", R"(,"id":"a","workspace":"/","role":"root")", false},
          Case{"closed", R"(,"more":1)", true}}) {
        auto record = read_record(c.kind, c.members);
        EXPECT_EQ(record.has_value(), c.fits) << c.members;
    }
    // An unknown kind is no error but no record either.
    EXPECT_EQ(read_record("turn_paused", "").value(), std::nullopt);
}

SessionState state_after(const std::vector<Record>& records, uint64_t fork_seq = 0) {
    SessionState state;
    for (const Record& record : records)
        apply(state, record, state.last_seq + 1, 100 * state.last_seq, fork_seq);
    return state;
}

TEST(LogState, AddsUpRecords) {
    EXPECT_EQ(
        state_json({}),
        R"({"open_turn":null,"last_turn":0,"committed":0,"interrupted":0,"continued":0,"last_interrupted":null,)"
        R"("children":[],"last_compaction_seq":null,"compaction_offset":null,)"
        R"("open_inputs":{"last_id":0,"open":[]}})");

    // Two turns, one of them going on after a crash, a child that came back, and a message that still waits.
    SessionState state =
        state_after({TurnStarted{1}, Item{"user", "1", {}, 1}, TurnInterrupted{InterruptReason::crash, 1},
                     TurnStarted{2}, Item{"turn_continued", "{}", {}, 2}, TurnCommitted{2}, TurnStarted{3},
                     TurnCancelling{3}, SettingChanged{SessionSettingKey::title, R"("a \"b\"")", {}},
                     ChildSpawned{"kid", "one", "1"}, ChildFinished{"kid", "other", ChildOutcome::ok, {}},
                     ChildFinished{"kid", "one", ChildOutcome::failed, "2"}, ChildSpawned{"kid", "two", {}},
                     Compacted{"{}", 3}, InputAccepted{4, "x"}, InputAccepted{5, "y"}, InputDelivered{4}});
    // The finish for the work "other" leaves the child as it was, and the one for "one" sets its
    // outcome. Starting "two" opens the child again and keeps that outcome. Input 5 is record 16
    // and so stands at 1500, while input 4 was delivered and is gone.
    EXPECT_EQ(
        state_json(state),
        R"({"open_turn":3,"open_turn_cancelling":true,"last_turn":3,"committed":1,"interrupted":1,"continued":1,)"
        R"("last_interrupted":{"turn":1,"reason":"crash"},"title":"a \"b\"",)"
        R"("children":[{"id":"kid","work_id":"two","open":true,"seq":13,"outcome":"failed","finish_data":2}],)"
        R"("last_compaction_seq":14,"compaction_offset":1300,"open_inputs":{"last_id":5,"open":[[5,16,1500]]}})");
    // Turn 2 went on with turn 1, so they count as one, and turn 3 is still open.
    EXPECT_EQ(state.ended_turns(), 1u);
    EXPECT_EQ(state_json(read_state(state_json(state)).value().state), state_json(state));

    EXPECT_FALSE(
        state_after({InputAccepted{5, "x"}, InputAccepted{4, "y"}}).inputs);  // out of order: not known
    // Delivers an input that wasn't accepted before, after which the inputs aren't known either.
    EXPECT_FALSE(state_after({InputDelivered{1}}).inputs);
    EXPECT_TRUE(
        state_after({ChildSpawned{"kid", "one", {}}}, 1).children.empty());  // the fork's source has it
}

TEST(LogState, RefusesAStateThatCantBe) {
    // No children, a child that doesn't say whether it is open, more continued turns than ended
    // ones, an interruption without its reason, an open input with two numbers instead of three,
    // and a number given as text.
    for (std::string_view json : {R"({})", R"({"children":[{"id":"a","work_id":"b","seq":1}]})",
                                  R"({"committed":1,"interrupted":1,"continued":3,"children":[]})",
                                  R"({"last_interrupted":{"turn":1},"children":[]})",
                                  R"({"open_inputs":{"last_id":1,"open":[[1,2]]},"children":[]})",
                                  R"({"last_turn":"1","children":[]})"})
        EXPECT_EQ(read_state(json).error(), "BadBody") << json;
    // This state is read all the same, and only marked.
    EXPECT_TRUE(read_state(R"({"children":[],"reports_from":[1,2]})").value().unreadable_reports);
}

TEST_F(LogTest, SumsUpFromTheLastSnapshot) {
    const SessionCreated origin{"id", "/w", SessionRole::root, SessionHost::app, {}, {}};
    std::vector<Record> records = {origin, TurnStarted{1}, Item{"user", "1", {}, 1}, TurnCommitted{1}};
    SessionState before = state_after(records);
    // The fifth record, which tells the state after the first four.
    records.push_back(Snapshot{4, state_json(before), {}});
    records.push_back(TurnStarted{2});
    std::string log;
    std::vector<size_t> starts;
    for (const Record& record : records) {
        // Pushed before the line is built, so its size is the line's number: the first line has
        // number 1 and time 1000.
        starts.push_back(log.size());
        log += line_of(record, starts.size(), 1000 * starts.size());
    }
    // Damages the commit of turn 1, which is older than the snapshot. That turn has to be counted
    // from the snapshot alone.
    log[starts[3] + 30] ^= 1;  // nobody needs to read what the snapshot tells

    auto summary = summarize_log(file.get(), put(log));
    ASSERT_TRUE(summary) << summary.error().name;
    EXPECT_EQ(summary->state.committed, 1u);
    // Turn 2 began after the snapshot, so this comes from the record behind it.
    EXPECT_EQ(summary->state.open_turn, 2u);
    EXPECT_EQ(summary->state.last_seq, 6u);
    // The time of the first line, which is still whole.
    EXPECT_EQ(summary->created, 1000u);
    EXPECT_EQ(summary->updated, 6000u);  // the last turn record seen before the damage

    // 30 bytes before the snapshot's end are ahead of its closing of 19 bytes, so its body
    // changes. The commit before it is still damaged, so nothing tells the state any more.
    log[starts[5] - 30] ^= 1;  // the snapshot itself
    EXPECT_EQ(summarize_log(file.get(), put(log)).error(), "Corrupt");
    EXPECT_EQ(summarize_log(file.get(), put("")).error(), "Corrupt");
}

}  // namespace
}  // namespace zelk::sessions
