#include <cstdint>

#include "base/json/json.h"
#include "engine/tools/argument_repair.h"
#include "engine/tools/argument_types.h"
#include "engine/tools/workshop.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::tools;

// Arguments as a model sends them, for the tool that the first byte chooses. Those that were repaired fit,
// and so are left alone from then on.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    static const ToolSet tools = built_in_tools(make_workshop({}));
    const Tool& tool = (*tools)[data[0] % tools->size()];
    const std::string arguments(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (const auto repaired = repair_arguments(tool, arguments)) {
        const auto document = json::Document::parse(*repaired);
        require(document && document->root().is(json::Kind::object));
        require(!repair_arguments(tool, *repaired));
    }
    const std::string& schema = tool.definition.parameters;
    if (const auto typed = typed_arguments(schema, arguments)) require(!typed_arguments(schema, *typed));
    return 0;
}
