/*
 * Runs a Node script as a child for as long as the object lives. The script prints its origin and
 * certificates, which become `server`, and its standard input stays open until the destructor.
 */
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <stdexcept>

#include "session/transport.h"

namespace test {

// The stand-in server, which ends with this object.
class TestServer {
public:
    TestServer() {
        int input[2];
        int output[2];
        if (pipe(input) != 0 || pipe(output) != 0) throw std::runtime_error("no pipe");
        child_ = fork();
        if (child_ == 0) {
            dup2(input[0], 0);
            dup2(output[1], 1);
            // Otherwise the child would hold a writing end of its own input and never see it end.
            close(input[1]);
            execlp("node", "node", SORVELA_SOURCE_DIR "/tests/server/echo.mjs", nullptr);
            _exit(1);
        }
        close(input[0]);
        close(output[1]);
        input_ = input[1];
        FILE* lines = fdopen(output[0], "r");
        char origin[200];
        char certificates[400];
        // Blocks until both words arrive; if node cannot start, the pipe closes and the count
        // falls short.
        if (fscanf(lines, "%199s %399s", origin, certificates) != 2) throw std::runtime_error("no server");
        fclose(lines);
        server = {origin, certificates};
    }
    ~TestServer() {
        // The end of input is the script's signal to exit, which waitpid relies on.
        close(input_);
        waitpid(child_, nullptr, 0);
    }
    session::transport::Server server;

private:
    pid_t child_;
    int input_;
};

}  // namespace test
