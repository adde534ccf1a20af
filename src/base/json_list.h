#pragma once

#include "base/json.h"

// The elements of a list; any other value has none.
inline const Json::Array& elements(const Json& value) {
    static const Json::Array none;
    return value.items() ? *value.items() : none;
}
