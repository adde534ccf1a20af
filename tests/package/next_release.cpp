// Takes the place of the application's own config/release.cpp.
#define SORVELA_VERSION "0.3.11"
#define SORVELA_BUILD_ID ""
#define SORVELA_CHANNEL "stable"
#define SORVELA_UPDATE_ORIGIN ""
#define SORVELA_UPDATE_MANIFEST_KEY ""
#define SORVELA_UPDATE_PACKAGE_KEY ""
#include "config/release.cpp"
