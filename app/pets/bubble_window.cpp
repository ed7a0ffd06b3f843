/*
 * Draws the bubble beside a pet and keeps its window in step with it. bubble_view() finds the
 * pet's window, picks a card by the kind of content, wraps it in the common frame and places it so
 * that it points at the pet. Clicks go through Bubble::listen(), which hands on the pet's id;
 * handlers that need its window or slot find them again, as they can be gone between drawing and
 * click. After layout follow_card() fits the window's shape to the card, and follow_keys() closes
 * a bubble that lost the keys.
 */
#include <algorithm>
#include <cmath>

#include "app/pets/home.h"
#include "app/pets/place.h"
#include "app/pets/speech.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/paint/outline.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;
using Kind = BubbleContent::Kind;

constexpr float kWidest = 440, kTail = 10;

// What the cards share during one drawing. It holds references into the home and to
// bubble_view()'s own variables, so nothing that outlives the drawing may keep it.
struct Bubble {
    PetHome& home;
    PetCx& cx;
    const std::string& pet;
    PetBubble& own;
    const Theme& theme;

    template <typename Act>
    auto listen(Act act) const {
        // Copies the id and the act, and not `this`: the listener runs long after the Bubble is
        // gone. The event itself is dropped, so an act gets the home, the context and the id.
        return cx.listen([pet = pet, act](PetHome& in, PetCx& now, auto&) { act(in, now, pet); });
    }
};

Element button(const Bubble& bubble, std::string id, Phrase label, bool primary, auto act) {
    return ui::text_button(std::move(id), translate(label), primary, bubble.theme)
        .on_click(bubble.listen(act));
}

Element small_button(const Bubble& bubble, std::string_view id, std::string_view icon, float icon_size,
                     float side) {
    return ui::icon_button(id, icon, icon_size, bubble.theme).size(side, side).rigid();
}

Element header(const Bubble& bubble, const std::string& title) {
    return ui::row()
        .align(ui::Align::center)
        .gap(8)
        .child(ui::row().fill_rest().child(
            ui::text(title).text_size(14, 20).weight(ui::Weight::semibold).colour(bubble.theme.text)))
        .child(small_button(bubble, "pet-close", "close", 12, 22)
                   .margin(ui::Edges{0, 0, -4, 0})
                   .on_click(bubble.listen([](PetHome& in, PetCx& now, const std::string& pet) {
                       close_pet_panel(in, now, pet, false);
                   })));
}

Element line_of(std::string words, const Theme& theme) {
    return ui::text(std::move(words))
        .text_size(12.5f, 18)
        .weight(ui::Weight::medium)
        .colour(theme.text_muted)
        .ellipsis();
}

Element line_card(const Bubble& bubble) {
    return ui::row().padding(14, 8).child(ui::text(bubble.own.content.text)
                                              .text_size(12.5f, 18)
                                              .weight(ui::Weight::medium)
                                              .colour(bubble.theme.text));
}

Element notice_card(const Bubble& bubble) {
    return ui::column()
        .padding(14)
        .gap(10)
        .child(header(bubble, bubble.own.content.text))
        .child(ui::row().child(button(
            bubble, "pet-app", "Open Zelk"_t, true,
            [](PetHome& in, PetCx& now, const std::string& pet) { open_chat_for_pet(in, now, pet, ""); })));
}

Element ask_card(const Bubble& bubble) {
    const BubbleContent& content = bubble.own.content;
    const AskRequest& request = content.request;
    // With choices the body is shown whole, since the answer is given to these very words. Without
    // them nothing can be agreed to here, and one line of at most 140 characters will do.
    const bool answers = !request.choices.empty();
    Element body = ui::text(answers ? request.body : shortened(one_line_text(request.body, 400), 140));
    // A question reads as prose; what a permission is asked for, such as a command, is set in
    // letters of equal width.
    body = request.is_question ? std::move(body).text_size(13, 19) : std::move(body).mono().text_size(12, 18);
    Element choices = ui::row().wrap().gap(6).padding(ui::Edges{0, 6, 0, 0});
    // Just a question has its first choice stand out. For a permission no answer is put forward,
    // so a yes isn't suggested by the looks of its button.
    for (size_t i = 0; i < request.choices.size(); ++i)
        choices.add(ui::text_button("pet-yes-" + std::to_string(i), request.choices[i].label,
                                    i == 0 && !request.is_question, bubble.theme)
                        .on_click(bubble.listen([option = request.choices[i].option_id](
                                                    PetHome& in, PetCx& now, const std::string& pet) {
                            answer_for_pet(in, now, pet, option);
                        })));
    // The way to the chat is there in any case, and stands out when it is the one way to answer.
    choices.add(button(bubble, "pet-review", request.is_question ? "Answer in chat"_t : "Review in chat"_t,
                       !answers, [thread = content.thread](PetHome& in, PetCx& now, const std::string& pet) {
                           open_chat_for_pet(in, now, pet, thread);
                       }));
    return ui::column()
        .min_width(240)
        .padding(14)
        .gap(6)
        .child(
            ui::text(content.text).text_size(14, 20).weight(ui::Weight::semibold).colour(bubble.theme.text))
        .child(line_of(content.subject, bubble.theme))
        .child(std::move(body).colour(bubble.theme.text))
        .when(answers && !request.notes.empty(),
              [&] { return ui::text(request.notes).text_size(12, 17).colour(bubble.theme.text_muted); })
        .child(std::move(choices));
}

Element finished_card(const Bubble& bubble) {
    const BubbleContent& content = bubble.own.content;
    Element card = ui::column().min_width(240).padding(14).gap(6).child(header(bubble, content.text));
    // A reply that begins with the subject would say it twice, so then the line is left out.
    if (!content.subject.empty() && !content.reply.starts_with(content.subject))
        card.add(line_of(content.subject, bubble.theme));
    if (!content.reply.empty())
        card.add(ui::text(content.reply)
                     .text_size(13, 19)
                     .colour(content.ok ? bubble.theme.text : bubble.theme.red));
    return std::move(card).child(
        ui::row()
            .padding(ui::Edges{0, 6, 0, 0})
            .gap(6)
            .child(button(bubble, "pet-open", "Open chat"_t, true,
                          [thread = content.thread](PetHome& in, PetCx& now, const std::string& pet) {
                              open_chat_for_pet(in, now, pet, thread);
                          }))
            .child(button(bubble, "pet-reply", "Reply"_t, false,
                          [thread = content.thread](PetHome& in, PetCx& now, const std::string& pet) {
                              // The slot learns the thread before the panel opens, as the content
                              // made for the panel carries a kind and no thread. The finished turn
                              // is forgotten, since the reply takes its place.
                              if (PetSlot* slot = in.memory.find(pet)) {
                                  slot->reply_to = thread;
                                  slot->finished.reset();
                              }
                              open_pet_panel(in, now, pet, BubbleContent{.kind = Kind::compose});
                          })));
}

Element attachments(const Bubble& bubble) {
    Element chips = ui::row().wrap().gap(12).padding(8, 0);
    // The place in the list serves as the id and as what the click removes, so both hold for the
    // list as drawn.
    for (size_t i = 0; i < bubble.own.attachments.size(); ++i)
        chips.add(ui::text(shortened(file_name(without_trailing_slashes(bubble.own.attachments[i])), 30))
                      .id("pet-file-" + std::to_string(i))
                      .text_size(12.5f, 20)
                      .weight(ui::Weight::medium)
                      .colour(bubble.theme.text_muted)
                      .cursor(ui::Cursor::hand)
                      .hover({.text = bubble.theme.red})
                      .on_click(bubble.listen([i](PetHome& in, PetCx& now, const std::string& pet) {
                          PetWindow* window = in.find(pet);
                          auto* files = window && window->bubble ? &window->bubble->attachments : nullptr;
                          // The list may have become shorter since the drawing, so the place is
                          // checked against it as it is now; erasing past its end would be
                          // undefined.
                          if (files && i < files->size())
                              files->erase(files->begin() + static_cast<ptrdiff_t>(i));
                          now.notify();
                      })));
    return chips;
}

// The question for files takes the keys away from the bubble. `picks_files` is set before it is
// asked, or follow_keys() would take that for leaving and close the bubble with what was typed.
void choose_files(PetHome& home, PetCx& cx, const std::string& pet) {
    if (PetWindow* window = home.find(pet); window && window->bubble) window->bubble->picks_files = true;
    ui::Application::current().ask_for_files(
        {.kind = ui::FileQuestion::open_files, .several = true, .title = translate("Attach")},
        cx.listen([pet](PetHome& in, PetCx& now, const std::vector<std::string>& files) {
            if (PetWindow* window = in.find(pet); window && window->bubble) {
                // `was_active` goes with `picks_files`: between here and the moment when the
                // window has the keys again, follow_keys() would otherwise see a bubble that lost
                // them, and begin to close it.
                window->bubble->picks_files = window->bubble->was_active = false;
                window->bubble->window->activate();
            }
            // An empty answer leaves the attachments as they were.
            if (!files.empty()) attach_files(in, now, pet, files);
        }));
}

Element compose_card(const Bubble& bubble) {
    constexpr float kNarrowest = 300, kAround = 96;
    const Theme& theme = bubble.theme;
    // White space alone isn't a message, but a file without words is. This decides the colours and
    // the pointer; the click goes to send_pet_reply() either way.
    const bool sends = !trim(bubble.own.reply->text()).empty() || !bubble.own.attachments.empty();
    // Has to match the size and line height of the input below, or the width measured here
    // wouldn't be that of the text shown.
    const ui::TextStyle style{.colour = theme.text,
                              .size = 14,
                              .line_height = 22,
                              .font = ui::kSans,
                              .weight = ui::Weight::normal,
                              .slant = ui::Slant::upright};
    float widest = 0;
    const std::string_view typed = bubble.own.reply->text();
    // The widest line decides, and the hint stands in while nothing is typed. A line of 250.3
    // gives 251 + 96 = 347; one of 100 is held at 300. Long lines stop at 440 here, and
    // bubble_view() then holds the card to 400.
    for (std::string_view line : split(typed.empty() ? bubble.own.hint : typed, '\n'))
        widest = std::max(widest, ui::shape(line, style)->width);
    Element send = ui::row()
                       .id("pet-send")
                       .size(30, 30)
                       .rigid()
                       .centred()
                       .radius(ui::kRound)
                       .fill(sends ? theme.accent : theme.tint_soft)
                       .on_click(bubble.listen([](PetHome& in, PetCx& now, const std::string& pet) {
                           send_pet_reply(in, now, pet);
                       }))
                       .child(ui::icon("send", 16, sends ? theme.on_accent : theme.text_faint));
    if (sends) send = std::move(send).cursor(ui::Cursor::hand);
    Element card = ui::column()
                       .width(std::clamp(std::ceil(widest) + kAround, kNarrowest, kWidest))
                       .min_height(46)
                       .padding(8)
                       .gap(4)
                       .justify(ui::Justify::center);
    if (!bubble.own.attachments.empty()) card.add(attachments(bubble));
    // The buttons are aligned to the end, so they stay beside the last line as the input grows;
    // beyond a height of 160 it is clipped.
    return std::move(card).child(
        ui::row()
            .align(ui::Align::end)
            .gap(4)
            .child(small_button(bubble, "pet-attach", "plus", 17, 30).on_click(bubble.listen(choose_files)))
            .child(ui::row()
                       .fill_rest()
                       .max_height(160)
                       .padding(0, 4)
                       .clip()
                       .text_size(14, 22)
                       .colour(theme.text)
                       .child(ui::text_input(bubble.own.reply, bubble.cx)))
            .child(std::move(send)));
}

// Changes the record first; apply_pets() then brings the windows in line with the config, as it
// does after a swap.
void hide_pet(PetHome& home, PetCx& cx, const std::string& pet) {
    show_pet(home.config, pet, false);
    apply_pets(home, cx);
}

Element menu_card(const Bubble& bubble) {
    const Theme& theme = bubble.theme;
    Element list = ui::column().width(180).padding(5);
    const auto add = [&](std::string id, std::string label, auto act) {
        list.add(ui::menu_row(std::move(id), std::move(label), false, theme).on_click(bubble.listen(act)));
    };
    // The same bubble shows two lists, one after the other: "Change pet" sets this flag and asks
    // for a new drawing, with no other content opened.
    if (bubble.own.changes_pet) {
        // A pet that is out already has its own place on the desktop, so just the others are
        // offered for a swap.
        for (const PetRecord& other : bubble.home.config.pets)
            if (!other.out)
                add("pet-swap-" + other.id, other.name,
                    [chosen = other.id](PetHome& in, PetCx& now, const std::string& pet) {
                        // `chosen` is a copy of the id, since the record it came from belongs to
                        // the config that is changed here.
                        swap_pets(in.config, pet, chosen);
                        apply_pets(in, now);
                    });
        add("pet-more", translate("Make a new pet"), [](PetHome& in, PetCx& now, const std::string& pet) {
            begin_pet_edit(in, new_pet("scout"), true);
            open_pet_settings(in, now, pet);
        });
        return list;
    }
    // May be null when the config no longer has this pet; then the label is made with an empty
    // name.
    const PetRecord* record = bubble.home.config.find(bubble.pet);
    add("pet-m-open", translate("Open Zelk"),
        [](PetHome& in, PetCx& now, const std::string& pet) { open_chat_for_pet(in, now, pet, ""); });
    add("pet-m-new", translate("New task"), [](PetHome& in, PetCx& now, const std::string& pet) {
        // An earlier "Reply" may have left its thread in the slot. It is cleared before the panel
        // opens, or the new task would still be tied to that thread.
        if (PetSlot* slot = in.memory.find(pet)) slot->reply_to.clear();
        open_pet_panel(in, now, pet, BubbleContent{.kind = Kind::compose});
    });
    list.add(ui::menu_row("pet-m-change", translate("Change pet"), false, theme)
                 .child(ui::icon("chevron-right", 11, theme.text_faint))
                 .on_click(bubble.listen([](PetHome& in, PetCx& now, const std::string& pet) {
                     if (PetWindow* window = in.find(pet); window && window->bubble)
                         window->bubble->changes_pet = true;
                     now.notify();
                 })));
    add("pet-m-set", translate("Pet settings"), open_pet_settings);
    add("pet-m-hide", translate("Hide {name}", {{"name", record ? record->name : ""}}), hide_pet);
    return list;
}

// Lines and captions share the default card. corner_of() groups the kinds in the same way, so a
// new kind has to be thought of in both.
Element card_of(const Bubble& bubble) {
    switch (bubble.own.content.kind) {
        case Kind::notice: return notice_card(bubble);
        case Kind::ask: return ask_card(bubble);
        case Kind::finished: return finished_card(bubble);
        case Kind::compose: return compose_card(bubble);
        case Kind::menu: return menu_card(bubble);
        default: return line_card(bubble);
    }
}

float corner_of(const BubbleContent& content) {
    return content.kind == Kind::line || content.kind == Kind::caption ? 17 : 20;
}

// Clicks beside the card go to what lies below.
void follow_card(PetBubble& own) {
    constexpr float kShadow = 18;
    // No box means that the card isn't laid out yet, and an equal one that the window's shape
    // still fits; so redrawing alone doesn't set it again.
    const auto now = own.window->box_of("pet-card");
    if (!now || now == own.card) return;
    own.card = now;
    // With a shadow the shape is one box, wider by 18 on each side: a card of 300 by 80 at (70,
    // 30) gives 336 by 116 at (52, 12). Without one it follows the round corners themselves.
    own.window->set_shape(own.has_shadow
                              ? std::vector<ui::Box>{{now->x - kShadow, now->y - kShadow,
                                                      now->width + 2 * kShadow, now->height + 2 * kShadow}}
                              : ui::rounded_parts(*now, corner_of(own.content)));
}

}  // namespace

// What took the keys goes when they are taken away for good. Where they follow the pointer, they are gone on
// its way from the pet to here; where bubbles have none of their own, the pet has them.
void follow_keys(const PetCx& cx, PetWindow& window) {
    constexpr std::chrono::milliseconds kWay{500};
    if (!window.bubble || !window.bubble->window) return;
    PetBubble& own = *window.bubble;
    // Either window will do, the bubble's or the pet's. A closing that was begun is called off
    // when the keys come back in time.
    if (own.window->active() || window.window->active()) {
        own.was_active = true;
        // `was_active` spares a bubble that hasn't had the keys yet, as when it has just opened.
        // `leaving` is begun once: if each drawing began it again, a bubble that is redrawn often
        // would put off its end.
        own.leaving.reset();
    } else if (own.content.takes_keys() && own.was_active && !own.picks_files && !own.leaving) {
        own.leaving = cx.after(
            kWay, [pet = window.pet](PetHome& in, PetCx& now) { close_pet_panel(in, now, pet, true); });
    }
}

ui::Element bubble_view(PetHome& home, PetCx& cx, const std::string& pet) {
    constexpr float kMargin = 20;  // for the shadow
    PetWindow* window = home.find(pet);
    // The pet or its bubble can be gone while a drawing is still due; an empty row is drawn then.
    if (!window || !window->bubble || !window->bubble->window) return ui::row();
    PetBubble& own = *window->bubble;
    const Theme& theme = cx.theme();
    // Posted and not called, because the card made below has no box before this function returns.
    // The pet is sought again, as its bubble may have closed by then.
    ui::post(cx.listen([pet](PetHome& in, PetCx&) {  // once it is laid out
        if (PetWindow* its = in.find(pet); its && its->bubble) follow_card(*its->bubble);
    }));
    follow_keys(cx, *window);

    const Bubble bubble{home, cx, pet, own, theme};
    Element card = card_of(bubble)
                       .max_width(kWidest - 2 * kMargin)
                       .id("pet-card")
                       .rigid()
                       .radius(corner_of(own.content))
                       .fill(theme.surface_high)
                       .border(1, theme.tint_soft)
                       .shadow({.y = 4, .blur = 16, .colour = ui::kBlack.faded(theme.dark ? 0.45f : 0.18f)});
    // The time at which it was shown is part of the fade's name: redrawings keep the name, and a
    // bubble shown anew gets another.
    const std::string shown = std::to_string(own.shown_ms);
    // It points at its pet.
    const float share = std::clamp(own.tail / kBubbleWidth, 0.0f, 1.0f);
    // Two empty rows share the spare width as share to 1 - share. With a share of 0.25, a card of
    // 200 in a line of 400 gets 50 before it and 150 after, so the point a quarter along the card
    // lies at 100, a quarter along the line. Basis and least width of 0 leave the division to
    // growth alone.
    Element line = ui::row().width(ui::percent(100)).padding(kMargin, 0);
    line.add(ui::row().grow(share).basis(0).min_width(0));
    line.add(ui::fade_in(std::move(card), "pet-card-" + shown, own.above ? 6 : -6));
    line.add(ui::row().grow(1 - share).basis(0).min_width(0));
    // Above the pet the card is pushed to the bottom, else to the top, so that it lies next to the
    // pet while the rest of the window stays empty.
    return ui::column()
        .id("pet-bubble")
        .full()
        .padding(0, kTail)
        .justify(own.above ? ui::Justify::end : ui::Justify::start)
        .on_any_key(cx.listen([pet](PetHome& in, PetCx& now, ui::KeyEvent& event) {
            if (event.key == "escape") close_pet_panel(in, now, pet, false);
        }))
        .on_drop(cx.listen([pet](PetHome& in, PetCx& now, ui::DropEvent& event) {
            if (!event.files.empty()) attach_files(in, now, pet, event.files);
        }))
        .child(std::move(line));
}

}  // namespace zelk::app
