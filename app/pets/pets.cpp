/*
 * Holds the rules for the pets' config and turns it into JSON and back. read_pets accepts any text
 * and fills gaps with defaults, and write_pets produces what it reads. The other functions change
 * a config in memory only, so the caller has to store and apply it. They keep the number of pets
 * within kMostPets, and hiding or removing the last pet that is out also switches pets off.
 */
#include "app/pets/pets.h"

#include <algorithm>
#include <cmath>

#include "app/characters/looks.h"
#include "app/pets/speech.h"
#include "base/contains.h"
#include "base/crypto/random.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/hex.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

// These words are what is stored, and their position is the enum's value. A changed word would
// make stored pets fall back to the default.
constexpr std::string_view kSizes[] = {"small", "medium", "large"};
constexpr std::string_view kTones[] = {"cheerful", "calm", "cheeky", "brief"};

// "calm" is found at index 1 and becomes the tone with value 1; an unknown or missing word gives
// `otherwise`.
template <typename Value, size_t N>
Value read_word(const std::string_view (&words)[N], json::Value text, Value otherwise) {
    const auto found = std::ranges::find(words, text.text());
    return found == std::end(words) ? otherwise : static_cast<Value>(found - std::begin(words));
}

bool is_pet_id(std::string_view id) { return is_any_hex(id, 16, 16); }

std::optional<PetSpot> read_spot(json::Value spot) {
    // Checked after narrowing, because 1e300 is finite as a double but not as a float.
    const auto x = spot[size_t(0)].number(), y = spot[size_t(1)].number();
    if (!x || !y || !std::isfinite(static_cast<float>(*x)) || !std::isfinite(static_cast<float>(*y)))
        return {};
    return PetSpot{static_cast<float>(*x), static_cast<float>(*y)};
}

std::optional<PetRecord> read_pet(json::Value value) {
    const std::string_view look = value["look"].text();
    // Only a bad id or a look of this kind drops the whole pet; other unusable fields get
    // defaults.
    if (!is_pet_id(value["id"].text()) || look.starts_with("own:")) return {};
    PetRecord pet{.id = std::string(value["id"].text()),
                  .size = read_word(kSizes, value["size"], PetSize::medium),
                  .tone = read_word(kTones, value["tone"], PetTone::cheerful),
                  .line = one_line_text(value["line"].text(), kLongestPetLine),
                  .out = value["out"].boolean().value_or(false),
                  .spot = read_spot(value["spot"])};
    if (value["name"].string()) pet.name = one_line_text(value["name"].text(), kLongestPetName);
    if (parse_look(look)) pet.look = look;
    return pet;
}

void keep_three(PetsConfig& config) {
    size_t out = 0;
    // `out` is counted up only for pets that are out, so the first kMostOut in list order stay and
    // later ones are hidden.
    for (PetRecord& pet : config.pets) pet.out = pet.out && out++ < kMostOut;
}

bool any_out(const PetsConfig& config) { return std::ranges::any_of(config.pets, &PetRecord::out); }

}  // namespace

PetRecord* PetsConfig::find(std::string_view id) {
    const auto pet = std::ranges::find(pets, id, &PetRecord::id);
    return pet == pets.end() ? nullptr : &*pet;
}
const PetRecord* PetsConfig::find(std::string_view id) const {
    return const_cast<PetsConfig*>(this)->find(id);
}

PetsConfig read_pets(std::string_view json) {
    // Empty or broken text ends up as a config with the defaults: switched off, on top, with
    // steps.
    const auto document = json::Document::parse(std::string(json.empty() ? "{}" : json));
    const json::Value stored = document ? document->root() : json::Value();
    PetsConfig config{.pets = {},
                      .on = stored["on"].boolean().value_or(false),
                      .top = stored["top"].boolean().value_or(true),
                      .steps = stored["steps"].boolean().value_or(true)};
    // Of pets with the same id the first one wins, and those beyond kMostPets are dropped.
    for (json::Value each : stored["pets"].items())
        if (auto pet = read_pet(each); pet && !config.find(pet->id) && config.pets.size() < kMostPets)
            config.pets.push_back(*std::move(pet));
    keep_three(config);
    // Without this mark, missing role looks are added while there is room. write_pets sets the
    // mark, so a pet that was removed doesn't come back on the next read.
    if (stored["all"].boolean() != true)
        for (const NamedLook& role : named_looks().first(kRoleLooks))
            if (!contains(config.pets, role.look, &PetRecord::look) && config.pets.size() < kMostPets)
                config.pets.push_back(new_pet(role.look));
    return config;
}

std::string write_pets(const PetsConfig& config) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("all", true).member("on", config.on).member("top", config.top);
    out.member("steps", config.steps).key("pets").begin_array();
    for (const PetRecord& pet : config.pets) {
        out.begin_object().member("id", pet.id).member("name", pet.name).member("look", pet.look);
        out.member("size", kSizes[size_t(pet.size)]).member("tone", kTones[size_t(pet.tone)]);
        out.member("line", pet.line).member("out", pet.out).key("spot");
        if (pet.spot)
            out.begin_array().value(double(pet.spot->x)).value(double(pet.spot->y)).end_array();
        else
            out.null();
        out.end_object();
    }
    out.end_array().end_object();
    return text;
}

PetRecord new_pet(std::string_view look) {
    constexpr size_t kIdBytes = 8;
    // Eight random bytes make 16 hex digits, the length is_pet_id demands; another size here would
    // lose the pet on reading.
    PetRecord pet{.id = random_hex(kIdBytes), .look = std::string(look)};
    for (const NamedLook& role : named_looks().first(kRoleLooks))
        if (role.look == look) pet.name = role.label.english;
    return pet;
}

// Gives an empty view for a look that isn't named, which dress takes as "leave the name alone".
std::string_view usual_pet_name(std::string_view look) {
    const auto named = std::ranges::find(named_looks(), look, &NamedLook::look);
    return named == named_looks().end() ? std::string_view() : named->label.english;
}

void show_pet(PetsConfig& config, std::string_view id, bool shown) {
    PetRecord* pet = config.find(id);
    if (!shown) {
        if (pet) pet->out = false;
        config.on = config.on && any_out(config);
        return;
    }
    // The pet itself isn't counted, so showing one that is already out is never refused for lack
    // of room.
    const auto others = std::ranges::count_if(
        config.pets, [&](const PetRecord& other) { return other.out && other.id != id; });
    // Refuses only while pets are on. When they are off, old flags may add up to too many, and
    // keep_three cuts them below.
    if (config.on && static_cast<size_t>(others) >= kMostOut) return;
    if (pet) pet->out = true;
    config.on = true;
    keep_three(config);
}

void switch_pets(PetsConfig& config) {
    config.on = !config.on;
    if (!config.on) return;
    // Makes sure that front() exists in the next line, so that switching on brings at least one
    // pet out.
    if (config.pets.empty()) config.pets.push_back(new_pet("zelk"));
    if (!any_out(config)) config.pets.front().out = true;
}

void remove_pet(PetsConfig& config, std::string_view id) {
    std::erase_if(config.pets, [&](const PetRecord& pet) { return pet.id == id; });
    config.on = config.on && any_out(config);
}

void save_pet(PetsConfig& config, PetRecord edited) {
    edited.name = one_line_text(edited.name, kLongestPetName);
    if (edited.name.empty()) edited.name = translate("Pet");
    edited.line = one_line_text(edited.line, kLongestPetLine);
    if (PetRecord* pet = config.find(edited.id)) {
        // The pet may have been moved or hidden while the form was open, so these two come from
        // the stored record, not from the edited copy.
        edited.out = pet->out;
        edited.spot = pet->spot;
        *pet = std::move(edited);
    } else if (config.pets.size() < kMostPets) {
        // Added as a copy, because the id is still needed below. With pets switched off, the new
        // one stays hidden.
        config.pets.push_back(edited);
        if (config.on) show_pet(config, edited.id, true);
    }
}

void swap_pets(PetsConfig& config, std::string_view shown, std::string_view chosen) {
    PetRecord *before = config.find(shown), *after = config.find(chosen);
    // Swapping a pet with itself would end with its flag set by the second assignment, so it is
    // left alone.
    if (!before || !after || before == after) return;
    before->out = false;
    after->out = true;
    // The chosen pet appears where the other one stood.
    after->spot = before->spot;
}

}  // namespace zelk::app
