// Reading the largest deck archive there may be, against unpacking and hashing the same file with the usual tools.
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>
#include <string>

#include "deck_archive/contents.h"
#include "support.h"

namespace {

using namespace deck_archive;

// Each card brings one image, so the archive holds 300 × 340,000 = 102,000,000 bytes of image
// data, beside which the text of the cards is small.
constexpr int cards = 300;
constexpr std::size_t image_bytes = 340'000;  // 100 MB in all

// Starts with a fixed 29-byte head and fills up with noise until the size is reached. The length
// 29 has to be given, because the literal contains zero bytes and a plain C string would end at
// the first of them. If the head changes, the length must change with it.
std::string image(std::mt19937& chance) {
    std::string bytes("\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR\0\0\x03\x20\0\0\x02\x58\x08\x06\0\0\0", 29);
    while (bytes.size() < image_bytes) bytes += static_cast<char>(chance());
    return bytes;
}

contents::Archive large_archive() {
    // A fixed seed gives the same archive on each run, so that times can be compared. Texts and
    // images draw from this one generator in turn, so an added or moved draw changes all the
    // content after it.
    std::mt19937 chance(7);
    contents::Archive archive;
    archive.deck = {{"lineId", "01J00000000000000000000000"}, {"title", "Большая колода"}};
    for (int number = 0; number < cards; ++number) {
        // The key ties three things together: the card, the asset pushed below, and the image
        // node's assetKey that refers to it.
        const std::string key = "card-" + std::to_string(number);
        Json nodes = Json::array();
        for (int i = 0; i < 8; ++i) {
            std::string html;
            // One of 5,000 numbers follows each word, so the 60 words of a node vary, though the
            // text still repeats itself enough to be compressed.
            for (int word = 0; word < 60; ++word) html += "слово" + std::to_string(chance() % 5000) + " ";
            nodes.push_back({{"id", std::to_string(i)},
                             {"type", "text"},
                             {"x", 1},
                             {"y", i},
                             {"w", 20},
                             {"h", 2},
                             {"z", i},
                             {"content", Json{{"format", "html"}, {"html", "<p>" + html + "</p>"}}}});
        }
        nodes.push_back(
            {{"id", "image"}, {"type", "image"}, {"x", 1}, {"y", 9}, {"w", 20}, {"h", 9}, {"z", 9}, {"assetKey", key}});
        const Json page{{"orientation", "portrait"}, {"width", 900}, {"height", 1340}, {"background", Json::object()}};
        const Json document{{"schemaVersion", 2},
                            {"card", page},
                            {"grid", Json{{"columns", 45}, {"rowHeight", 20}}},
                            {"nodes", std::move(nodes)}};
        archive.cards.push_back({key, std::nullopt, {{"title", key}, {"document", document}}});
        // Each image is drawn afresh, so no two of the 300 assets can be expected to have the same
        // bytes or the same hash.
        archive.assets.push_back({key, key, "", 0, 0, image(chance)});
    }
    return archive;
}

template <typename Work>
double fastest(const Work& work) {
    // The smallest of five times is kept, since other load on the machine can only add to a run. A
    // failed run ends the program with status 1, and no figure is printed for it.
    double best = 1e9;
    for (int i = 0; i < 5; ++i) {
        const double time = bench::seconds([&] {
            if (!work()) std::exit(1);
        });
        best = std::min(best, time);
    }
    return best;
}

}  // namespace

int main() {
    const auto folder = bench::memory_directory();
    const std::filesystem::path path = folder.path() / "deck.sorvela";
    // The archive is a temporary, destroyed at the end of this condition, so its 100 MB are not
    // held in memory while reading is timed.
    if (!large_archive().write(container::File(std::fopen(path.c_str(), "wb")), "2026-01-01T00:00:00Z")) return 1;

    const double reading = fastest([&] {
        // The file is read from disk within the timed work, as the tools must do too. Calling
        // str() on the moved stream hands over its buffer instead of copying it.
        std::ostringstream bytes;
        bytes << std::ifstream(path, std::ios::binary).rdbuf();
        return contents::Archive::read(std::move(bytes).str()).has_value();
    });
    // The -o lets unzip overwrite without asking, which the second to fifth runs need. With && a
    // failure in any step gives a status other than 0, and fastest then stops the program.
    const std::string tools = "cd " + folder.path().string() + " && unzip -qo deck.sorvela && sha256sum */* >/dev/null";
    const double unpacking = fastest([&] { return std::system(tools.c_str()) == 0; });
    // The columns are name, value, aim and note. Reading in 0.3 s against 0.4 s for the tools
    // would print 0.75 and 300 ms; a value under 1 means that reading was faster.
    std::printf("archive, against unzip\t%f\t1.5\t%.0f ms for %ju MB\n", reading / unpacking, reading * 1000,
                static_cast<std::uintmax_t>(std::filesystem::file_size(path) / 1'000'000));
}
