/*
 * Lets one process at a time own a data directory and passes later launches to it. claim() tries
 * the lock again and again: with it, the process starts a listener on a Unix socket; without it,
 * it tries to hand its launch over. The message is the argument, a zero byte and the activation,
 * ended by closing the sending side. The listener answers with one byte once its callback has
 * accepted the launch, and without that byte the later process goes on trying.
 */
#include "instance/instance.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <thread>

#include "files/problem.h"
#include "window_shell/activation.h"

namespace instance {

namespace {

using files::Descriptor;
using namespace std::chrono_literals;

constexpr const char* socket_name = "instance.sock";
constexpr std::size_t longest_message = 64 * 1024;  // no path is longer
constexpr auto patience = 10s;

// Socket addresses hold 107 bytes, and a home directory may lie deeper: so the address goes through the descriptor of
// the data directory.
sockaddr_un address(const Descriptor& directory) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    const std::string path = "/proc/self/fd/" + std::to_string(directory.number()) + "/" + socket_name;
    // copy() adds no terminator; the last byte stays zero because the structure was zeroed and the
    // copy stops one short of its end. With descriptor 7 the path is
    // "/proc/self/fd/7/instance.sock", 29 bytes.
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    return address;
}

Descriptor new_socket() { return Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)); }

// The listener serves one connection after another, so a silent peer would otherwise block all
// later launches. The limit holds for each single call, not for the whole exchange.
void limit_waiting(const Descriptor& connection) {
    const timeval limit{.tv_sec = 2, .tv_usec = 0};
    setsockopt(connection.number(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    setsockopt(connection.number(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
}

// True once the running instance has confirmed that it took the launch.
bool hand_over(const Descriptor& directory, const std::string& message) {
    const Descriptor connection = new_socket();
    const sockaddr_un target = address(directory);
    if (!connection || connect(connection.number(), reinterpret_cast<const sockaddr*>(&target), sizeof target) != 0)
        return false;
    limit_waiting(connection);
    std::string_view rest = message;
    while (!rest.empty()) {
        // send() may take only a part, hence the loop. MSG_NOSIGNAL turns a closed peer into an
        // error instead of a SIGPIPE that would end the process.
        const ssize_t sent = send(connection.number(), rest.data(), rest.size(), MSG_NOSIGNAL);
        if (sent <= 0) return false;
        rest.remove_prefix(static_cast<std::size_t>(sent));
    }
    // Marks the end of the message: receive() reads until recv() gives 0. Without this both sides
    // would wait for each other until the time limit.
    shutdown(connection.number(), SHUT_WR);
    char taken = 0;
    // A connection closed without an answer gives 0 and a timeout gives -1; both mean that the
    // launch wasn't taken.
    return recv(connection.number(), &taken, 1, 0) == 1;
}

std::optional<std::string> receive(const Descriptor& connection) {
    ucred peer{};
    socklen_t size = sizeof peer;
    // The kernel supplies the peer's user id, so it doesn't rest on anything in the message. Other
    // users are turned away before a byte is read.
    if (getsockopt(connection.number(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid != geteuid())
        return std::nullopt;
    limit_waiting(connection);
    std::string message;
    std::array<char, 4096> buffer;
    for (;;) {
        const ssize_t count = recv(connection.number(), buffer.data(), buffer.size(), 0);
        if (count < 0) return std::nullopt;
        if (count == 0) return message;
        message.append(buffer.data(), static_cast<std::size_t>(count));
        // Checked after each piece, so the text never grows beyond 65536 + 4096 bytes before it is
        // refused.
        if (message.size() > longest_message) return std::nullopt;
    }
}

}  // namespace

std::expected<std::unique_ptr<Instance>, std::string> Instance::claim(const std::filesystem::path& data_directory,
                                                                      const Launch& launch, Launched launched) {
    Descriptor directory = Descriptor::open(data_directory, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    // The lock file stays in place after release(). Removing it would let two processes lock two
    // different files of the same name.
    Descriptor lock =
        Descriptor::open(data_directory / "instance.lock", O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (!directory || !lock)
        return std::unexpected("Нет доступа к каталогу данных " + data_directory.string() + ": " +
                               files::problem_text(errno));

    // The holder may be starting (no socket yet) or ending (no socket any more): either way the next try tells.
    for (const auto end = std::chrono::steady_clock::now() + patience; std::chrono::steady_clock::now() < end;) {
        // The kernel drops the lock when its holder dies, so a killed process leaves nothing to
        // clear up but the socket's name.
        if (flock(lock.number(), LOCK_EX | LOCK_NB) == 0) {
            std::unique_ptr<Instance> instance(new Instance(std::move(lock), std::move(directory)));
            if (!instance->listen(std::move(launched)))
                return std::unexpected("Не удалось создать сокет приложения: " + files::problem_text(errno));
            return instance;
        }
        if (errno != EWOULDBLOCK && errno != EINTR)
            return std::unexpected("Не удалось занять каталог данных: " + files::problem_text(errno));
        // A null pointer is a success here, not an error: the caller has to tell it apart from an
        // Instance before using it.
        if (hand_over(directory, launch.argument() + '\0' + window_shell::given_activation())) return nullptr;
        std::this_thread::sleep_for(30ms);
    }
    return std::unexpected("Сорвела уже запущена, но не отвечает.");
}

bool Instance::listen(Launched launched) {
    unlinkat(directory_.number(), socket_name, 0);  // left by a process that was killed: the lock is ours
    Descriptor socket = new_socket();
    const sockaddr_un own = address(directory_);
    if (!socket || bind(socket.number(), reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0 ||
        ::listen(socket.number(), 16) != 0)
        return false;
    // The thread owns the socket and the callback and doesn't touch the Instance, so it may
    // outlive it. release() doesn't stop it; whatever `launched` refers to has to live as long as
    // the thread does.
    std::thread([socket = std::move(socket), launched = std::move(launched)] {
        for (;;) {
            const Descriptor connection(accept4(socket.number(), nullptr, nullptr, SOCK_CLOEXEC));
            if (!connection) {
                if (errno == EINTR || errno == ECONNABORTED) continue;
                // With no descriptors left, accept4() would fail again at once, so the loop pauses
                // before the next try. Any other error ends the listener.
                if (errno != EMFILE && errno != ENFILE) return;
                std::this_thread::sleep_for(100ms);
                continue;
            }
            const auto message = receive(connection);
            if (!message) continue;
            // In "--recovery", a zero byte and a token, the end is 10 and the activation starts at
            // 11. Without a zero byte the end is the message's size, and the activation is empty.
            const std::size_t end = std::min(message->find('\0'), message->size());
            const std::string_view argument = std::string_view(*message).substr(0, end);
            const auto launch = Launch::parse({&argument, 1});
            // When the callback returns false, the connection closes without an answer, and the
            // other process tries again until it gets the lock or runs out of patience.
            if (launched(launch.value_or(Launch{}), message->substr(std::min(end + 1, message->size()))))
                send(connection.number(), "1", 1, MSG_NOSIGNAL);
        }
    }).detach();
    return true;
}

Instance::~Instance() { release(); }

// The name has to go while the lock is still held: afterwards a new process may have bound its own
// socket there, and this would remove it. A second call, such as the destructor's, finds no lock
// and does nothing.
void Instance::release() {
    if (!lock_) return;
    unlinkat(directory_.number(), socket_name, 0);
    lock_.reset();
}

}  // namespace instance
