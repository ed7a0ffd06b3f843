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

// The slots of a container, one after the other.
class Slots {
public:
    Slots(std::string_view text, Value container)
        : text_(text), end_(static_cast<size_t>(container.raw().data() - text.data())) {}

    Slot next(Value value) {
        const size_t begin = text_.find_first_of("{[,", end_) + 1;  // only space stands before it
        const auto value_begin = static_cast<size_t>(value.raw().data() - text_.data());
        end_ = value_begin + value.raw().size();
        return {value, begin, value_begin, end_};
    }

private:
    std::string_view text_;
    size_t end_;
};

// The slot that a step leads to; the last one, without a value, when there is none.
Slot find(std::string_view text, Value container, const Step& step) {
    Slots slots(text, container);
    Slot slot;
    slot.end = static_cast<size_t>(container.raw().data() - text.data());
    size_t index = 0;
    for (Member member : container.members())
        if (slot = slots.next(member.value); member.key == step.key) return slot;
    for (Value item : container.items())
        if (slot = slots.next(item); index++ == step.index) return slot;
    slot.value = {};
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
    if (path.empty()) return false;
    Value container = root();
    for (const Step& step : path.first(path.size() - 1)) container = find(text(), container, step).value;
    if (!container) return false;

    std::string kept;
    size_t from = 0, index = 0;
    bool first = true;  // nothing before it stays
    Slots slots(text(), container);
    auto take = [&](Value value, bool goes) {
        Slot slot = slots.next(value);
        ++index;
        if (!goes) {
            first = false;
            return;
        }
        if (!first)
            --slot.begin;  // with the comma
        else if (index < container.size())
            slot.end = text().find(',', slot.end) + 1;
        else
            slot.end = text().find_first_not_of(kSpace, slot.end);
        kept += text().substr(from, slot.begin - from);
        from = slot.end;
    };
    for (Member member : container.members())
        take(member.value, member.key == path.back().key);  // may be twice
    for (Value item : container.items()) take(item, index == path.back().index);
    return from > 0 && replace(0, from, kept).has_value();
}

}  // namespace zelk::json
