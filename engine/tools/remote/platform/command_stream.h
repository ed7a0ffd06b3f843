#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace zelk::tools::remote {

// What a command in the sandbox tells while it runs, as lines of JSON.
struct CommandNews {
    enum class Kind { output, running, ended } kind{};
    bool to_stderr = false;
    std::string_view data;  // of output
    std::string_view id;    // of the command
    int64_t exit_code = 0;
};

class CommandStream {
public:
    using Take = std::function<void(const CommandNews&)>;
    explicit CommandStream(Take take) : take_(std::move(take)) {}

    // False from the first line on that is none of these, or is endless.
    bool add(std::string_view piece);
    bool finish();  // the last line may lack its end

private:
    bool read(std::string_view line);
    Take take_;
    std::string partial_;
    json::Document document_;
    bool broken_ = false;
};

}  // namespace zelk::tools::remote
