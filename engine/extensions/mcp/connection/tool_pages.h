#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/mcp/config/server_entry.h"
#include "engine/extensions/mcp/connection/message.h"
#include "engine/extensions/mcp/connection/requests.h"
#include "engine/extensions/mcp/values.h"

// The list of a server's tools, which comes in pages and changes while the server runs.
namespace zelk::extensions::mcp {

// A tool may ask for some of its arguments in headers of an HTTP request.
struct ParamHeader {
    std::string name;
    std::vector<std::string> path;  // from the top of the arguments
};
std::vector<NameValue> param_headers(std::string_view tool_json, std::string_view arguments_json);
std::string encode_header_value(std::string_view text);

inline constexpr std::string_view kNotListedInTime = "the server did not list its tools in time";

class ToolPages {  // asks for one page after the other; no clock, no wire
public:
    enum class Next : uint8_t { nothing, ask, listed, failed };

    // Someone wants the list. `ask`: for a page, with cursor(); `listed`: it is there already.
    Next want(int64_t now);
    // A page came, or an error in its place.
    Next page(const Message& answer, bool newer_protocol, int64_t now);
    Next refused(std::string_view why);  // no answer will come
    // The server says that its tools changed. It often does so several times in a row.
    void changed(int64_t now);
    Next tick(int64_t now);
    int64_t due() const;

    const std::string& cursor() const { return cursor_; }  // as JSON; empty: the first page
    const std::string& failure() const { return failure_; }
    std::shared_ptr<const ToolList> list() const { return list_; }
    void set_instructions(std::string_view text);

private:
    Next start();
    Next fail(std::string_view why);
    void read_tools(json::Value tools, bool newer_protocol);

    std::shared_ptr<const ToolList> list_;
    ToolList building_;
    std::set<std::string, std::less<>> names_;
    std::string cursor_, failure_, instructions_;
    size_t bytes_ = 0;                   // that `building_` holds
    unsigned pages_ = 0, outdated_ = 0;  // the second: lists that had changed before they were whole
    bool asking_ = false, wanted_ = false, stale_ = true, restarted_ = false;
    int64_t settled_at_ = kNever;  // when changes that were announced are looked at
    int64_t expires_at_ = kNever;
};

}  // namespace zelk::extensions::mcp
