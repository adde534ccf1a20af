// What differs from release to release. The build gives the values.
#include "config/context.h"

namespace config {

const char* const version = SORVELA_VERSION;
const char* const build_id = SORVELA_BUILD_ID;
const char* const release_channel = SORVELA_CHANNEL;
const char* const update_origin = SORVELA_UPDATE_ORIGIN;
const char* const update_manifest_key = SORVELA_UPDATE_MANIFEST_KEY;
const char* const update_package_key = SORVELA_UPDATE_PACKAGE_KEY;

}  // namespace config
