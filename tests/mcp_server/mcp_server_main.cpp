/*
 * Hands the command line to run_mcp_server() and returns its exit status.
 */
#include "tests/mcp_server/mcp_server.h"

int main(int argc, char** argv) { return zelk::test::run_mcp_server(argc, argv); }
