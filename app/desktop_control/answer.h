#pragma once
#include <string>
#include <string_view>

#include "base/json/writer.h"

// What a step on the desktop answers: a JSON object with "ok", and what it did or why not.
namespace zelk::app {

inline std::string step_failed(std::string_view why) {
    std::string text;
    json::Writer(text).begin_object().member("ok", false).member("error", why).end_object();
    return text;
}
template <typename Value>
std::string step_done(std::string_view key, const Value& value) {
    std::string text;
    json::Writer(text).begin_object().member("ok", true).member(key, value).end_object();
    return text;
}

}  // namespace zelk::app
