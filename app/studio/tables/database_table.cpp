/*
 * Reads one table or view of an SQLite file into a read-only sheet, along with the names of the
 * others. load_database_table opens the file, lists the names, picks one and has read_rows copy it
 * as delimited text. All questions go through one DatabaseReader, which holds the connection, the
 * request to stop and a deadline shared by whatever is asked until allow() sets a new one.
 * Problems with the file or the list of names fail the whole load; a table that can't be read
 * still yields a document with the names and the fault.
 */
#include <sqlite3.h>

#include <array>
#include <charconv>
#include <chrono>
#include <memory>

#include "app/studio/read_document.h"
#include "app/studio/tables/load_table.h"
#include "base/files/file_kind.h"
#include "base/text/ascii.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kProbedTables = 32, kMostTextBytes = 8000;
// A view in the file may count for ever.
constexpr std::chrono::seconds kLongestLook(2), kLongestRead(20);

// Each Question has to end before the connection does: sqlite3_close refuses while a statement is
// left. Declared after the reader, they are destroyed first.
struct CloseDatabase {
    void operator()(sqlite3* database) const { sqlite3_close(database); }
};
struct EndQuestion {
    void operator()(sqlite3_stmt* question) const { sqlite3_finalize(question); }
};
using Question = std::unique_ptr<sqlite3_stmt, EndQuestion>;

std::string quoted_name(std::string_view name) {
    std::string quoted = "\"";
    // A quote within the name is doubled, else it would end the name early: `a"b` becomes
    // `"a""b"`.
    for (const char c : name) quoted.append(c == '"' ? 2 : 1, c);
    return quoted += '"';
}

// The path becomes a URI, in which "?", "#" and "%" have a meaning of their own; they and all else
// outside the listed characters are escaped, a space as "%20".
std::string database_address(const std::string& path) {
    std::string address = "file:";
    for (const char c : path) {
        if (is_letter_or_digit(static_cast<unsigned char>(c)) || std::string_view("-._~/:").contains(c))
            address += c;
        else
            address.append("%").append(
                {"0123456789ABCDEF"[static_cast<unsigned char>(c) >> 4], "0123456789ABCDEF"[c & 15]});
    }
    address += "?mode=ro";
    // With a log of its own, and none there, nobody has it open: nothing is to be made beside it then. In any
    // other case the locks tell whether somebody writes.
    constexpr size_t kVersions = 18;
    // A file that can't be read or is shorter than 20 bytes keeps the plain address, and SQLite
    // gives the verdict.
    const auto head = read_file_prefix(path, 20);
    const bool has_log = head && head->bytes.size() == 20 && head->bytes[kVersions] == 2;
    // With immutable=1 SQLite takes no locks and looks for no changes, so it must not be added
    // while a log lies beside the file.
    return has_log && !exists(path + "-wal") ? address + "&immutable=1" : address;
}

// Once open() has run, SQLite holds a pointer to this object, so it has to stay where it is.
// `stop` is kept by reference and must outlive it.
class DatabaseReader {
public:
    explicit DatabaseReader(const Cancel& stop) : stop_(stop) {}

    Result<void> open(const std::string& path) {
        sqlite3* database = nullptr;
        const int opened =
            sqlite3_open_v2(database_address(path).c_str(), &database,
                            SQLITE_OPEN_READONLY | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX, nullptr);
        // SQLite usually hands out a connection even when opening fails. It is taken over before
        // the check, to be closed in any case and to give failure() its message.
        database_.reset(database);
        if (opened != SQLITE_OK) return failure();
        sqlite3_busy_timeout(database, 2000);
        // What the file holds is a stranger's: its views call nothing that reaches out of it.
        sqlite3_db_config(database, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0, nullptr);
        sqlite3_db_config(database, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);
        // SQLite calls this now and then within a long step; an answer other than 0 breaks the
        // step off. Without it a view that yields no row could run past the deadline.
        sqlite3_progress_handler(
            database, 10'000, [](void* self) { return int{static_cast<DatabaseReader*>(self)->is_late()}; },
            this);
        return {};
    }

    Result<Question> ask(const std::string& sql) {
        sqlite3_stmt* question = nullptr;
        if (sqlite3_prepare_v2(database_.get(), sql.c_str(), static_cast<int>(sql.size()), &question,
                               nullptr) != SQLITE_OK)
            return failure();
        return Question(question);
    }

    // True stands for a row, false for the end. The time is looked at here as well, because a
    // short step may be over before SQLite calls the progress handler.
    Result<bool> next(const Question& question) {
        if (is_late()) return fail("DatabaseError", sqlite3_errstr(SQLITE_INTERRUPT));
        const int step = sqlite3_step(question.get());
        if (step == SQLITE_ROW || step == SQLITE_DONE) return step == SQLITE_ROW;
        return failure();
    }
    void allow(std::chrono::seconds time) { end_ = std::chrono::steady_clock::now() + time; }
    bool is_late() const { return stop_.requested() || std::chrono::steady_clock::now() > end_; }

private:
    std::unexpected<Error> failure() const { return fail("DatabaseError", sqlite3_errmsg(database_.get())); }

    const Cancel& stop_;
    std::chrono::steady_clock::time_point end_ = std::chrono::steady_clock::now() + kLongestRead;
    std::unique_ptr<sqlite3, CloseDatabase> database_;
};

// The text is asked for before its length, since the call may convert the value and so change the
// length. The view holds only until the next step of the question; NULL gives an empty one.
std::string_view text_of(const Question& question, int column) {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(question.get(), column));
    return text ? std::string_view(text, static_cast<size_t>(sqlite3_column_bytes(question.get(), column)))
                : std::string_view();
}

std::string cell_of(const Question& question, int column) {
    switch (sqlite3_column_type(question.get(), column)) {
        case SQLITE_INTEGER: return std::to_string(sqlite3_column_int64(question.get(), column));
        case SQLITE_FLOAT: {
            // Fixed notation needs the room: the largest double has 309 digits before the point,
            // and the smallest ones go past 300 behind it.
            std::array<char, 400> room;
            const auto end =
                std::to_chars(room.data(), room.data() + room.size(),
                              sqlite3_column_double(question.get(), column), std::chars_format::fixed);
            return {room.data(), end.ptr};
        }
        case SQLITE_TEXT:
            // Cut first and made valid after, because the cut may go through the middle of a
            // character.
            return data_cell_text(to_valid_utf8(text_of(question, column).substr(0, kMostTextBytes)));
        case SQLITE_BLOB:
            return translate("{n} bytes",
                             {{"n", std::to_string(sqlite3_column_bytes(question.get(), column))}});
        default: return {};
    }
}

// The two seconds are for all the names together. A table that fails is passed over like an empty
// one, and without any find the first is taken, so `names` must not be empty.
size_t first_with_rows(DatabaseReader& database, const std::vector<std::string>& names) {
    database.allow(kLongestLook);
    for (size_t i = 0; i < std::min(names.size(), kProbedTables); ++i) {
        const auto question = database.ask("SELECT 1 FROM " + quoted_name(names[i]) + " LIMIT 1");
        if (question && database.next(*question).value_or(false)) return i;
    }
    return 0;
}

Result<SheetDocument> read_rows(DatabaseReader& database, const std::string& name) {
    // One row more than is shown is asked for, only to learn whether there is more.
    const Question question = TRY(
        database.ask("SELECT * FROM " + quoted_name(name) + " LIMIT " + std::to_string(kMostDataRows + 1)));
    const int columns = std::min(sqlite3_column_count(question.get()), static_cast<int>(kMostColumns));
    RowsWriter rows(',');
    for (int i = 0; i < columns; ++i) rows.cell(to_valid_utf8(sqlite3_column_name(question.get(), i)));
    rows.end_row();
    bool cut = false;
    std::optional<std::string> fault;
    while (true) {
        const Result<bool> more = database.next(question);
        if (!more) {
            // With nothing but the header written the error is the result; after that the rows
            // already read are kept.
            if (rows.size() == 1) return std::unexpected(more.error());
            cut = true;  // what was read before shows
            // Running out of time only cuts the table short; any other error is told as a notice
            // too.
            if (!database.is_late()) fault = more.error().text;
            break;
        }
        // The header counts in rows.size(), so this holds once kMostDataRows rows of data are
        // written. The row just fetched is then dropped and marks the table as cut.
        cut = *more && (rows.size() > kMostDataRows || rows.bytes() > kMostDataBytes);
        if (cut || !*more) break;
        for (int i = 0; i < columns; ++i) rows.cell(cell_of(question, i));
        rows.end_row();
    }
    SheetDocument document = read_only_table(rows.finish(false), true, cut);
    if (fault) document.notice = std::move(fault);
    return document;
}

}  // namespace

Result<SheetDocument> load_database_table(const std::string& path, size_t requested_table,
                                          const Cancel& stop) {
    DatabaseReader database(stop);
    TRY(database.open(path));
    std::vector<std::string> names;
    // Sorting by type puts tables ahead of views, so first_with_rows tries the tables first.
    const Question tables = TRY(database.ask(
        "SELECT name FROM sqlite_master WHERE type IN ('table','view') AND name NOT LIKE 'sqlite_%' "
        "ORDER BY type, name"));
    while (TRY(database.next(tables))) names.emplace_back(text_of(tables, 0));
    if (names.empty()) return read_only_table(SheetRows(), false, false);

    // The number may stem from an earlier look at the file, so one past the end falls back to the
    // last name.
    const size_t selected = requested_table == kNoTableChosen ? first_with_rows(database, names)
                                                              : std::min(requested_table, names.size() - 1);
    // The search before may have used up its two seconds; without a new deadline the read would
    // end at once.
    database.allow(kLongestRead);
    auto read = read_rows(database, names[selected]);
    // Asked before the result is used, because a stopped read can come back as a table that merely
    // looks cut.
    if (stop.requested()) return fail("Cancelled");
    // A view may be broken where all else is sound.
    SheetDocument document = read ? *std::move(read) : read_only_table(SheetRows(), false, false);
    if (!read) document.fault = read.error().text;
    document.table_names = std::move(names);
    document.selected_table = selected;
    return document;
}

}  // namespace zelk::app
