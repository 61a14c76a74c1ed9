// Fetches one address over HTTP or HTTPS. Certificates are always verified. Waits until the answer is complete: call it
// on a thread of its own.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace platform {

struct HttpRequest {
    std::string url;
    std::optional<std::string> form;  // sent by POST, as browsers send a form; without it the request is GET
    std::string agent;                // how the program names itself
    std::string proxy;                // empty: as the system is set up; "NO": none; else host:port
    int64_t maximumSize = INT64_MAX;  // bytes; a longer answer fails
};

struct HttpProgress {                   // may be read while the transfer runs
    std::atomic<int64_t> received = 0;  // bytes of the answer
    std::atomic<int64_t> total = -1;    // -1 while unknown
};

struct HttpResponse {
    bool complete = false;  // the whole answer came
    int status = -1;        // the server's code, 200 when all is well; -1 when it didn't answer
    std::vector<std::byte> body;
    std::string error;  // why it isn't complete, in English
};

HttpResponse FetchHttp(const HttpRequest& request, HttpProgress& progress, std::stop_token stop = {});

}  // namespace platform
