#include "commands/handlers.h"
#include "incident/origin.h"

namespace commands {

Answer incident_origin(const Caller& caller, const Arguments&) {
    return incident::origin(caller.desktop.known_schema()).json();
}

}  // namespace commands
