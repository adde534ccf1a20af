#pragma once

#include <string_view>

namespace update {

// Whether `signature` is the minisign signature of the package by `key` for this version. Signature and key are the
// base64 texts of minisign's files. The signer's comment is signed too and names the version: an old package can't be
// offered as a new one.
bool package_signed(std::string_view package, std::string_view signature, std::string_view key,
                    std::string_view version);

}  // namespace update
