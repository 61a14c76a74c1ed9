// `Result`, the return type of calls that can fail: either a value or a `Fault` with an error message.
#pragma once
#include "platform/result.h"

namespace library {

using platform::Fault;
using platform::Result;

}  // namespace library
