#include "engine/providers/gateway/gateway.h"

namespace zelk::providers {

std::shared_ptr<Provider> select_gateway() { return nullptr; }

}  // namespace zelk::providers
