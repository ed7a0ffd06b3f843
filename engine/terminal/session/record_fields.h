/*
 * Gives JSON names to the fields of a terminal's record, one list of names for both directions:
 * the same describe() reads or writes, depending on the `Fields` it is called with. Nested parts
 * are handed back to `f`, so a RawGap comes down to two cursors and each cursor to two numbers.
 * Enums go through the tables of Words, as words rather than numbers. Where the shape of the JSON
 * depends on the value, as for a screen or an ending, describe() asks Fields::kWrites and picks
 * the key itself.
 */
#pragma once
#include "base/text/enum_words.h"
#include "engine/terminal/session/fields.h"
#include "engine/terminal/session/record.h"

// How the parts of a record, which other files of a terminal have too, stand in JSON.
namespace zelk::terminal {

template <>
struct Words<Lifecycle> {
    // The words are what stands on disk, so the enumerators may be renumbered, but a changed word
    // no longer matches the records already written.
    static constexpr auto words = enum_words<Lifecycle>({{Lifecycle::starting, "starting"},
                                                         {Lifecycle::running, "running"},
                                                         {Lifecycle::exited, "exited"},
                                                         {Lifecycle::lost, "lost"},
                                                         {Lifecycle::closed, "closed"}});
};
template <>
struct Words<AttentionMode> {
    static constexpr auto words =
        enum_words<AttentionMode>({{AttentionMode::background, "background"},
                                   {AttentionMode::agent_wait, "agent_wait"},
                                   {AttentionMode::user_takeover, "user_takeover"}});
};
template <>
struct Words<LeaseHolder> {
    static constexpr auto words = enum_words<LeaseHolder>(
        {{LeaseHolder::none, "none"}, {LeaseHolder::human, "human"}, {LeaseHolder::agent, "agent"}});
};
template <>
struct Words<NoScreen> {
    static constexpr auto words =
        enum_words<NoScreen>({{NoScreen::missing, "missing"},
                              {NoScreen::corrupt, "corrupt"},
                              {NoScreen::unsupported_schema, "unsupported_schema"},
                              {NoScreen::retention_evicted, "retention_evicted"},
                              {NoScreen::raw_gap, "raw_gap"},
                              {NoScreen::resize_uncheckpointed, "resize_uncheckpointed"}});
};

template <typename Fields>
void describe(Fields& f, In<Fields, RawCursor>& cursor) {
    f("segment", cursor.segment);
    f("offset", cursor.offset);
}

template <typename Fields>
void describe(Fields& f, In<Fields, CursorRange>& range) {
    f("start", range.start);
    f("end", range.end);
}

template <typename Fields>
void describe(Fields& f, In<Fields, RawGap>& gap) {
    f("missing_from", gap.missing_from);
    f("available_from", gap.available_from);
}

template <typename Fields>
void describe(Fields& f, In<Fields, AuthorityGeneration>& generation) {
    f("value", generation.value);
}

template <typename Fields>
void describe(Fields& f, In<Fields, Attention>& attention) {
    f("attention", attention.attention);
    f("write_lease", attention.write_lease);
}

template <typename Fields>
void describe(Fields& f, In<Fields, Dimensions>& dimensions) {
    f("rows", dimensions.rows);
    f("columns", dimensions.columns);
}

template <typename Fields>
void describe(Fields& f, In<Fields, JournalFile>& file) {
    f("file_id", file.file_id);
    f("range", file.range);
    f("payload_bytes", file.payload_bytes);
    f("checksum", file.checksum);
}

// {"available":{…}} or {"unavailable":"missing"}
struct Available {
    // A type of its own, so that `f` finds the describe() with the plain fields. Given a
    // ScreenRecovery again, the one below would call itself without end.
    ScreenRecovery screen;
};
template <typename Fields>
void describe(Fields& f, In<Fields, Available>& available) {
    f("engine_schema_revision", available.screen.engine_schema_revision);
    f("applied_cursor", available.screen.applied_cursor);
    f("payload_len", available.screen.payload_len);
    f("checksum", available.screen.checksum);
}
template <typename Fields>
void describe(Fields& f, In<Fields, ScreenRecovery>& screen) {
    if constexpr (Fields::kWrites) {
        // With a reason set, just the reason is written; cursor, length and checksum of the screen
        // are dropped.
        if (screen.unavailable)
            f("unavailable", *screen.unavailable);
        else
            f("available", Available{screen});
    } else if (f.value()["available"]) {
        Available available;
        f("available", available);
        screen = available.screen;
        // A fresh ScreenRecovery starts out as `missing`, and the copy above brought that along.
        // It has to go after the copy, or a screen that was just read would count as unavailable.
        screen.unavailable.reset();
    } else {
        f("unavailable", screen.unavailable.emplace());
    }
}

// {"exited":STATUS} or {"signal":NUMBER}
template <typename Fields>
void describe(Fields& f, In<Fields, Termination>& end) {
    // Reading, the key tells the kind, so this has to be known before the next line chooses the
    // key. {"signal":9} gives by_signal and 9, {"exited":1} gives no signal and 1.
    if constexpr (!Fields::kWrites) end.by_signal = static_cast<bool>(f.value()["signal"]);
    f(end.by_signal ? "signal" : "exited", end.value);
}

}  // namespace zelk::terminal
