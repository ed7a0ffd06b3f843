/*
 * Finds the font file for a family, weight and slant, opens it with FreeType, gives it a HarfBuzz
 * shaper and remembers the answer. face_of looks among the carried files first and then asks
 * fontconfig, while fallback_for asks only fontconfig, family by family and then by the letter;
 * both ways end in add_face. One Library holds the caches, without a lock, and they point into its
 * list of faces, which only grows. add_font leaves faces already chosen as they are;
 * set_font_family makes a font choose again.
 */
#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_TRUETYPE_TABLES_H
#include <harfbuzz/hb-ft.h>
#include <harfbuzz/hb-ot.h>
#include <harfbuzz/hb.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "ui/text/face.h"
#include "ui/text/shaped.h"
#include "ui/text/text.h"

namespace zelk::ui {
namespace {

// Letters that a font lacks are looked for in these, in this order, and then anywhere.
constexpr std::array kFallbackFamilies = {"Noto Emoji",          "Noto Color Emoji",  "Twemoji Mozilla",
                                          "Noto Sans Symbols 2", "Noto Sans Symbols", "Symbola",
                                          "DejaVu Sans"};

// Weights are on OpenType's scale, where 400 is regular; fontconfig's own scale is converted on
// the way in and out.
struct Wanted {
    int weight;
    bool italic;
    bool operator==(const Wanted&) const = default;
};

// `content` is only a view, and FreeType reads from it whenever it loads a glyph: the bytes must
// stay as long as the faces, which is for the whole process.
struct CarriedFile {
    std::string family;
    Wanted drawn;
    std::string_view content;
};

struct Library {
    FT_Library freetype = nullptr;
    std::vector<CarriedFile> carried;
    // A Font is an index into both lists, so they must grow together. set_font_family changes only
    // `families`, and font_named still finds the font by its old name.
    std::vector<std::string> names{"", "sans-serif", "monospace", "serif"};  // as fonts are asked for
    std::vector<std::string> families = names;                               // as their files call them
    std::map<std::tuple<Font, int, bool>, const Face*> chosen;
    std::map<std::tuple<char32_t, int, bool>, const Face*> fallbacks;
    // Path, index, what is drawn anew.
    std::map<std::tuple<std::string, int, bool, bool>, const Face*> installed;
    // Held by pointer, so that a face keeps its address when the vector grows.
    std::vector<std::unique_ptr<Face>> faces;

    Library() { FT_Init_FreeType(&freetype); }
};
// Never destroyed: texts and windows may outlive any order of destruction.
Library& library() {
    static Library& made = *new Library;
    return made;
}

// Takes over `file` for good. `wanted` is what was asked for and `drawn` what the file has; the
// difference is left to the painters as slant and embolden.
const Face* add_face(FT_Face file, Wanted wanted, Wanted drawn) {
    auto face = std::make_unique<Face>();
    face->file = file;
    // Only fonts made of coloured bitmaps count; one with coloured outlines can be scaled and is
    // treated like any other.
    face->pictures = FT_HAS_COLOR(file) && !FT_IS_SCALABLE(file);
    face->mono = FT_IS_FIXED_WIDTH(file);
    face->slant = wanted.italic && !drawn.italic && !face->pictures;
    // Asked for 700, a file of 400 is emboldened, but one of 600 is bold enough.
    face->embolden = wanted.weight >= 600 && drawn.weight < 600 && !face->pictures;
    // A bitmap font has no glyphs to load until one of its fixed sizes is selected.
    if (face->pictures && file->num_fixed_sizes > 0) FT_Select_Size(file, 0);
    auto* head = static_cast<TT_Header*>(FT_Get_Sfnt_Table(file, FT_SFNT_HEAD));
    // Read from the table itself, as FreeType's own field means something only for scalable fonts.
    // The 1000 also keeps a zero from becoming a divisor.
    const auto units = static_cast<float>(head && head->Units_Per_EM ? head->Units_Per_EM : 1000);
    face->unit = 1 / units;
    if (auto* table = static_cast<TT_HoriHeader*>(FT_Get_Sfnt_Table(file, FT_SFNT_HHEA))) {
        face->ascent = static_cast<float>(table->Ascender) / units;
        // The table counts upwards, so the descender is negative: -512 of 2048 units becomes 0.25.
        face->descent = static_cast<float>(-table->Descender) / units;
    }
    // At least 0.08 and 0.04 of the size, also where the file says nothing: -50 of 1000 units
    // would be 0.05 and becomes 0.08.
    face->underline = std::max(static_cast<float>(-file->underline_position) / units, 0.08f);
    face->stroke = std::max(static_cast<float>(file->underline_thickness) / units, 0.04f);
    if (auto* table = static_cast<TT_OS2*>(FT_Get_Sfnt_Table(file, FT_SFNT_OS2));
        table && table->yStrikeoutPosition > 0)
        face->strike = static_cast<float>(table->yStrikeoutPosition) / units;
    // The shaper reads the tables by itself, so that no size of the file's has a say in it.
    hb_face_t* tables = hb_ft_face_create_referenced(file);
    hb_face_set_upem(tables, static_cast<unsigned>(units));
    face->shaper = hb_font_create(tables);
    hb_face_destroy(tables);
    // With the scale equal to the units of an em, positions come out in font units, and `unit`
    // times the size turns them into pixels: 1024 of 2048 at size 16 is 8.
    hb_font_set_scale(face->shaper, static_cast<int>(units), static_cast<int>(units));
    return library().faces.emplace_back(std::move(face)).get();
}

struct Installed {
    std::string path, family;
    int index = 0;
    Wanted drawn{};
};

// The installed font that fits best; `letter` narrows it to those that have it.
std::optional<Installed> find_installed(const char* family, Wanted wanted, char32_t letter) {
    std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)> pattern(FcPatternCreate(), FcPatternDestroy);
    if (family) FcPatternAddString(pattern.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(family));
    FcPatternAddInteger(pattern.get(), FC_WEIGHT, FcWeightFromOpenType(wanted.weight));
    FcPatternAddInteger(pattern.get(), FC_SLANT, wanted.italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    if (letter) {
        FcCharSet* letters = FcCharSetCreate();
        FcCharSetAddChar(letters, letter);
        FcPatternAddCharSet(pattern.get(), FC_CHARSET, letters);
        FcCharSetDestroy(letters);
    }
    // Both substitutions have to come before the match: fontconfig expects a completed pattern.
    FcConfigSubstitute(nullptr, pattern.get(), FcMatchPattern);
    FcDefaultSubstitute(pattern.get());
    FcResult result{};
    // This gives the nearest font, not an exact one: family, weight and even the letter may
    // differ, so callers check what matters to them.
    std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)> match(
        FcFontMatch(nullptr, pattern.get(), &result), FcPatternDestroy);
    if (!match) return std::nullopt;
    FcChar8 *path = nullptr, *name = nullptr;
    int index = 0, weight = FC_WEIGHT_REGULAR, slant = FC_SLANT_ROMAN;
    if (FcPatternGetString(match.get(), FC_FILE, 0, &path) != FcResultMatch) return std::nullopt;
    FcPatternGetString(match.get(), FC_FAMILY, 0, &name);
    FcPatternGetInteger(match.get(), FC_INDEX, 0, &index);
    FcPatternGetInteger(match.get(), FC_WEIGHT, 0, &weight);
    FcPatternGetInteger(match.get(), FC_SLANT, 0, &slant);
    return Installed{reinterpret_cast<char*>(path),
                     name ? reinterpret_cast<char*>(name) : "",
                     index,
                     {FcWeightToOpenType(weight), slant != FC_SLANT_ROMAN}};
}

// What is drawn anew is part of the key, so one file can serve as a regular and as an emboldened
// face. A file that fails to open stays in the map as null and isn't tried again.
const Face* open_installed(const Installed& found, Wanted wanted) {
    bool slant = wanted.italic && !found.drawn.italic,
         embolden = wanted.weight >= 600 && found.drawn.weight < 600;
    auto [place, is_new] =
        library().installed.try_emplace({found.path, found.index, slant, embolden}, nullptr);
    FT_Face opened = nullptr;
    if (is_new && FT_New_Face(library().freetype, found.path.c_str(), found.index, &opened) == 0)
        place->second = add_face(opened, wanted, found.drawn);
    return place->second;
}

const Face* find_carried(const std::string& family, Wanted wanted) {
    const CarriedFile* best = nullptr;
    // The wrong slant costs more than any usual difference in weight: for 700 italic, a 400 italic
    // (300) beats a 700 upright (1000). Of equals, the one added first wins.
    auto distance = [&](const CarriedFile& file) {
        return std::abs(file.drawn.weight - wanted.weight) + (file.drawn.italic != wanted.italic ? 1000 : 0);
    };
    for (const CarriedFile& file : library().carried)
        if (file.family == family && (!best || distance(file) < distance(*best))) best = &file;
    if (!best) return nullptr;
    FT_Face opened = nullptr;
    if (FT_New_Memory_Face(library().freetype, reinterpret_cast<const FT_Byte*>(best->content.data()),
                           static_cast<FT_Long>(best->content.size()), 0, &opened) != 0)
        return nullptr;
    return add_face(opened, wanted, best->drawn);
}

}  // namespace

const Face& face_of(Font font, Weight weight, Slant slant) {
    Library& all = library();
    if (font == kInherited || font >= all.families.size()) font = kSans;
    Wanted wanted{weight == Weight::inherited ? 400 : static_cast<int>(weight), slant == Slant::italic};
    // A null entry isn't final here: the next call searches again.
    const Face*& face = all.chosen[{font, wanted.weight, wanted.italic}];
    if (!face) face = find_carried(all.families[font], wanted);
    if (!face)
        if (auto found = find_installed(all.families[font].c_str(), wanted, 0))
            face = open_installed(*found, wanted);
    // It has no shaper, which is how Paragraph knows to skip the text.
    static const Face& none = *new Face;  // a machine without any font
    return face ? *face : none;
}

const Face* fallback_for(char32_t letter, Weight weight, Slant slant) {
    // Two weights and two slants make at most four entries for a letter.
    Wanted wanted{weight >= Weight::semibold ? 600 : 400, slant == Slant::italic};
    // The entry is made before the search, so a letter that no font has is remembered as null and
    // looked for only once.
    auto [place, is_new] = library().fallbacks.try_emplace({letter, wanted.weight, wanted.italic}, nullptr);
    if (!is_new) return place->second;
    auto fits = [&](const std::optional<Installed>& found) {
        const Face* face = found ? open_installed(*found, wanted) : nullptr;
        if (face && has_letter(*face, letter)) place->second = face;
        return place->second != nullptr;
    };
    // For a family that isn't installed fontconfig offers another one; comparing names keeps that
    // stranger from ending the list early.
    for (const char* family : kFallbackFamilies)
        if (auto found = find_installed(family, wanted, 0); found && found->family == family && fits(found))
            return place->second;
    fits(find_installed(nullptr, wanted, letter));
    return place->second;
}

bool has_letter(const Face& face, char32_t letter) {
    // Glyph 0 is the one drawn for missing letters.
    return face.file && FT_Get_Char_Index(face.file, letter) != 0;
}

Font font_named(std::string_view family) {
    Library& all = library();
    auto known = std::find(all.names.begin(), all.names.end(), family);
    if (known != all.names.end()) return static_cast<Font>(known - all.names.begin());
    // The 256th name still gets an index, 255; later new ones share kSans.
    if (all.names.size() > 255) return kSans;
    all.names.emplace_back(family);
    all.families.emplace_back(family);
    return static_cast<Font>(all.names.size() - 1);
}

void set_font_family(Font font, std::string_view family) {
    Library& all = library();
    if (font == kInherited || font >= all.families.size()) return;
    all.families[font] = family;
    // Only the choices go. The faces themselves stay, since texts still held elsewhere point to
    // them.
    std::erase_if(all.chosen, [font](const auto& entry) { return std::get<0>(entry.first) == font; });
    forget_shaped_texts();
}

// By the shaper: it reads no more of the file than is asked for, and most carried fonts wait long for a text.
std::string add_font(std::string_view content) {
    hb_blob_t* blob = hb_blob_create(content.data(), static_cast<unsigned>(content.size()),
                                     HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t* face = hb_face_create(blob, 0);
    hb_font_t* font = hb_font_create(face);
    std::array<char, 128> name{};
    // The typographic family comes first because it is shared by all weights, where the older name
    // may include one, as in "Example Semibold" for "Example".
    for (hb_ot_name_id_t id : {HB_OT_NAME_ID_TYPOGRAPHIC_FAMILY, HB_OT_NAME_ID_FONT_FAMILY}) {
        auto size = static_cast<unsigned>(name.size());
        if (hb_ot_name_get_utf8(face, id, HB_LANGUAGE_INVALID, &size, name.data()) > 0) break;
    }
    CarriedFile file{name.data(),
                     {static_cast<int>(hb_style_get_value(font, HB_STYLE_TAG_WEIGHT)),
                      hb_style_get_value(font, HB_STYLE_TAG_ITALIC) > 0},
                     content};
    hb_font_destroy(font);
    hb_face_destroy(face);
    hb_blob_destroy(blob);
    // A file without a readable name couldn't be asked for, so it isn't kept, and the caller gets
    // an empty name.
    if (!file.family.empty()) library().carried.push_back(file);
    return file.family;
}

}  // namespace zelk::ui
