#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The small figures that people keep on their desktop: who they are, and which of them stand there.
namespace zelk::app {

enum class PetSize : uint8_t { small, medium, large };
enum class PetTone : uint8_t { cheerful, calm, cheeky, brief };  // "Manner" in the window

struct PetSpot {  // on the desktop
    float x = 0, y = 0;
    bool operator==(const PetSpot&) const = default;
};
struct PetRecord {
    std::string id;  // 16 hexadecimal digits; never shown
    std::string name = "Zelk", look = "zelk";
    PetSize size = PetSize::medium;
    PetTone tone = PetTone::cheerful;
    std::string line;             // said when it is stroked; may be empty
    bool out = false;             // stands on the desktop while pets are on
    std::optional<PetSpot> spot;  // where it stood last: the middle of its feet
    bool operator==(const PetRecord&) const = default;
};

constexpr size_t kMostPets = 24, kMostOut = 3, kLongestPetName = 24, kLongestPetLine = 80;

struct PetsConfig {
    std::vector<PetRecord> pets;
    bool on = false;    // they are shown
    bool top = true;    // above other windows
    bool steps = true;  // they tell what the agent does
    bool operator==(const PetsConfig&) const = default;

    PetRecord* find(std::string_view id);
    const PetRecord* find(std::string_view id) const;
};

// The preference of that name. What can't be read has its usual value; a first start finds one for each role.
PetsConfig read_pets(std::string_view json);
std::string write_pets(const PetsConfig& config);

PetRecord new_pet(std::string_view look);
std::string_view usual_pet_name(std::string_view look);  // empty: none

void show_pet(PetsConfig& config, std::string_view id, bool shown);  // no fourth one
void switch_pets(PetsConfig& config);
void remove_pet(PetsConfig& config, std::string_view id);
void save_pet(PetsConfig& config, PetRecord edited);  // changed, or new
// One takes the other's place on the desktop.
void swap_pets(PetsConfig& config, std::string_view shown, std::string_view chosen);

}  // namespace zelk::app
