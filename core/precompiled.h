// What nearly every file of the engine includes and what seldom changes. Each file still names what it uses.
#pragma once

#include "core/object/class_db.h"

#include <atomic>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <type_traits>
#include <utility>
