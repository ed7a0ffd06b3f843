/*
 * Answers four lookup tools: three from constant tables, the fourth from a JSON catalogue in the
 * task's folder. The run functions read their words from the call's input, build the answer in a
 * local string through a Writer and return it as text. An unknown name or an unreadable catalogue
 * is an ordinary answer with an error member, and the failed flag isn't set. The functions share
 * only the constant tables, so calls may come in any order. The public functions at the end wrap
 * them into rows through one helper.
 */
#include <fmt/format.h>

#include <algorithm>

#include "app/client_tools/rows.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/letters.h"

// Material for pages that an agent designs: it is there at once, and no model is asked.
namespace zelk::app {
namespace {

// The views point at string literals, which last as long as the program, so the table can be
// constexpr. write_names and find_row read the field `name`, so a row type used with them needs a
// field of that name.
struct MotionPreset {
    std::string_view name, summary, code;
};
// The order here is the order in which the names are listed. A literal ends only at the closing
// bracket followed by a tilde and a quote, so the CSS and script inside can hold quotes and
// brackets unescaped.
constexpr MotionPreset kPresets[] = {
    {"strata-difference",
     "Giant display type using mix-blend-mode: difference gliding over parallax imagery.",
     R"~(.title{position:relative;z-index:10;color:#fff;mix-blend-mode:difference;letter-spacing:-.045em;line-height:.9})~"},
    {"coverflow-3d", "Single-perspective 3D spatial carousel with momentum drag and zero borders.",
     R"~(.stage{perspective:1200px}.card{transform:translate3d(calc(var(--d)*260px),0,calc(abs(var(--d))*-180px)) rotateY(calc(var(--d)*-24deg));transition:transform 420ms cubic-bezier(.22,1,.36,1)})~"},
    {"lag-columns", "Multi-column visual wall with opposing scroll lag driven by GPU translate3d.",
     R"~(col.style.transform = `translate3d(0, ${top * lag}px, 0)`; // lag: 0.04, -0.05, 0.06, -0.03)~"},
    {"weight-wave", "Smooth variable-font weight wave modulated by pointer proximity or scroll.",
     R"~(.char{font-variation-settings:"wght" calc(400 + 400 * var(--wave));transition:font-variation-settings 220ms cubic-bezier(.22,1,.36,1)})~"},
    {"clip-reveal", "Snappy GPU-safe clip-path inset reveal (<280ms) with zero opacity blank frames.",
     R"~(.reveal{clip-path:inset(4% 0 0 0);transform:translate3d(0,12px,0);transition:clip-path 280ms cubic-bezier(.22,1,.36,1),transform 280ms cubic-bezier(.22,1,.36,1)}.reveal.in{clip-path:inset(0);transform:translate3d(0,0,0)})~"},
    {"progressive-blur-header",
     "Stacked backdrop-filter + mask-image variable frosted blur with zero harsh seam (Apple/Tavik).",
     R"~(.pb>i{position:absolute;inset:0;pointer-events:none}.pb>i:nth-child(1){backdrop-filter:blur(2px);mask-image:linear-gradient(to top,transparent 0%,#000 35%)}.pb>i:nth-child(2){backdrop-filter:blur(6px);mask-image:linear-gradient(to top,transparent 25%,#000 65%)}.pb>i:nth-child(3){backdrop-filter:blur(14px);mask-image:linear-gradient(to top,transparent 55%,#000 100%)})~"},
    {"segmented-flip-pill",
     "Zero-dependency GPU-composited FLIP segmented tab indicator (or Framer layoutId).",
     R"~(const pr=seg.getBoundingClientRect(),br=btn.getBoundingClientRect();pill.style.width=`${br.width}px`;pill.style.transform=`translate3d(${br.left-pr.left}px,0,0)`;)~"},
    {"magnetic-tactile-btn", "Damped pointer-pull button (0.22) with scale(0.97) press settle.",
     R"~(el.addEventListener('pointermove',e=>{const r=el.getBoundingClientRect();el.style.transform=`translate3d(${(e.clientX-r.left-r.width/2)*.22}px,${(e.clientY-r.top-r.height/2)*.22}px,0)`});)~"},
    {"oklch-silk-gradient",
     "Perceptual OKLCH gradient with eased stops (zero muddy gray midpoint) + compositor linear() spring.",
     R"~(background:linear-gradient(135deg in oklch,oklch(16% .02 260) 0%,oklch(24% .06 258) 38%,oklch(44% .14 252) 74%,oklch(68% .16 242) 100%);--spring-snappy:linear(0,0.218 2.1%,0.862 6.5%,1.114 11.1%,1.193 14.2%,1.134 21.5%,0.985 31.9%,1);)~"},
    {"ribbed-glass-refraction",
     "Fluted vertical glass light-streak overlay over vivid optical shader/media (no generic AI copy).",
     R"~(background-image:repeating-linear-gradient(90deg,rgba(255,255,255,.06) 0 1px,rgba(0,0,0,.18) 1px 12px,rgba(255,255,255,.02) 12px 18px);backdrop-filter:blur(8px) saturate(1.25);)~"}};

// A search looks at `mood` and `display`, not at `body`. The fields `source`, `tracking` and
// `weights` are left out of the answer when nothing fits the search.
struct FontPairing {
    std::string_view mood, display, body, source, tracking, weights, css;
};
// Moods must be in lower case, because font_pairs lowers the search word and the display name but
// compares the mood as it stands here.
constexpr FontPairing kFonts[] = {
    {"awwwards-kinetic", "Boska", "Switzer", "fontshare", "-0.035em", "display 700-900 / body 500-600",
     "https://api.fontshare.com/v2/css?f[]=boska@700,900&f[]=switzer@500,600&display=swap"},
    {"bold-editorial", "Zodiak", "Switzer", "fontshare", "-0.035em", "display 700-900 / body 500-600",
     "https://api.fontshare.com/v2/css?f[]=zodiak@700,800,900&f[]=switzer@500,600&display=swap"},
    {"poster-brutalist", "Tanker", "Switzer", "fontshare", "-0.02em",
     "display 400 (ultra-heavy) / body 500-600",
     "https://api.fontshare.com/v2/css?f[]=tanker@400&f[]=switzer@500,600&display=swap"},
    {"luxury-drama", "Melodrama", "Archivo", "fontshare+google", "-0.03em", "display 600-700 / body 500-600",
     "https://api.fontshare.com/v2/css?f[]=melodrama@600,700&display=swap"},
    {"experimental-modern", "Unbounded", "Bricolage Grotesque", "google", "-0.04em",
     "display 700-900 / body 500-600",
     "https://fonts.googleapis.com/"
     "css2?family=Bricolage+Grotesque:wght@500;600;700&family=Unbounded:wght@700;900&display=swap"},
    {"sharp-industrial", "Big Shoulders Display", "Switzer", "google+fontshare", "-0.02em",
     "display 800-900 / body 500-600",
     "https://fonts.googleapis.com/css2?family=Big+Shoulders+Display:wght@800;900&display=swap"}};

// `shape` is only the inner markup. icon_svg puts the svg element with its size and stroke around
// it.
struct IconShape {
    std::string_view name, shape;
};
// Coordinates are for a view box of 24 by 24, and the shapes are drawn as outlines since the outer
// element sets no fill. Names must be in lower case, because icon_svg lowers the wanted name
// before it compares.
constexpr IconShape kIcons[] = {
    {"arrow-right", R"~(<path d="M5 12h14M13 6l6 6-6 6"/>)~"},
    {"arrow-up-right", R"~(<path d="M7 17L17 7M9 7h8v8"/>)~"},
    {"plus", R"~(<path d="M12 5v14M5 12h14"/>)~"},
    {"close", R"~(<path d="M6 6l12 12M18 6L6 18"/>)~"},
    {"menu", R"~(<path d="M4 8h16M4 16h16"/>)~"},
    {"play", R"~(<path d="M8 6l10 6-10 6V6z"/>)~"},
    {"pause", R"~(<path d="M8 6v12M16 6v12"/>)~"},
    {"search", R"~(<circle cx="11" cy="11" r="6"/><path d="M15.5 15.5L20 20"/>)~"},
    {"grid",
     R"~(<rect x="4" y="4" width="6.5" height="6.5" rx="1"/><rect x="13.5" y="4" width="6.5" height="6.5" rx="1"/><rect x="4" y="13.5" width="6.5" height="6.5" rx="1"/><rect x="13.5" y="13.5" width="6.5" height="6.5" rx="1"/>)~"},
    {"check", R"~(<path d="M5 12.5l4.5 4.5L19 7.5"/>)~"}};

using json::Writer;

// Parses the compact JSON that a Writer has just made and writes it out again with indentation.
// Text that doesn't parse gives an empty string, so the caller must have closed all arrays and
// objects first.
std::string pretty_text(std::string compact) {
    const auto document = json::Document::parse(std::move(compact));
    return document ? json::pretty(document->root()) : std::string();
}

// A template because each table has its own row type. It writes one array and nothing around it,
// so it can serve as a whole answer or as the value after a key.
template <typename Table>
void write_names(Writer& out, const Table& table) {
    out.begin_array();
    for (const auto& row : table) out.value(row.name);
    out.end_array();
}

// Gives a pointer into the table, or null when no row has that name. The tables are constant and
// live as long as the program, so the pointer stays good. The comparison is exact: callers trim,
// and lower the letters where case should not matter.
template <typename Table>
auto* find_row(const Table& table, std::string_view name) {
    const auto row = std::ranges::find(table, name, [](const auto& each) { return each.name; });
    return row == std::end(table) ? nullptr : &*row;
}

ClientAnswer motion_preset(const ClientCall& call, const Cancel&) {
    // Trimmed but not lowered: " lag-columns " is found, while "Lag-columns" gets the error with
    // the list of names.
    const std::string_view name = trim_white_space(call.input["name"].text());
    std::string text;
    Writer out(text);
    // A missing or blank name isn't an error here but a request for the list.
    if (name.empty()) {
        write_names(out, kPresets);
    } else if (const MotionPreset* preset = find_row(kPresets, name)) {
        out.begin_object().member("name", preset->name).member("summary", preset->summary);
        out.member("code", preset->code).end_object();
    } else {
        // The chain ends in key(), so the array that write_names adds becomes the value of
        // "available". The object is still open afterwards and must be closed by the next line.
        write_names(out.begin_object().member("error", "Unknown preset").key("available"), kPresets);
        out.end_object();
    }
    return {.text = pretty_text(std::move(text))};
}

ClientAnswer font_pairs(const ClientCall& call, const Cancel&) {
    const std::string wanted = lower_letters(trim_white_space(call.input["mood"].text()));
    // An empty search word is contained in any text, so a call without a mood fits all rows and
    // gets them with full details.
    auto fits = [&](const FontPairing& pair) {
        return pair.mood.contains(wanted) || lower_letters(pair.display).contains(wanted);
    };
    // Settled before the loop because it decides two things for all rows: whether to filter, and
    // whether to add details. For "boska" one row fits by its display name and comes with all
    // seven fields. For "warm" none fits, so all six rows come with four fields each.
    const bool some = std::ranges::any_of(kFonts, fits);
    std::string text;
    Writer out(text);
    out.begin_array();
    for (const FontPairing& pair : kFonts) {
        if (some && !fits(pair)) continue;
        out.begin_object()
            .member("mood", pair.mood)
            .member("display", pair.display)
            .member("body", pair.body);
        // Left out of the fallback list to keep it short. The stylesheet address is written in
        // both cases.
        if (some)
            out.member("source", pair.source)
                .member("tracking", pair.tracking)
                .member("weights", pair.weights);
        out.member("css", pair.css).end_object();
    }
    out.end_array();
    return {.text = pretty_text(std::move(text))};
}

ClientAnswer icon_svg(const ClientCall& call, const Cancel&) {
    // Lowered as well as trimmed, so "Plus" finds "plus". An empty name finds no row and gets the
    // error with the list.
    const std::string name = lower_letters(trim_white_space(call.input["name"].text()));
    const IconShape* icon = find_row(kIcons, name);
    if (!icon) {
        std::string text;
        Writer out(text);
        write_names(out.begin_object().member("error", "Unknown icon").key("available"), kIcons);
        out.end_object();
        return {.text = std::move(text)};
    }
    // A size that is missing or can't be read as an unsigned number becomes 20, and others are
    // held between 12 and 64: 500 gives 64 and 5 gives 12. The type is spelled out because the
    // plain literals are int and would not match the 64-bit value.
    const uint64_t size = std::clamp<uint64_t>(call.input["size"].unsigned_().value_or(20), 12, 64);
    // Field 0 is used for both width and height, so the icon is square. The view box stays at 24,
    // so the stroke grows with the icon: at size 64 it is 1.5 * 64 / 24 = 4 pixels wide. The shape
    // goes in as an argument, so braces in it would not be taken for format fields.
    return {.text = fmt::format(R"(<svg width="{0}" height="{0}" viewBox="0 0 24 24" fill="none" )"
                                R"(stroke="currentColor" stroke-width="1.5" stroke-linecap="round" )"
                                R"(stroke-linejoin="round" aria-hidden="true">{1}</svg>)",
                                size, icon->shape)};
}

ClientAnswer references(const ClientCall& call, const Cancel&) {
    constexpr std::string_view kCatalogue = "design-reference/memorables/meta/all-works-catalog.json";
    // 64 << 20 is 67,108,864 bytes, the bound passed to read_file so that a huge file isn't loaded
    // whole.
    constexpr size_t kMostBytes = 64 << 20;
    const std::string path = join_path(call.folder, kCatalogue);
    std::string text;
    Writer out(text);
    auto file = read_file(path, kMostBytes);
    // Whatever the reason read_file fails, the answer is this one. It names the full path so that
    // the reader can see where the catalogue was looked for.
    if (!file) {
        out.begin_object()
            .member("error", "Reference catalog not found")
            .member("expected", path)
            .end_object();
        return {.text = std::move(text)};
    }
    // The content is moved into the document, which spares a copy of a large text. The document
    // must live through the loop, because the slug and title there are views of its texts.
    const auto catalogue = json::Document::parse(*std::move(file));
    const std::string query = lower_letters(trim_white_space(call.input["query"].text()));
    const uint64_t most = std::clamp<uint64_t>(call.input["limit"].unsigned_().value_or(6), 1, 20);
    // The results go to a string of their own because the count stands before them in the answer
    // and is known only after the loop. raw() then puts the finished array in place.
    std::string results;
    Writer list(results);
    uint64_t count = 0;
    list.begin_array();
    // A catalogue that doesn't parse is treated as one without works, so the answer has a count of
    // 0 and an empty list. An element that is no object, such as a bare 7, reads as empty texts.
    for (json::Value work : catalogue ? catalogue->root().items() : json::Value().items()) {
        // Checked before the next work is looked at. The limit is at least 1 after the clamp, so
        // the first work is always considered, even for a limit of 0.
        if (count == most) break;
        const std::string_view slug = work["slug"].text(), title = work["title"].text();
        // Joining the three texts lets one search cover them all: "ship" is found in "a-b ships".
        // An empty query fits every work, so the answer is then simply the first works up to the
        // limit.
        if (!lower_letters(fmt::format("{} {} {}", slug, title, work["description"].text())).contains(query))
            continue;
        ++count;
        list.begin_object().member("title", title).member("url", work["url"].text());
        // Put together from the slug alone. Whether the image exists isn't looked up.
        list.member("localImg", fmt::format("design-reference/memorables/works/images/{}.webp", slug));
        // True when the work has a string under "mp4". The address itself isn't passed on.
        list.member("hasMp4", work["mp4"].string().has_value()).end_object();
    }
    list.end_array();
    // The query is given back trimmed and lowered, as it was compared, not as it was typed.
    out.begin_object().member("query", query).member("count", count).key("results").raw(results);
    out.end_object();
    return {.text = pretty_text(std::move(text))};
}

// Builds what the four rows share. The effect has no condition, so any call counts as changing
// nothing, which must stay true of a function passed in here. No preference is named, so the field
// keeps its default.
ClientTool tool(std::string name, std::string description, std::string parameters,
                ClientAnswer (*run)(const ClientCall&, const Cancel&)) {
    return {.definition = {.name = std::move(name),
                           .description = std::move(description),
                           .parameters = std::move(parameters)},
            .effects = {{.kind = CallEffect::Kind::nothing}},
            .run = run};
}

}  // namespace

// The schema requires no member, since a call without a mood is answered with all pairings.
ClientTool font_tool() {
    return tool(
        "font_pair_search",
        "Return distinctive non-AI foundry font pairings (Fontshare / Uncut / rare Google gems) by mood.",
        R"({"type":"object","properties":{"mood":{"type":"string","description":"Optional mood keyword )"
        R"((editorial, minimal, luxury, poster, experimental, warm)."}}})",
        font_pairs);
}

ClientTool motion_tool() {
    return tool(
        "motion_preset", "Return verified 60fps GPU-safe motion primitives inspired by Memorables Vault.",
        R"({"type":"object","properties":{"name":{"type":"string","description":"Preset name or omit to )"
        R"(list all."}}})",
        motion_preset);
}

// Size is optional and its bounds aren't in the schema. icon_svg supplies the default and clamps.
ClientTool icon_tool() {
    return tool("generate_icon_svg",
                "Generate a bespoke geometric SVG icon with unified 1.5 stroke and zero Lucide dependency.",
                R"({"type":"object","properties":{"name":{"type":"string"},"size":{"type":"integer"}},)"
                R"("required":["name"]})",
                icon_svg);
}

// The number of works in the description is fixed text and isn't counted from the catalogue.
ClientTool reference_tool() {
    return tool(
        "reference_search",
        "Search the local 1,053-work Memorables design catalog by keyword for real visual inspiration.",
        R"({"type":"object","properties":{"query":{"type":"string"},"limit":{"type":"integer"}},)"
        R"("required":["query"]})",
        references);
}

}  // namespace zelk::app
