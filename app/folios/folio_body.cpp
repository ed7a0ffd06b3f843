#include "app/folios/folio_body.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "app/browser/browser_tab.h"
#include "app/browser/film_page.h"
#include "app/chat/rows.h"
#include "app/files/viewer.h"
#include "app/office/office_document.h"
#include "app/panel/panel.h"
#include "app/parts/main_window.h"
#include "app/parts/pictures.h"
#include "app/state/composer.h"
#include "app/state/links.h"
#include "app/state/prompt_content.h"
#include "base/files/path.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr size_t kMostTableRows = 250, kMostPoints = 500, kMostLines = 2000, kMostDiffLines = 400;

bool is_page(std::string_view kind) { return is_one_of(kind, {"document", "docx", "pdf"}); }
bool is_table(std::string_view kind) { return is_one_of(kind, {"table", "spreadsheet", "xlsx"}); }
bool is_deck(std::string_view kind) { return is_one_of(kind, {"presentation", "pptx"}); }
bool is_artifact(std::string_view kind) { return is_one_of(kind, {"html", "3d", "diagram"}); }
bool is_text(std::string_view kind) { return is_one_of(kind, {"", "markdown", "mdx"}); }

Element card(const Theme& theme) {
    return ui::column().radius(14).padding(20).fill(theme.surface_low).border(1, theme.tint_faint);
}

Element scrolled(const FoliosMemory& memory, Element content) {
    return ui::column()
        .id("fl-body")
        .fill_rest()
        .padding(ui::Edges{16, 4, 16, 18})
        .scroll_y(memory.body)
        .child(std::move(content).rigid());
}

Element words(MainWindow& window, Cx& cx, const Folio& folio, std::string_view text, float size) {
    return markdown_text(window, cx, text, "folio-" + folio.id, current_folder(window.app), size);
}

// Lines of code, of which only those that show are built.
Element code_list(const FoliosMemory& memory, const Theme& theme, bool is_diff) {
    return ui::rows(
               memory.body, memory.shown.lines.size(), 18,
               [&lines = memory.shown.lines, theme, is_diff](size_t i) {
                   const std::string_view text = lines[i].text;
                   Element row =
                       ui::row().height(18).padding(16, 0).clip().child(code_line(lines[i], theme).rigid());
                   if (!is_diff || text.starts_with("+++") || text.starts_with("---")) return row;
                   if (text.starts_with('+')) return std::move(row).fill(theme.green().faded(0.13f));
                   if (text.starts_with('-')) return std::move(row).fill(theme.red.faded(0.13f));
                   return text.starts_with("@@") ? std::move(row).fill(theme.tint_faint) : std::move(row);
               })
        .id("fl-body")
        .fill_rest()
        .padding(ui::Edges{0, 4, 0, 16})
        .mono()
        .text_size(12, 18)
        .colour(theme.text_soft);
}

Element slide_view(MainWindow& window, Cx& cx, const Folio& folio) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<FoliosMemory>();
    const std::vector<std::string>& slides = memory.shown.slides;
    const size_t shown = std::min(memory.slide, slides.size() - 1);
    auto turn = [&cx, shown, last = slides.size() - 1](int by) {
        return cx.listen([=](MainWindow& in, Cx& now) {
            auto& folios = in.memory.of<FoliosMemory>();
            folios.slide = by < 0 ? shown - std::min<size_t>(shown, 1) : std::min(shown + 1, last);
            folios.body.to({0, 0});
            now.notify();
        });
    };
    return ui::column()
        .gap(12)
        .child(card(theme).min_height(220).child(words(window, cx, folio, slides[shown], 14)))
        .child(
            ui::row()
                .justify(ui::Justify::center)
                .align(ui::Align::center)
                .gap(12)
                .child(
                    ui::text_button("fl-slide-prev", translate("Previous"), false, theme).on_click(turn(-1)))
                .child(ui::text(fmt::format("{} / {}", shown + 1, slides.size()))
                           .text_size(12.5f)
                           .colour(theme.text_muted))
                .child(ui::text_button("fl-slide-next", translate("Next"), false, theme).on_click(turn(1))));
}

Element chart_row(const ChartPoint& point, double scale, const Theme& theme) {
    const double part = std::abs(point.value) / scale;
    const float width = std::isnan(part) ? 0.03f : std::clamp(static_cast<float>(part), 0.03f, 1.f);
    return ui::column()
        .gap(4)
        .child(ui::row()
                   .justify(ui::Justify::between)
                   .gap(12)
                   .text_size(12, 18)
                   .child(ui::text(point.label).ellipsis().colour(theme.text_secondary))
                   .child(ui::text(fmt::format("{:.1f}", point.value)).rigid().colour(theme.text)))
        .child(ui::row()
                   .height(8)
                   .radius(ui::kRound)
                   .clip()
                   .fill(theme.tint_soft)
                   .child(ui::row().width(ui::percent(width * 100)).radius(ui::kRound).fill(theme.accent)));
}

Element chart_view(const Folio& folio, const FoliosMemory::Body& body, const Theme& theme) {
    Element chart = card(theme).padding(14).gap(12).child(
        ui::text(folio.title).text_size(13, 19).weight(ui::Weight::semibold).colour(theme.text));
    for (const ChartPoint& point : body.points) chart.add(chart_row(point, body.scale, theme));
    return chart;
}

Element artifact_head(Cx& cx, const Folio& folio) {
    const Theme& theme = cx.theme();
    return card(theme)
        .padding(12)
        .margin(ui::Edges{16, 4, 16, 10})
        .rigid()
        .child(ui::row()
                   .gap(10)
                   .align(ui::Align::center)
                   .child(ui::column()
                              .fill_rest()
                              .gap(2)
                              .child(ui::text(translate("Sandboxed {kind} artifact",
                                                        {{"kind", folio_kind_label(folio.kind)}}))
                                         .text_size(12.5f, 18)
                                         .weight(ui::Weight::medium)
                                         .colour(theme.text))
                              .child(ui::text(translate("Isolated with Content-Security-Policy"))
                                         .text_size(11.5f, 16)
                                         .colour(theme.text_muted)))
                   .child(ui::text_button("fl-open-sandbox", translate("Open Preview"), true, theme)
                              .on_click(cx.listen([folio](MainWindow& in, Cx& now) {
                                  open_folio_preview(in, now, folio);
                              }))));
}

}  // namespace

// Of an office file that the folio names: its content is that path alone.
std::string named_office_file(std::string_view content, const std::string& folder) {
    content = trim(content);
    if (content.empty() || content.contains('\n') || !is_office_document_path(content)) return {};
    return content.starts_with('/') ? std::string(content) : join_path(folder, content);
}

FoliosMemory::Body read_folio_body(const Folio& folio, const std::string& folder, bool source,
                                   const Cancel& cancel) {
    FoliosMemory::Body body;
    if (const std::string file = source ? std::string() : named_office_file(folio.content, folder);
        !file.empty())
        if (auto document = load_office_document(file, {}, cancel)) {
            body.document = std::make_shared<const OfficeDocument>(std::move(*document));
            body.file = file;
            return body;
        }
    if (!source && is_table(folio.kind)) {
        FolioTable table = parse_folio_table(folio.content);
        if (!table.headers.empty()) {
            table.rows.resize(std::min(table.rows.size(), kMostTableRows));
            table.rows.insert(table.rows.begin(), std::move(table.headers));
            body.document =
                std::make_shared<const OfficeDocument>(build_table_document(folio.title, table.rows));
            return body;
        }
    }
    if (!source && folio.kind == "chart") {
        body.points = parse_folio_chart(folio.content);
        for (const ChartPoint& point : body.points)
            if (!std::isnan(point.value)) body.scale = std::max(body.scale, std::abs(point.value));
        body.points.resize(std::min(body.points.size(), kMostPoints));
    }
    if (!source && is_deck(folio.kind)) body.slides = split_folio_slides(folio.content);
    if (!source &&
        (!body.points.empty() || !body.slides.empty() || is_text(folio.kind) || is_page(folio.kind)))
        return body;
    std::vector<std::string_view> lines = split_lines(folio.content);
    const size_t most = folio.kind == "diff" && !source ? kMostDiffLines : kMostLines, all = lines.size();
    lines.resize(std::min(all, most));
    // Other kinds are the names of languages.
    const std::string_view ending = folio_ending(folio.kind);
    body.lines =
        code_lines(lines, ending == "md" && !is_text(folio.kind) ? std::string_view(folio.kind) : ending);
    if (all > most)
        body.lines.push_back({translate("{n} more lines", {{"n", std::to_string(all - most)}}), {}});
    return body;
}

void open_folio_preview(MainWindow& window, Cx& cx, const Folio& folio) {
    const auto page = write_folio_preview(window.memory.of<FoliosMemory>().scope, folio);
    if (!page) return;
    const std::string address = file_address(*page);
    Browser::of_window().reaches(address) ? open_in_browser(window, cx, address)
                                          : open_link(window.app, address);
    cx.notify();
}

Element folio_body(MainWindow& window, Cx& cx, const Folio& folio) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<FoliosMemory>();
    const FoliosMemory::Body& body = memory.shown;
    const std::string_view kind = folio.kind;
    if (!memory.source) {
        if (body.document)
            return ui::column().id("fl-body").fill_rest().child(office_body(
                cx, body.document, (body.file.empty() ? "folio-sheet-" : "folio-office-") + folio.id));
        if (is_text(kind)) return scrolled(memory, words(window, cx, folio, folio.content, 13.5f));
        if (is_page(kind))
            return scrolled(memory,
                            ui::row()
                                .justify(ui::Justify::center)
                                .padding(0, 8)
                                .child(card(theme)
                                           .width(ui::percent(100))
                                           .max_width(kind == "pdf" ? 640.f : 680.f)
                                           .padding(kind == "pdf" ? 20.f : 36.f, kind == "pdf" ? 20.f : 32.f)
                                           .child(words(window, cx, folio, folio.content, 13.5f))));
        if (!body.slides.empty()) return scrolled(memory, slide_view(window, cx, folio));
        if (!body.points.empty()) return scrolled(memory, chart_view(folio, body, theme));
        if (kind == "media") {
            const std::string path(trim(folio.content));
            const std::string whole =
                path.starts_with('/') ? path : join_path(current_folder(window.app), path);
            if (const ui::Image image = picture_of(window, cx, whole, 1600))
                return scrolled(
                    memory,
                    ui::column()
                        .gap(8)
                        .child(ui::picture(image).width(ui::percent(100)).height(420).radius(10))
                        .child(
                            ui::text(printable(path)).mono().text_size(11.5f, 17).colour(theme.text_muted)));
            return scrolled(memory, words(window, cx, folio, folio.content, 13.5f));
        }
    }
    Element lines = code_list(memory, theme, kind == "diff");
    if (memory.source || !is_artifact(kind)) return lines;
    return ui::column().fill_rest().child(artifact_head(cx, folio)).child(std::move(lines));
}

}  // namespace zelk::app
