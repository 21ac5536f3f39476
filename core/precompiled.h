// What nearly every file of the core includes and what seldom changes.
#pragma once

#include "core/cowdata.h"
#include "core/error_macros.h"
#include "core/os/memory.h"
#include "core/os/mutex.h"
#include "core/safe_refcount.h"
#include "core/typedefs.h"

#include <atomic>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <type_traits>
#include <utility>
