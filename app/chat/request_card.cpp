#include "app/chat/request_card.h"

#include "app/config/language.h"
#include "app/markdown/render.h"
#include "app/state/turn.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element;

std::string_view heading_of(std::string_view kind) {
    if (kind == "edit") return "Allow Zelk to edit this file?";
    if (kind == "delete") return "Allow Zelk to delete this?";
    if (kind == "execute") return "Allow Zelk to run this command?";
    if (kind == "fetch") return "Allow Zelk to open this link?";
    return "Allow Zelk to use this tool?";
}

auto answer(Cx& cx, const std::string& option) {
    return cx.listen([option](MainWindow& window, Cx& now) {
        answer_permission(window.app, option);
        now.notify();
    });
}

Element permission(Cx& cx, const PermissionRequest& request) {
    const ui::Theme& theme = cx.theme();
    Element buttons = ui::row().gap(8).wrap();
    for (size_t i = 0; i < request.options.size(); ++i) {
        const PermissionOption& option = request.options[i];
        buttons.add(ui::text_button("perm-" + option.option_id, option.name, i == 0, theme)
                        .on_click(answer(cx, option.option_id)));
    }
    // The whole of it: nothing that will run stays out of sight.
    return ui::column()
        .gap(12)
        .child(ui::row()
                   .gap(8)
                   .align(ui::Align::center)
                   .weight(ui::Weight::medium)
                   .child(ui::icon("shield", 14, theme.text))
                   .child(ui::text(translate(heading_of(request.kind)))))
        .child(ui::row()
                   .padding(12, 9)
                   .radius(10)
                   .fill(theme.tint_faint)
                   .child(ui::text(request.subject.empty() ? request.title : request.subject)
                              .mono()
                              .text_size(12.5f, 19)
                              .colour(theme.text_soft)))
        .child(std::move(buttons));
}

Element question(MainWindow& window, Cx& cx, const PermissionRequest& request) {
    const ui::Theme& theme = cx.theme();
    MarkdownLook look{.theme = theme, .size = 14, .name = "question"};
    Element all = ui::column().gap(10).child(show_markdown(window.chat.read(request.title), look));
    Element answers = ui::column().gap(2);
    for (size_t i = 0; i < request.options.size(); ++i)
        answers.add(ui::row()
                        .id("q-" + request.options[i].option_id)
                        .padding(8, 7)
                        .gap(10)
                        .radius(10)
                        .align(ui::Align::center)
                        .cursor(ui::Cursor::hand)
                        .hover({.fill = theme.tint_faint})
                        .on_click(answer(cx, request.options[i].option_id))
                        .child(ui::row()
                                   .size(20, 20)
                                   .rigid()
                                   .centred()
                                   .radius(6)
                                   .fill(theme.tint_soft)
                                   .text_size(11.5f)
                                   .colour(theme.text_muted)
                                   .child(ui::text(std::to_string(i + 1))))
                        .child(ui::text(request.options[i].name)));
    return std::move(all)
        .child(std::move(answers))
        .child(ui::text_field_box(ui::text_input(window.chat.question, cx), theme));
}

}  // namespace

Element request_card(MainWindow& window, Cx& cx, const PermissionRequest& request) {
    const ui::Theme& theme = cx.theme();
    return ui::column()
        .id("request")
        .padding(16, 14)
        .radius(16)
        .fill(theme.surface_low)
        .border(1, theme.tint_soft)
        .child(request.is_question ? question(window, cx, request) : permission(cx, request));
}

}  // namespace zelk::app
