// One function, compiled for several generations of processors; which one runs is decided at run time.
#pragma once
#include <array>

namespace library {

template <class Function>
using Versions = std::array<Function*, 3>;  // plain, AVX2, AVX-512

// Each version is compiled whole for its processor, with all that the function calls.
template <auto function>
struct VersionsOfFunction;

template <class... Arguments, void (*function)(Arguments...)>
struct VersionsOfFunction<function> {
#ifdef __x86_64__
    [[gnu::target("avx2"), gnu::flatten]] static void Avx2(Arguments... arguments) { function(arguments...); }
    [[gnu::target("arch=x86-64-v4"), gnu::flatten]] static void Avx512(Arguments... arguments) {
        function(arguments...);
    }
    static constexpr Versions<void(Arguments...)> all = {function, Avx2, Avx512};
#else
    static constexpr Versions<void(Arguments...)> all = {function, function, function};
#endif
};

template <auto function>
constexpr auto VersionsOf = VersionsOfFunction<function>::all;

// The same for a function that is written for some pixels at a time: as many as each processor's registers hold.
template <auto plain, auto avx2, auto avx512>
constexpr auto VersionsByWidth = [] {
    auto versions = VersionsOf<plain>;
#ifdef __x86_64__
    versions[1] = VersionsOfFunction<avx2>::Avx2;
    versions[2] = VersionsOfFunction<avx512>::Avx512;
#endif
    return versions;
}();

// What the processor can: an index of the array.
inline int BestVersion() {
#ifdef __x86_64__
    // What "x86-64-v4" stands for: not all compilers know that name here.
    const bool avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
                        __builtin_cpu_supports("avx512cd") && __builtin_cpu_supports("avx512dq") &&
                        __builtin_cpu_supports("avx512vl");
    return avx512 ? 2 : __builtin_cpu_supports("avx2") ? 1 : 0;
#else
    return 0;
#endif
}

}  // namespace library
