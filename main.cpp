/*
 * Hands the arguments to run_program; should it return, the status is 0.
 */
#include "engine/cli/entry.h"

int main(int argc, char** argv) { zelk::cli::run_program(argc, argv); }
