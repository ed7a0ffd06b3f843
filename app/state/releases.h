#pragma once
#include <string_view>
#include <utility>

namespace zelk::app {

// What came with each version: shown as it stands here. The newest first.
inline constexpr std::pair<std::string_view, std::string_view> kReleases[] = {
    {"0.1.24", "Characters stay in Crew."},
    {"0.1.23", "Task timing, project menus and faster conversation updates."},
    {"0.1.22", "Meta Muse, provider console shortcuts and clearer API setup."},
    {"0.1.21", "Wrapped messages, compact command output and more reliable task titles."},
    {"0.1.20", "Aligned window corners, transparent window controls and the original thinking icon."},
    {"0.1.19", "Standard run budget now has no step or input token limit."},
    {"0.1.16", "Characters are now opt-in under Alpha testing. New privacy, motion and Crew controls."},
    {"0.1.15", "Round glasses, upright naps and clearer sidebar labels."},
    {"0.1.14", "Circular context usage, an animated effort slider and an optional new task title."},
    {"0.1.13", "Softer companion lighting, friendlier expressions and project-specific ideas."},
    {"0.1.12", "Larger companions, calmer idle motion and new sleep and sneeze reactions."},
    {"0.1.11", "Rounded inputs, a smaller effort slider below the model list and a simpler welcome screen."},
    {"0.1.10", "A more compact composer, simpler menus, optional companions and run budgets."},
    {"0.1.9", "Interactive 3D companion, compact composer beta and model-specific effort controls."},
    {"0.1.8", "Shared Crew history, queued messages and local project recovery."},
    {"0.1.7",
     "Image previews and click-to-load video players in AI replies, plus clearer links and a softer desktop "
     "overlay."},
    {"0.1.6", "Smoother typing, a borderless composer, and compact sidebar rows with full titles on hover."},
    {"0.1.5",
     "Linux desktop control hides the system pointer briefly on X11. On Wayland, a blue marker replaces the "
     "duplicate arrow."},
    {"0.1.4", "Clearer desktop activity titles, a new action icon, and Firefox History support on Linux."},
    {"0.1.3", "Blue cursor aura, faster desktop hands, live Linux browser & snappier thoughts."},
    {"0.1.2", "Effort slider in the model menu, calmer crew updates & clean emoji rendering."},
    {"0.1.1", "Zero-popup Windows engine, multi-CLI session import & prompt caching controls."},
    {"0.1.0", "First native desktop release with Folios, Crew AI & local workspace tools."}};

}  // namespace zelk::app
