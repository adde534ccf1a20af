#pragma once

// What the application is: its names, its window and its policy. Fixed at build time; there is no configuration file.
namespace config {

inline constexpr const char* product_name = "Сорвела";
extern const char* const version;   // the project's, in CMakeLists.txt
extern const char* const build_id;  // names the sources in reports of faults; may be empty
extern const char* const release_channel;
inline constexpr const char* identifier = "ru.sorvela.desktop";  // also the name of the data directory

// These addresses and this key are made up: no account server comes with the application. Until they are your own
// nobody can sign in, and no real password should be typed in, for it would go to whoever holds the address.
inline constexpr const char* site = "https://sorvela.ru";            // the web site, opened in the browser
inline constexpr const char* api_origin = "https://api.sorvela.ru";  // the account API server
inline constexpr const char* lease_key =
    "dSsP1qARh9Ys56TSgZbp3G75AKxQJMX6r0ohUQgDzE8=";  // public; checks what that server signed

// Where updates come from, and the public keys of those who sign them (see scripts/release). Empty: this build takes
// none.
extern const char* const update_origin;
extern const char* const update_manifest_key;  // base64 of an Ed25519 key
extern const char* const update_package_key;   // base64 of minisign's key file

inline constexpr const char* page_scheme = "sorvela-app";

// Pages load only what the application carries. Commands travel as script messages, so no connection is open to them.
inline constexpr const char* content_security_policy =
    "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; "
    "font-src 'self' data:; connect-src ipc:; base-uri 'none'; form-action 'none'; frame-ancestors 'none'";

// The main window; card windows open at the same size.
inline constexpr int window_width = 1080, window_height = 850;
inline constexpr int window_min_width = 360, window_min_height = 480;

}  // namespace config
