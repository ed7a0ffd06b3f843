#pragma once
#include <span>
#include <string>
#include <vector>

#include "engine/agent/diagnostics/report.h"

// What happened lately in this process, as its owners remember it: records of a report.
namespace zelk::agent {

class ReportLine;
void write_usage(ReportLine& line, const std::string& session);        // its tokens
void write_turn_calls(json::Writer& out, const std::string& session);  // of its last turn, by what they did
size_t write_problems_that_happened(std::string& report);              // how many
void write_interrupted_turn(std::string& report, const std::string& session);
void write_interrupted_problem(std::string& report, const std::string& session);
void write_mcp_sign_ins(std::string& report);
void write_compactions(std::string& report);
void write_prompts(std::string& report, const std::vector<ReportedAgent>& agents);
// Sign-ins and lists of models. `info`: of the model that is in use.
void write_provider_events(std::string& report, const std::optional<providers::ModelInfo>& info);
void write_network(std::string& report);
struct RedefinedCommand;
void write_tool_calls(std::string& report, std::span<const RedefinedCommand> redefined);
void write_reviews(std::string& report);

}  // namespace zelk::agent
