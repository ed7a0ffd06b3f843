/*
 * Turns the blocks of a document into elements to show. `show_markdown` makes a `Painter` for one
 * call, and its `one` picks a method by the block's kind; quotes, lists, alerts and notes come
 * back to it for their children. Text goes through `words`, which turns styles into runs and links
 * into clicks, unless a paragraph is just a file, a picture or a link and becomes a chip or a
 * picture. Names for elements come from one counter, so the same blocks with the same look get the
 * same names again. Table columns are measured apart, so that pieces of one table can share their
 * widths.
 */
#include "app/markdown/render.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "app/markdown/code_block.h"
#include "app/state/references.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/text/direction.h"

namespace zelk::app {
namespace {

using ui::Align, ui::Colour, ui::Edges, ui::Element, ui::Length, ui::Theme, ui::Weight;
using Block = MarkdownBlock;

constexpr size_t kFewColumns = 4;  // they fit, if need be with broken words

// `dark` and `light` name the theme that the colour is for, not how the colour looks.
struct Alert {
    std::string_view name;
    Phrase label;
    Colour dark, light;
};
constexpr Alert kAlerts[] = {{"note", "Note"_t, ui::rgb(0x8cbaff), ui::rgb(0x1758b7)},
                             {"tip", "Tip"_t, ui::rgb(0x6fcf97), ui::rgb(0x1f7a45)},
                             {"important", "Important"_t, ui::rgb(0xa671dc), ui::rgb(0x7a3fc0)},
                             {"warning", "Warning"_t, ui::rgb(0xeea42b), ui::rgb(0xa86400)},
                             {"caution", "Caution"_t, ui::rgb(0xf87171), ui::rgb(0xdc2626)}};

// It may hold Arabic or Hebrew, say.
bool may_turn(std::string_view text) {
    // In UTF-8 these bytes begin the characters U+0580 to U+07FF and are never the later bytes of
    // another one. It is a cheap first test: a yes only means that the direction is worth working
    // out.
    return std::ranges::any_of(text, [](char c) {
        return static_cast<unsigned char>(c) >= 0xd6 && static_cast<unsigned char>(c) <= 0xdf;
    });
}

// Code and links keep a direction of their own, so a Latin address doesn't upset the order of the
// words around it.
bool is_isolated(const InlineStyle& style) { return style.code || !style.link.empty(); }

// Of a paragraph that begins in such a script, whatever its code and links are in.
bool runs_to_the_left(const InlineText& words) {
    // The first line decides for the whole text. Styles that reach beyond it are passed over
    // below, because their ends would lie outside `line`.
    const std::string_view line = std::string_view(words.text).substr(0, words.text.find('\n'));
    if (!may_turn(line)) return false;
    std::vector<std::pair<size_t, size_t>> isolated;
    for (const InlineStyle& style : words.styles) {
        if (!is_isolated(style) || style.end > line.size()) continue;
        // Pieces that touch are joined, such as the parts of one link where only the middle is
        // italic: 0–8 and 8–12 become 0–12.
        if (!isolated.empty() && isolated.back().second == style.begin)
            isolated.back().second = style.end;
        else
            isolated.emplace_back(style.begin, style.end);
    }
    return ui::runs_to_left(line, isolated);
}

// So does a list or a quote that begins with such a text.
bool begins_to_the_left(const Block& block) {
    // Code and math never turn their surroundings. Otherwise the first words found on the way down
    // the first children decide, and a block with neither words nor children doesn't turn.
    if (block.kind == Block::code || block.kind == Block::math) return false;
    if (!block.words.text.empty()) return runs_to_the_left(block.words);
    return !block.children.empty() && begins_to_the_left(block.children[0]);
}

// Keeps references to the look and its theme, so both must outlive it. The elements it returns are
// built from values, with `open` copied into their click handlers.
class Painter {
public:
    explicit Painter(const MarkdownLook& look)
        : look_(look), theme_(look.theme), link_(link_colour(look.theme)) {}

    Element blocks(std::span<const Block> list, float gap) {
        Element all = ui::column().gap(gap);
        for (const Block& block : list) all.add(one(block));
        return all;
    }

private:
    Element one(const Block& block) {
        switch (block.kind) {
            case Block::paragraph: return paragraph(block.words);
            case Block::heading: return heading(block);
            case Block::quote: {
                // The bar and the space beside it move to the side where the text begins.
                const bool turned = begins_to_the_left(block);
                return blocks(block.children, 8)
                    .padding(turned ? Edges{0, 0, 14, 0} : Edges{14, 0, 0, 0})
                    .border(turned ? Edges{0, 0, 2, 0} : Edges{2, 0, 0, 0}, theme_.tint_soft)
                    .colour(theme_.text_muted);
            }
            case Block::alert: return alert(block);
            case Block::list: return list(block);
            // An item outside a list has no neighbours to line up with, so it isn't turned.
            case Block::item: return item(block, false);
            case Block::code:
                return code_block(block.name, block.words.text, theme_, translated("Copy"_t), look_.code);
            case Block::table: return table(block);
            case Block::math:
                return ui::row()
                    .width(ui::percent(100))
                    .padding(0, 6)
                    .justify(ui::Justify::center)
                    .italic()
                    .text_size(look_.size + 2)
                    .child(ui::text(block.words.text));
            case Block::rule: return ui::row().height(1).margin(Edges{0, 6, 0, 6}).fill(theme_.tint_soft);
            case Block::image: return image(block);
            case Block::note:
                return ui::row()
                    .gap(8)
                    .colour(theme_.text_muted)
                    .child(ui::text(block.name + ".")
                               .min_width(18)
                               .rigid()
                               .text_size(look_.size - 2, line_height())
                               .colour(theme_.text_faint))
                    .child(blocks(block.children, 4).fill_rest());
            case Block::meaning: return blocks(block.children, 4).padding(Edges{18, 0, 0, 0});
        }
        return ui::row();
    }

    Element list(const Block& block) {
        // Asked once for the whole list, so that all markers stand on one side even where items
        // differ in script.
        const bool turned = begins_to_the_left(block);
        Element all = ui::column().gap(4);
        for (const Block& each : block.children) all.add(item(each, turned));
        return all;
    }

    Element item(const Block& block, bool turned) {
        Element body = blocks(block.children, 4).fill_rest();
        if (!turned) return ui::row().gap(8).child(marker(block.name)).child(std::move(body));
        const std::string_view name = block.name;
        // "1." becomes ".1" with the marker on the right, while a bullet or a check box stays as
        // it is.
        const bool counts = name.ends_with('.');  // the point stands behind the number, so to its left
        Element mark = marker(counts ? "." + std::string(name.substr(0, name.size() - 1)) : block.name);
        return ui::row().gap(8).child(std::move(body)).child(std::move(mark).justify(ui::Justify::end));
    }

    Element marker(const std::string& name) {
        // The least width lines up the texts behind short markers, and a rigid box isn't squeezed
        // by a long text.
        Element box = ui::row().min_width(18).rigid();
        if (name != "☐" && name != "☑")
            return std::move(box)
                .colour(theme_.text_muted)
                .text_size(look_.size, line_height())
                .child(ui::text(name));
        const bool done = name == "☑";
        Element square = ui::row()
                             .size(14, 14)
                             .centred()
                             .radius(4)
                             .border(1, done ? theme_.accent : theme_.text_faint)
                             .fill(done ? theme_.accent : Colour{});
        if (done) square.add(ui::icon("check", 10, theme_.on_accent));
        // The box is as high as a line of text, which puts the square at the middle of the item's
        // first line rather than of the whole item.
        return std::move(box).height(line_height()).align(Align::center).child(std::move(square));
    }

    float line_height() const { return 1.62f * look_.size; }
    std::string translated(Phrase words) const {
        // Without a translator the English words are shown.
        return look_.translate ? look_.translate(words) : std::string(words.english);
    }
    // The counter is shared by all kinds and never goes back, so no two names of one `Painter` are
    // the same. The look's own name keeps documents side by side apart.
    std::string next_name(std::string_view kind) {
        return std::string(kind).append("-").append(look_.name).append("-").append(std::to_string(++named_));
    }

    Element words(const InlineText& from, float size, float line, Weight weight = Weight::normal) {
        ui::Text text{.text = from.text};
        const bool turns = may_turn(from.text);
        if (turns && runs_to_the_left(from)) text.align = Align::end;
        std::vector<std::string> targets;
        // The box behind code reaches into the spaces beside it: they are wider by as much.
        auto widen = [&text](size_t at) {
            // Only a real space is widened, and only if no styled run covers it already. Where
            // code stands on both sides, as in "`a` `b`", the second call finds the run made by
            // the first and adds 2 more, so the space grows by 4.
            if (at >= text.text.size() || text.text[at] != ' ') return;
            if (text.runs.empty() || text.runs.back().end <= at)
                text.runs.push_back({.begin = at, .end = at + 1});
            else if (text.runs.back().begin != at)
                return;
            text.runs.back().style.letter_spacing += 2;
        };
        for (const InlineStyle& style : from.styles) {
            if (style.code && style.begin > 0) widen(style.begin - 1);
            ui::TextRun run{.begin = style.begin, .end = style.end};
            if (style.bold) run.style.weight = Weight::semibold;
            if (style.italic) run.style.slant = ui::Slant::italic;
            if (style.muted) run.style.colour = theme_.text_muted;
            if (style.strike) run.strike = true;
            if (style.code) {
                run.style.font = ui::kMono;
                // Monospaced letters are set a little smaller than the text around them.
                run.style.size = size - 1.5f;
                run.style.colour = theme_.text_soft;
                run.background = theme_.tint_faint;
            }
            run.isolated = turns && is_isolated(style);
            if (!style.link.empty()) run.style.colour = link_, run.underline = run.click = true;
            // `targets` has to match `text.runs` by index, and `widen` may have added runs for
            // spaces. Those get empty targets here: in "`a` `b`" the second code is run 2, after
            // the code and the space.
            targets.resize(text.runs.size());
            targets.push_back(style.link);
            text.runs.push_back(run);
            // If the next style begins right where this one ends, the space belongs to that style
            // and is left alone. The last style has no successor to look at, so that is tested
            // first.
            const bool alone = &style == &from.styles.back() || (&style + 1)->begin > style.end;
            if (style.code && alone) widen(style.end);
        }
        // A text without links gets neither a handler nor a name. The handler keeps its own
        // copies, as it runs long after this call.
        if (std::ranges::any_of(targets, [](const std::string& target) { return !target.empty(); }))
            text.on_click = [targets, open = look_.open](size_t run, ui::PointerEvent&) {
                // A space widened after the last code has a run but no target, hence the test of
                // the size. A file address is opened as a plain path, all else as it was written.
                if (open && run < targets.size() && !targets[run].empty())
                    open(file_url_to_path(targets[run]).value_or(targets[run]));
            };
        // Read before `text` is moved away in the next line.
        bool clicks = static_cast<bool>(text.on_click);
        Element element = ui::text(std::move(text)).text_size(size, line).weight(weight);
        return clicks ? std::move(element).id(next_name("md")) : std::move(element);
    }

    Element heading(const Block& block) {
        // At a size of 14 the headings are 21, 18 and, from the third level on, 15.
        float more = block.level == 1 ? 7.f : block.level == 2 ? 4.f : 1.f;
        return ui::column()
            .padding(Edges{0, 6, 0, 0})
            .child(words(block.words, look_.size + more, look_.size + more + 8, Weight::semibold));
    }

    // A paragraph that is nothing but a picture's name, a file in code marks, or a link becomes a chip of its
    // own.
    Element paragraph(const InlineText& from) {
        std::string_view text = trim(from.text);
        // One style at most, because a second would mean that there is more than a lone name or
        // link.
        if (from.styles.size() <= 1 && !text.empty()) {
            const InlineStyle* style = from.styles.empty() ? nullptr : &from.styles[0];
            bool whole = style && style->begin == 0 && style->end >= text.size();
            // Pictures are tried before file names, so "`cat.png`" in code marks can become a
            // picture instead of a chip. Bare words become one too, but only if `media_file` finds
            // something.
            if (!style || (whole && style->link.empty()))
                if (auto file = media_file(text, look_.folder)) return media(*file);
            if (whole && style->code && style->link.empty() && names_a_file(text))
                return file_chip(std::string(text), "");
            // A link to a place within the page, "#usage", stays a line of text.
            if (whole && !style->link.empty() && !style->link.starts_with('#')) {
                if (look_.media)
                    if (auto source = media_source(style->link, look_.folder, false)) return media(*source);
                return link_card(style->link, std::string(text));
            }
        }
        return words(from, look_.size, line_height());
    }

    Element alert(const Block& block) {
        // The block's name must be one of those in `kAlerts`, since the entry found is used
        // directly.
        const Alert& kind = *std::ranges::find(kAlerts, block.name, &Alert::name);
        Colour colour = theme_.dark ? kind.dark : kind.light;
        Element all = ui::column()
                          .gap(6)
                          .padding(Edges{14, 2, 0, 2})
                          .border(Edges{2, 0, 0, 0}, colour)
                          .child(ui::text(translated(kind.label))
                                     .text_size(look_.size - 1)
                                     .weight(Weight::medium)
                                     .colour(colour));
        for (const Block& child : block.children) all.add(one(child));
        return all;
    }

    Element table(const Block& block) {
        // A piece of a longer table brings the columns of the whole, so its cells line up with
        // those of the other pieces. A table shown whole is measured here.
        const TablePiece piece = look_.table ? *look_.table : TablePiece{table_columns(block)};
        const std::vector<TableColumn>& columns = piece.columns;
        // Only the outer ends of a table are rounded, so pieces below each other look like one.
        const float top = piece.begins ? 12 : 0, bottom = piece.ends ? 12 : 0;
        Element all = ui::column().width(ui::percent(100)).gap(1).radius({top, top, bottom, bottom}).clip();
        float size = look_.size - 1, room = 0;
        for (const TableColumn& column : columns) room += room_for(column, size);
        for (size_t i = 0; i < block.rows.size(); ++i) {
            // The first row of a later piece is an ordinary one.
            const bool is_head = i == 0 && piece.begins;
            Element line =
                ui::row().width(ui::percent(100)).fill(is_head ? theme_.surface : theme_.surface_low);
            for (size_t k = 0; k < columns.size(); ++k) {
                // Each cell starts from the room its longest word needs, and what is left over is
                // shared out by the length of the column's text. All rows use the same numbers, so
                // the columns line up without being measured again.
                Element cell = ui::column()
                                   .fill_rest()
                                   .basis(room_for(columns[k], size))
                                   .grow(static_cast<float>(columns[k].text))
                                   .padding(10, 7);
                // A short row still gets its empty cells, or its others would spread out and leave
                // their columns.
                if (k < block.rows[i].size())
                    cell.add(words(block.rows[i][k], size, 1.5f * size,
                                   is_head ? Weight::semibold : Weight::normal));
                line.add(std::move(cell));
            }
            all.add(std::move(line));
        }
        // Few columns are squeezed into the width; more of them keep their room and scroll
        // sideways.
        if (!look_.scroll || columns.size() <= kFewColumns) return all;
        // Pieces of one table ask for the same scroll state by its number, so they move together.
        // Their elements still need different ids, which the added part gives.
        const std::string name = look_.table ? "table-" + std::to_string(piece.number) : next_name("table");
        return ui::row()
            .id(name + "-" + next_name("part"))
            .width(ui::percent(100))
            .scroll_x(look_.scroll(name))
            .child(std::move(all).min_width(room).rigid());
    }

    static float room_for(const TableColumn& column, float size) {
        // The 20 is the cell's padding on both sides, and 0.66 of the size stands for the width of
        // a letter. At size 13 a word of 10 needs 20 + 85.8, about 106.
        return 20 + 0.66f * size * static_cast<float>(column.word);
    }

    Element image(const Block& block) {
        if (look_.media)
            if (auto source = media_source(block.name, look_.folder, true)) return media(*source);
        return link_card(block.name, block.words.text);
    }

    Element media(const MediaSource& source) {
        return look_.media ? look_.media(source, next_name("img")) : file_chip(source.target, "");
    }

    Element chip(std::string_view icon, std::string main, std::string second, std::string target) {
        // Only web links ask for a site's icon, and they do so before `target` is moved into the
        // click handler. Without one the drawn icon is shown.
        const ui::Image site = icon == "globe" && look_.site_icon ? look_.site_icon(target) : ui::Image();
        Element box =
            ui::row()
                .id(next_name("chip"))
                .max_width(460)
                .height(30)
                .padding(10, 0)
                .gap(8)
                .align(Align::center)
                .radius(9)
                .fill(link_.faded(0.08f))
                .hover({.fill = link_.faded(0.15f)})
                .cursor(ui::Cursor::hand)
                .on_click([target = std::move(target), open = look_.open](ui::PointerEvent&) {
                    if (open) open(target);
                })
                .child(site ? ui::picture(site).size(14, 14).rigid().radius(3) : ui::icon(icon, 13, link_))
                .child(
                    ui::text(std::move(main)).ellipsis().text_size(13).weight(Weight::medium).colour(link_));
        if (!second.empty())
            box.add(ui::text(std::move(second)).ellipsis().text_size(12).colour(theme_.text_muted));
        // The row around it lets the chip be as wide as its content instead of filling the column.
        return ui::row().child(std::move(box));
    }

    Element file_chip(const std::string& path, std::string label) {
        // Without a slash the search gives `npos`, and adding 1 makes that 0: the whole path is
        // the name.
        std::string name(std::string_view(path).substr(path.find_last_of("/\\") + 1));
        // The name is shown behind a label only if it says something new.
        std::string second = !label.empty() && label != name ? name : "";
        // A relative path is meant from the document's folder, and the click needs the full one.
        std::string target =
            path.starts_with('/') || look_.folder.empty() ? path : join_path(look_.folder, path);
        return chip("file", label.empty() ? name : std::move(label), std::move(second), std::move(target));
    }

    Element link_card(const std::string& url, std::string label) {
        // Files come first: a file address, then a path that `linked_path` knows, then anything
        // that begins with a single slash. "//example.com" names a host, so it goes on as a web
        // link.
        auto path = file_url_to_path(url);
        if (!path) path = linked_path(url, look_.folder);
        if (!path && url.starts_with('/') && !url.starts_with("//")) path = url;
        // A label that merely repeats the address or the path is dropped, and the chip shows the
        // file's name.
        if (path) return file_chip(*path, label == url || label == *path ? "" : label);
        std::string_view rest = url;
        for (std::string_view start : {"https://", "http://", "www."})
            while (rest.starts_with(start)) rest.remove_prefix(start.size());
        std::string host(rest.substr(0, rest.find('/')));
        std::string_view place = rest.substr(std::min(host.size(), rest.size()));
        while (place.ends_with('/')) place.remove_suffix(1);
        // With a label of its own the chip shows that and the host, so a reader sees where it
        // leads. Otherwise it shows the host and the place.
        bool plain = label.empty() || label == url || label == shorten_url(url);
        return plain ? chip("globe", host, std::string(place), url)
                     : chip("globe", std::move(label), host, url);
    }

    const MarkdownLook& look_;
    const Theme& theme_;
    Colour link_;
    int named_ = 0;
};

}  // namespace

void TableColumn::hold(std::string_view cell) {
    // Lengths are in bytes and capped, so one huge cell can't take all the width: "see the parser"
    // gives a text of 14 and a word of 6. Both only grow from cell to cell.
    text = std::max(text, std::min<size_t>(cell.size(), 60));
    for (std::string_view one : split(cell, ' ')) word = std::max(word, std::min<size_t>(one.size(), 20));
}

std::vector<TableColumn> table_columns(const Block& table) {
    // Begins with one column, so a table without rows still has one. The widest row sets the
    // count.
    std::vector<TableColumn> columns(1);
    for (const auto& row : table.rows) {
        columns.resize(std::max(columns.size(), row.size()));
        for (size_t k = 0; k < row.size(); ++k) columns[k].hold(row[k].text);
    }
    return columns;
}

Colour link_colour(const Theme& theme) { return ui::rgb(theme.dark ? 0x8cbaff : 0x1758b7); }

Element show_markdown(std::span<const Block> blocks, const MarkdownLook& look) {
    return Painter(look).blocks(blocks, 9).width(ui::percent(100)).font(look.font);
}

}  // namespace zelk::app
