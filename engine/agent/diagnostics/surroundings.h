#pragma once
#include <string>
#include <vector>

#include "engine/agent/diagnostics/report.h"

// What a session stands on, looked up when a report is written: records of it.
namespace zelk::agent {

std::string process_json();  // the process's id, files and memory
void write_last_end(std::string& report);
int64_t write_last_crash(std::string& report);  // when that was; 0: it tells of none
void write_git(std::string& report, const std::string& workspace, const Cancel& cancel);
void write_settings(std::string& report, const std::string& workspace);
void write_shell(std::string& report, const tools::Workshop& workshop);
// A common command that is something else in the person's shell.
struct RedefinedCommand {
    std::string name, alias_of;  // alias_of: the command that runs then; empty for a function
};
std::vector<RedefinedCommand> redefined_commands(const tools::Workshop& workshop);
void write_redefined_command(json::Writer& out, const RedefinedCommand& command);
void write_trace_log(std::string& report);
void write_skills(std::string& report, const tools::Workshop& workshop);
void write_servers(std::string& report, const tools::Workshop& workshop);

}  // namespace zelk::agent
