#pragma once
#include <span>
#include <string>

#include "base/crypto/secret.h"
#include "base/json/json.h"

namespace zelk::providers {

// What the errors amid a gateway's answer come to: the most telling class, and a text for people.
class StreamErrors {
public:
    explicit StreamErrors(std::span<const Secret> secrets) : secrets_(secrets) {}

    enum class Class { uncoded, transient, stream_timeout, rate_limited, non_retryable, content_filter };
    void add_event(json::Value event);
    // A finish that is an error tells of itself, unless an event did before.
    void describe(json::Value error);

    bool seen() const { return seen_; }
    Class worst() const { return class_; }
    const std::string& detail() const { return detail_; }

private:
    bool describe_fields(json::Value error, bool type_is_label);
    bool describe_nested(json::Value error);
    void set(std::string text);

    std::span<const Secret> secrets_;
    bool seen_ = false;
    Class class_ = Class::uncoded;
    std::string detail_;
};

// Whether the event says that the gateway itself gave up on a silent provider.
bool reports_stream_timeout(json::Value finish);

}  // namespace zelk::providers
