#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/writer.h"

namespace zelk {
class SecretMask;
}

namespace zelk::agent {

// Which service searched the web stands in no report, as with shown_tool_name().
std::string without_search_names(std::string text);

// What is known from the start: the environment's secrets, and those of the person's MCP servers.
const SecretMask& known_secrets();

// One record of a report: an object on a line of its own that begins with its type. Secrets in texts are
// masked, but for plain() ones. It is closed when this goes.
class ReportLine {
public:
    ReportLine(std::string& report, std::string_view type) : report_(report), out(report) {
        out.begin_object().member("type", type);
    }
    ~ReportLine() {
        out.end_object();
        report_ += '\n';
    }
    ReportLine(const ReportLine&) = delete;
    ReportLine& operator=(const ReportLine&) = delete;

    ReportLine& plain(std::string_view name, std::string_view text) { return out.member(name, text), *this; }
    ReportLine& some(std::string_view name,
                     std::string_view text);  // left out when it is empty, like the next ones
    ReportLine& masked(std::string_view name, std::string_view text);
    ReportLine& capped(std::string_view name, std::string_view text);  // 400 bytes, then NAME_bytes
    // Of a text with so many bytes this start is kept.
    ReportLine& start(const std::string& name, std::string_view kept, uint64_t bytes);
    template <typename T>
    ReportLine& count(std::string_view name, T number) {
        return out.member(name, number), *this;
    }
    template <typename T>
    ReportLine& unless_zero(std::string_view name, T number) {
        return number ? count(name, number) : *this;
    }
    template <typename T>
    ReportLine& maybe(std::string_view name, const std::optional<T>& number) {
        return number ? count(name, *number) : *this;
    }
    ReportLine& time(std::string_view name, int64_t ms);  // 0: left out
    ReportLine& lines(std::string_view name, std::string_view text,
                      size_t most);  // an array, and how many it lacks

private:
    std::string& report_;

public:
    json::Writer out;  // for what is inside of it
};

}  // namespace zelk::agent
