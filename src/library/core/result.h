// How a call that can fail answers.
#pragma once
#include "platform/result.h"

namespace library {

using platform::Fault;
using platform::Result;

}  // namespace library
