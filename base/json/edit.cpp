#include "base/json/edit.h"

#include <algorithm>

#include "base/json/values.h"
#include "base/json/writer.h"

namespace zelk::json {
namespace {

constexpr std::string_view kSpace = " \t\r\n";

bool is_name(const Step& step) { return step.index == SIZE_MAX; }

// Where a member or element stands in the text: from behind the bracket or comma before it, and so with its
// name and the space around that, to the end of its value.
struct Slot {
    Value value;
    size_t begin = 0, value_begin = 0, end = 0;
};

// The slot that a step leads to; the last one, without a value, when there is none.
Slot find(std::string_view text, Value container, const Step& step) {
    Slot slot;
    slot.end = static_cast<size_t>(container.raw().data() - text.data());
    auto next = [&](Value value) {
        slot.begin = text.find_first_of("{[,", slot.end) + 1;  // only space stands before it
        slot.value_begin = static_cast<size_t>(value.raw().data() - text.data());
        slot.end = slot.value_begin + value.raw().size();
    };
    size_t index = 0;
    for (Member member : container.members()) {
        next(member.value);
        if (member.key == step.key) {
            slot.value = member.value;
            return slot;
        }
    }
    for (Value item : container.items()) {
        next(item);
        if (index++ == step.index) {
            slot.value = item;
            return slot;
        }
    }
    return slot;
}

// A value inside the objects that are missing on the way to it.
std::string nested(Path missing, std::string_view json) {
    std::string open, close;
    for (const Step& step : missing) {
        open.append("{").append(quoted(step.key)).append(":");
        close += '}';
    }
    return open.append(json) + close;
}

}  // namespace

Result<Editor> Editor::open(std::string text, const ParseOptions& options) {
    Document document = TRY(Document::parse(std::move(text), options));
    return Editor(std::move(document), options);
}

Result<void> Editor::replace(size_t begin, size_t end, std::string_view with) {
    std::string before(text()), after = before;
    after.replace(begin, end - begin, with);
    auto read = document_.read(after, options_);
    if (!read) (void)document_.read(before, options_);
    return read;
}

Result<bool> Editor::set(Path path, std::string_view json) {
    Slot slot{.value = root()};
    for (size_t depth = 0; depth < path.size(); ++depth) {
        const Step& step = path[depth];
        Value container = slot.value;
        if (!container.is(is_name(step) ? Kind::object : Kind::array)) return fail("WrongKind");
        slot = find(text(), container, step);
        if (slot.value) continue;
        Path missing = path.subspan(depth + 1);
        if ((!is_name(step) && step.index != container.size()) || !std::ranges::all_of(missing, is_name))
            return fail("WrongKind");

        // Spaced like the one before it.
        std::string added;
        std::string_view before_name, before_value;
        size_t at = slot.end + 1;  // behind the bracket
        if (container.size() > 0) {
            at = slot.end;
            added = ",";
            std::string_view head = text().substr(slot.begin, slot.value_begin - slot.begin);
            before_name = head.substr(0, head.find_first_not_of(kSpace));
            before_value = head.substr(head.find_last_not_of(kSpace) + 1);
        }
        added += before_name;
        if (is_name(step)) added.append(quoted(step.key)).append(":").append(before_value);
        TRY(replace(at, at, added + nested(missing, json)));
        return true;
    }
    Document value;
    TRY(value.read(json, options_));
    if (same_value(slot.value, value.root())) return false;
    size_t begin = static_cast<size_t>(slot.value.raw().data() - text().data());
    TRY(replace(begin, begin + slot.value.raw().size(), json));
    return true;
}

bool Editor::remove(Path path) {
    for (bool removed = false;; removed = true) {  // a name may be there twice
        Value container;
        Slot slot{.value = root()};
        for (const Step& step : path) {
            container = slot.value;
            slot = find(text(), container, step);
        }
        if (!slot.value || !container) return removed;
        bool first = text()[slot.begin - 1] != ',';
        if (!first) {
            --slot.begin;
        } else if (container.size() > 1) {
            slot.end = text().find(',', slot.end) + 1;
        } else {
            slot.end = text().find_first_not_of(kSpace, slot.end);
        }
        if (!replace(slot.begin, slot.end, {})) return removed;
        if (!is_name(path.back())) return true;
    }
}

}  // namespace zelk::json
