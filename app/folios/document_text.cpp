#include "app/folios/document_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/line_diff.h"

namespace zelk::app {
namespace {

constexpr size_t kMostBars = 10'000;

constexpr std::string_view kCube = R"(o Mesh
v -1 -1 1
v 1 -1 1
v 1 1 1
v -1 1 1
v -1 -1 -1
v 1 -1 -1
v 1 1 -1
v -1 1 -1
f 1 2 3 4
f 5 8 7 6
f 1 5 6 2
f 2 6 7 3
f 3 7 8 4
f 5 1 4 8
)";

std::string chart(std::string_view title, json::Value data) {
    struct Bar {
        std::string label;
        double value;
    };
    std::vector<Bar> bars;
    double most = 1;
    for (json::Value entry : data.items()) {
        if (bars.size() == kMostBars) break;
        bars.push_back(
            {escape_markup(entry["label"].text()), std::max(entry["value"].number().value_or(0), 0.0)});
        most = std::max(most, bars.back().value);
    }
    const size_t width = std::clamp<size_t>(540 / std::max<size_t>(bars.size(), 1), 24, 90);
    std::string out = fmt::format(
        R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 340" width="640" height="340">
<rect width="100%" height="100%" rx="12" fill="#111216"/>
<text x="32" y="36" fill="#f4f4f5" font-family="system-ui" font-size="18" font-weight="600">{}</text>
)",
        escape_markup(title));
    for (size_t i = 0; i < bars.size(); ++i) {
        const auto height = static_cast<int>(bars[i].value / most * 200);
        const size_t x = 60 + (width + 16) * i, middle = x + width / 2;
        const int y = 260 - height;
        out += fmt::format(
            R"(<rect x="{}" y="{}" width="{}" height="{}" rx="6" fill="#3b82f6"/>
<text x="{}" y="{}" text-anchor="middle" fill="#e4e4e7" font-size="12">{:.1f}</text>
<text x="{}" y="284" text-anchor="middle" fill="#a1a1aa" font-size="12">{}</text>
)",
            x, y, width, height, middle, y - 6, bars[i].value, middle, bars[i].label);
    }
    return out + "</svg>\n";
}

std::string slide(std::string_view title, std::string_view body) {
    return fmt::format("<section class=\"slide\"><h1>{}</h1>{}</section>", escape_markup(title), body);
}

std::vector<std::string> slides_of(std::string_view title, std::string_view content, json::Value slides) {
    std::vector<std::string> made;
    for (json::Value each : slides.items()) {
        std::string body;
        for (std::string_view line : split(each["body"].text(), '\n'))
            body.append(body.empty() ? "<p>" : "<br/>").append(escape_markup(trim(line, "\r")));
        made.push_back(slide(each["title"].text(), body + "</p>"));
    }
    if (!made.empty()) return made;
    constexpr std::string_view kNext = "\n---";
    while (!content.empty()) {
        const size_t end = content.find(kNext);
        const std::string_view piece = trim(content.substr(0, end));
        content = end == content.npos ? std::string_view() : content.substr(end + kNext.size());
        if (piece.empty()) continue;
        const std::vector<std::string_view> lines = split_lines(piece);
        std::string_view heading = lines[0];
        heading.remove_prefix(std::min(heading.find_first_not_of('#'), heading.size()));
        std::string body;
        for (size_t i = 1; i < lines.size(); ++i) body += "<p>" + escape_markup(trim(lines[i])) + "</p>";
        made.push_back(slide(trim(heading), body));
    }
    if (made.empty()) made.push_back(slide(title, ""));
    return made;
}

constexpr std::string_view kDeckStart = R"(<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>{}</title>
<style>
body {{ margin: 0; min-height: 100vh; display: grid; place-items: center; background: #0e0f12; color: #f4f4f5;
  font-family: system-ui, -apple-system, sans-serif }}
.slide {{ display: none; box-sizing: border-box; width: 90vw; max-width: 860px; padding: 48px; border-radius: 16px;
  background: #17191f; border: 1px solid #2a2d36 }}
.slide.active {{ display: block }}
h1 {{ margin: 0 0 1rem; font-size: 2.2rem }}
p {{ font-size: 1.15rem; line-height: 1.65; color: #d4d4d8 }}
#place {{ position: fixed; right: 24px; bottom: 20px; font-size: 13px; color: #a1a1aa }}
</style>
</head>
<body>
)";
constexpr std::string_view kDeckEnd = R"(
<div id="place"></div>
<script>
const slides = [...document.querySelectorAll('.slide')];
let now = 0;
function show(next) {
  slides[now].classList.remove('active');
  now = (next + slides.length) % slides.length;
  slides[now].classList.add('active');
  document.getElementById('place').textContent = `${now + 1} / ${slides.length} (←/→)`;
}
addEventListener('keydown', (event) => {
  if (event.key === 'ArrowRight' || event.key === ' ') show(now + 1);
  if (event.key === 'ArrowLeft') show(now - 1);
});
show(0);
</script>
</body>
</html>
)";

}  // namespace

std::string_view document_ending(std::string_view format) {
    if (is_one_of(format, {"md", "markdown"})) return "md";
    if (is_one_of(format, {"3d", "obj"})) return "obj";
    if (is_one_of(format, {"csv", "spreadsheet"})) return "csv";
    if (is_one_of(format, {"svg", "chart"})) return "svg";
    if (is_one_of(format, {"html", "slides", "presentation"})) return "html";
    return format == "json" ? "json" : "txt";
}

std::string document_text(std::string_view format, std::string_view title, std::string_view content,
                          json::Value arguments) {
    const std::string_view ending = document_ending(format);
    const bool is_deck = is_one_of(format, {"slides", "presentation"});
    if (ending == "obj" && trim(content).empty())
        return "# " + collapse_white_space(title) + "\n" + std::string(kCube);
    if (ending == "svg" && !trim(content).starts_with("<svg")) return chart(title, arguments["data"]);
    if (!is_deck) return std::string(content);
    return fmt::format(kDeckStart, escape_markup(title)) +
           join(slides_of(title, content, arguments["slides"]), "\n") + std::string(kDeckEnd);
}

}  // namespace zelk::app
