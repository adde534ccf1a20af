#pragma once

#include <webkit2/webkit2.h>

namespace window_shell {

// Pages show cards of strangers: what breaks out of one shall find neither the user's files nor a network. Before the
// context's first page.
void isolate(WebKitWebContext* context);

}  // namespace window_shell
