// A local HTTP server for tests.
#pragma once
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "tests/support/support.h"

namespace support {

inline int Listen(int& port) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(listen(listener, 8), 0);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    return listener;
}

// Responds to each request with the result of `respond`. If the response ends with "...", the connection stays open.
class Server {
public:
    explicit Server(std::function<std::string(const std::string& request)> respond)
        : listener(Listen(port)), thread([this, respond = std::move(respond)] {
              for (int client; (client = accept(listener, nullptr, nullptr)) >= 0;) {
                  std::string request(65536, '\0');
                  request.resize(size_t(std::max<ssize_t>(read(client, request.data(), request.size()), 0)));
                  if (request.empty()) {  // the client has already disconnected
                      close(client);
                      continue;
                  }
                  const std::string response = respond(request);
                  EXPECT_EQ(write(client, response.data(), response.size()), ssize_t(response.size()));
                  if (response.ends_with("..."))
                      clients.push_back(client);
                  else
                      close(client);
              }
          }) {}
    ~Server() {
        shutdown(listener, SHUT_RDWR);
        thread.join();
        close(listener);
        for (const int client : clients) close(client);
    }
    std::string Address() const { return "127.0.0.1:" + std::to_string(port); }

private:
    int port = 0, listener;
    std::vector<int> clients;
    std::thread thread;
};

}  // namespace support
