/*
 * Builds the rows of three menus: the models, the efforts of one model and its speeds. The model
 * list first measures its columns and sees whether plans or makers differ, then adds the rows, so
 * that all get the same shape. Each list is filled first and has the current choice selected last;
 * nothing is kept between calls.
 */
#include "engine/tui/commands/model_lists.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

// maker_of counts on this order: index 3 is for ids that begin with "zai", index 4 for those of no
// known maker.
constexpr std::string_view kMakers[] = {"Anthropic", "OpenAI", "xAI", "Z.AI", "Others"};

// By the first part of its id.
std::string_view maker_of(std::string_view model) {
    const std::string_view maker = model.substr(0, model.find('/'));
    // Without a slash the whole id comes back, so equal sizes mean that no maker is named: "o3"
    // goes to Others, "openai/o3" to OpenAI.
    if (maker.size() == model.size()) return kMakers[4];
    if (equal_ignoring_case(maker, "zai")) return kMakers[3];
    const auto found = std::ranges::find_if(
        kMakers, [&](std::string_view name) { return equal_ignoring_case(name, maker); });
    return found == std::end(kMakers) ? kMakers[4] : *found;
}

}  // namespace

// Divisible by 1024 but not by 1000 means powers of two: 131072 gives 128K. 128000 is divisible by
// both and stays decimal, or it would read 125K.
std::string compact_count(uint64_t count) {
    if (count < 1000) return std::to_string(count);
    // Some windows are given in powers of two.
    const uint64_t base = count % 1024 == 0 && count % 1000 != 0 ? 1024 : 1000;
    const uint64_t thousands = (count + base / 2) / base;
    // Judged after rounding: 999999 makes 1000 thousands, so it goes on to read 1M instead of
    // 1000K.
    if (thousands < 1000) return fmt::format("{}K", thousands);
    const uint64_t hundredths = (count * 100 + base * base / 2) / (base * base);
    // 1050000 makes 105 hundredths, "1.05". 1500000 makes "1.50" and loses its last zero; the
    // point ends that loop, so zeros before it stay.
    std::string text = fmt::format("{}.{:02}", hundredths / 100, hundredths % 100);
    while (text.back() == '0') text.pop_back();
    if (text.back() == '.') text.pop_back();
    return text + "M";
}

ListView model_list(std::span<const providers::ModelInfo> models, std::string_view current,
                    ListView::Words words) {
    auto count = [](const auto& tokens) { return tokens ? compact_count(*tokens) : std::string(); };
    size_t window = 0, output = 0, in_plan = 0;
    bool several = false;  // makers
    // A width that is still 0 after this means that no model gives that number, and its column is
    // left out.
    for (const providers::ModelInfo& model : models) {
        in_plan += model.in_plan;
        several |= maker_of(model.id) != maker_of(models.front().id);
        window = std::max(window, count(model.context_window).size());
        output = std::max(output, count(model.max_output_tokens).size());
    }
    // Headings need a mix: with all models in the plan, or none, there would be nothing to tell
    // apart.
    const bool plan = in_plan > 0, sections = plan && in_plan < models.size();
    std::vector<ListView::Item> items;
    items.reserve(models.size() + 2);
    auto add = [&](const providers::ModelInfo& model) {
        auto column = [&](const std::string& text, size_t width, std::string_view unit) {
            if (width == 0) return std::string();
            // The 4 is one space before the unit and three after it, so a blank is as wide as
            // "1.05M context" with its gap: 5 + 7 + 4 = 16.
            return text.empty() ? std::string(width + unit.size() + 4, ' ')
                                : fmt::format("{:>{}} {}   ", text, width, unit);
        };
        std::string facts = !plan ? "" : model.in_plan ? "Quillet   " : "          ";
        facts += column(count(model.context_window), window, "context") +
                 column(count(model.max_output_tokens), output, "output");
        if (model.price)  // of what it reads, and of what it writes
            facts += fmt::format("${:.4g}/${:.4g} per 1M", model.price->input, model.price->output);
        // If there are only blanks, npos + 1 wraps to 0 and the whole text goes.
        facts.erase(facts.find_last_not_of(' ') + 1);
        std::vector<ListView::Cell> cells;
        cells.push_back({.text = std::move(facts), .searched = true});
        if (model.fast.value_or(false))
            cells.push_back({.text = "Fast \u26a1\ufe0e", .look = &Theme::warning});
        items.push_back({.name = printable(model.id),
                         .cells = std::move(cells),
                         .value = model.id,
                         .group = several ? std::string(maker_of(model.id)) : ""});
        if (!model.name.empty()) items.back().aliases.push_back(printable(model.name));
        if (const size_t slash = model.id.rfind('/');
            slash != std::string::npos)  // "o3" is meant before "o3-mini"
            items.back().aliases.push_back(printable(model.id.substr(slash + 1)));
    };
    auto heading = [&](std::string_view name) {
        if (sections) items.push_back({.name = std::string(name), .kind = ListView::Item::Kind::heading});
    };
    heading("Quillet");
    for (const providers::ModelInfo& model : models)
        if (model.in_plan) add(model);
    heading("All Models");
    for (const providers::ModelInfo& model : models)
        if (!model.in_plan) add(model);
    // Has to be done before words is moved into the list.
    words.groups.assign(std::begin(kMakers), std::end(kMakers));
    ListView list(std::move(items), std::move(words),
                  {.best_first = true, .guesses = true, .whole_row = true});
    list.select(std::string(current));
    return list;
}

ListView effort_list(const providers::ModelInfo& model, const Effort& current) {
    std::vector<ListView::Item> items{{.name = "default"}};
    for (const Effort& level : model.efforts) items.push_back({.name = level});
    // An empty effort and "auto" both leave it to the model, so they mark the "default" row.
    for (ListView::Item& item : items)
        if (item.name == current || (item.name == "default" && (current.empty() || current == "auto")))
            item.cells = {{.text = "current", .searched = true}};
    ListView list(std::move(items), {.none = "No levels found."}, {});
    list.select(current);
    return list;
}

ListView speed_list(const providers::ModelInfo& model, const ModelChoice& current) {
    std::vector<ListView::Item> items{{.name = "normal"}};
    if (model.fast.value_or(false)) items.push_back({.name = "fast"});
    if (model.ultrafast.value_or(false)) items.push_back({.name = "ultrafast"});
    // Ultrafast wins when both flags are set. If the model doesn't offer the speed that is set, no
    // row gets the mark.
    const std::string now = current.ultrafast_mode ? "ultrafast" : current.fast_mode ? "fast" : "normal";
    for (ListView::Item& item : items)
        if (item.name == now) item.cells = {{.text = "current", .searched = true}};
    ListView list(std::move(items), {}, {});
    list.select(now);
    return list;
}

}  // namespace zelk::tui
