/*
 * Reads a ZIP archive from memory into a set of files and writes such a set to an open file.
 * Reading starts at the end record, walks the directory, compares each entry with its local header
 * and unpacks only after the whole directory has passed. Writing goes the other way: entries
 * first, then the directory, then the end record, with the running byte count of the writer
 * supplying the offsets. Size limits and path rules are shared by both directions. Names and entry
 * data stay views into the input while reading, so the input must outlive the call.
 */
#include "deck_archive/container.h"

#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <set>
#include <vector>

namespace deck_archive::container {

namespace {

constexpr std::uint32_t local_signature = 0x04034b50;
constexpr std::uint32_t central_signature = 0x02014b50;
constexpr std::uint32_t end_signature = 0x06054b50;
constexpr std::uint32_t end64_signature = 0x06064b50;
constexpr std::uint32_t end64_locator_signature = 0x07064b50;
constexpr std::uint32_t descriptor_signature = 0x08074b50;
constexpr std::uint64_t local_size = 30;
constexpr std::uint64_t central_size = 46;
constexpr std::uint64_t end_size = 22;
// Bounds the backward search for the end record, so a large input without one is given up after
// this many bytes.
constexpr std::uint64_t end_search_window = 1'048'576;

constexpr std::uint16_t flag_descriptor = 0x0008;
constexpr std::uint16_t flag_utf8 = 0x0800;
// An entry with one of these bits set is refused in locate_data().
constexpr std::uint16_t flags_encrypted = 0x0001 | 0x0040 | 0x2000;
constexpr std::uint16_t method_stored = 0;
constexpr std::uint16_t method_deflated = 8;

// Little-endian numbers at an offset; none beyond the end.
class Bytes {
public:
    explicit Bytes(std::string_view bytes) : bytes_(bytes) {}

    std::uint64_t size() const { return bytes_.size(); }
    bool holds(std::uint64_t offset, std::uint64_t length) const {
        // Subtracting instead of adding offset and length keeps huge 64-bit values from wrapping
        // round. With 100 bytes, offset 90 and length 20, the test is 20 <= 10 and fails.
        return offset <= bytes_.size() && length <= bytes_.size() - offset;
    }
    std::string_view slice(std::uint64_t offset, std::uint64_t length) const { return bytes_.substr(offset, length); }
    std::uint16_t u16(std::uint64_t offset) const { return static_cast<std::uint16_t>(number(offset, 2)); }
    std::uint32_t u32(std::uint64_t offset) const { return static_cast<std::uint32_t>(number(offset, 4)); }
    std::uint64_t u64(std::uint64_t offset) const { return number(offset, 8); }

private:
    // The caller has asked holds() before.
    std::uint64_t number(std::uint64_t offset, int length) const {
        std::uint64_t value = 0;
        // Starts at the last byte, the most significant one: the bytes 50 4B give 4B first, then
        // 4B50. The cast keeps bytes from 80 upwards from being extended with their sign.
        for (int i = length - 1; i >= 0; --i) value = value << 8 | static_cast<unsigned char>(bytes_[offset + i]);
        return value;
    }

    std::string_view bytes_;
};

// Holds what the end record claims about the directory. archive_end is where the end record and
// its comment stop, which read() compares with the real size.
struct Directory {
    std::uint64_t offset = 0;
    std::uint64_t size = 0;
    std::uint64_t entries = 0;
    std::uint64_t archive_end = 0;
};

struct Entry {
    // A view into the archive, not a copy.
    std::string_view name;
    std::uint16_t host = 0;
    std::uint16_t flags = 0;
    std::uint16_t method = 0;
    std::uint32_t crc = 0;
    std::uint64_t compressed = 0;
    std::uint64_t size = 0;
    std::uint32_t attributes = 0;
    std::uint64_t local_offset = 0;
    std::uint64_t record_size = 0;  // of its record in the directory

    bool is_directory() const { return name.ends_with('/'); }
    // Drops the closing slash of a directory, so that "a" and "a/" count as the same path.
    std::string_view path() const { return is_directory() ? name.substr(0, name.size() - 1) : name; }
};

// Half open: end is the first byte after the range. The default order compares begin first, which
// the overlap check in read() relies on.
struct Range {
    std::uint64_t begin = 0;
    std::uint64_t end = 0;
    auto operator<=>(const Range&) const = default;
};

std::optional<Directory> find_directory(const Bytes& archive) {
    if (archive.size() < end_size) return std::nullopt;
    const std::uint64_t first = archive.size() > end_search_window ? archive.size() - end_search_window : 0;
    // The record is at least 22 bytes long, so the search starts where one without a comment would
    // stand and moves back a byte at a time. The position first is still tested before giving up,
    // and end can't fall below zero.
    std::uint64_t end = archive.size() - end_size;
    while (archive.u32(end) != end_signature) {
        if (end == first) return std::nullopt;
        --end;
    }
    Directory directory{archive.u32(end + 16), archive.u32(end + 12), archive.u16(end + 10),
                        end + end_size + archive.u16(end + 20)};
    // Some tools write the 64-bit record whatever the size.
    if (end >= 20 && archive.u32(end - 20) == end64_locator_signature) {
        // The locator takes the 20 bytes before the end record and keeps the position of the
        // 64-bit record 8 bytes in, hence end - 12. That position comes from the input, so it is
        // checked before it is followed.
        const std::uint64_t record = archive.u64(end - 12);
        if (!archive.holds(record, 56) || archive.u32(record) != end64_signature) return std::nullopt;
        directory.offset = archive.u64(record + 48);
        directory.size = archive.u64(record + 40);
        directory.entries = archive.u64(record + 32);
    }
    // The directory has to end before the end record begins. Asking holds() first makes the sum
    // free of overflow.
    if (!archive.holds(directory.offset, directory.size) || directory.offset + directory.size > end) {
        return std::nullopt;
    }
    return directory;
}

// Sizes and offsets that did not fit the classic fields stand in the extra field, in this order.
bool read_wide_fields(const Bytes& extra, Entry& entry) {
    constexpr std::uint64_t unset = 0xFFFFFFFF;
    // Each field is a 2-byte id, a 2-byte length and the data. Up to 3 bytes left over at the end
    // are ignored, but a length that runs past the end fails the entry.
    for (std::uint64_t field = 0; extra.holds(field, 4);) {
        const std::uint64_t length = extra.u16(field + 2);
        if (!extra.holds(field + 4, length)) return false;
        if (extra.u16(field) == 0x0001) {
            std::uint64_t next = field + 4;
            const std::uint64_t end = next + length;
            for (std::uint64_t* value : {&entry.size, &entry.compressed, &entry.local_offset}) {
                // Only values that carry the marker take 8 bytes from the field. If size and
                // local_offset are marked and compressed is 500, the field holds 16 bytes: the
                // size, then the offset.
                if (*value != unset) continue;
                if (end - next < 8) return false;
                *value = extra.u64(next);
                next += 8;
            }
            return true;
        }
        field += 4 + length;
    }
    // Without a wide field the classic values stand, even one equal to the marker.
    return true;
}

std::optional<Entry> read_entry(const Bytes& archive, std::uint64_t offset, std::uint64_t directory_end) {
    // The offset must not lie beyond directory_end, or the subtraction would wrap. read() keeps to
    // this because record_size is checked against the same remainder below.
    if (directory_end - offset < central_size || archive.u32(offset) != central_signature) return std::nullopt;
    const std::uint64_t name_size = archive.u16(offset + 28);
    const std::uint64_t extra_size = archive.u16(offset + 30);
    Entry entry{
        .name = {},
        .host = static_cast<std::uint16_t>(archive.u16(offset + 4) >> 8),
        .flags = archive.u16(offset + 8),
        .method = archive.u16(offset + 10),
        .crc = archive.u32(offset + 16),
        .compressed = archive.u32(offset + 20),
        .size = archive.u32(offset + 24),
        .attributes = archive.u32(offset + 38),
        .local_offset = archive.u32(offset + 42),
        .record_size = central_size + name_size + extra_size + archive.u16(offset + 32),
    };
    // The length covers the fixed part, name, extra field and comment: a 10-byte name and a 4-byte
    // extra field without a comment give 60. Checking it here covers the slices that follow.
    if (entry.record_size > directory_end - offset) return std::nullopt;
    entry.name = archive.slice(offset + central_size, name_size);
    if (!read_wide_fields(Bytes(archive.slice(offset + central_size + name_size, extra_size)), entry)) {
        return std::nullopt;
    }
    return entry;
}

bool valid_utf8(std::string_view text) {
    for (std::size_t i = 0; i < text.size();) {
        // Answers 0 past the end, which is no continuation byte, so a sequence cut off by the end
        // of the text fails.
        const auto byte = [&](std::size_t at) { return at < text.size() ? static_cast<unsigned char>(text[at]) : 0u; };
        const unsigned lead = byte(i);
        // C0 and C1 are left out because they could only begin an overlong form of a one-byte
        // character, and F5 upwards would exceed U+10FFFF.
        const std::size_t length = lead < 0x80                   ? 1
                                   : lead >= 0xC2 && lead < 0xE0 ? 2
                                   : lead >= 0xE0 && lead < 0xF0 ? 3
                                   : lead >= 0xF0 && lead < 0xF5 ? 4
                                                                 : 0;
        if (length == 0) return false;
        for (std::size_t k = 1; k < length; ++k) {
            if ((byte(i + k) & 0xC0) != 0x80) return false;
        }
        const unsigned second = byte(i + 1);
        // After these leads the second byte has a narrower range. E0 and F0 would otherwise allow
        // overlong forms, ED the surrogates and F4 values above U+10FFFF: ED A0 80 would be
        // U+D800.
        if ((lead == 0xE0 && second < 0xA0) || (lead == 0xED && second > 0x9F) || (lead == 0xF0 && second < 0x90) ||
            (lead == 0xF4 && second > 0x8F)) {
            return false;
        }
        i += length;
    }
    return true;
}

// A link, device or pipe. Only these hosts store a file type.
bool special_file(const Entry& entry) {
    if (entry.host != 3 && entry.host != 19) return false;
    // The upper 16 bits hold the Unix mode, whose top 4 bits are the file type. A link with mode
    // A1FF gives A000 and is caught, while regular files (8000) and directories (4000) pass.
    switch (entry.attributes >> 16 & 0xF000) {
    case 0x1000:
    case 0x2000:
    case 0x6000:
    case 0xA000:
    case 0xC000: return true;
    default: return false;
    }
}

Result<void> add_size(std::uint64_t& total, std::string_view path, std::uint64_t size) {
    // The total never exceeds the limit, so the subtraction can't wrap, and a refused size leaves
    // it unchanged. Assets also have a limit for each single file.
    if (size > max_content_bytes - total || (path.starts_with("assets/") && size > max_asset_bytes)) {
        return std::unexpected(Error::SizeLimit);
    }
    total += size;
    return {};
}

// Compares the local header with the directory and finds the entry's compressed bytes.
Result<Range> locate_data(const Bytes& archive, const Entry& entry, std::uint64_t directory_offset) {
    if (!archive.holds(entry.local_offset, local_size)) return std::unexpected(Error::ReadFailed);
    if (archive.u16(entry.local_offset + 6) != entry.flags || (entry.flags & flags_encrypted) != 0 ||
        archive.u32(entry.local_offset) != local_signature) {
        return std::unexpected(Error::ReadFailed);
    }
    const std::uint64_t name_size = archive.u16(entry.local_offset + 26);
    // The local header has its own extra field, whose length may differ from the one in the
    // directory, so the start of the data is worked out from the local lengths.
    const std::uint64_t data = entry.local_offset + local_size + name_size + archive.u16(entry.local_offset + 28);
    if (!archive.holds(data, entry.compressed)) return std::unexpected(Error::ReadFailed);

    if ((entry.flags & flag_descriptor) != 0) {
        std::uint64_t descriptor = data + entry.compressed;
        // A descriptor without its signature is 12 bytes: the checksum and two 4-byte sizes. The
        // check is repeated after the signature is skipped, because the 12 bytes then start 4
        // further on.
        if (!archive.holds(descriptor, 12)) return std::unexpected(Error::ReadFailed);
        // The signature is optional.
        if (archive.u32(descriptor) == descriptor_signature && entry.crc != descriptor_signature) descriptor += 4;
        if (!archive.holds(descriptor, 12)) return std::unexpected(Error::ReadFailed);
        if (archive.u32(descriptor) != entry.crc) return std::unexpected(Error::ChecksumMismatch);
    }
    // The path rules were applied to the directory's name, so a different name in the local header
    // is refused.
    if (archive.slice(entry.local_offset + local_size, name_size) != entry.name) {
        return std::unexpected(Error::InvalidPaths);
    }
    if (data + entry.compressed > directory_offset) return std::unexpected(Error::ReadFailed);
    // Covers the compressed bytes only, without the header or the descriptor.
    return Range{data, data + entry.compressed};
}

std::optional<std::string> inflate_entry(std::string_view compressed, std::uint64_t size) {
    // Deflate can't expand further, so a small file that claims a huge size never gets the memory.
    if (size > compressed.size() * 1032 + 1032) return std::nullopt;
    z_stream stream{};
    // Negative window bits select raw deflate without the zlib header, the form that ZIP entries
    // use.
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) return std::nullopt;
    std::string content(size + 1, '\0');  // one more, to notice a stream that is longer than it claims
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(compressed.data()));
    stream.avail_in = static_cast<uInt>(compressed.size());
    stream.next_out = reinterpret_cast<Bytef*>(content.data());
    stream.avail_out = static_cast<uInt>(content.size());
    // The buffer has room for the whole result, so a single call has to finish the stream. One
    // that is cut off, broken or longer than claimed misses Z_STREAM_END or the exact size.
    const int outcome = inflate(&stream, Z_FINISH);
    const std::uint64_t written = stream.total_out;
    inflateEnd(&stream);
    if (outcome != Z_STREAM_END || written != size) return std::nullopt;
    content.resize(size);
    return content;
}

// A stored entry whose two sizes differ leaves content empty, so a wrong size, a broken stream and
// a wrong checksum all end in the same error.
Result<std::string> unpack(std::string_view data, const Entry& entry) {
    std::optional<std::string> content;
    if (entry.method == method_deflated) {
        content = inflate_entry(data, entry.size);
    } else if (data.size() == entry.size) {
        content.emplace(data);
    }
    if (!content || crc32_z(0, reinterpret_cast<const Bytef*>(content->data()), content->size()) != entry.crc) {
        return std::unexpected(Error::ChecksumMismatch);
    }
    return std::move(*content);
}

// Puts the archive's bytes into the file and stops before it grows past the limit.
class LimitedWriter {
public:
    explicit LimitedWriter(std::FILE* file) : file_(file) {}

    std::uint64_t written() const { return written_; }

    Result<void> write(std::string_view bytes) {
        // written_ stays within the limit, so the subtraction can't wrap.
        if (bytes.size() > max_archive_bytes - written_) return std::unexpected(Error::SizeLimit);
        // Cleared first, so that an old value isn't reported as the reason for a failed write.
        errno = 0;
        if (std::fwrite(bytes.data(), 1, bytes.size(), file_) != bytes.size()) {
            return std::unexpected(Error::io(errno));
        }
        // Only complete writes are counted, because write() and write_entry() use this number as
        // the offset of what comes next.
        written_ += bytes.size();
        return {};
    }

private:
    std::FILE* file_;
    std::uint64_t written_ = 0;
};

// Builds the fixed records of the format.
class Record {
public:
    Record& u16(std::uint64_t value) { return number(value, 2); }
    Record& u32(std::uint64_t value) { return number(value, 4); }
    Record& text(std::string_view value) {
        bytes_ += value;
        return *this;
    }
    const std::string& bytes() const { return bytes_; }

private:
    Record& number(std::uint64_t value, int length) {
        // Appends the lowest byte first: 0x1234 in two bytes becomes 34 12. Bits that don't fit
        // the length are dropped without notice.
        for (int i = 0; i < length; ++i) bytes_ += static_cast<char>(value >> 8 * i & 0xFF);
        return *this;
    }

    std::string bytes_;
};

std::optional<std::string> deflate_entry(std::string_view content) {
    z_stream stream{};
    if (deflateInit2(&stream, 6, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK) return std::nullopt;
    // deflateBound() gives the largest possible result, so one call with Z_FINISH is enough. The
    // string is cut to the real length afterwards.
    std::string compressed(deflateBound(&stream, content.size()), '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(content.data()));
    stream.avail_in = static_cast<uInt>(content.size());
    stream.next_out = reinterpret_cast<Bytef*>(compressed.data());
    stream.avail_out = static_cast<uInt>(compressed.size());
    const int outcome = deflate(&stream, Z_FINISH);
    compressed.resize(stream.total_out);
    deflateEnd(&stream);
    if (outcome != Z_STREAM_END) return std::nullopt;
    return compressed;
}

// Writes one file and answers its record for the directory.
Result<std::string> write_entry(LimitedWriter& writer, std::string_view path, std::string_view content) {
    // Names outside this range get the UTF-8 flag. Bytes from 80 upwards fail whether char is
    // signed or not, and "~" (7E) falls outside as well.
    const bool plain = std::ranges::all_of(path, [](char c) { return c >= 0x20 && c <= 0x7D; });
    const std::uint16_t flags = flag_descriptor | (plain ? 0 : flag_utf8);
    // Images are compressed already.
    const bool stored = path.starts_with("assets/");
    const std::uint16_t method = stored ? method_stored : method_deflated;
    // Taken before the header is written, since the directory record has to point at the header.
    const std::uint64_t offset = writer.written();
    const std::uint32_t crc = crc32_z(0, reinterpret_cast<const Bytef*>(content.data()), content.size());
    std::optional<std::string> compressed;
    if (!stored) {
        compressed = deflate_entry(content);
        if (!compressed) return std::unexpected(Error::ReadFailed);
    }
    // Refers to either content or compressed, so both must stay in place until the directory
    // record is built.
    const std::string_view data = stored ? content : *compressed;

    // Checksum and sizes are zero here and follow in the descriptor after the data, as
    // flag_descriptor announces. The fixed fields add up to the 30 bytes of local_size.
    TRY(writer.write(Record()
                         .u32(local_signature)
                         .u16(20)
                         .u16(flags)
                         .u16(method)
                         .u32(0)
                         .u32(0)
                         .u32(0)
                         .u32(0)
                         .u16(path.size())
                         .u16(0)
                         .text(path)
                         .bytes()));
    TRY(writer.write(data));
    TRY(writer.write(Record().u32(descriptor_signature).u32(crc).u32(data.size()).u32(content.size()).bytes()));
    // This record carries the real checksum, sizes and offset, and its fixed fields add up to the
    // 46 bytes of central_size.
    return Record()
        .u32(central_signature)
        .u16(20)
        .u16(20)
        .u16(flags)
        .u16(method)
        .u32(0)
        .u32(crc)
        .u32(data.size())
        .u32(content.size())
        .u16(path.size())
        .u16(0)
        .u16(0)
        .u16(0)
        .u16(0)
        .u32(0)
        .u32(offset)
        .text(path)
        .bytes();
}

}  // namespace

bool valid_path(std::string_view path) {
    // Two dots are refused anywhere, so a name such as "a..b" fails too. A closing slash is also
    // refused, which is why read() passes Entry::path() and not the raw name.
    if (path.empty() || path.front() == '/' || path.back() == '/' || path.contains("//") || path.contains("..")) {
        return false;
    }
    if (path == "." || path.starts_with("./") || path.ends_with("/.") || path.contains("/./")) return false;
    for (std::size_t i = 0; i < path.size(); ++i) {
        const auto byte = static_cast<unsigned char>(path[i]);
        if (byte < 0x20 || byte == 0x7F || byte == ':' || byte == '\\') return false;
        // U+0080 to U+009F
        if (byte == 0xC2 && i + 1 < path.size() && static_cast<unsigned char>(path[i + 1]) < 0xA0) return false;
    }
    return true;
}

Result<Files> read(std::string_view input) {
    if (input.size() > max_archive_bytes) return std::unexpected(Error::SizeLimit);
    const Bytes archive(input);
    const auto directory = find_directory(archive);
    if (!directory) return std::unexpected(Error::ReadFailed);
    if (directory->entries > max_entries) return std::unexpected(Error::SizeLimit);
    // Nothing may follow the end record and its comment.
    if (directory->archive_end != archive.size()) return std::unexpected(Error::ReadFailed);

    // Everything the directory claims is checked before anything is unpacked.
    std::vector<std::pair<Entry, Range>> entries;
    std::vector<Range> occupied;
    std::set<std::string_view> paths;
    std::uint64_t total = 0;
    const std::uint64_t directory_end = directory->offset + directory->size;
    for (std::uint64_t offset = directory->offset; offset < directory_end;) {
        const auto entry = read_entry(archive, offset, directory_end);
        if (!entry) return std::unexpected(Error::ReadFailed);
        // The count in the end record is only a claim, so the entries really found are limited as
        // well and compared with it after the loop.
        if (entries.size() == max_entries) return std::unexpected(Error::SizeLimit);
        if (!valid_utf8(entry->name) || !valid_path(entry->path()) || !paths.insert(entry->path()).second ||
            special_file(*entry)) {
            return std::unexpected(Error::InvalidPaths);
        }
        if ((entry->method != method_stored && entry->method != method_deflated) ||
            (entry->is_directory() && entry->size != 0)) {
            return std::unexpected(Error::ReadFailed);
        }
        TRY_LET(const Range data, locate_data(archive, *entry, directory->offset));
        // The range starts at the local header and not at the data, so headers can't overlap other
        // entries either.
        occupied.push_back({entry->local_offset, data.end});
        TRY(add_size(total, entry->path(), entry->size));
        entries.emplace_back(*entry, data);
        // A record is at least 46 bytes and was checked to fit, so the loop moves on and never
        // passes directory_end.
        offset += entry->record_size;
    }
    if (entries.size() != directory->entries) return std::unexpected(Error::ReadFailed);
    std::ranges::sort(occupied);
    // After sorting by begin, comparing neighbours is enough. {0, 50} and {40, 90} overlap because
    // 50 > 40, while {0, 50} and {50, 90} only touch. Two entries that share one local header are
    // caught here too.
    const auto overlap = std::ranges::adjacent_find(
        occupied, [](const Range& left, const Range& right) { return left.end > right.begin; });
    if (overlap != occupied.end()) return std::unexpected(Error::ReadFailed);

    Files files;
    for (const auto& [entry, data] : entries) {
        TRY_LET(std::string content, unpack(archive.slice(data.begin, data.end - data.begin), entry));
        // Directories are unpacked and their checksum compared, but they don't appear in the
        // result.
        if (!entry.is_directory()) files.emplace(entry.path(), std::move(content));
    }
    return files;
}

Result<File> write(const Files& files, File file) {
    if (files.size() > max_entries) return std::unexpected(Error::SizeLimit);
    std::uint64_t total = 0;
    // Paths and sizes are checked for the whole set first, so a refusal here leaves the file
    // untouched.
    for (const auto& [path, content] : files) {
        if (!valid_path(path)) return std::unexpected(Error::InvalidPaths);
        TRY(add_size(total, path, content.size()));
    }

    LimitedWriter writer(file.get());
    std::string directory;
    for (const auto& [path, content] : files) {
        TRY_LET(const std::string record, write_entry(writer, path, content));
        // The records are collected in the order the entries are written and can follow only after
        // the last entry.
        directory += record;
    }
    const std::uint64_t offset = writer.written();
    TRY(writer.write(directory));
    // The end record has no comment and is exactly 22 bytes, so archive_end matches the file size
    // when read() gets it back.
    TRY(writer.write(Record()
                         .u32(end_signature)
                         .u16(0)
                         .u16(0)
                         .u16(files.size())
                         .u16(files.size())
                         .u32(directory.size())
                         .u32(offset)
                         .u16(0)
                         .bytes()));
    errno = 0;
    // fwrite() may only have filled a buffer, so a full disk can show up as late as this flush.
    if (std::fflush(file.get()) != 0) return std::unexpected(Error::io(errno));
    return file;
}

}  // namespace deck_archive::container
