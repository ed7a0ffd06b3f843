/*
 * Feeds fuzzer input to the parsers of files that a project or a mod brings, and aborts where a
 * parsed result breaks a rule. The first byte modulo 8 picks the parser, and the rest is the
 * file's text. For hook output and settings the byte divided by 8 also picks an enum value: 12
 * gives case 4 and layer 1.
 */
#include <cstdint>
#include <cstdlib>

#include "engine/config/layers.h"
#include "engine/config/mods/manifest.h"
#include "engine/config/mods/source_record.h"
#include "engine/config/themes/theme_file.h"
#include "engine/extensions/hooks/answer.h"
#include "engine/extensions/hooks/hook_file.h"
#include "engine/extensions/mcp/config/config_files.h"
#include "engine/extensions/skills/skill_header.h"

using namespace zelk;
using namespace zelk::extensions;

// What a project or a mod brings along. The first byte chooses which file this is.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string text(reinterpret_cast<const char*>(data) + 1, size - 1);
    switch (data[0] % 8) {
        case 0:
            // A hook that was accepted must have a program to run, and its command must fit on one
            // line.
            for (const HookDefinition& hook : parse_hook_file(text, HookSource::workspace, "/w").hooks)
                if (hook.command.argv.empty() || command_text(hook.command).contains('\n')) std::abort();
            break;
        case 1: read_hook_output(static_cast<HookEvent>(data[0] / 8 % 4), 0, text, "", false); break;
        case 2:
            if (auto header = read_skill_header(text, "skill"); header && !is_skill_name(header->name))
                std::abort();
            break;
        case 3: {
            mcp::ServerSet set = mcp::read_project_servers(text, {.enable_all = true});
            // Names whose first byte is odd get a value that names a variable again, "A" (65)
            // among them, so expansion that went over its own result would not end. The others are
            // unset.
            mcp::expand_variables(set, [](const char* name) { return name[0] % 2 ? "a${A}" : nullptr; });
            break;
        }
        case 4: {
            auto document = json::Document::parse(text);
            config::LoadedSettings loaded;
            if (document)
                (void)config::apply_layer(document->root(), static_cast<config::Layer>(data[0] / 8 % 3),
                                          loaded);
            break;
        }
        case 5: config::themes::read_theme(text, "theme"); break;
        case 6: (void)config::mods::parse_manifest(text); break;
        default:
            // A record that could be read must still be readable after it is written out; whether
            // both are equal isn't checked.
            if (auto record = config::mods::parse_source_record(text))
                if (!config::mods::parse_source_record(source_record_text(*record))) std::abort();
    }
    return 0;
}
