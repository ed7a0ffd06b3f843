#include "engine/agent/diagnostics/report_line.h"

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/sync/date.h"
#include "base/text/cut.h"
#include "base/text/redaction/secret_mask.h"
#include "base/text/utf8.h"

namespace zelk::agent {
namespace {

// Also those that colors or line ends break.
std::string mask_secrets(std::string_view text) { return known_secrets().mask(text); }

}  // namespace

const SecretMask& known_secrets() {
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
    const std::string safe = mask_secrets(text);
    plain(name, utf8_prefix(safe, kMost));
    return safe.size() > kMost ? count(std::string(name) + "_bytes", safe.size()) : *this;
}

ReportLine& ReportLine::time(std::string_view name, int64_t ms) {
    const std::string text = ms > 0 ? rfc3339(ms, true) : "";
    return text.empty() ? *this : plain(name, text).count(std::string(name) + "_ms", ms);
}

ReportLine& ReportLine::lines(std::string_view name, std::string_view text, size_t most) {
    constexpr size_t kLine = 400;
    size_t number = 0;
    out.key(name).begin_array();
    for (std::string_view line : split(trim(text, "\r\n"), '\n'))
        if (++number <= most) out.value(utf8_prefix(mask_secrets(trim(line, "\r")), kLine));
    out.end_array();
    return number > most ? count(std::string(name) + "_lines_omitted", number - most) : *this;
}

}  // namespace zelk::agent
