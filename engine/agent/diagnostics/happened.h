#pragma once
#include <string>
#include <vector>

#include "engine/agent/diagnostics/report.h"

// What happened lately in this process, as its owners remember it: records of a report.
namespace zelk::agent {

size_t write_problems_that_happened(std::string& report);  // how many
void write_compactions(std::string& report);
void write_prompts(std::string& report, const std::vector<ReportedAgent>& agents);
void write_provider_events(std::string& report);  // sign-ins and lists of models
void write_network(std::string& report);
void write_tool_calls(std::string& report);
void write_reviews(std::string& report);

}  // namespace zelk::agent
