/*
 * Adds values to one JSON record at a time: masked(), capped() and start() mask known secrets
 * first and end in plain(), while sizes and omissions go through count(). The mask is one object
 * that the whole process shares.
 */
#include "engine/agent/diagnostics/report_line.h"

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/sync/date.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/redaction/secret_mask.h"
#include "base/text/utf8.h"
#include "engine/conversation/tool_facts.h"

namespace zelk::agent {
namespace {

// Also those that colors or line ends break.
std::string mask_secrets(std::string_view text) { return known_secrets().mask(text); }

}  // namespace

std::string without_search_names(std::string text) {
    const auto in_word = [&](size_t at) {
        return at < text.size() &&
               (is_letter_or_digit(static_cast<unsigned char>(text[at])) || text[at] == '_');
    };
    for (const ToolFacts& tool : tool_facts()) {
        const std::string_view name = tool.name;
        for (size_t at = tool.shown_as.empty() ? text.npos : text.find(name); at != text.npos;
             at = text.find(name, at + 1)) {
            const size_t end = at + name.size();
            // At the start of the text at - 1 wraps to the greatest size_t, for which in_word()
            // says false. A '_' may follow the name, so "NAME_calls" changes too, while "my_NAME"
            // stays.
            if (!in_word(at - 1) && (!in_word(end) || text[end] == '_'))
                text.replace(at, name.size(), tool.shown_as);
        }
    }
    return text;
}

const SecretMask& known_secrets() {
    // Built at the first call and kept: what is put into mcp.json later is not learned.
    static const SecretMask kMask = [] {
        constexpr size_t kMost = 1 << 20;
        SecretMask mask = SecretMask::of_environment();
        mask.learn(read_file(state_path("mcp.json"), kMost).value_or(""));
        return mask;
    }();
    return kMask;
}

ReportLine& ReportLine::some(std::string_view name, std::string_view text) {
    return text.empty() ? *this : plain(name, text);
}

ReportLine& ReportLine::masked(std::string_view name, std::string_view text) {
    return text.empty() ? *this : plain(name, mask_secrets(text));
}

ReportLine& ReportLine::capped(std::string_view name, std::string_view text) {
    constexpr size_t kMost = 400;
    if (text.empty()) return *this;
    // Masked before the cut, since half a secret would no longer match. Of 1000 masked bytes 400
    // are written, with NAME_bytes 1000.
    const std::string safe = mask_secrets(text);
    plain(name, utf8_prefix(safe, kMost));
    return safe.size() > kMost ? count(std::string(name) + "_bytes", safe.size()) : *this;
}

ReportLine& ReportLine::start(const std::string& name, std::string_view kept, uint64_t bytes) {
    if (trim(kept).empty()) return *this;
    masked(name, trim(kept)).count(name + "_bytes", bytes);
    // With 300 bytes kept of 1000 this says 700; it counts the untrimmed start.
    return kept.size() < bytes ? count(name + "_omitted_bytes", bytes - kept.size()) : *this;
}

ReportLine& ReportLine::time(std::string_view name, int64_t ms) {
    const std::string text = ms > 0 ? rfc3339(ms, true) : "";
    return text.empty() ? *this : plain(name, text).count(std::string(name) + "_ms", ms);
}

ReportLine& ReportLine::lines(std::string_view name, std::string_view text, size_t most) {
    constexpr size_t kLine = 400;
    size_t number = 0;
    out.key(name).begin_array();
    // Counts on past the limit, so that 75 lines with a limit of 60 give 15 omitted.
    for (std::string_view line : split(trim(text, "\r\n"), '\n'))
        if (++number <= most) out.value(utf8_prefix(mask_secrets(trim(line, "\r")), kLine));
    out.end_array();
    return number > most ? count(std::string(name) + "_lines_omitted", number - most) : *this;
}

}  // namespace zelk::agent
