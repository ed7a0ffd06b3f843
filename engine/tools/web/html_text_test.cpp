/*
 * Compares the converted text byte for byte for small pages, each aimed at a rule or an edge:
 * nesting, hidden elements, odd quotes, bad references and markup that is never closed. On failure
 * the page itself is printed.
 */
#include "engine/tools/web/html_text.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

TEST(HtmlText, ReadsLikeMarkdown) {
    struct Case {
        std::string_view html, text;
    };
    // The limit of 1000 is far above any of these results, so no case here is cut. Cases without a
    // title expect a newline at the end, and the one with a title expects none.
    for (const Case& c : {
             Case{"<html><head><title> Hello  World </title><style>p{}</style></head><body><p>One</p>"
                  "<p>Two &amp; three</p></body></html>",
                  "# Hello World\n\nOne\n\nTwo & three"},
             Case{"<ul><li>a</li><li>b</li></ul>", "- a\n\n- b\n"},
             Case{"<h2>A\n  heading</h2>text<br>more <b>bold</b> words",
                  "## A heading\n\ntext\nmore bold words\n"},
             Case{"see <a class=x HREF='/x?a=1&amp;b'>  the  link  </a>.", "see [the link](/x?a=1&b).\n"},
             Case{"<a href='/x'></a>", ""},
             Case{"<a name=n>t</a>", "t\n"},
             Case{"<pre>  a\n  b &lt; c  </pre>after", "```\n  a\n  b < c\n```\n\nafter\n"},
             Case{"use <code>ls</code> <img src=x alt=\"a &quot;cat&quot;\">", "use `ls` a \"cat\"\n"},
             Case{"<table><tr><td>1</td><td>2</td></tr></table>", "| 1 | 2 |\n"},
             Case{"&#x1F600;&#0;&#xD800;&bogus;&nbsp;&eacute; & you",
                  "\U0001F600&#0;&#xD800;&bogus; é & you\n"},
             Case{"a<!-- b > --> c<script>if (a < b) x()</script>d", "a cd\n"},
             Case{"a<!-- never closed", "a\n"},
             Case{"1 < 2", "1 < 2\n"},
             Case{"<p>if 1 < 2 and x <= y, I <3 it</p><p>next", "if 1 < 2 and x <= y, I <3 it\n\nnext\n"},
             Case{"<p><a class='[&>b]:x' title=\"a > b\" href=/x>t</a> <i don't>u</i>", "[t](/x) u\n"},
             Case{"<b x=\"1>a</b> <b>c</b>", "a c\n"},  // never closed
             Case{"", ""},
         })
        EXPECT_EQ(html_to_text(c.html, 1000), c.text) << c.html;
    // The heading takes 5 bytes and "ab" 2, which makes 7. The last letter needs two more, 9 in
    // all, so it is left out whole rather than split at 8.
    EXPECT_EQ(html_to_text("<title>T</title>ab\u00e9", 8), "# T\n\nab");  // whole characters
}

}  // namespace
}  // namespace zelk::tools
