/*
 * Starts a private message bus and then a keyring daemon on it, both as child processes with their
 * files in one temporary directory. The constructor points DBUS_SESSION_BUS_ADDRESS at that bus
 * for the whole process, so open() has to run before anything connects to the session bus.
 */
#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "support/profile.h"

namespace test {

// An unlocked keyring (a Secret Service) on a message bus of its own. One for the whole process: GLib connects once.
class Keyring {
public:
    static Keyring& open() {
        static Keyring keyring;
        return keyring;
    }

    // Ends the keyring before the bus it talks on. The directory is a member, so it is removed
    // only after both have been waited for.
    ~Keyring() {
        for (const pid_t child : children_) {
            kill(child, SIGTERM);
            waitpid(child, nullptr, 0);
        }
    }

private:
    Keyring() {
        const std::string folder = directory_.path();
        std::ofstream(folder + "/bus.conf")
            << "<busconfig><type>session</type><listen>unix:path=" + folder +
                   "/bus</listen><policy context='default'><allow send_destination='*' eavesdrop='true'/>"
                   "<allow eavesdrop='true'/><allow own='*'/></policy></busconfig>";
        std::ofstream(folder + "/password") << "password";
        // Set before the first fork, because both daemons and the dbus-send pings inherit it.
        setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + folder + "/bus").c_str(), 1);
        start("exec dbus-daemon --nofork --nopidfile --config-file=" + folder + "/bus.conf");
        wait_for("org.freedesktop.DBus");
        start("XDG_DATA_HOME=" + folder + " exec gnome-keyring-daemon --foreground --unlock --components=secrets" +
              " --control-directory=" + folder + "/control <" + folder + "/password");
        wait_for("org.freedesktop.secrets");
    }

    // The commands use exec, so the shell becomes the daemon and the stored pid is the one SIGTERM
    // must reach.
    void start(const std::string& command) {
        const pid_t child = fork();
        if (child == 0) {
            execlp("sh", "sh", "-c", (command + " >/dev/null 2>&1").c_str(), nullptr);
            _exit(1);
        }
        children_.insert(children_.begin(), child);
    }
    static void wait_for(const std::string& name) {
        const std::string ping =
            "dbus-send --session --print-reply --dest=" + name + " / org.freedesktop.DBus.Peer.Ping >/dev/null 2>&1";
        for (int attempt = 0; std::system(ping.c_str()) != 0; ++attempt) {
            // 200 pauses of 20 ms: about four seconds, plus the time of the pings.
            if (attempt == 200) throw std::runtime_error(name + " does not start");
            usleep(20'000);
        }
    }

    TemporaryDirectory directory_;
    std::vector<pid_t> children_;  // the newest first
};

}  // namespace test
