/*
 * Declares the functions that answer the commands of pages, grouped by the source file that holds
 * them. They share the signature of commands::Handler, so that a row of the command table can
 * point to one; success goes back as a JSON value, failure as an unexpected one. look_at_images is
 * no handler: desktop_started sets it to work in the background.
 */
#pragma once

#include "commands/commands.h"

namespace commands {

// account.cpp
Answer session_status(const Caller&, const Arguments&);
Answer session_login(const Caller&, const Arguments&);
Answer session_logout(const Caller&, const Arguments&);
Answer session_revalidate(const Caller&, const Arguments&);
Answer session_devices(const Caller&, const Arguments&);
Answer session_revoke_device(const Caller&, const Arguments&);
Answer session_billing(const Caller&, const Arguments&);

// requests.cpp
Answer sync_http(const Caller&, const Arguments&);
Answer profile_http(const Caller&, const Arguments&);
Answer ai_request(const Caller&, const Arguments&);
Answer ai_statistics(const Caller&, const Arguments&);
Answer archive_http(const Caller&, const Arguments&);

// archives.cpp
Answer import_deck_archive(const Caller&, const Arguments&);
Answer save_archive_export(const Caller&, const Arguments&);

// library.cpp
// Once the first screen stands: reads all downloaded images, of which the start has looked only at the size. Damaged
// ones are brought again.
void look_at_images(Desktop& desktop);
Answer local_library(const Caller&, const Arguments&);
Answer open_sync_card_window(const Caller&, const Arguments&);
// Hands out a drop once, and only to the window it fell on.
Answer read_image_drop(const Caller&, const Arguments&);
Answer render_thumbnail(const Caller&, const Arguments&);

// shell.cpp
Answer request_window_close(const Caller&, const Arguments&);
// Serves two steps of one close: without `confirmed` the page only acknowledges the question, with
// it the page decides.
Answer finish_close(const Caller&, const Arguments&);
Answer take_intents(const Caller&, const Arguments&);
Answer desktop_started(const Caller&, const Arguments&);
Answer open_account_page(const Caller&, const Arguments&);
Answer print_document(const Caller&, const Arguments&);
Answer read_notices(const Caller&, const Arguments&);
Answer update_available(const Caller&, const Arguments&);
Answer check_update(const Caller&, const Arguments&);
// Returns once the close is asked for, not once the update is installed.
Answer install_update(const Caller&, const Arguments&);

// incidents.cpp
Answer incident_origin(const Caller&, const Arguments&);
Answer save_incident(const Caller&, const Arguments&);
Answer send_incident(const Caller&, const Arguments&);
Answer save_diagnostics(const Caller&, const Arguments&);

}  // namespace commands
