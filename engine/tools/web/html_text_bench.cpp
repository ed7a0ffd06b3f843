/*
 * Measures the time to convert a large page of repeated entries made of headings, paragraphs,
 * links and references.
 */
#include <benchmark/benchmark.h>

#include "engine/tools/web/html_text.h"

namespace zelk::tools {
namespace {

// 10 MiB of a page as they are: more markup than text.
void Web_PageToText(benchmark::State& state) {
    std::string page = "<html><head><title>A page</title></head><body>";
    // Whole entries are added, so the page ends up slightly above the size.
    for (int i = 0; page.size() < 10 << 20; ++i)
        page += "<div class=\"entry wide\"><h3 id=\"e" + std::to_string(i) +
                "\">An entry</h3>\n    <p>Some words &amp; some <b>more</b> of them, with a "
                "<a class=\"link\" href=\"/entries/" +
                std::to_string(i) + "\">link</a> amid.</p>\n</div>\n";
    // The text is shorter than the page, so the limit doesn't end the pass early.
    for (auto _ : state) benchmark::DoNotOptimize(html_to_text(page, 10 << 20));
}
BENCHMARK(Web_PageToText)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::tools
