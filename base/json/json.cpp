/*
 * Reads JSON text into a flat array of nodes and answers questions about it from there. Parser
 * goes through Tree::text once, without recursion, and adds nodes in the order of the text;
 * decoded strings go to Tree::unescaped. A Document owns the Tree, and a Value is no more than the
 * tree's address and a node number, so it must not be used after the next read() or the end of the
 * tree. Lookups and iterators step from value to value with behind(). After a failed read there
 * are no nodes, and root() is absent.
 */
#include "base/json/json.h"

#include <sys/mman.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "base/crypto/secret.h"
#include "base/json/plain_part.h"
#include "base/text/ascii.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::json {

namespace {

// A value or a member's name. Nodes stand in the order of the text: a container's content follows it, names
// and values by turns in an object. Small, since new memory costs more time than reading does.
struct Node {
    uint32_t start : 28;  // in the text; of strings without the quotes
    uint32_t kind : 3;
    uint32_t escaped : 1;
    // Of other values: where they end in the text, for a string the place of its closing quote.
    uint32_t end;  // of a container: the node behind it
};
// Containers and strings with escapes have a second node: elements or members and the end in the text; length
// and place in `unescaped`.
static_assert(sizeof(Node) == 8);

// Counts and decoded lengths share the 28 bits of `start`; neither can exceed the length of the
// text.
constexpr size_t kMaxText = (size_t{1} << 28) - 1;  // what the fields above can hold

// Grows by realloc: the kernel moves the pages of large trees, nothing is copied. Large pages are asked for,
// since the first touch of each page is most of the work.
class Nodes {
public:
    Nodes() = default;
    Nodes(const Nodes&) = delete;
    Nodes& operator=(const Nodes&) = delete;
    ~Nodes() { std::free(nodes_); }

    Node& operator[](uint32_t at) { return nodes_[at]; }
    const Node& operator[](uint32_t at) const { return nodes_[at]; }
    uint32_t size() const { return size_; }
    void clear() { size_ = 0; }
    void reserve(size_t capacity) {
        if (capacity <= capacity_) return;
        // On failure realloc leaves the old block alone, and the destructor still frees it.
        void* grown = std::realloc(nodes_, capacity * sizeof(Node));
        if (!grown) throw std::bad_alloc();
        nodes_ = static_cast<Node*>(grown);
        capacity_ = capacity;
        constexpr uintptr_t kLargePage = 2 << 20;
        uintptr_t begin = reinterpret_cast<uintptr_t>(grown), end = begin + capacity * sizeof(Node);
        // madvise wants whole pages: for a block from 3 to 11 MiB, the part from 4 to 10 is asked
        // for. A block that holds no whole large page is left as it is.
        begin = (begin + kLargePage - 1) & ~(kLargePage - 1);
        if (begin + kLargePage <= end)
            (void)::madvise(reinterpret_cast<void*>(begin), (end - begin) & ~(kLargePage - 1), MADV_HUGEPAGE);
    }
    // May move the array, so a reference to a node must not be used after it. Growing from 16 to
    // 48 to 112 nodes and so on keeps the number of moves low.
    void add(const Node& node) {
        if (size_ == capacity_) [[unlikely]]
            reserve(capacity_ * 2 + 16);
        nodes_[size_++] = node;
    }

private:
    Node* nodes_ = nullptr;
    uint32_t size_ = 0;
    size_t capacity_ = 0;
};

}  // namespace

struct Tree {
    std::string text;
    std::string unescaped;  // all strings that were written with escapes, one after the other
    Nodes nodes;
    bool secret = false;

    // Values hold the address of a tree, so it is neither copied nor moved; a moved Document hands
    // over just the pointer.
    Tree() = default;
    Tree(const Tree&) = delete;
    Tree& operator=(const Tree&) = delete;
    ~Tree() { forget(); }
    void forget() {
        if (!secret) return;
        wipe(text);
        wipe(unescaped);
    }

    Kind kind(uint32_t node) const { return static_cast<Kind>(nodes[node].kind); }
    // The node after a value and its content. In [1,[2],3] the outer array has nodes 0 and 1, the
    // 1 has node 2, the inner array 3 and 4, the 2 has node 5, so behind(3) is 6. Kinds are
    // compared by their order: array and object must stay the highest.
    uint32_t behind(uint32_t node) const {
        const Node& n = nodes[node];
        return static_cast<Kind>(n.kind) >= Kind::array ? n.end : node + 1 + n.escaped;
    }
    std::string_view string(uint32_t node) const {
        const Node& n = nodes[node];
        if (n.escaped) return {unescaped.data() + nodes[node + 1].end, nodes[node + 1].start};
        return {text.data() + n.start, n.end - n.start};
    }
};

namespace {

// Reads the text of a tree into its nodes. The NUL behind the text ends every loop.
class Parser {
public:
    Parser(Tree& tree, const ParseOptions& options)
        : tree_(tree),
          options_(options),
          begin_(tree.text.data()),
          at_(begin_),
          end_(begin_ + tree.text.size()) {}

    Result<void> run() {
        constexpr uint32_t kNone = UINT32_MAX;
        uint32_t open = kNone;  // the container that is being filled; its `end` names the one around it
        size_t depth = 0;
        for (;;) {
            // A value starts here.
            skip_space();
            switch (*at_) {
                case '{':
                case '[': {
                    if (++depth > options_.max_depth) return fail("TooDeep");
                    bool object = *at_ == '{';
                    add(object ? Kind::object : Kind::array, place(), open);
                    open = tree_.nodes.size() - 1;
                    // The second node, zero for now: the count grows with each value that ends,
                    // and the end is set at the closing bracket.
                    tree_.nodes.add({});
                    ++at_;
                    skip_space();
                    if (*at_ == (object ? '}' : ']')) break;  // closed below
                    if (object) TRY(member_name());
                    continue;
                }
                case '"':
                    if (!plain_string()) TRY(string());
                    break;
                case 't': TRY(word("true", Kind::boolean)); break;
                case 'f': TRY(word("false", Kind::boolean)); break;
                case 'n': TRY(word("null", Kind::null)); break;
                // A comma before a closing bracket ends up here: in [1,] the ] is taken for the
                // start of a value and refused.
                default: TRY(number());
            }
            // A value ended, or an empty container is about to.
            for (;;) {
                if (open == kNone) {
                    skip_space();
                    // A NUL within the text stops the loops as well; behind the outermost value it
                    // is told from the real end by its place.
                    if (at_ != end_) return wrong("more text after the value");
                    return {};
                }
                skip_space();
                Node& container = tree_.nodes[open];
                bool object = container.kind == static_cast<uint32_t>(Kind::object);
                // Nothing was added since the container's own two nodes. Without this an empty one
                // would count one element.
                bool empty = open == tree_.nodes.size() - 2;
                if (!empty) ++tree_.nodes[open + 1].start;
                if (*at_ == ',' && !empty) {
                    ++at_;
                    if (object) {
                        skip_space();
                        TRY(member_name());
                    }
                    break;
                }
                if (*at_ != (object ? '}' : ']'))
                    return wrong(object ? "a comma or } is missing" : "a comma or ] is missing");
                ++at_;
                tree_.nodes[open + 1].end = place();
                // First the link to the container around it is taken out of `end`, then the true
                // end goes in. For [[1]] the inner array, node 2, holds 0 until its bracket and 5
                // from then on.
                uint32_t closed = std::exchange(open, container.end);
                container.end = tree_.nodes.size();
                --depth;
                // Needs the final `end` and count, so it comes after they are set.
                if (object && options_.refuse_duplicates) TRY(check_names(closed));
            }
        }
    }

    uint32_t place() const { return static_cast<uint32_t>(at_ - begin_); }

private:
    void add(Kind kind, uint32_t start, uint32_t end) {
        tree_.nodes.add({.start = start, .kind = static_cast<uint32_t>(kind), .escaped = 0, .end = end});
    }

    void skip_space() {
        while (*at_ == ' ' || *at_ == '\n' || *at_ == '\t' || *at_ == '\r') ++at_;
    }

    std::unexpected<Error> wrong(std::string_view what) const {
        std::string_view before(begin_, place());
        size_t line_start = before.rfind('\n') + 1;  // npos + 1 is 0
        return fail("SyntaxError", "line " +
                                       std::to_string(1 + std::count(before.begin(), before.end(), '\n')) +
                                       ", column " + std::to_string(before.size() - line_start + 1) + ": " +
                                       std::string(at_ == end_ ? "the text ends too early" : what));
    }

    Result<void> word(std::string_view word, Kind kind) {
        uint32_t start = place();
        // The NUL matches no letter, so the comparison stops in time when the text ends early.
        for (char letter : word) {
            if (*at_ != letter) return wrong("not a value");
            ++at_;
        }
        add(kind, start, place());
        return {};
    }

    Result<void> number() {
        uint32_t start = place();
        if (*at_ == '-') ++at_;
        if (!is_digit(*at_)) return wrong("not a value");
        // No digit may follow a leading 0: of 01 the 0 is read, and run() then refuses the 1. Just
        // the form is checked here; the value is worked out when it is asked for.
        if (*at_ == '0') {
            ++at_;
        } else {
            while (is_digit(*at_)) ++at_;
        }
        if (*at_ == '.') {
            ++at_;
            if (!is_digit(*at_)) return wrong("a digit is missing");
            while (is_digit(*at_)) ++at_;
        }
        if (*at_ == 'e' || *at_ == 'E') {
            ++at_;
            if (*at_ == '+' || *at_ == '-') ++at_;
            if (!is_digit(*at_)) return wrong("a digit is missing");
            while (is_digit(*at_)) ++at_;
        }
        add(Kind::number, start, place());
        return {};
    }

    Result<void> member_name() {
        if (*at_ != '"') return wrong("a member's name is missing");
        if (!plain_string()) TRY(string());
        skip_space();
        if (*at_ != ':') return wrong("a colon is missing");
        ++at_;
        return {};
    }

    // Nearly every string: ASCII without escapes that ends within sixteen bytes, or soon after.
    bool plain_string() {
        bool wide = false;
        const char* stop = plain_part(at_ + 1, end_, wide);
        // Nothing has moved yet, so string() can start again from the same quote.
        if (*stop != '"' || wide) return false;
        uint32_t start = place() + 1;
        at_ = stop;
        add(Kind::string, start, place());
        ++at_;
        return true;
    }

    Result<void> string() {
        const char* start = ++at_;
        bool wide = false;
        at_ = plain_part(at_, end_, wide);
        Node node{.start = place() - static_cast<uint32_t>(at_ - start),
                  .kind = static_cast<uint32_t>(Kind::string),
                  .escaped = *at_ == '\\'};
        size_t unescaped = tree_.unescaped.size();
        if (node.escaped) tree_.unescaped.append(start, at_);
        while (*at_ == '\\') {
            TRY(escape());
            const char* part = at_;
            at_ = plain_part(at_, end_, wide);
            tree_.unescaped.append(part, at_);
        }
        if (*at_ != '"') return wrong("a control character in a string");
        // Escapes are plain ASCII, so the raw text between the quotes can be tested in one go.
        if (wide && !is_utf8({start, at_})) return fail("InvalidUtf8");
        node.end = place();
        ++at_;
        tree_.nodes.add(node);
        if (node.escaped)
            tree_.nodes.add({.start = static_cast<uint32_t>(tree_.unescaped.size() - unescaped),
                             .end = static_cast<uint32_t>(unescaped)});
        return {};
    }

    Result<void> escape() {
        // Paired by position: n has index 5 in the first, the line feed index 5 in the second.
        static constexpr std::string_view kNames = "\"\\/bfnrt", kMeant = "\"\\/\b\f\n\r\t";
        char name = at_[1];
        if (size_t found = kNames.find(name); found != std::string_view::npos) {
            tree_.unescaped += kMeant[found];
            at_ += 2;
            return {};
        }
        char32_t character = TRY(unicode_escape());
        const size_t behind = place();
        if (character >= 0xd800 && character < 0xdc00 && at_[0] == '\\' && at_[1] == 'u') {
            const char32_t low = TRY(unicode_escape());
            if (low >= 0xdc00 && low < 0xe000)
                character = 0x10000 + ((character - 0xd800) << 10) + (low - 0xdc00);
            else
                at_ = begin_ + behind;  // it stands for itself
        }
        if (character >= 0xd800 && character < 0xe000) {
            // Half an emoji: some program cut a text there. Replaced in the text as well, which may go on
            // as it is to a stricter reader.
            character = 0xfffd;
            // Four digits for four: the length, at_ and the places in finished nodes stay right.
            // `behind` is the end of the first escape, even if a second one was looked at.
            tree_.text.replace(behind - 4, 4, "fffd");
        }
        append_utf8(tree_.unescaped, character);
        return {};
    }

    Result<char32_t> unicode_escape() {
        // Moving to the end makes wrong() say that the text ends too early.
        if (end_ - at_ < 6 && (end_ - at_ == 1 || at_[1] == 'u')) {
            at_ = end_;
            return wrong("an escape is cut off");
        }
        if (at_[1] != 'u') return wrong("an unknown escape");
        uint32_t character = 0;
        auto [stop, error] = std::from_chars(at_ + 2, at_ + 6, character, 16);
        if (stop != at_ + 6 || at_[2] == '-') return wrong("an unknown escape");
        at_ += 6;
        return character;
    }

    Result<void> check_names(uint32_t object) {
        const Tree& tree = tree_;
        uint32_t end = tree.nodes[object].end, count = tree.nodes[object + 1].start;
        auto next = [&tree](uint32_t name) { return tree.behind(tree.behind(name)); };
        if (count <= 16) {
            for (uint32_t name = object + 2; name != end; name = next(name))
                for (uint32_t before = object + 2; before != name; before = next(before))
                    if (tree.string(before) == tree.string(name))
                        return fail("DuplicateMember", std::string(tree.string(name)));
            return {};
        }
        std::vector<std::string_view> names;
        names.reserve(count);
        for (uint32_t name = object + 2; name != end; name = next(name)) names.push_back(tree.string(name));
        std::sort(names.begin(), names.end());
        auto twice = std::adjacent_find(names.begin(), names.end());
        if (twice != names.end()) return fail("DuplicateMember", std::string(*twice));
        return {};
    }

    Tree& tree_;
    const ParseOptions& options_;
    const char *const begin_, *at_, *const end_;
};

Result<void> read_tree(Tree& tree, const ParseOptions& options) {
    tree.unescaped.clear();
    tree.nodes.clear();
    // Set before the checks that can fail, so that the destructor wipes a refused text too.
    tree.secret = options.secret;
    // Enough room, since a decoded string isn't longer than the written one.
    if (options.secret) tree.unescaped.reserve(tree.text.size());  // growing would leave copies behind
    if (tree.text.size() > kMaxText) return fail("StreamTooLong");
    // A guess of one node for twelve bytes; add() grows the array when there are more.
    tree.nodes.reserve(tree.text.size() / 12 + 4);
    auto read = Parser(tree, options).run();
    if (!read) tree.nodes.clear();
    return read;
}

}  // namespace

// Defined here, where Tree is complete, since unique_ptr has to delete it.
Document::Document() = default;
Document::~Document() = default;
Document::Document(Document&&) noexcept = default;
Document& Document::operator=(Document&&) noexcept = default;

Result<Document> Document::parse(std::string text, const ParseOptions& options) {
    Document document;
    document.tree_ = std::make_unique<Tree>();
    document.tree_->text = std::move(text);
    TRY(read_tree(*document.tree_, options));
    return document;
}

Result<void> Document::read(std::string_view text, const ParseOptions& options) {
    if (!tree_) tree_ = std::make_unique<Tree>();
    // Comes before the text and `secret` are replaced: forget() goes by the old flag and wipes the
    // old text. So `text` must not be a part of this document's own text.
    tree_->forget();
    tree_->text.assign(text);
    return read_tree(*tree_, options);
}

Value Document::root() const {
    if (!tree_ || tree_->nodes.size() == 0) return {};
    return {tree_.get(), 0};
}

std::string_view Document::text() const { return tree_ ? tree_->text : std::string_view(); }

size_t fault_at(std::string_view text) {
    Tree tree;
    tree.text = text;
    // Parser keeps a reference to the options, so they need a name that lives as long as it does.
    const ParseOptions any_depth{.max_depth = SIZE_MAX};
    Parser parser(tree, any_depth);
    // The length of the text means that it can be read, or that it ends too early.
    return parser.run() ? text.size() : parser.place();
}

Kind Value::kind() const { return tree_ ? tree_->kind(node_) : Kind::absent; }

std::optional<bool> Value::boolean() const {
    if (kind() != Kind::boolean) return {};
    return tree_->text[tree_->nodes[node_].start] == 't';
}

std::optional<int64_t> Value::integer() const {
    if (kind() != Kind::number) return {};
    return read_number<int64_t>(raw());
}

std::optional<uint64_t> Value::unsigned_() const {
    if (kind() != Kind::number) return {};
    return read_number<uint64_t>(raw());
}

std::optional<double> Value::number() const {
    if (kind() != Kind::number) return {};
    if (auto number = read_number<double>(raw())) return number;
    // Copied, as strtod needs a NUL behind the number. 1e-400 becomes 0; 1e400 becomes infinity
    // and so gives no answer.
    double extreme = std::strtod(std::string(raw()).c_str(), nullptr);  // far below 1, or beyond all bounds
    if (!std::isfinite(extreme)) return {};
    return extreme;
}

std::optional<std::string_view> Value::string() const {
    if (kind() != Kind::string) return {};
    return tree_->string(node_);
}

std::string_view Value::raw() const {
    if (!tree_) return {};
    const Node& node = tree_->nodes[node_];
    uint32_t end = kind() >= Kind::array ? tree_->nodes[node_ + 1].end : node.end;
    // Strings get their quotes back: "ab" at the start of a text has start 1 and end 3, which
    // gives 4 bytes from 0. A container's end comes from its second node.
    uint32_t quote = kind() == Kind::string ? 1 : 0;
    return {tree_->text.data() + node.start - quote, end - node.start + 2 * quote};
}

size_t Value::size() const { return kind() >= Kind::array ? tree_->nodes[node_ + 1].start : 0; }

// Goes through the members from the start; of equal names the first counts. A name that isn't
// there gives an absent value, on which further lookups are absent too, so they can be chained.
Value Value::operator[](std::string_view key) const {
    if (kind() != Kind::object) return {};
    const uint32_t end = tree_->nodes[node_].end;
    for (uint32_t name = node_ + 2; name != end;) {
        const uint32_t value = tree_->behind(name);
        if (tree_->string(name) == key) return {tree_, value};
        name = tree_->behind(value);
    }
    return {};
}

// Walks there from the first element, so a loop over the whole array does less work with items().
Value Value::operator[](size_t index) const {
    if (kind() != Kind::array || index >= size()) return {};
    uint32_t item = node_ + 2;
    while (index--) item = tree_->behind(item);
    return {tree_, item};
}

Range<Value> Value::items() const {
    Range<Value> range;
    if (kind() != Kind::array) return range;
    range.begin_.tree_ = range.end_.tree_ = tree_;
    // Behind the container's own two nodes. In an empty array `end` is the same node, so the range
    // is empty.
    range.begin_.node_ = node_ + 2;
    range.end_.node_ = tree_->nodes[node_].end;
    return range;
}

Range<Member> Value::members() const {
    Range<Member> range;
    if (kind() != Kind::object) return range;
    range.begin_.tree_ = range.end_.tree_ = tree_;
    range.begin_.node_ = node_ + 2;
    range.end_.node_ = tree_->nodes[node_].end;
    return range;
}

template <>
Value Range<Value>::Iterator::operator*() const {
    return {tree_, node_};
}
template <>
Range<Value>::Iterator& Range<Value>::Iterator::operator++() {
    node_ = tree_->behind(node_);
    return *this;
}
// The iterator stands on a name, and the value is the node right behind it; ++ has to step over
// both.
template <>
Member Range<Member>::Iterator::operator*() const {
    return {tree_->string(node_), {tree_, tree_->behind(node_)}};
}
template <>
Range<Member>::Iterator& Range<Member>::Iterator::operator++() {
    node_ = tree_->behind(tree_->behind(node_));
    return *this;
}

}  // namespace zelk::json
