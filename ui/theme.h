#pragma once
#include "ui/colour.h"

namespace zelk::ui {

// The colours of every window, by role. The application hands them to the toolkit (`Application::set_theme`).
struct Theme {
    bool dark = true;
    Colour bg, panel;
    Colour tint_faint, tint_soft, tint_strong;  // white or black over anything, for fills and lines
    Colour surface_low, surface, surface_alt, surface_raised, surface_high;
    Colour text, text_soft, text_secondary, text_muted, text_faint;
    Colour accent_soft, accent, accent_strong, on_accent;
    Colour red;
    Colour green() const { return rgb(dark ? 0x6fcf97 : 0x1f7a45); }  // what went well, what was added
    bool operator==(const Theme&) const = default;
};

}  // namespace zelk::ui
