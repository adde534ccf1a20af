#pragma once

#include <expected>
#include <utility>

// Errors are values: a call that can fail returns std::expected, and these two hand its error on.
// Both are statements of their own, inside braces. They are not expressions on purpose: with GCC 12,
// returning from inside a half-built call or initialiser skips destructors.

#define SORVELA_JOIN_(a, b) a##b
#define SORVELA_JOIN(a, b) SORVELA_JOIN_(a, b)

// TRY(transaction.commit());
#define TRY(...)                                                                                                       \
    do {                                                                                                               \
        auto&& try_result_ = (__VA_ARGS__);                                                                            \
        if (!try_result_) return std::unexpected(std::move(try_result_).error());                                      \
    } while (false)

// TRY_LET(const auto title, checked_title(command.title));
#define TRY_LET(declaration, ...) SORVELA_TRY_LET_(SORVELA_JOIN(try_let_, __COUNTER__), declaration, __VA_ARGS__)
#define SORVELA_TRY_LET_(result, declaration, ...)                                                                     \
    auto result = (__VA_ARGS__);                                                                                       \
    if (!result) return std::unexpected(std::move(result).error());                                                    \
    declaration = std::move(*result)
