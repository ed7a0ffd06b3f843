#include "app/studio/text_view.h"

#include "app/studio/text_document.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "ui/input/code_editor.h"

namespace zelk::app {
namespace {

using ui::Element;

struct TextView {
    std::shared_ptr<DocumentFile> file;
    ui::Entity<ui::CodeEditor> editor;
    ui::Subscription edits;
    uint64_t seen = 0;  // how often the editor's text had changed when it was last looked at
    std::shared_ptr<const std::string> as_read;
    bool had_bom = false, crlf = false;
};
using TextCx = ui::Cx<TextView>;

DocumentReader reader(const ui::Weak<TextView>& weak) {
    return [weak](const std::string& path, const Cancel&) -> Result<ReadDocument> {
        auto read = std::make_shared<TextDocument>(TRY(load_text_document(path)));
        ReadDocument document;
        document.read_only_reason = read->read_only_reason;
        document.digest = read->digest;
        document.install = [weak, read] {
            weak.update([&](TextView& view, TextCx&) {
                view.as_read = read->as_read;
                view.had_bom = read->had_bom;
                view.crlf = read->crlf;
                ui::CodeEditor& editor = view.editor.cell().value;
                editor.read_only = read->read_only_reason.has_value();
                editor.load(std::move(read->text));
                view.seen = editor.buffer().changes();
            });
        };
        return document;
    };
}

DocumentWriter writer(const TextView& view) {
    return [text = std::make_shared<const std::string>(view.editor->text()), as_read = view.as_read,
            with_bom = view.had_bom, crlf = view.crlf]() -> Result<std::string> {
        return encode_text_for_save(as_read ? std::string_view(*as_read) : std::string_view(), *text,
                                    with_bom, crlf);
    };
}

void edited(TextView& view, TextCx&) {
    // After an undo without history nothing has changed.
    if (std::exchange(view.seen, view.editor->buffer().changes()) != view.editor->buffer().changes())
        view.file->schedule_autosave();
}

std::vector<Element> tools(TextView&, TextCx&, MainWindow&, Cx&, float) { return {}; }

Element body(TextView& view, TextCx& cx, MainWindow&, Cx&, float) {
    return ui::row().id("tx-source").fill_rest().child(ui::code_editor(view.editor, cx));
}

}  // namespace

StudioView open_text_view(const std::string& path) {
    const bool is_markdown = document_kind(path) == DocumentKind::doc;
    auto view = ui::Entity<TextView>::make();
    view.update([&](TextView& in, TextCx& cx) {
        in.editor = ui::make_code_editor(is_markdown ? "markdown" : "html");
        in.edits = cx.subscribe<ui::EditorChanged>(in.editor, edited);
        in.file = DocumentFile::make(
            path, {.load = [weak = cx.weak()] { return reader(weak); },
                   .save = [weak = cx.weak()] { return writer(*weak.lock()); },
                   .hand =
                       [weak = cx.weak()] {
                           return weak.lock()->editor->marked().empty() ? Hand::free : Hand::moves;
                       }});
    });
    return studio_view(view, tools, body);
}

}  // namespace zelk::app
