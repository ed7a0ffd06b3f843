/*
 * Reads OBJ text line by line into a mesh whose vertices are pairs of a place and a normal. Both
 * gather in lists of their own, and a face looks its corners up there, so it can name only what
 * stood above it. PairMap gives equal pairs the same vertex number, which lets faces share
 * vertices. Colours come from material files and hold for the faces after the line that picks
 * them. A place, normal or face that can't be read ends the reading with its line number; unknown
 * words are passed over.
 */
#include "app/studio/models/obj.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>

#include "app/studio/models/model_text.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

using MaterialColours = std::map<std::string, uint32_t, std::less<>>;

// From a pair of numbers to one, for millions of them.
class PairMap {
public:
    // The number of slots has to be a power of two, as find() masks with size - 1; doubling keeps
    // it so.
    PairMap() : slots_(1024) {}
    // The pair's number, which is `fresh` where it had none.
    uint32_t get(uint32_t a, uint32_t b, uint32_t fresh) {
        // Growing comes before the search, as it would leave the found slot dangling. With 1024
        // slots, the call after the 513th pair doubles them, so a search soon meets a free slot.
        if (used_ > slots_.size() / 2) grow();
        Slot& slot = find(slots_, a, b);
        // A number of kNone marks a free slot, so `fresh` must never be that value.
        if (slot.number == kNone) slot = {a, b, fresh}, used_++;
        return slot.number;
    }

private:
    static constexpr uint32_t kNone = UINT32_MAX;
    struct Slot {
        uint32_t a = 0, b = 0, number = kNone;
    };
    // Gives the pair's slot, or the free one where it belongs: from the hashed place on, slot by
    // slot and round the end. Without a free slot it would not return for an unknown pair.
    static Slot& find(std::vector<Slot>& slots, uint32_t a, uint32_t b) {
        uint64_t sum = (uint64_t{a} << 32 | b) * 0x9e3779b97f4a7c15;
        sum = (sum ^ sum >> 32) * 0xd6e8feb86659fd93;
        for (size_t at = (sum ^ sum >> 32) & (slots.size() - 1);; at = (at + 1) & (slots.size() - 1))
            if (slots[at].number == kNone || (slots[at].a == a && slots[at].b == b)) return slots[at];
    }
    void grow() {
        std::vector<Slot> larger(slots_.size() * 2);
        for (const Slot& slot : slots_)
            if (slot.number != kNone) find(larger, slot.a, slot.b) = slot;
        slots_ = std::move(larger);
    }
    std::vector<Slot> slots_;
    size_t used_ = 0;
};

std::optional<Vec3> read_three(std::string_view& line) {
    const auto x = read_model_number(take_piece(line));
    const auto y = read_model_number(take_piece(line));
    const auto z = read_model_number(take_piece(line));
    return x && y && z ? std::optional(Vec3{*x, *y, *z}) : std::nullopt;
}

// One blank between the pieces, however many the file has, so that names in `newmtl` and `usemtl`
// match in spite of their spacing.
std::string rest_of_name(std::string_view line) {
    std::string name;
    for (std::string_view piece = take_piece(line); !piece.empty(); piece = take_piece(line))
        name.append(name.empty() ? "" : " ").append(piece);
    return to_valid_utf8(name);
}

void read_colours(std::string_view text, MaterialColours& colours) {
    std::string material;
    while (auto line = take_line(text)) {
        std::string_view rest = *line;
        const std::string_view word = take_piece(rest);
        if (word == "newmtl") material = rest_of_name(rest);
        if (word != "Kd") continue;
        const auto colour = read_three(rest);
        // Unlike in the model itself, a colour that can't be read is no fault: its material stays
        // without one.
        if (!colour) continue;
        auto part = [](float share) {
            // NaN would pass through clamp, and turning it into an integer is undefined.
            return static_cast<uint32_t>(std::isnan(share) ? 0
                                                           : std::round(std::clamp(share, 0.0f, 1.0f) * 255));
        };
        // 1, 0.5 and 0 become 255, 128 and 0, packed as 0xff8000.
        colours[material] = part(colour->x) << 16 | part(colour->y) << 8 | part(colour->z);
    }
}

// Counted from 1, or with a minus back from the last one; nothing where it names none of them.
std::optional<uint32_t> reference(std::string_view text, size_t count) {
    // The plus stays before a minus, or "+-1" would count as -1.
    if (text.starts_with('+')) text.remove_prefix(text.starts_with("+-") ? 0 : 1);
    const auto number = read_number<int64_t>(text);
    if (!number || *number == 0) return {};
    const auto known = static_cast<int64_t>(count);
    // With 5 known, "2" gives 1, "-1" gives 4, and both "6" and "-6" give nothing.
    const int64_t at = *number > 0 ? *number - 1 : *number < -known ? -1 : known + *number;
    return at >= 0 && at < known ? std::optional(static_cast<uint32_t>(at)) : std::nullopt;
}

class ObjReader {
public:
    explicit ObjReader(ModelFiles& files) : files_(files) {}

    // Good for one call: the mesh is moved out at the end.
    Result<Mesh> run(std::string_view text) {
        for (size_t number = 1;; number++) {
            auto line = take_line(text);
            if (!line) return std::move(mesh_);
            std::string_view rest = *line;
            const std::string_view word = take_piece(rest);
            bool good = true;
            if (word == "v" || word == "vn") {
                const auto read = read_three(rest);
                good = read.has_value();
                if (good) word == "v" ? places_.push_back(*read) : normals_.push_back(read->unit());
            } else if (word == "f") {
                good = face(rest);
                // face() also answers true when it stops at the limit, so this check has to follow
                // it.
                if (mesh_.triangles.size() > kMostTriangles) return too_many_triangles();
            } else if (word == "mtllib") {
                // The same file may be named again and again.
                if (const auto file = files_.read(trim(rest));
                    file && (colours_read_ += file->size()) <= kMostModelBytes)
                    read_colours(*file, colours_);
            } else if (word == "usemtl") {
                const auto known = colours_.find(rest_of_name(rest));
                // Also plain is a material that was named but had no readable colour, as only `Kd`
                // puts it into the map.
                colour_ = known == colours_.end() ? kPlainFace : known->second;
            }
            if (!good)
                return model_fault(
                    translate("Line {line} can't be read", {{"line", std::to_string(number)}}));
        }
    }

private:
    static constexpr uint32_t kNoNormal = UINT32_MAX;

    // Makes a fan around the first corner: a, b, c, d become (a, b, c) and (a, c, d). Fewer than
    // three corners give no triangle and no fault.
    bool face(std::string_view line) {
        uint32_t first = 0, last = 0;
        size_t count = 0;
        for (std::string_view corner = take_piece(line); !corner.empty();
             corner = take_piece(line), count++) {
            const auto vertex = this->vertex(corner);
            if (!vertex) return false;
            if (count == 0) first = *vertex;
            if (count >= 2) {
                mesh_.triangles.push_back({first, last, *vertex});
                // One colour for each triangle, in the same order.
                mesh_.face_colors.push_back(colour_);
                if (mesh_.triangles.size() > kMostTriangles)
                    return true;  // the rest may be as long as the file
            }
            last = *vertex;
        }
        return true;
    }

    // Takes "7", "7/2", "7//3" and "7/2/3": the first number is the place, the third the normal,
    // and the second isn't used. A wrong place fails the face, while a wrong normal only counts as
    // none.
    std::optional<uint32_t> vertex(std::string_view corner) {
        const size_t slash = corner.find('/');
        const auto place = reference(corner.substr(0, slash), places_.size());
        if (!place) return {};
        uint32_t normal = kNoNormal;
        if (const size_t second = slash == corner.npos ? slash : corner.find('/', slash + 1);
            second != corner.npos) {
            const std::string_view last = corner.substr(second + 1);
            normal = reference(last.substr(0, last.find('/')), normals_.size()).value_or(kNoNormal);
        }
        // The number a new vertex would get. Known ones are all smaller, so getting it back means
        // the pair is new and has to be appended at once, to both lists.
        const auto fresh = static_cast<uint32_t>(mesh_.positions.size());
        const uint32_t vertex = vertices_.get(*place, normal, fresh);
        if (vertex == fresh) {
            mesh_.positions.push_back(places_[*place]);
            mesh_.normals.push_back(normal == kNoNormal ? Vec3() : normals_[normal]);
        }
        return vertex;
    }

    ModelFiles& files_;
    Mesh mesh_;
    std::vector<Vec3> places_, normals_;
    PairMap vertices_;
    MaterialColours colours_;
    uint32_t colour_ = kPlainFace;
    size_t colours_read_ = 0;
};

}  // namespace

Result<Mesh> read_obj(std::string_view bytes, ModelFiles& files) { return ObjReader(files).run(bytes); }

}  // namespace zelk::app
