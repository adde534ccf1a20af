/*
 * Starts the desktop program; its result becomes the exit code.
 */
#include "desktop/run.h"

int main(int argc, char** argv) { return desktop::run(argc, argv, {}); }
