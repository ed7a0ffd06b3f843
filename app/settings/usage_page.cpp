/*
 * Draws the usage page: token sums, a calendar of daily activity, and lists by model and by task.
 * Entering the page sets a flag, and the next drawing takes it and starts one background look
 * through the stored sessions. The result is put into the window's UsageMemory and a new drawing
 * is asked for, which then finds the numbers. Until the first result arrives the page shows a
 * pulsing icon; later looks leave the old numbers standing until the new ones replace them.
 */
#include <algorithm>
#include <optional>

#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/settings/pages.h"
#include "background/providers/providers.h"
#include "background/usage/usage_stats.h"
#include "base/files/home.h"
#include "base/sync/deadline.h"
#include "base/text/interface_language.h"
#include "engine/sessions/store/store.h"
#include "ui/paint/canvas.h"
#include "ui/widgets/motion.h"

namespace zelk::app {
namespace {

using background::TokenSums, background::UsageStats;
using ui::Element, ui::Theme;

constexpr size_t kMostModels = 30;
// A day is a square of 12 with a gap of 3, so columns and rows repeat every 15.
constexpr float kDay = 12, kGap = 3;
constexpr size_t kWeek = 7;

struct UsageMemory {
    std::optional<UsageStats> stats;  // of the last look
    // Starts as true so that a first drawing looks even if enter_usage_page was not called before
    // it.
    bool wanted = true;
    ui::Task look;
};

// Runs on every drawing, so the flag is taken and cleared in one step. Without that, the notify at
// the end of a look would cause a drawing that starts the next look, without end.
void look_again(MainWindow& window, Cx& cx) {
    UsageMemory& memory = window.memory.of<UsageMemory>();
    if (!std::exchange(memory.wanted, false)) return;
    // The lambda for the background captures nothing of the window. The stats reach UsageMemory
    // only in the second lambda, which is handed the window.
    memory.look = cx.run(
        [](const Cancel& stop) {
            return background::collect_usage_stats(*sessions::SessionStore::of_home(),
                                                   state_path("cache/usage-sums"), wall_ms(), stop);
        },
        [](MainWindow& in, Cx& now, UsageStats stats) {
            in.memory.of<UsageMemory>().stats = std::move(stats);
            now.notify();
        });
}

// The divider is a left border, and it widens the left padding from 2 to 18 to keep the text off
// the line. The first summary in a row goes without.
Element summary(Phrase title, std::string value, std::string note, bool divider, const Theme& theme) {
    return ui::column()
        .fill_rest()
        .gap(3)
        .padding(ui::Edges{divider ? 18.f : 2.f, 0, 0, 0})
        .border(ui::Edges{divider ? 1.f : 0.f, 0, 0, 0}, theme.tint_soft)
        .child(ui::text(translate(title)).text_size(12.5f, 18).colour(theme.text_muted))
        .child(ui::text(std::move(value)).text_size(22, 30).weight(ui::Weight::medium).colour(theme.text))
        .child(ui::text(std::move(note)).text_size(12.5f, 18).colour(theme.text_muted));
}

// A column for each whole week, the last at the right; as many as there is room for.
Element calendar(std::vector<uint64_t> days, const Theme& theme) {
    // The list must not be empty, as there is no maximum of nothing; numbers checks that before
    // calling. The floor of 1 keeps the division below valid when all days are zero.
    const uint64_t most = std::max<uint64_t>(std::ranges::max(days), 1);
    auto paint = [days = std::move(days), most, busy = theme.accent, quiet = theme.tint_faint](
                     ui::Canvas& canvas, ui::Box box, const ui::TextStyle&) {
        // Days beyond the last whole week are not drawn: 30 days give 4 weeks, and the last 2
        // entries are left out. One gap is added to the width because the last column needs none
        // after it, so a box 357 wide has room for 360 / 15 = 24 columns.
        const size_t weeks = days.size() / kWeek,
                     shown = std::min(weeks, static_cast<size_t>((box.width + kGap) / (kDay + kGap)));
        // Skips the oldest weeks that don't fit. With 53 weeks and room for 24, drawing starts at
        // day 29 * 7 = 203, which lands in column 0.
        for (size_t i = (weeks - shown) * kWeek; i < weeks * kWeek; ++i) {
            const size_t column = i / kWeek - (weeks - shown);
            // The lower bound keeps a quiet day visible beside a very busy one. Any day with
            // tokens is painted at a strength from 0.28 + 0.72 * 0.18, about 0.41, up to 1; a day
            // with none gets the quiet colour.
            const float share =
                std::clamp(static_cast<float>(days[i]) / static_cast<float>(most), 0.18f, 1.f);
            canvas.fill({box.x + static_cast<float>(column) * (kDay + kGap),
                         box.y + static_cast<float>(i % kWeek) * (kDay + kGap), kDay, kDay},
                        days[i] > 0 ? busy.faded(0.28f + 0.72f * share) : quiet, 3);
        }
    };
    return ui::drawing({.measure = {}, .paint = std::move(paint)})
        .width(ui::percent(100))
        .height(kWeek * (kDay + kGap) - kGap)
        .rigid();
}

Element cell(const TokenSums& sums, const Theme& theme) {
    return ui::column()
        .align(ui::Align::end)
        .gap(2)
        .child(ui::text(background::format_cost(sums.cost)).text_size(13, 20).colour(theme.text))
        .child(ui::text(
                   translate("{input} in, {output} out", {{"input", background::format_count(sums.input)},
                                                          {"output", background::format_count(sums.output)}}))
                   .text_size(12, 18)
                   .colour(theme.text_muted));
}

std::string tokens(const TokenSums& sums) { return background::format_count(sums.input + sums.output); }

// Sections without data are left out whole, so a home without sessions shows just the three
// summaries.
Element numbers(const UsageStats& stats, const Theme& theme) {
    Element page = ui::column();
    page.add(ui::row()
                 .gap(20)
                 .padding(ui::Edges{0, 0, 0, 28})
                 .child(summary("Last 7 days"_t, tokens(stats.week), background::format_cost(stats.week.cost),
                                false, theme))
                 .child(summary("All time"_t, tokens(stats.total), background::format_cost(stats.total.cost),
                                true, theme))
                 .child(summary("Tasks"_t, std::to_string(stats.session_count), translate("Local sessions"),
                                true, theme)));
    if (!stats.daily_tokens.empty())
        page.add(ui::column()
                     .gap(10)
                     .padding(ui::Edges{2, 0, 0, 28})
                     .child(ui::text(translate("Activity"))
                                .text_size(13)
                                .weight(ui::Weight::medium)
                                .colour(theme.text))
                     .child(ui::column().padding(0, 6).child(calendar(stats.daily_tokens, theme))));

    const auto providers = background::configured_providers();
    std::vector<Element> models, tasks;
    for (const background::ModelUsage& model : stats.models) {
        // Keeps the first 30 in the order the stats give them. The tasks below have no such limit
        // here.
        if (models.size() == kMostModels) break;
        // A session may name a provider that is no longer configured; its bare id is then shown in
        // place of a label.
        const auto known = std::ranges::find(providers, model.provider, &background::ConfiguredProvider::id);
        models.push_back(
            settings_row(model.model,
                         translate("{provider}, {calls} requests",
                                   {{"provider", known == providers.end() ? model.provider : known->label},
                                    {"calls", std::to_string(model.sums.calls)}}),
                         cell(model.sums, theme), theme));
    }
    for (const background::TaskUsage& task : stats.tasks) {
        tasks.push_back(settings_row(task.title,
                                     translate_count(task.sums.calls, "1 request"_t, "{n} requests"_t),
                                     cell(task.sums, theme), theme));
    }
    if (!models.empty()) page.add(settings_section("By model"_t, std::move(models), theme));
    if (!tasks.empty()) page.add(settings_section("By task"_t, std::move(tasks), theme));
    return page;
}

}  // namespace

// Only marks the wish. The look itself starts in usage_page, which has the context needed to run
// it.
void enter_usage_page(MainWindow& window) { window.memory.of<UsageMemory>().wanted = true; }

Element usage_page(MainWindow& window, Cx& cx) {
    look_again(window, cx);
    const Theme& theme = cx.theme();
    const auto& stats = window.memory.of<UsageMemory>().stats;
    Element page = ui::column().child(settings_header(
        "Usage"_t,
        "Tokens, daily activity, and estimated cost of saved sessions. Crew and Glide aren't among them."_t,
        theme));
    if (!stats)
        page.add(ui::row().centred().padding(0, 24).child(
            ui::pulse(ui::icon("loading", 16, theme.text_muted), "usage-spin", 0.35f, 0.9f)));
    else
        page.add(numbers(*stats, theme));
    return page;
}

}  // namespace zelk::app
