#include <cstdlib>

#include "base/json/edit.h"
#include "base/json/partial.h"
#include "base/json/values.h"

using namespace zelk::json;

// What is read means the same when it is written and read again, and can be changed at every place.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string text(reinterpret_cast<const char*>(data), size);
    auto document = Document::parse(text, {.max_depth = 50});
    // What stands there while the rest is still to come stands there in the end.
    const std::string start = text.substr(0, size / 2);
    if (auto begun = partial_string(start, "a"))
        if (auto whole = Document::parse(text, {.refuse_duplicates = true});
            whole && (*whole)["a"].text() != *begun)
            std::abort();
    if (!document) return 0;
    for (const std::string& again : {compact(document->root()), pretty(document->root())}) {
        auto second = Document::parse(again);
        if (!second || compact(second->root()) != compact(document->root())) std::abort();
    }
    if (!document->root().is(Kind::object)) return 0;
    Editor editor = *Editor::open(text);
    const std::string opened(editor.text());  // with U+FFFD for half an emoji
    if (!editor.set({"a", "b"}, "[1]") && editor.text() != opened) std::abort();
    if (!editor.set({"new"}, "{}")) std::abort();
    size_t members = editor.root().size();
    std::string first((*editor.root().members().begin()).key);
    if (!editor.remove({first}) || editor.root()[first] || editor.root().size() >= members) std::abort();
    return 0;
}
