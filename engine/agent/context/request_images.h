#pragma once
#include <string>
#include <vector>

#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Makes the images in the request ones that this model takes: those that can't go, or are too many or too big
// together, give way to a note that says what the model can do instead. The session keeps them.
Result<void> settle_images(const RunningTurn& turn, TurnModel& model, Draft& draft);

// Takes the oldest images out of a request that is so many bytes too long. False: it has none left.
bool withhold_oldest_images(const RunningTurn& turn, Draft& draft, uint64_t excess);

// A refusal may be meant for images that the provider sees for the first time. Takes them out of the request,
// once, and tells the user.
bool has_new_images(const RunningTurn& turn, Draft& draft);
void withhold_new_images(const RunningTurn& turn, Draft& draft);
// The provider answered: what the request carried is welcome, what was taken out stays out.
void remember_answered_images(const RunningTurn& turn, Draft& draft);

// "[Image #1 (image/png) is saved at "/tmp/a.png".]" for each image that has a file, a line each.
std::string saved_image_lines(const std::vector<ImageAttachment>& images, const AgentSession& session);

}  // namespace zelk::agent
