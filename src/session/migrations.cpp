/*
 * Offers the schema steps listed in migrations.inc as a span.
 */
#include "session/migrations.h"

namespace session {

namespace {

constexpr Migration steps[] = {
#include "session/migrations.inc"
};

}  // namespace

std::span<const Migration> migrations() { return steps; }

}  // namespace session
