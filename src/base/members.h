/*
 * Counts the members of a struct at compile time and hands out references to them as one tuple, so
 * that generic code can walk through a struct without naming its members. The count selects the
 * structured binding that has exactly as many names.
 */
#pragma once

#include <cstddef>
#include <tuple>

// The members of a plain struct, in the order of their declaration.
namespace members {

// Stands in for a value of whatever type a member has. The conversion needs no body, as it is used
// only in an unevaluated requires.
struct Anything {
    template <typename T>
    operator T() const;
};

template <typename Struct, typename... Found>
consteval std::size_t count() {
    // Adds one initialiser at a time until the struct refuses: with two members, one and two are
    // accepted, three are not, and the result is 2. The shorter lists must compile too, so members
    // behind the first must be able to start from {}.
    if constexpr (requires { Struct{Found()..., Anything()}; }) {
        return count<Struct, Found..., Anything>();
    } else {
        return sizeof...(Found);
    }
}

// References to them all.
template <typename Struct>
auto of(Struct& whole) {
    // The tuple refers into `whole`, which must outlive it.
    constexpr std::size_t size = count<Struct>();
    static_assert(size >= 2 && size <= 12, "a struct of two to twelve members");
    // clang-format off
    if constexpr (size == 2) { auto& [a, b] = whole; return std::tie(a, b); }
    if constexpr (size == 3) { auto& [a, b, c] = whole; return std::tie(a, b, c); }
    if constexpr (size == 4) { auto& [a, b, c, d] = whole; return std::tie(a, b, c, d); }
    if constexpr (size == 5) { auto& [a, b, c, d, e] = whole; return std::tie(a, b, c, d, e); }
    if constexpr (size == 6) { auto& [a, b, c, d, e, f] = whole; return std::tie(a, b, c, d, e, f); }
    if constexpr (size == 7) { auto& [a, b, c, d, e, f, g] = whole; return std::tie(a, b, c, d, e, f, g); }
    if constexpr (size == 8) { auto& [a, b, c, d, e, f, g, h] = whole; return std::tie(a, b, c, d, e, f, g, h); }
    if constexpr (size == 9) { auto& [a, b, c, d, e, f, g, h, i] = whole; return std::tie(a, b, c, d, e, f, g, h, i); }
    if constexpr (size == 10) { auto& [a, b, c, d, e, f, g, h, i, j] = whole; return std::tie(a, b, c, d, e, f, g, h, i, j); }
    if constexpr (size == 11) { auto& [a, b, c, d, e, f, g, h, i, j, k] = whole; return std::tie(a, b, c, d, e, f, g, h, i, j, k); }
    if constexpr (size == 12) { auto& [a, b, c, d, e, f, g, h, i, j, k, l] = whole; return std::tie(a, b, c, d, e, f, g, h, i, j, k, l); }
    // clang-format on
}

}  // namespace members
