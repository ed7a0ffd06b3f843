/*
 * Gives the elements of a tree their boxes by the rules of flexbox. Flow lists the tree in one
 * flat array of nodes, and two paths run over it: place goes down from a known box and writes
 * boxes, while ask finds how large a node would be under a given question and writes none. For
 * containers both rest on arrange, which prepares the children, breaks them into lines, shares out
 * the room along a line and aligns across it. An open size is a NaN throughout, and answers are
 * remembered in the nodes for as long as one Flow lives.
 */
#include "ui/window/layout.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace zelk::ui {
namespace {

constexpr float kOpen = std::numeric_limits<float>::infinity();
// Sums with it stay unset, so a size derived from an open one is open too, without a test for it.
constexpr float kUnset = std::numeric_limits<float>::quiet_NaN();

// Width and height, so that rows and columns share their code: the axis is an index. Unset: to be found out.
using Axes = std::array<float, 2>;

bool is_set(float v) { return !std::isnan(v); }

// An unset limit compares false and so limits nothing.
float within(float v, float least, float most) {
    // The least comes last and so wins where the two contradict: within(50, 60, 40) is first cut
    // to 40 and then raised to 60. An unset v passes through unset.
    if (v > most) v = most;
    return v < least ? least : v;
}

Axes both(const Edges& e) { return {e.left + e.right, e.top + e.bottom}; }

// Along an axis on which the element scrolls, its content has all the room it wants.
bool scrolls(const Element& element, int axis) {
    return element.more && (axis == 0 ? element.more->scroll_x : element.more->scroll_y);
}

// Children in the flow share the lines, and absolute ones are placed by the parent's edges after
// them. A child of part none keeps the box it had, as does everything below it.
enum class Part : uint8_t { flow, absolute, none };

Part part_of(const Element& element) {
    if (element.more && element.more->overlay) return Part::none;  // overlays are placed by the window
    return element.style.absolute ? Part::absolute : Part::flow;
}

struct Question {
    Axes fixed;  // the sides that the parent has settled
    float room;  // the most width to take where that side is open; 0 asks for the least possible width
    float baseline = 0;  // 1 where it is wanted: finding it costs a look at the children

    // Compares bytes, because open sides are NaN and would never be equal member by member. Four
    // floats leave no padding between them. A 0 against a -0 merely misses, and the answer is
    // worked out again.
    bool operator==(const Question& o) const { return std::memcmp(this, &o, sizeof o) == 0; }
};

// The size includes padding and border but not margins. The baseline counts from the top of that
// size and means something only where the question asked for it.
struct Answer {
    Axes size;
    float baseline;
};

// The sheet in here is overwritten whenever the parent is arranged, for whatever question that
// was. A remembered answer doesn't bring the children's sheets back, which is why placing goes
// through arrange again and not through ask.
struct Node {
    Element* element = nullptr;
    Node* first = nullptr;  // children lie side by side
    Node* last = nullptr;

    // What was asked before: a parent asks the same again while it settles its own size.
    std::array<std::pair<Question, Answer>, 4> asked;
    // Runs from 0 to 7 and then back to 4, so that its remainder by 4 picks the oldest slot while
    // the count still tells that all four are in use.
    uint8_t asked_count = 0;
    Part part = Part::flow;

    // The parent's working sheet for this child, without margins.
    Align align = Align::stretch;
    // A frozen child has its final size and takes no more part in the sharing. With has_basis the
    // base comes from the style's basis, not from the size or the content.
    bool frozen = false, has_basis = false;
    bool high_by_content = false;  // so its children's heights can't be shares of it
    Axes margin, own, least, most;
    float room = 0;                          // for its width
    float base = 0, floor = 0, natural = 0;  // along the direction: before growing, least size, by content
    Axes size;
    float over = 0;  // what a limit added to its share of the room
    float baseline = 0;
};

class Flow {
public:
    explicit Flow(Element& root) {
        // Nodes point at one another, so the vector must not move them: the full count is reserved
        // first, and the loop can append without growing it.
        nodes_.reserve(count(root));
        nodes_.emplace_back().element = &root;
        for (size_t i = 0; i < nodes_.size(); ++i) {  // level by level, so that siblings are neighbours
            nodes_[i].first = nodes_.data() + nodes_.size();
            for (Element& child : nodes_[i].element->children) {
                nodes_.emplace_back().element = &child;
                nodes_.back().part = part_of(child);
            }
            nodes_[i].last = nodes_.data() + nodes_.size();
        }
    }

    void place(Box box) { place(nodes_[0], box); }

    // The root's size when it stands alone.
    Point own_size(Point around, float room) {
        // The root has no parent to prepare it, so its style is settled here. The limits are
        // applied again at the end because ask knows nothing of them: content 30 high under a
        // minimum of 50 is answered with 30 and comes out as 50. Margins are taken off the room
        // but aren't part of the result.
        Node& root = nodes_[0];
        settle(root, {around.x, around.y});
        root.high_by_content = !is_set(root.own[1]);
        Axes size = ask(root, {root.own, within(room - root.margin[0], 0, root.most[0])}).size;
        for (int i : {0, 1}) size[i] = within(size[i], root.least[i], root.most[i]);
        return {size[0], size[1]};
    }

private:
    static size_t count(const Element& element) {
        size_t n = 1;
        for (const Element& child : element.children) n += count(child);
        return n;
    }

    void place(Node& node, Box box) {
        // Set first, since arrange reads this box to place the children.
        node.element->box = box;
        if (node.first != node.last) arrange(node, {{box.width, box.height}, box.width}, true);
    }

    // Tries the cheapest way first: both sides fixed, asked before, then the element's own measure
    // function or a run through its children.
    Answer ask(Node& node, Question question) {
        const Axes& fixed = question.fixed;
        // With a fixed width the room has no say. Making the two equal lets questions that differ
        // only there share one answer.
        if (is_set(fixed[0])) question.room = fixed[0];
        if (is_set(fixed[0]) && is_set(fixed[1]) && question.baseline == 0) return {fixed, 0};
        for (size_t i = 0; i < std::min<size_t>(node.asked_count, node.asked.size()); ++i)
            if (node.asked[i].first == question) return node.asked[i].second;
        Answer answer =
            node.element->measure ? measure(*node.element, question) : arrange(node, question, false);
        node.asked[node.asked_count % node.asked.size()] = {question, answer};
        node.asked_count = node.asked_count == 7 ? 4 : node.asked_count + 1;
        return answer;
    }

    // A side that the question fixes is kept whatever the content says. The content is measured
    // all the same, as an open height follows from the width.
    static Answer measure(const Element& element, const Question& question) {
        const Style& style = element.style;
        Axes padding = both(style.padding), border = both(style.border), size = question.fixed;
        // A hair more than the room: sums of fractions must not wrap a text that was
        // given just its own width.
        Measured content = element.measure(std::max(question.room - padding[0] - border[0], 0.f) + 0.01f);
        if (!is_set(size[0])) size[0] = content.width + padding[0] + border[0];
        if (!is_set(size[1])) size[1] = content.height + padding[1] + border[1];
        return {size, style.border.top + style.padding.top + content.baseline};
    }

    // The flexbox algorithm for one container: settles the size of each child, line by line, and with
    // `placing` their boxes and all below them.
    Answer arrange(Node& node, const Question& question, bool placing) {
        const Style& style = node.element->style;
        // 0 for a row and 1 for a column, used as an index into Axes.
        const int main = style.direction == Direction::column, cross = 1 - main;
        const Axes gaps = {style.column_gap, style.row_gap};
        const Axes padding = both(style.padding), border = both(style.border);
        const Axes start = {style.border.left + style.padding.left, style.border.top + style.padding.top};
        Axes inner;
        // An open side stays unset. Padding and border larger than the box leave 0, not less.
        for (int i : {0, 1}) inner[i] = within(question.fixed[i] - padding[i] - border[i], 0, kUnset);
        const std::array<bool, 2> open = {scrolls(*node.element, 0), scrolls(*node.element, 1)};
        const float inside = std::max(question.room - padding[0] - border[0], 0.f);
        const float room = open[0] ? kOpen : is_set(inner[0]) ? inner[0] : inside;
        // A fixed width, or one that scrolls, makes no such question even if no room is left. The
        // flag goes on to find_floor, where given widths then count in full.
        const bool least_asked = !is_set(inner[0]) && room == 0;

        for (Node* child = node.first; child != node.last; ++child)
            if (child->part == Part::flow) prepare(*child, node, inner, room, least_asked);

        // Where lines break. An open height sets no limit, so a column wraps only when its height
        // is settled.
        const float limit = is_set(inner[main]) ? inner[main] : main == 0 ? room : kOpen;
        Axes content = {0, 0};
        float baseline = kUnset;
        for (Node* from = node.first; from != node.last;) {
            Node* to = style.wrap ? end_of_line(from, node.last, main, gaps[main], limit) : node.last;
            float natural = 0;
            int items = 0;
            for (Node* child = from; child != to; ++child) {
                if (child->part != Part::flow) continue;
                natural += child->natural + child->margin[main];
                ++items;
            }
            if (items == 0) break;  // only absolute ones are left
            const float between = gaps[main] * static_cast<float>(items - 1);
            // With the length open, the line takes what its children need, up to the limit: a text
            // of 270 in a room of 200 gives 200, and the text has to shrink.
            const float target = is_set(inner[main]) ? inner[main] : std::min(natural + between, limit);
            const float used =
                stretch_line(from, to, main, target - between, open[main], least_asked) + between;

            // Across the line.
            float line = 0, above = 0, below = 0;
            bool wants_baseline = question.baseline != 0 && from == node.first;  // that of the first child
            for (Node* child = from; child != to; ++child) {
                if (child->part != Part::flow) continue;
                // The size along the direction is final now, and the other side is asked for with
                // it: a text cut to a width of 100 tells here how high that makes it.
                Question ask_child{child->own, child->room};
                ask_child.fixed[main] = child->size[main];
                const bool on_baseline = main == 0 && child->align == Align::baseline;
                ask_child.baseline = on_baseline || std::exchange(wants_baseline, false);
                Answer answer = ask(*child, ask_child);
                child->size[cross] = within(answer.size[cross], child->least[cross], child->most[cross]);
                // Counted from the outer edge of the margin, like above and below.
                child->baseline = answer.baseline + child->element->style.margin.top;
                const float outer = child->size[cross] + child->margin[cross];
                line = std::max(line, outer);
                if (!on_baseline) continue;
                // The highest part above the baseline and the deepest below it may come from
                // different children: 30 over 10 beside 19 over 9 needs 30 + 10 = 40.
                above = std::max(above, child->baseline);
                below = std::max(below, outer - child->baseline);
            }
            line = std::max(line, above + below);
            // A single line fills a settled cross size, so that alignment refers to the container
            // and not to the largest child. Where that axis scrolls, larger content may still make
            // the line larger.
            if (!style.wrap && is_set(inner[cross]))
                line = open[cross] ? std::max(line, inner[cross]) : inner[cross];

            // Negative when the children stay too long for the line. Center and end then reach out
            // before the start, while between falls back to the plain gap.
            const float free = target - used;
            float along = start[main], step = gaps[main];
            if (style.justify == Justify::center) along += free / 2;
            if (style.justify == Justify::end) along += free;
            if (style.justify == Justify::between && items > 1) step += std::max(free, 0.f) / (items - 1);
            for (Node* child = from; child != to; ++child) {
                const Style& own = child->element->style;
                if (child->part != Part::flow) continue;
                const float rest = line - child->size[cross] - child->margin[cross];
                float across = start[cross] + content[cross];
                switch (child->align) {
                    case Align::stretch:
                        // Sizes that prepare stretched are set already. This is for the rest:
                        // containers with an open cross side, and those that wrap or scroll
                        // across.
                        if (!is_set(child->own[cross]))
                            child->size[cross] =
                                within(line - child->margin[cross], child->least[cross], child->most[cross]);
                        break;
                    case Align::start: break;
                    case Align::center: across += rest / 2; break;
                    case Align::end: across += rest; break;
                    case Align::baseline: across += main == 0 ? above - child->baseline : 0; break;
                }
                Axes at;
                at[main] = along, at[cross] = across;
                if (!is_set(baseline)) baseline = at[1] + child->baseline;
                if (placing) {
                    const Box& box = node.element->box;
                    place(*child, {box.x + at[0] + own.margin.left, box.y + at[1] + own.margin.top,
                                   child->size[0], child->size[1]});
                }
                along += child->size[main] + child->margin[main] + step;
            }
            // The longest line decides along the direction. Across it the lines add up, with gaps
            // between them and none after the last.
            content[main] = std::max(content[main], used);
            content[cross] += line + (to == node.last ? 0 : gaps[cross]);
            from = to;
        }

        if (placing)
            for (Node* child = node.first; child != node.last; ++child)
                if (child->part == Part::absolute) place_absolute(*child, *node.element);

        Answer answer{question.fixed, baseline};
        for (int i : {0, 1})
            if (!is_set(answer.size[i])) answer.size[i] = content[i] + padding[i] + border[i];
        // A box that scrolls sideways is no wider than its room, however long its content.
        if (open[0] && !is_set(question.fixed[0])) answer.size[0] = std::min(answer.size[0], question.room);
        if (!is_set(baseline)) answer.baseline = answer.size[1];  // an empty box stands on the line
        return answer;
    }

    // Fills in the child's sheet: what its style settles, and its size along the direction before it flexes.
    void prepare(Node& child, const Node& container, const Axes& inner, float room, bool least_asked) {
        const Style &style = child.element->style, &parent = container.element->style;
        // A share of a height that itself follows from the content would go in a circle, so it
        // counts as unset.
        const Axes shared = {inner[0], container.high_by_content ? kUnset : inner[1]};
        const int main = parent.direction == Direction::column, cross = 1 - main;
        child.align = style.aligns_itself ? style.align_self : parent.align;
        settle(child, shared);
        // Stretched before the content is asked, so that a text in a column is measured with the
        // width it will really get. The order in max(0, least) matters: it gives 0 for an unset
        // least, where the reverse would give NaN.
        if (child.align == Align::stretch && !parent.wrap && !is_set(child.own[cross]) &&
            !scrolls(*container.element, cross))
            child.own[cross] = within(inner[cross] - child.margin[cross], std::max(0.f, child.least[cross]),
                                      child.most[cross]);
        child.room = within(room - child.margin[0], 0, child.most[0]);

        // In a column of settled height the child's height comes from sharing that, so its own
        // children may take shares of it. In a row, an open height is left to the content.
        child.high_by_content = !is_set(child.own[1]) && (main == 0 || !is_set(shared[1]));

        // What the child takes when nothing presses it: its full width in a row, or its height at
        // the given room in a column.
        Question by_content{child.own, main == 0 ? kOpen : child.room};
        by_content.fixed[main] = kUnset;
        child.base = style.basis.of(shared[main]);
        child.has_basis = is_set(child.base);
        child.natural = child.own[main];
        // Asking can run through the whole subtree. With a basis and a settled length the answer
        // isn't needed, and natural falls back to the base below.
        if (!is_set(child.natural) && !(child.has_basis && is_set(inner[main])))
            child.natural = ask(child, by_content).size[main];
        if (!child.has_basis) child.base = child.natural;

        // Unset means not looked for yet. A basis needs the floor at once, to limit natural;
        // otherwise find_floor waits until the child is to shrink.
        child.floor = is_set(child.least[main]) ? child.least[main] : style.clip ? 0 : kUnset;
        if (child.has_basis) find_floor(child, main, least_asked);
        child.natural =
            within(is_set(child.natural) ? child.natural : child.base, child.floor, child.most[main]);
    }

    static void settle(Node& child, const Axes& parent) {
        const Style& style = child.element->style;
        child.margin = both(style.margin);
        child.least = {style.min_width.of(parent[0]), style.min_height.of(parent[1])};
        child.most = {style.max_width.of(parent[0]), style.max_height.of(parent[1])};
        child.own = {style.width.of(parent[0]), style.height.of(parent[1])};
        // The limits must be in here already, since ask takes fixed sides as they are.
        for (int i : {0, 1}) child.own[i] = within(child.own[i], child.least[i], child.most[i]);
    }

    // A child doesn't shrink below its content unless it clips or says so. Asked for only where it counts.
    void find_floor(Node& child, int main, bool least_asked) {
        if (is_set(child.floor)) return;
        // When the parent looks for its least width, a child of given width counts with all of it
        // and not with what its content could do with.
        if (least_asked && main == 0 && is_set(child.own[0])) {
            child.floor = child.own[0];
            return;
        }
        Question least{child.own, main == 0 ? 0 : child.room};
        least.fixed[main] = kUnset;
        child.floor = within(ask(child, least).size[main], 0, child.most[main]);
        // Content doesn't lift the floor above a given size: a width of 100 around a word of 160
        // gives 100. An unset size compares false and leaves the floor to the content.
        if (child.floor > child.own[main]) child.floor = child.own[main];
    }

    static Node* end_of_line(Node* from, Node* last, int main, float gap, float limit) {
        // One gap short, as the first child adds a gap too.
        float used = -gap;
        bool any = false;
        for (Node* child = from; child != last; ++child) {
            if (child->part != Part::flow) continue;
            used += gap + child->natural + child->margin[main];
            // The first child stays even if it is too long, or the line would be empty and arrange
            // would not get on. With a gap of 10 and a limit of 200, children of 90, 90 and 150
            // add up to 90, 190 and 350, so the third starts the next line. The small allowance is
            // for rounding.
            if (any && used > limit + 0.01f) return child;
            any = true;
        }
        return last;
    }

    // Shares out what is free, or missing, along one line. Returns the length that its children then take.
    float stretch_line(Node* from, Node* to, int main, float target, bool open, bool least_asked) {
        float wanted = 0;
        for (Node* child = from; child != to; ++child) {
            if (child->part != Part::flow) continue;
            child->size[main] = within(child->base, child->floor, child->most[main]);
            wanted += child->size[main] + child->margin[main];
        }
        const bool growing = wanted < target;
        // The sizes set above stand if they fit. Where the axis scrolls, a line that is too long
        // is left so.
        if (std::abs(wanted - target) < 0.001f || (open && !growing)) return wanted;

        auto factor = [&](const Node& child) {
            const Style& style = child.element->style;
            // Shrinking weighs the factor by the size: with equal factors, 100 and 200 that are
            // 150 too long lose 50 and 100.
            return growing ? style.grow : style.shrink * child.base;
        };
        for (Node* child = from; child != to; ++child) {
            if (child->part != Part::flow) continue;
            // Out from the start are children without a factor and those whose limit already works
            // against the direction: one cut by its maximum can't grow, and one raised by its
            // minimum can't shrink.
            child->frozen = factor(*child) == 0 ||
                            (growing ? child->base > child->size[main] : child->base < child->size[main]);
            if (!child->frozen && !growing) find_floor(*child, main, least_asked);
        }
        // Each round gives every child its share. Those that met a limit keep it, and the rest share again.
        for (;;) {
            // Counted anew in each round from the bases, as the sizes of children not yet frozen
            // were only tries.
            float free = target, factors = 0, grows = 0, excess = 0;
            for (Node* child = from; child != to; ++child) {
                if (child->part != Part::flow) continue;
                free -= child->margin[main] + (child->frozen ? child->size[main] : child->base);
                if (child->frozen) continue;
                factors += factor(*child);
                grows += growing ? child->element->style.grow : child->element->style.shrink;
            }
            if (factors == 0) break;
            free *= std::min(grows, 1.f);  // factors below 1 in all leave a part of the room free
            for (Node* child = from; child != to; ++child) {
                if (child->part != Part::flow || child->frozen) continue;
                const float share = child->base + free * factor(*child) / factors;
                child->size[main] = within(share, std::max(0.f, child->floor), child->most[main]);
                child->over = child->size[main] - share;
                excess += child->over;
            }
            for (Node* child = from; child != to; ++child) {
                if (child->part != Part::flow || child->frozen) continue;
                // Only the side that outweighs is frozen, since the next shares may bring the
                // others off their limits. Take 150 and 150 in 200, the first with a minimum of
                // 140: both get 100, the first is raised by 40 and frozen, and the second then
                // gets 60. Some child freezes in each round, so the loop ends; an excess of NaN
                // freezes the rest at once.
                child->frozen =
                    !(std::abs(excess) >= 0.001f) || (excess > 0 ? child->over > 0 : child->over < 0);
            }
        }
        float used = 0;
        for (Node* child = from; child != to; ++child)
            if (child->part == Part::flow) used += child->size[main] + child->margin[main];
        return used;
    }

    void place_absolute(Node& child, const Element& parent) {
        const Style &style = child.element->style, &around = parent.style;
        const Axes border = both(around.border);
        // Edges and shares refer to the box within the border, padding included.
        const Axes area = {parent.box.width - border[0], parent.box.height - border[1]};
        const Axes near = {style.left.of(area[0]), style.top.of(area[1])};
        const Axes far = {style.right.of(area[0]), style.bottom.of(area[1])};
        settle(child, area);
        // With either edge unset the difference is unset too, and the side stays open for the
        // content. Edges of 10 and 30 in a width of 200 give 160.
        for (int i : {0, 1})
            if (!is_set(child.own[i]))  // between two given edges
                child.own[i] = within(area[i] - near[i] - far[i] - child.margin[i],
                                      std::max(0.f, child.least[i]), child.most[i]);
        child.high_by_content = !is_set(child.own[1]);
        float room = area[0] - child.margin[0];
        for (float edge : {near[0], far[0]}) room -= is_set(edge) ? edge : 0;
        Axes size = ask(child, {child.own, within(room, 0, child.most[0])}).size;
        const Axes first = {around.padding.left, around.padding.top};
        Axes at;
        // The near edge wins over the far one, and with neither the child goes to the corner
        // within the padding. A far edge of 5 in an area of 196 puts a child of 20 at 171.
        for (int i : {0, 1}) {
            size[i] = within(size[i], child.least[i], child.most[i]);
            at[i] = is_set(near[i])  ? near[i]
                    : is_set(far[i]) ? area[i] - far[i] - size[i] - child.margin[i]
                                     : first[i];
        }
        place(child, {parent.box.x + around.border.left + at[0] + style.margin.left,
                      parent.box.y + around.border.top + at[1] + style.margin.top, size[0], size[1]});
    }

    std::vector<Node> nodes_;
};

}  // namespace

void lay_out(Element& root, float width, float height) { lay_out(root, Box{0, 0, width, height}); }

// A new Flow for each call, so no remembered answer outlives the style or content it came from.
void lay_out(Element& root, Box place) { Flow(root).place(place); }

Point own_size(Element& element, Point around, float room) { return Flow(element).own_size(around, room); }

}  // namespace zelk::ui
