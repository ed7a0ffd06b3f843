/*
 * Puts SQLite's C interface behind owning types and turns its codes into errors. A Database opens
 * the connection and prepares Statements, which are bound, stepped and read; a Transaction
 * brackets such work and undoes it unless it was committed. Errors are read from the connection,
 * so `failure` must be asked right after the call that failed, before another one replaces them.
 */
#include "background/store/database.h"

#include <sqlite3.h>

#include <cerrno>

#include "base/error_words.h"

namespace zelk::background {
namespace {

// Without a connection SQLite couldn't even get memory for one, so there is nothing to ask for a
// message.
std::unexpected<Error> failure(sqlite3* connection) {
    const int code = connection ? sqlite3_errcode(connection) : SQLITE_NOMEM;
    // The files beside the database can't be made on a full disk: that is told in the same words.
    const int reason = code == SQLITE_IOERR ? sqlite3_system_errno(connection) : 0;
    if (code == SQLITE_FULL || reason == ENOSPC || reason == EFBIG)
        return fail("NoSpaceLeft", error_notice("NoSpaceLeft"));
    std::string_view name = code == SQLITE_BUSY || code == SQLITE_LOCKED ? "DatabaseBusy" : "DatabaseFailed";
    return fail(name, connection ? sqlite3_errmsg(connection) : "out of memory");
}

}  // namespace

void Statement::Finalize::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
// The v2 form puts off the closing until the last statement is finalized, so a Statement may
// outlive its Database.
void Database::Close::operator()(sqlite3* connection) const { sqlite3_close_v2(connection); }

Statement& Statement::bind(int place, std::string_view text) {
    // An empty view may hold a null pointer, which would bind NULL instead of an empty text.
    // SQLITE_TRANSIENT makes SQLite copy the text, so the caller's may go at once.
    sqlite3_bind_text64(statement_.get(), place, text.empty() ? "" : text.data(), text.size(),
                        SQLITE_TRANSIENT, SQLITE_UTF8);
    return *this;
}

Statement& Statement::bind(int place, int64_t number) {
    sqlite3_bind_int64(statement_.get(), place, number);
    return *this;
}

Statement& Statement::bind_null(int place) {
    sqlite3_bind_null(statement_.get(), place);
    return *this;
}

Result<bool> Statement::next() {
    const int code = sqlite3_step(statement_.get());
    if (code == SQLITE_ROW) return true;
    if (code == SQLITE_DONE) return false;
    return failure(sqlite3_db_handle(statement_.get()));
}

Result<void> Statement::run() {
    auto more = next();
    // Also after a failure, whose error `next` has already taken. Bound values stay until they are
    // bound anew.
    sqlite3_reset(statement_.get());
    if (!more) return std::unexpected(more.error());
    return {};
}

// Columns count from 0, while the places of `bind` count from 1.
std::string Statement::text(int column) const {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_.get(), column));
    return text ? std::string(text, static_cast<size_t>(sqlite3_column_bytes(statement_.get(), column))) : "";
}

int64_t Statement::integer(int column) const { return sqlite3_column_int64(statement_.get(), column); }
bool Statement::is_null(int column) const {
    return sqlite3_column_type(statement_.get(), column) == SQLITE_NULL;
}

Result<Database> Database::open(const std::string& path) {
    sqlite3* connection = nullptr;
    const int code = sqlite3_open_v2(
        path.c_str(), &connection,
        SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_URI, nullptr);
    Database database;
    // Owned before the code is looked at: SQLite usually hands out a connection even when opening
    // fails, and it must be closed.
    database.connection_.reset(connection);
    if (code != SQLITE_OK) return failure(connection);
    sqlite3_busy_timeout(connection, 5000);
    return database;
}

// Only the first statement in `sql` is compiled; for several there is `run`.
Result<Statement> Database::prepare(std::string_view sql) {
    sqlite3_stmt* made = nullptr;
    if (sqlite3_prepare_v2(connection_.get(), sql.data(), static_cast<int>(sql.size()), &made, nullptr) !=
        SQLITE_OK)
        return failure(connection_.get());
    Statement statement;
    statement.statement_.reset(made);
    return statement;
}

Result<void> Database::run(const char* sql) {
    if (sqlite3_exec(connection_.get(), sql, nullptr, nullptr, nullptr) != SQLITE_OK)
        return failure(connection_.get());
    return {};
}

Result<Transaction> Transaction::begin(Database& database) {
    // Takes the write lock at once. A plain BEGIN would wait until the first write, when what was
    // read might be outdated.
    TRY(database.run("BEGIN IMMEDIATE"));
    return Transaction(database);
}

Result<Transaction> Transaction::begin_reading(Database& database) {
    TRY(database.run("BEGIN"));
    return Transaction(database);
}

Transaction::~Transaction() {
    if (database_) (void)database_->run("ROLLBACK");
}

Result<void> Transaction::commit() {
    // If this fails, `database_` stays set and the destructor rolls back.
    TRY(database_->run("COMMIT"));
    database_ = nullptr;
    return {};
}

}  // namespace zelk::background
