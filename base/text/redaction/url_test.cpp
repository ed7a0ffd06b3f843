#include "base/text/redaction/url.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(RedactUrl, ShowsWhereItLeadsWithoutItsSecrets) {
    struct Case {
        std::string_view url, shown;
    };
    for (const Case& c : {
             Case{"HTTPS://Docs.Example.com:8080/a//b/?q=one%20two&page=2#top",
                  "HTTPS://Docs.Example.com:8080/a//b/?q=one%20two&page=2#top"},
             Case{"https://me:p@ss@host/x", "https://[redacted]@host/x"},
             Case{"https://h/a/AKIAIOSFODNN7EXAMPLE/b/token/", "https://h/a/[redacted]/b/token/"},
             Case{"https://h/?a=1&p%61ssword=x&X-Amz-Signature=y&sig=z&b",
                  "https://h/?a=1&p%61ssword=[redacted]&X-Amz-Signature=[redacted]&sig=[redacted]&b"},
             Case{"https://h/#a=1&token=x", "https://h/#a=1&token=[redacted]"},
             Case{"https://h/?to=https://me:a&b@inner/x?y=1&c=2",
                  "https://h/?to=https://[redacted]@inner/x?y=1&c=2"},  // its "&" would show half of it
             Case{"https://h/go/https://me:pw@inner/x;token=1/y",
                  "https://h/go/https://[redacted]@inner/x;token=[redacted]"},
             Case{"https://h/go/ftp://me:pw@inner/x", "https://h/go/[redacted]"},
             Case{"http://a/http://b/http://c/http://d/http://e",
                  "http://a/http://b/http://c/http://d/[redacted]"},
             Case{"http://a//me:pw@host/x?y", "http://a/[redacted]"},
             Case{"http://a//host/x?y", "http://a//host/x?y"},
             Case{"ftp://h/x", "[redacted URL]"},
             Case{"", "[redacted URL]"},
         })
        EXPECT_EQ(redact_url(c.url), c.shown) << c.url;
    EXPECT_EQ(url_label(" https://h/a/page.html/?x "), "page.html");
    EXPECT_EQ(url_label("https://me@h:81//"), "h:81");
    EXPECT_EQ(url_label("https://h/AKIAIOSFODNN7EXAMPLE"), "[redacted]");
}

}  // namespace
}  // namespace zelk
