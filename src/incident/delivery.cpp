/*
 * Writes a report to a file or posts it to the server, and turns a failure into a sentence for the
 * learner. Sending makes a transport for the one request, reads the answer as a receipt and checks
 * the number in it before handing it out.
 */
#include "incident/delivery.h"

#include <algorithm>

#include "incident/storage.h"
#include "session/transport.h"

namespace incident {
namespace {

// What the server answers: {"number": "…"}, or the number as the only element of an array.
struct Receipt {
    std::string number;

    static decode::Result<Receipt> decode(const Json& value) {
        static const auto reader = decode::record("struct Receipt", decode::field("number", &Receipt::number));
        return reader(value);
    }
    // 26 characters, digits and capitals without I, L, O and U: a number of 25 characters, or one
    // with a lowercase letter, is refused.
    bool valid() const {
        return number.size() == 26 && std::ranges::all_of(number, [](char c) {
                   return std::string_view("0123456789ABCDEFGHJKMNPQRSTVWXYZ").contains(c);
               });
    }
};

}  // namespace

std::expected<void, std::string> save(const Input& report, const std::filesystem::path& destination) {
    if (!write_json_with_timestamp(destination, report)) return std::unexpected("Не удалось сохранить отчёт.");
    return {};
}

std::expected<std::string, std::string> send(const Input& report) {
    const std::unexpected<std::string> failed("Не удалось отправить отчёт. Повторите отправку или сохраните файл.");
    const auto transport = session::transport::Transport::create();
    if (!transport) return failed;
    const auto answer = transport->send_at("POST", "", "/incident-reports", {}, report.json());
    if (!answer) return failed;
    const auto receipt = Receipt::decode(*answer);
    if (!receipt) return failed;
    // Worded apart from the other failures: here the server did answer.
    if (!receipt->valid()) return std::unexpected("Не удалось получить номер отчёта.");
    return receipt->number;
}

}  // namespace incident
