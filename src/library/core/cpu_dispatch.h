// Compiles a function for several CPU instruction sets, so that the best version can be selected at run time.
#pragma once
#include <array>

namespace library {

// The instruction sets that the AVX-512 versions use, in addition to those that the compiler's options allow.
#define AVX512 "avx512bw,avx512cd,avx512dq,avx512vl,bmi2"

template <class Function>
using Versions = std::array<Function*, 3>;  // baseline, AVX2, AVX-512

// Each version inlines everything that the function calls, so all of it is compiled for that instruction set.
template <auto function>
struct VersionsOfFunction;

template <class... Arguments, void (*function)(Arguments...)>
struct VersionsOfFunction<function> {
#ifdef __x86_64__
    [[gnu::target("avx2"), gnu::flatten]] static void Avx2(Arguments... arguments) { function(arguments...); }
    [[gnu::target(AVX512), gnu::flatten]] static void Avx512(Arguments... arguments) { function(arguments...); }
    static constexpr Versions<void(Arguments...)> all = {function, Avx2, Avx512};
#else
    static constexpr Versions<void(Arguments...)> all = {function, function, function};
#endif
};

template <auto function>
constexpr auto VersionsOf = VersionsOfFunction<function>::all;

// Like VersionsOf, but with a separate function for each vector width, such as a template on the number of pixels.
template <auto plain, auto avx2, auto avx512>
constexpr auto VersionsByWidth = [] {
    auto versions = VersionsOf<plain>;
#ifdef __x86_64__
    versions[1] = VersionsOfFunction<avx2>::Avx2;
    versions[2] = VersionsOfFunction<avx512>::Avx512;
#endif
    return versions;
}();

// Returns the index in `Versions` of the best version that this CPU supports.
inline int BestVersion() {
#ifdef __x86_64__
    // Every CPU with these also has bmi2.
    const bool avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
                        __builtin_cpu_supports("avx512cd") && __builtin_cpu_supports("avx512dq") &&
                        __builtin_cpu_supports("avx512vl");
    return avx512 ? 2 : __builtin_cpu_supports("avx2") ? 1 : 0;
#else
    return 0;
#endif
}

}  // namespace library
