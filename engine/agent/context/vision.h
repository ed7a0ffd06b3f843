#pragma once
#include <string>

#include "engine/agent/turn/running_turn.h"
#include "engine/tools/requests.h"

namespace zelk::agent {

// How images reach the turn's model: as they are, described by another model of its provider, or not at all.
enum class ImageRoute { native, described, none };
ImageRoute image_route(const RunningTurn& turn, const TurnModel& model);

// Puts a list in the place of the images of each message, by which the tool `vision` knows them.
void list_images(const RunningTurn& turn, Draft& draft);
// A model that sees them itself doesn't read what was described to another one.
void drop_descriptions(const RunningTurn& turn, Draft& draft);

// What the tool `vision` answers. Only the turn's own thread asks.
Result<tools::ToolOutput> describe_images(RunningTurn& turn, const tools::VisionRequest& request);

}  // namespace zelk::agent
