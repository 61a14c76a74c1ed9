#include <curl/curl.h>
#include <strings.h>

#include <mutex>

#include "platform/media/parts.h"

namespace platform {
namespace {

struct Transfer {
    const HttpRequest& request;
    HttpProgress& progress;
    HttpResponse response;
};

size_t ReceiveBody(char* bytes, size_t, size_t count, void* pointer) {
    auto& [request, progress, response] = *static_cast<Transfer*>(pointer);
    if (int64_t(response.body.size() + count) > request.maximumSize) return 0;
    const auto* begin = reinterpret_cast<const std::byte*>(bytes);
    response.body.insert(response.body.end(), begin, begin + count);
    progress.received = int64_t(response.body.size());
    return count;
}

int UpdateProgress(void* pointer, curl_off_t total, curl_off_t, curl_off_t, curl_off_t) {
    static_cast<Transfer*>(pointer)->progress.total = total > 0 ? total : -1;  // discard a redirect's total
    return 0;
}

}  // namespace

HttpResponse FetchWithCurl(const HttpRequest& request, HttpProgress& progress, std::stop_token stop) {
    static std::once_flag started;
    std::call_once(started, [] { curl_global_init(CURL_GLOBAL_DEFAULT); });
    Transfer transfer{request, progress, {}};
    CURL* easy = curl_easy_init();
    CURLM* multi = curl_multi_init();
    const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(easy, option, value); };
    set(CURLOPT_URL, request.url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, 10L);
    // Never allow a redirect from HTTPS to HTTP.
    set(CURLOPT_REDIR_PROTOCOLS_STR, strncasecmp(request.url.c_str(), "https:", 6) == 0 ? "https" : "http,https");
    set(CURLOPT_USERAGENT, request.userAgent.c_str());
    if (request.form) {
        set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.form->size()));
        set(CURLOPT_POSTFIELDS, request.form->data());
    }
    if (!request.proxy.empty()) set(CURLOPT_PROXY, request.proxy == "NO" ? "" : request.proxy.c_str());
    set(CURLOPT_CONNECTTIMEOUT, 60L);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, 60L);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_WRITEFUNCTION, ReceiveBody);
    set(CURLOPT_WRITEDATA, &transfer);
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFOFUNCTION, UpdateProgress);
    set(CURLOPT_XFERINFODATA, &transfer);

    CURLcode result = CURLE_ABORTED_BY_CALLBACK;
    curl_multi_add_handle(multi, easy);
    {
        const std::stop_callback wake(stop, [multi] { curl_multi_wakeup(multi); });
        for (int running = 1; running && !stop.stop_requested();) {
            if (curl_multi_perform(multi, &running) != CURLM_OK) break;
            if (running) curl_multi_poll(multi, nullptr, 0, 1000, nullptr);
        }
    }
    int left;
    if (const CURLMsg* message = curl_multi_info_read(multi, &left)) result = message->data.result;

    HttpResponse& response = transfer.response;
    long status = 0;
    curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
    if (status) response.status = int(status);
    response.complete = result == CURLE_OK;
    if (!response.complete) response.error = curl_easy_strerror(result);
    if (stop.stop_requested()) set(CURLOPT_QUICK_EXIT, 1L);  // don't wait for a pending DNS lookup
    curl_multi_remove_handle(multi, easy);
    curl_easy_cleanup(easy);
    curl_multi_cleanup(multi);
    return response;
}

}  // namespace platform
