#pragma once

#include <webkit2/webkit2.h>

#include <functional>

namespace window_shell {

// Begins to find out whether the system allows a sandbox, beside the rest of the start. Call it after GTK's start,
// which still changes the environment.
//
// The real sandbox takes in many more of the user's folders than this trial, and when it can't, the web view ends the
// process. `failed` is called just before that end, and may put another process in this one's place.
void try_sandbox(std::function<void()> failed);
// In place of the trial: no page of this process gets a sandbox.
void forgo_sandbox();
// From now on `failed` is never called: a page must not get rid of its sandbox by making the web view fail. From any
// thread.
void page_has_started();

// Pages show cards of strangers: what breaks out of one shall find neither the user's files nor a network. Before the
// context's first page.
void isolate(WebKitWebContext* context);

}  // namespace window_shell
