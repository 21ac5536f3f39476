// Standard headers that nearly every source reads. None of our own: they would carry one checkout's paths into the others' objects.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <string>
#include <type_traits>
#include <utility>
