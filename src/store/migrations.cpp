/*
 * Serves a constant table of steps, valid until the program ends.
 */
#include "store/migrations.h"

namespace store {

namespace {

constexpr Migration steps[] = {
#include "store/migrations.inc"
};

}  // namespace

std::span<const Migration> migrations() { return steps; }

}  // namespace store
