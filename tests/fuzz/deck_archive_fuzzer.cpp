#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "deck_archive/sample_archive.h"

// Build with clang and -DSORVELA_FUZZ=ON, then run:
//   build-fuzz/deck_archive_fuzzer -max_len=20000 corpus tests/deck_archive/files
// An input whose first byte is "m" stands for a manifest and card in a sound container, so that the checks behind the
// content hashes are reached as well.
namespace {

using namespace deck_archive;

void read(std::string_view bytes) {
    const auto archive = contents::Archive::read(bytes);
    if (!archive) return;
    // What is accepted can be written and read again.
    const auto again = written(*archive);
    if (!again || !contents::Archive::read(*again)) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    if (!input.starts_with('m')) {
        read(input);
        return 0;
    }
    auto card = Json::parse(input.substr(1));
    if (!card) return 0;
    contents::Archive archive = sample_archive();
    archive.cards[0].payload = (*card)["card"];
    archive.deck = (*card)["deck"];
    if ((*card)["routes"].items()) archive.routes = *(*card)["routes"].items();
    const auto bytes = written(archive);
    if (bytes) read(*bytes);
    return 0;
}
