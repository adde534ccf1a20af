#pragma once

#include <webkit2/webkit2.h>

namespace window_shell {

// Begins to find out whether the system allows a sandbox, beside the rest of the start. Call it after GTK's start,
// which still changes the environment.
void try_sandbox();

// Pages show cards of strangers: what breaks out of one shall find neither the user's files nor a network. Before the
// context's first page.
void isolate(WebKitWebContext* context);

}  // namespace window_shell
