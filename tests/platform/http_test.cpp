#include "platform/http.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "tests/support/screen.h"
#include "tests/support/server.h"

namespace platform {
namespace {

std::string Text(const HttpResponse& response) {
    return {reinterpret_cast<const char*>(response.body.data()), response.body.size()};
}

TEST(Http, SendsGetAndPostRequests) {
    std::string lastRequest;
    const support::Server server([&](const std::string& request) -> std::string {
        lastRequest = request;
        if (request.find(" /moved ") != request.npos) return "HTTP/1.0 302 Found\r\nLocation: /file\r\n\r\n";
        if (request.find(" /old ") != request.npos)
            return "HTTP/1.1 301 Moved\r\nLocation: /open\r\nContent-Length: 4\r\n\r\ngone";
        if (request.find(" /open ") != request.npos) return "HTTP/1.0 200 OK\r\n\r\nof no known length";
        if (request.find(" /none ") != request.npos) return "HTTP/1.0 404 Not Found\r\nContent-Length: 4\r\n\r\ngone";
        return "HTTP/1.0 200 OK\r\nContent-Length: 7\r\n\r\ncontent";
    });
    const std::string address = "http://" + server.Address();
    HttpProgress progress;
    auto response = FetchHttp({.url = address + "/moved", .userAgent = "A PROGRAM"}, progress);
    EXPECT_TRUE(response.complete);
    EXPECT_EQ(response.status, 200);
    EXPECT_EQ(Text(response), "content");
    EXPECT_EQ(progress.received, 7);
    EXPECT_EQ(progress.total, 7);
    EXPECT_NE(lastRequest.find("GET /file HTTP"), lastRequest.npos);
    EXPECT_NE(lastRequest.find("User-Agent: A PROGRAM\r\n"), lastRequest.npos);

    response = FetchHttp({.url = address + "/form", .form = "a=1&b=%20"}, progress);
    EXPECT_EQ(response.status, 200);
    EXPECT_TRUE(lastRequest.starts_with("POST /form HTTP"));
    EXPECT_TRUE(lastRequest.ends_with("\r\n\r\na=1&b=%20"));
    EXPECT_NE(lastRequest.find("application/x-www-form-urlencoded"), lastRequest.npos);

    EXPECT_EQ(FetchHttp({.url = address + "/none"}, progress).status, 404);
    HttpProgress unknownLength;
    EXPECT_EQ(Text(FetchHttp({.url = address + "/old"}, unknownLength)), "of no known length");
    EXPECT_EQ(unknownLength.total, -1);

    response = FetchHttp({.url = "http://far.invalid/x", .proxy = server.Address()}, progress);
    EXPECT_EQ(response.status, 200);
    EXPECT_NE(lastRequest.find("GET http://far.invalid/x HTTP"), lastRequest.npos);
    setenv("http_proxy", server.Address().c_str(), 1);
    EXPECT_EQ(FetchHttp({.url = "http://far.invalid/x"}, progress).status, 200);
    EXPECT_EQ(FetchHttp({.url = "http://far.invalid/x", .proxy = "NO"}, progress).status, -1);
    unsetenv("http_proxy");
}

TEST(Http, ReportsIncompleteTransfers) {
    const support::Server server(
        [](const std::string&) { return "HTTP/1.0 200 OK\r\nContent-Length: 70\r\n\r\npart"; });
    const std::string address = "http://" + server.Address();
    const HttpRequest requests[] = {
        {.url = address},                    // the connection closes early
        {.url = address, .maximumSize = 3},  // exceeds the size limit
        {.url = "http://127.0.0.1:1/"},      // no server is listening
        {.url = "file:///etc/hostname"},
        {.url = ""},  // not HTTP
    };
    for (const HttpRequest& request : requests) {
        SCOPED_TRACE(request.url);
        HttpProgress progress;
        const HttpResponse response = FetchHttp(request, progress);
        EXPECT_FALSE(response.complete);
        EXPECT_NE(response.error, "");
    }
}

TEST(Http, CancelsPromptly) {
    const support::Server server(
        [](const std::string&) { return "HTTP/1.0 200 OK\r\nContent-Length: 70\r\n\r\nand so on ..."; });
    // A transfer that is not woken notices the stop up to a second late. The total for many transfers shows that,
    // whereas a single one could be delayed as long by a busy machine.
    constexpr int Transfers = 12;
    std::chrono::duration<double> totalStopTime = {};
    for (int i = 0; i < Transfers; ++i) {
        HttpProgress progress;
        HttpResponse response;
        std::jthread thread(
            [&](std::stop_token stop) { response = FetchHttp({.url = "http://" + server.Address()}, progress, stop); });
        ASSERT_TRUE(support::Eventually([&] { return progress.received > 0; }));
        std::this_thread::sleep_for(std::chrono::milliseconds(250));  // past the 200 ms connection timer of libcurl
        const auto begin = std::chrono::steady_clock::now();
        thread.request_stop();
        thread.join();
        totalStopTime += std::chrono::steady_clock::now() - begin;
        EXPECT_FALSE(response.complete);
    }
    EXPECT_LT(totalStopTime.count(), Transfers * 0.5);
}

TEST(Http, RejectsUntrustedCertificates) {
    const support::TemporaryFolder folder;
    ASSERT_EQ(std::system(("cd " + folder.path + " && openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost " +
                           "-keyout key -out certificate 2>/dev/null")
                              .c_str()),
              0);
    int port;
    close(support::Listen(port));
    const std::string portText = std::to_string(port), key = folder / "key", certificate = folder / "certificate";
    const pid_t child = fork();
    if (child == 0) {
        execlp("openssl", "openssl", "s_server", "-quiet", "-www", "-accept", portText.c_str(), "-key", key.c_str(),
               "-cert", certificate.c_str(), nullptr);
        _exit(1);
    }
    HttpProgress progress;
    HttpResponse response;
    EXPECT_TRUE(support::Eventually([&] {  // retries until the server is listening
        response = FetchHttp({.url = "https://localhost:" + portText + "/"}, progress);
        return response.error.find("connect") == response.error.npos;
    }));
    kill(child, SIGTERM);
    waitpid(child, nullptr, 0);
    EXPECT_FALSE(response.complete);
    EXPECT_NE(response.error.find("certificate"), response.error.npos) << response.error;
}

}  // namespace
}  // namespace platform
