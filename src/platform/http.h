// Fetches a URL over HTTP or HTTPS. Certificates are always verified. FetchHttp blocks until the response is complete,
// so call it on a worker thread.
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
    std::optional<std::string> form;  // form data to POST, as a browser would; if absent, the request is a GET
    std::string userAgent;            // User-Agent header
    std::string proxy;                // host:port, "NO" for no proxy, or empty for the system's settings
    int64_t maximumSize = INT64_MAX;  // in bytes; a larger response fails
};

struct HttpProgress {                   // safe to read during the transfer
    std::atomic<int64_t> received = 0;  // bytes of the response body
    std::atomic<int64_t> total = -1;    // -1 while unknown
};

struct HttpResponse {
    bool complete = false;  // the whole response was received
    int status = -1;        // HTTP status code, e.g. 200 for success; -1 if the server didn't respond
    std::vector<std::byte> body;
    std::string error;  // why the response is incomplete, in English
};

HttpResponse FetchHttp(const HttpRequest& request, HttpProgress& progress, std::stop_token stop = {});

}  // namespace platform
