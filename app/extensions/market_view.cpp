/*
 * Draws the marketplace page for servers and for skills and carries out what is clicked there. The
 * state of the page lies in the window's MarketMemory: a list for each kind, the results of the
 * registry, and marks for work under way. Handlers change that memory and ask for a new drawing,
 * and market_view builds the page from it again. Network work runs in cx.run, whose second
 * function gets the window back and writes the result into the same memory. A server from a
 * catalogue is first put forward as a proposal, while a typed one is added directly.
 */
#include "app/extensions/market_view.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/extensions/extensions.h"
#include "app/parts/blocks.h"
#include "app/parts/outcome.h"
#include "app/parts/pictures.h"
#include "app/parts/settings_memory.h"
#include "app/state/links.h"
#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr float kNearTheEnd = 240;
// Three fixed tags and up to 8 categories make the 11. Cards are counted after filtering.
constexpr size_t kMostCards = 120, kMostTags = 11;

MarketMemory& market_of(MainWindow& window) { return window.memory.of<MarketMemory>(); }
size_t number(MarketKind kind) { return static_cast<size_t>(kind); }
// "mkt-more" becomes "mkt-more-0" for servers and "mkt-more-1" for skills, so the two pages don't
// share ids of elements.
std::string named(std::string_view name, MarketKind kind) { return fmt::format("{}-{}", name, number(kind)); }
bool shows_registry(const MarketMemory& market, MarketKind kind) {
    return kind == MarketKind::servers && market.registry;
}

// The addresses are copied for the worker, which may outlast the items. Icons arrive as files and
// not as a result: the new drawing makes avatar look again under the same path.
void fetch_icons(Cx& cx, const std::vector<MarketItem>& items) {
    std::vector<std::string> urls;
    for (const MarketItem& item : items) urls.push_back(item.icon_url);
    cx.run([urls = std::move(urls)](const Cancel& stop) { fetch_market_icons(urls, stop); },
           [](MainWindow&, Cx& now) { now.notify(); })
        .detach();
}

void search(MainWindow& window, Cx& cx) {
    MarketMemory& market = market_of(window);
    // exchange sets the mark and tells what it was, so a second click during a search does
    // nothing. The mark has to be cleared however the search ends.
    if (std::exchange(market.searching, true)) return;
    market.looking = cx.run(
        [words = std::string(market.search->text())](const Cancel& stop) {
            return search_registry(words, stop);
        },
        [](MainWindow& in, Cx& now, std::optional<std::vector<MarketItem>> found) {
            MarketMemory& then = market_of(in);
            then.searching = false;
            // Set after a failure too. Changing the source then doesn't search again by itself;
            // that takes a click on one of the buttons.
            then.searched = true;
            if (found) {
                then.results = *std::move(found);
                clear_outcome(in);
                fetch_icons(now, then.results);
            } else {
                // Results of an earlier search stay in place.
                show_outcome(in, fail("Unreachable", "Could not reach Smithery registry. Try again."_t));
            }
            now.notify();
        });
    cx.notify();
}

std::vector<MarketItem> all_items(const MarketMemory& market, MarketKind kind) {
    if (shows_registry(market, kind)) return market.results;
    // The skills that come with us stand first, and are there before any page has been loaded.
    std::vector<MarketItem> items = kind == MarketKind::skills ? starter_skills() : std::vector<MarketItem>();
    const auto& listed = market.lists[number(kind)].items;
    items.insert(items.end(), listed.begin(), listed.end());
    return items;
}

std::vector<std::string> tags_of(const std::vector<MarketItem>& items) {
    std::vector<std::string> tags;
    // Tags are kept in English because fits compares them with these words. tag_chips translates
    // them just for display.
    for (Phrase of_all : {"All"_t, "Featured"_t, "Top rated"_t}) tags.emplace_back(of_all.english);
    for (const MarketItem& item : items)
        if (tags.size() < kMostTags && !item.category.empty() && !contains(tags, item.category))
            tags.push_back(item.category);
    return tags;
}

// words must already be in lower letters, as only the item's texts are lowered here. They are
// matched as one piece: "web search" isn't found in "search the web".
bool fits(const MarketItem& item, std::string_view tag, std::string_view words) {
    const bool tagged = tag == "All"         ? true
                        : tag == "Featured"  ? item.featured
                        : tag == "Top rated" ? item.rating >= 4 || item.built_in
                                             : equal_ignoring_case(item.category, tag);
    if (!tagged || words.empty()) return tagged;
    for (const std::string* text : {&item.name, &item.author, &item.description, &item.category, &item.id})
        if (lower_letters(*text).contains(words)) return true;
    return false;
}

std::vector<MarketItem> visible_items(const MarketMemory& market, std::vector<MarketItem> items,
                                      std::string_view tag) {
    // The box narrows the registry's results as well, so one whose own texts lack the typed words
    // isn't shown.
    const std::string words = lower_letters(trim_white_space(market.search->text()));
    std::erase_if(items, [&](const MarketItem& item) { return !fits(item, tag, words); });
    // Stable, so that equal ratings stay in the order of the catalogue. It has to come before the
    // cut below, which could otherwise drop better items.
    if (tag == "Top rated") std::ranges::stable_sort(items, std::greater(), &MarketItem::rating);
    if (items.size() > kMostCards) items.resize(kMostCards);
    return items;
}

bool is_installed(const MainWindow& window, const MarketItem& item, MarketKind kind) {
    if (kind == MarketKind::skills) return has_skill(window, item.id);
    // This must give the name that server_name in market.cpp makes from the id, with the same 40.
    // Otherwise a server that was added would still offer Install.
    const std::string name = normalized_name(item.id).substr(0, 40);
    return std::ranges::any_of(window.memory.of<ExtensionsMemory>().servers, [&](const McpServerRow& server) {
        return server.name == name || server.name == item.id;
    });
}

// A catalogue's word starts nothing: what would run, or be talked to, is shown first.
void propose(MainWindow& window, Cx& cx, const MarketItem& item) {
    MarketMemory& market = market_of(window);
    // One proposal at a time. The id in installing also tells install_control which item is under
    // way.
    if (!market.installing.empty()) return;
    market.installing = item.id;
    say_on_page(window, translate("Installing {name}…", {{"name", item.name}}));
    // The item goes along by value, since the list it came from may change in the meantime.
    cx.run([item](const Cancel& stop) { return find_server(item, stop); },
           [](MainWindow& in, Cx& now, Result<NamedServer> found) {
               // Cleared for success and failure alike, or propose would turn away every later
               // call.
               market_of(in).installing.clear();
               // Comes before show_outcome, so that what it clears is the earlier message and not
               // a new error.
               clear_outcome(in);
               if (found)
                   in.memory.of<ExtensionsMemory>().proposed = *std::move(found);
               else
                   show_outcome(in, std::unexpected(found.error()));
               now.notify();
           })
        .detach();
    cx.notify();
}

void install(MainWindow& window, Cx& cx, const MarketItem& item, MarketKind kind) {
    // Asked first, because starter skills have a github_url too and would otherwise go to
    // install_skill.
    if (item.built_in)
        write_starter_skill(window, cx, item);
    else if (kind == MarketKind::servers)
        propose(window, cx, item);
    else if (!item.github_url.empty())
        install_skill(window, cx, item.github_url);
    else
        open_link(window.app, item.page_url);
}

Element avatar(MainWindow& window, Cx& cx, const MarketItem& item, float size) {
    const Theme& theme = cx.theme();
    // Without an address, or as long as there is no picture, the letters below take its place.
    if (!item.icon_url.empty())
        if (ui::Image image = picture_of(window, cx, market_icon_path(item.icon_url), 128))
            return ui::picture(std::move(image), ui::Fit::cover)
                .size(size, size)
                .rigid()
                .radius(0.28f * size);
    std::string letters;
    // size counts bytes: "web-search" gives "WE", while a letter of two or more bytes fills the
    // place alone. The steps go by whole characters, so none is cut apart.
    for (size_t at = 0; at < item.name.size() && letters.size() < 2;) {
        const Utf8Step step = utf8_step(item.name, at);
        if (is_word_character(step.character))
            letters += upper_letters(std::string_view(item.name).substr(at, step.size));
        at += step.size;
    }
    return ui::row()
        .size(size, size)
        .rigid()
        .centred()
        .radius(0.34f * size)
        .fill(theme.tint_soft)
        .colour(theme.text_soft)
        .child(
            ui::text(letters.empty() ? "Z" : letters).text_size(0.36f * size).weight(ui::Weight::semibold));
}

Element install_control(MainWindow& window, Cx& cx, const MarketItem& item, MarketKind kind, std::string id) {
    const Theme& theme = cx.theme();
    auto state = [&](Phrase words) {
        return ui::text(translate(words)).rigid().text_size(12.5f, 18).colour(theme.text_muted);
    };
    if (is_installed(window, item, kind)) return state("Installed"_t);
    if (market_of(window).installing == item.id) return state("Installing..."_t);
    return ui::text_button(std::move(id), translate("Install"), false, theme)
        .on_click(cx.listen([item, kind](MainWindow& in, Cx& now, ui::PointerEvent& event) {
            // The button lies on a card that has a click of its own; without this the same click
            // would also select the item.
            event.stop();
            install(in, now, item, kind);
        }));
}

Element github_button(Cx& cx, const MarketItem& item, std::string id) {
    return ui::icon_button(id, "brands/github", 14, cx.theme())
        .id(std::move(id))
        .tooltip(as_written("GitHub"))
        .on_click(cx.listen([url = item.github_url](MainWindow& in, Cx&, ui::PointerEvent& event) {
            event.stop();
            open_link(in.app, url);
        }));
}

std::string facts(const MarketItem& item) {
    // An empty fact is left out together with its dot, so a line may be just "acme · ★ 4.8".
    std::vector<std::string> parts;
    if (!item.author.empty()) parts.push_back(item.author);
    if (!item.rating_text.empty()) parts.push_back("★ " + item.rating_text);
    if (!item.stars.empty()) parts.push_back(translate("{n} stars", {{"n", item.stars}}));
    if (!item.category.empty()) parts.push_back(translate_if_known(item.category));
    return join(parts, " · ");
}

Element title_line(const MarketItem& item, const Theme& theme, float size) {
    Element line = ui::row().gap(7).align(ui::Align::center);
    line.add(ui::text(item.name)
                 .text_size(size, size + 6)
                 .weight(ui::Weight::semibold)
                 .colour(theme.text)
                 .ellipsis());
    // The badge is rigid, so a long name gives way with an ellipsis and the badge stays whole.
    if (item.featured)
        line.add(ui::text(translate("Featured"))
                     .rigid()
                     .padding(6, 1)
                     .radius(5)
                     .fill(theme.tint_soft)
                     .text_size(10.5f, 15)
                     .colour(theme.text_muted));
    return line;
}

Element card(MainWindow& window, Cx& cx, const MarketItem& item, MarketKind kind, size_t i) {
    const Theme& theme = cx.theme();
    Element row =
        ui::row()
            .id(named("mkt-c", kind), i)
            .rigid()
            .padding(12, 11)
            .gap(12)
            .align(ui::Align::center)
            .radius(14)
            .hover({.fill = theme.tint_faint})
            .cursor(ui::Cursor::hand)
            .on_click(cx.listen([kind, id = item.id](MainWindow& in, Cx& now) {
                // The id and not the place in the list, which changes with tags, search and
                // loading.
                market_of(in).lists[number(kind)].selected = id;
                now.notify();
            }))
            .child(avatar(window, cx, item, 38))
            .child(
                ui::column()
                    .fill_rest()
                    .gap(1)
                    .child(title_line(item, theme, 13.5f))
                    .child(ui::text(facts(item)).text_size(12, 17).colour(theme.text_faint).ellipsis())
                    .child(
                        ui::text(item.description).text_size(12.5f, 18).colour(theme.text_muted).ellipsis()))
            .child(install_control(window, cx, item, kind, fmt::format("mkt-inst-{}/{}", number(kind), i)));
    if (!item.github_url.empty())
        row.add(github_button(cx, item, fmt::format("mkt-gh-{}/{}", number(kind), i)));
    return row;
}

Element preview(MainWindow& window, Cx& cx, const MarketItem& item, MarketKind kind) {
    const Theme& theme = cx.theme();
    Element buttons = ui::row()
                          .gap(8)
                          .align(ui::Align::center)
                          .child(install_control(window, cx, item, kind, "prev-install"));
    // No event.stop is needed here, as the preview around the button has no click of its own.
    if (!item.github_url.empty())
        buttons.add(ui::text_button("prev-github", as_written("GitHub"), false, theme)
                        .on_click(cx.listen(
                            [url = item.github_url](MainWindow& in, Cx&) { open_link(in.app, url); })));
    return ui::column()
        .id("mkt-preview")
        .rigid()
        .gap(12)
        .padding(18)
        .radius(16)
        .fill(theme.tint_faint)
        .child(ui::row()
                   .gap(14)
                   .align(ui::Align::center)
                   .child(avatar(window, cx, item, 52))
                   .child(ui::column()
                              .fill_rest()
                              .gap(2)
                              .child(title_line(item, theme, 16))
                              .child(ui::text(facts(item)).text_size(12.5f, 18).colour(theme.text_muted)))
                   .child(ui::icon_button("prev-close", "close", 13, theme)
                              .id("prev-close")
                              .on_click(cx.listen([kind](MainWindow& in, Cx& now) {
                                  // An empty id means that no preview is open; market_view checks
                                  // for it.
                                  market_of(in).lists[number(kind)].selected.clear();
                                  now.notify();
                              }))))
        .child(ui::text(item.description).text_size(13.5f, 21).colour(theme.text_soft))
        .child(std::move(buttons));
}

Element tag_chips(Cx& cx, const MarketMemory::List& list, const std::vector<std::string>& tags,
                  MarketKind kind) {
    const Theme& theme = cx.theme();
    Element chips = ui::row().wrap().gap(2).rigid();
    for (size_t i = 0; i < tags.size(); ++i) {
        Element chip =
            text_action(fmt::format("mkt-tag-{}/{}", number(kind), i), translate_if_known(tags[i]), theme)
                .on_click(cx.listen([kind, tag = tags[i]](MainWindow& in, Cx& now) {
                    market_of(in).lists[number(kind)].tag = tag;
                    now.notify();
                }));
        chips.add(tags[i] == list.tag ? std::move(chip).colour(theme.text).fill(theme.tint_soft)
                                      : std::move(chip));
    }
    return chips;
}

Element load_button(const MarketMemory& market, Cx& cx, MarketKind kind) {
    const Theme& theme = cx.theme();
    const MarketMemory::List& list = market.lists[number(kind)];
    // Each source has its own mark: searching belongs to the registry, loading to the list of this
    // kind.
    const bool registry = shows_registry(market, kind), busy = registry ? market.searching : list.loading;
    // The order counts: busy comes first for either source. The registry has no further pages
    // here, so its button repeats the search instead of adding to it.
    const Phrase label = busy              ? "Loading..."_t
                         : registry        ? "Refresh Smithery"_t
                         : list.pages == 0 ? "Load marketplace"_t
                                           : "Load more"_t;
    return ui::row().rigid().centred().padding(0, 10).child(
        ui::text_button(registry ? "mkt-more-smithery" : named("mkt-more", kind), translate(label), false,
                        theme)
            .on_click(cx.listen([kind, registry](MainWindow& in, Cx& now) {
                // The true says that a person asked, so a failure is reported if no page has been
                // loaded yet.
                registry ? search(in, now) : load_market(in, now, kind, true);
            })));
}

Element sources(const MarketMemory& market, Cx& cx) {
    Element line = ui::row().rigid().gap(8).align(ui::Align::center);
    line.add(choice_track(cx, {{"mkt-src-0", "0", "LobeHub"}, {"mkt-src-1", "1", "Smithery"}},
                          market.registry ? "1" : "0", [](MainWindow& in, Cx& now, const std::string& value) {
                              MarketMemory& then = market_of(in);
                              then.registry = value == "1";
                              // The selected id belongs to the other catalogue. lists[0] is that
                              // of the servers, the one kind with two sources.
                              then.lists[0].selected.clear();
                              // The first visit searches by itself; later ones show the results
                              // that were kept.
                              if (then.registry && !then.searched) search(in, now);
                          }));
    if (market.registry)
        line.add(ui::text_button("smithery-search",
                                 translate(market.searching ? "Searching..."_t : "Search Smithery"_t), false,
                                 cx.theme())
                     .on_click(cx.listen(search)));
    return line;
}

void quick_install(MainWindow& window, Cx& cx, MarketKind kind) {
    const ui::Entity<ui::TextInput>& input = market_of(window).quick;
    const std::string text(trim_white_space(input->text()));
    // The field and the button both end here, so the check holds for both. Nothing is started
    // while the extensions are busy with something else.
    if (text.empty() || !window.memory.of<ExtensionsMemory>().busy.empty()) return;
    if (kind == MarketKind::skills) return install_skill(window, cx, text);
    if (auto server = read_typed_server(text)) {
        // Goes straight to add_server without a proposal, as the person typed this one and has it
        // before them.
        add_server(window, cx, *server);
    } else {
        // The text stays in the field, so that it can be corrected.
        show_outcome(window, std::unexpected(server.error()));
        return cx.notify();
    }
    input.cell().value.clear();
    cx.notify();
}

}  // namespace

bool shows_market(const MainWindow& window, MarketKind kind) {
    return !window.memory.of<MarketMemory>().lists[number(kind)].shows_installed;
}

void load_market(MainWindow& window, Cx& cx, MarketKind kind, bool asked) {
    MarketMemory::List& list = market_of(window).lists[number(kind)];
    // The wheel can call this many times in a row; the mark lets one load run for each kind.
    if (std::exchange(list.loading, true)) return;
    // pages counts those that brought something new. So the first load asks for page 1, and after
    // a failure the same page is asked for again.
    cx.run([kind, page = list.pages + 1](const Cancel& stop) { return fetch_listing(kind, page, stop); },
           [kind, asked](MainWindow& in, Cx& now, std::optional<std::vector<MarketItem>> found) {
               // Looked up again from the window, as the reference taken above isn't carried into
               // this later call.
               MarketMemory::List& then = market_of(in).lists[number(kind)];
               then.loading = false;
               std::vector<MarketItem> added;
               // None is read as an empty list. Ids that are already held are passed over, also
               // those repeated within one page, since each new item joins then.items at once.
               for (MarketItem& item : found ? *found : std::vector<MarketItem>())
                   if (!contains(then.items, item.id, &MarketItem::id)) {
                       // Copied before the move below, which may leave item empty.
                       added.push_back(item);
                       then.items.push_back(std::move(item));
                   }
               if (!added.empty()) {
                   ++then.pages;
                   clear_outcome(in);
                   fetch_icons(now, added);
               } else if (then.pages == 0 && asked) {
                   // Reported only when no page is there yet and a person asked; a load started by
                   // the wheel fails silently.
                   show_outcome(in, fail("Unreachable", "Could not load marketplace items. Try again."_t));
               }
               now.notify();
           })
        .detach();
    cx.notify();
}

Element market_header(MainWindow& window, Cx& cx, MarketKind kind, size_t installed) {
    const MarketMemory& market = market_of(window);
    // The + turns each lambda into a plain pointer to a function, which gives both arms one type.
    // That allows no captures, so the index is written out in each: 0 for servers and 1 for
    // skills, as in MarketKind.
    auto choose =
        kind == MarketKind::servers
            ? +[](MainWindow& in, Cx&,
                  const std::string& value) { market_of(in).lists[0].shows_installed = value == "1"; }
            : +[](MainWindow& in, Cx&, const std::string& value) {
                  market_of(in).lists[1].shows_installed = value == "1";
              };
    return ui::row()
        .rigid()
        .gap(12)
        .align(ui::Align::center)
        .padding(ui::Edges{0, 0, 0, 14})
        .child(choice_track(cx,
                            {{named("ext-subtab", kind) + "-0", "0", translate("Marketplace")},
                             {named("ext-subtab", kind) + "-1", "1",
                              fmt::format("{} ({})", translate("Installed"), installed)}},
                            shows_market(window, kind) ? "0" : "1", choose))
        .child(ui::row().fill_rest())
        .child(settings_search(named("ext-search", kind), market.search, cx).width(230).height(32));
}

Element market_view(MainWindow& window, Cx& cx, MarketKind kind) {
    const Theme& theme = cx.theme();
    MarketMemory& market = market_of(window);
    const MarketMemory::List& list = market.lists[number(kind)];
    const std::vector<MarketItem> items = all_items(market, kind);
    Element page = ui::column().gap(12).on_wheel(cx.listen([kind](MainWindow& in, Cx& now) {
        const MarketMemory& then = market_of(in);
        const ui::Scroll& scroll = in.memory.of<SettingsMemory>().scroll;
        const float end = scroll.largest().y;
        // Loads more once 240 or less is left below: with an end of 1000, from an offset of 760.
        // An end of 0 means there is nothing to scroll. Before a first page, and for the registry,
        // the wheel loads nothing.
        if (then.lists[number(kind)].pages > 0 && !shows_registry(then, kind) && end > 0 &&
            scroll.offset().y >= end - kNearTheEnd)
            load_market(in, now, kind);
    }));
    page.add(
        ui::row()
            .rigid()
            .gap(8)
            .align(ui::Align::center)
            .child(ui::row().fill_rest().child(
                settings_field(market.quick, cx,
                               [kind](MainWindow& in, Cx& now) { quick_install(in, now, kind); })
                    .fill_rest()))
            .child(
                ui::text_button(named("mkt-quick-inst", kind), translate("Quick install"), true, theme)
                    .on_click(cx.listen([kind](MainWindow& in, Cx& now) { quick_install(in, now, kind); }))));
    if (kind == MarketKind::servers) page.add(sources(market, cx));
    // Made from all items and not from the visible ones, or choosing a tag would take other chips
    // away.
    page.add(tag_chips(cx, list, tags_of(items), kind));
    // Looked for among all items, so the preview stays open when a search hides its card.
    const auto selected = std::ranges::find(items, list.selected, &MarketItem::id);
    if (!list.selected.empty() && selected != items.end()) page.add(preview(window, cx, *selected, kind));
    const std::vector<MarketItem> shown = visible_items(market, items, list.tag);
    Element cards = ui::column();
    for (size_t i = 0; i < shown.size(); ++i) cards.add(card(window, cx, shown[i], kind, i));
    const bool busy = shows_registry(market, kind) ? market.searching : list.loading;
    // While something loads no message is shown here, as load_button already says so.
    if (shown.empty() && !busy)
        cards.add(ui::row().centred().padding(0, 36).child(
            ui::text(translate(trim(market.search->text()).empty() ? "No items loaded yet"_t
                                                                   : "Nothing matches"_t))
                .text_size(13.5f, 20)
                .colour(theme.text_muted)));
    page.add(std::move(cards));
    page.add(load_button(market, cx, kind));
    return page;
}

}  // namespace zelk::app
