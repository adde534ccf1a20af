#pragma once

#include "desktop/surroundings.h"

namespace desktop {

// The whole life of the process; answers its exit status.
int run(int argc, char** argv, Surroundings surroundings);

}  // namespace desktop
