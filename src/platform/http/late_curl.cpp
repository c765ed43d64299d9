// The functions of curl that this folder calls. The library is loaded with the first of them: it brings two dozen
// others along, and a start, which asks no web server, would wait for them all.
#define CURL_STATICLIB  // these are for nobody else
#include <curl/curl.h>
#include <dlfcn.h>

#include "platform/base/log.h"

#undef curl_easy_setopt
#undef curl_easy_getinfo
#undef curl_multi_setopt
#undef curl_share_setopt

namespace {

template <class Function>
Function* Find(const char* name) {
  static void* const library = dlopen("libcurl.so.4", RTLD_LAZY | RTLD_LOCAL);
  void* const function = library ? dlsym(library, name) : nullptr;
  if (!function) LOG(ERROR) << dlerror();
  return reinterpret_cast<Function*>(function);
}

}  // namespace

// Nobody calls another before this one has succeeded.
CURLcode curl_global_init(long flags) {
  auto* const function = Find<decltype(curl_global_init)>("curl_global_init");
  return function ? function(flags) : CURLE_FAILED_INIT;
}

#define LATE(Result, name, parameters, arguments)              \
  Result name parameters {                                     \
    static auto* const function = Find<decltype(name)>(#name); \
    return function arguments;                                 \
  }
LATE(CURL*, curl_easy_init, (), ())
LATE(void, curl_easy_cleanup, (CURL * easy), (easy))
LATE(const char*, curl_easy_strerror, (CURLcode code), (code))
LATE(CURLM*, curl_multi_init, (), ())
LATE(CURLMcode, curl_multi_cleanup, (CURLM * multi), (multi))
LATE(CURLMcode, curl_multi_add_handle, (CURLM * multi, CURL* easy), (multi, easy))
LATE(CURLMcode, curl_multi_remove_handle, (CURLM * multi, CURL* easy), (multi, easy))
LATE(CURLMcode, curl_multi_assign, (CURLM * multi, curl_socket_t socket, void* data), (multi, socket, data))
LATE(CURLMcode, curl_multi_socket_action, (CURLM * multi, curl_socket_t socket, int events, int* running),
     (multi, socket, events, running))
LATE(CURLMsg*, curl_multi_info_read, (CURLM * multi, int* left), (multi, left))
LATE(CURLSH*, curl_share_init, (), ())
LATE(CURLSHcode, curl_share_cleanup, (CURLSH * share), (share))
LATE(curl_slist*, curl_slist_append, (curl_slist * list, const char* line), (list, line))
LATE(void, curl_slist_free_all, (curl_slist * list), (list))

// These take a third argument of any type: numbers, pointers and functions, all as wide as a pointer.
#define LATE_WITH_VALUE(Result, name, Handle, Option)                        \
  Result late_##name(Handle* handle, Option option, void* value) asm(#name); \
  Result late_##name(Handle* handle, Option option, void* value) {           \
    static auto* const function = Find<decltype(name)>(#name);               \
    return function(handle, option, value);                                  \
  }
LATE_WITH_VALUE(CURLcode, curl_easy_setopt, CURL, CURLoption)
LATE_WITH_VALUE(CURLcode, curl_easy_getinfo, CURL, CURLINFO)
LATE_WITH_VALUE(CURLMcode, curl_multi_setopt, CURLM, CURLMoption)
LATE_WITH_VALUE(CURLSHcode, curl_share_setopt, CURLSH, CURLSHoption)
