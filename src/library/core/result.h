// `Result`, the return type of calls that can fail: either a value or an `Error` with an error message.
#pragma once
#include "platform/result.h"

namespace library {

using platform::Error;
using platform::Result;

}  // namespace library
