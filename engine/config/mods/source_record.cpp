/*
 * Writes a SourceRecord as JSON and reads it back under strict rules, with BadRecord as the one
 * answer to content that breaks them. pinned is written for readers of the file but is derived
 * from ref, so the parser refuses a record where the two disagree. read_source_record adds the
 * file itself, and a mod without one is a normal result.
 */
#include "engine/config/mods/source_record.h"

#include <algorithm>

#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/ascii.h"
#include "base/text/hex.h"

namespace zelk::config::mods {
namespace {

bool is_source(std::string_view text) {
    return !text.empty() && text.size() <= 1024 && std::ranges::none_of(text, [](char c) {
        // Without the cast, bytes from 0x80 up would be negative where char is signed, and UTF-8
        // paths would be refused as control characters.
        return static_cast<unsigned char>(c) < 0x20 || c == 0x7f;
    });
}
bool is_ref(std::string_view text) {
    // The empty check must stay ahead of text[0]. "release/1.0" passes; "-v1", "/v1" and "a..b" do
    // not.
    return !text.empty() && text.size() <= 200 && text[0] != '-' && text[0] != '/' && !text.contains("..") &&
           std::ranges::all_of(
               text, [](char c) { return is_letter_or_digit(c) || std::string_view("+-./_").contains(c); });
}
bool is_commit_id(std::string_view text) { return is_hex(text, 40); }

}  // namespace

std::string source_record_text(const SourceRecord& record) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("source", record.source);
    write_or_null(out, "ref", record.ref);
    write_or_null(out, "commit", record.commit);
    out.member("pinned", record.pinned()).end_object();
    return text;
}

Result<SourceRecord> parse_source_record(std::string text) {
    auto document = json::Document::parse(std::move(text), {.refuse_duplicates = true});
    if (!document || !document->root().is(json::Kind::object) || document->root().size() != 4)
        return fail("BadRecord");
    const json::Value root = document->root();
    // Null leaves out unset and is good. Any other value must be a string that passes is_good.
    auto read = [&](std::string_view name, auto is_good, std::optional<std::string>& out) {
        if (root[name].is(json::Kind::null)) return true;
        if (!root[name].string() || !is_good(root[name].text())) return false;
        out = root[name].text();
        return true;
    };
    SourceRecord record{.source = std::string(root["source"].text())};
    // The order matters: ref has to be read into the record before pinned() is compared, as
    // pinned() looks at nothing else.
    const bool good = is_source(record.source) && read("ref", is_ref, record.ref) &&
                      read("commit", is_commit_id, record.commit) &&
                      root["pinned"].boolean() == record.pinned();
    return good ? Result<SourceRecord>(std::move(record)) : fail("BadRecord");
}

Result<std::optional<SourceRecord>> read_source_record(const Folder& mod) {
    auto text = read_file(mod, kSourceFile, 16 << 10);
    // A missing file is a success without a record. Other file errors keep their own names, apart
    // from the one for size.
    if (!text && text.error() == "FileNotFound") return std::nullopt;
    if (!text) return fail(text.error() == "StreamTooLong" ? "RecordTooLarge" : text.error().name);
    SourceRecord record = TRY(parse_source_record(*std::move(text)));
    return record;
}

}  // namespace zelk::config::mods
