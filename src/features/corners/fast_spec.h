// What the corner detector is told to look for, as it lies in the caller's record.
#pragma once

#include "kelcv/features.h"

namespace kel::features {

struct FastSpec {
  uint32_t identity;
  KelDataKind dataType;
  int32_t channels;
  KelSize size;  // of the images
  int32_t radius, arc;
  int32_t bins, options;
  int32_t threshold;
};

// Reads the spec from a record, wherever that has been copied to, and checks that it is one.
KelResult readFastSpec(const KelFastNSpec* record, FastSpec& spec);

KelResult checkFastOptions(int options, int bins);
KelResult checkFastCircle(int radius, int arc);

// The pixels on the circle, from the lowest one on towards the left and all around.
struct FastCircle {
  static constexpr int kMostPixels = 52;
  int length = 0;  // 0 if there is none with this radius
  KelPoint pixel[kMostPixels];

  explicit FastCircle(int radius);
};

}  // namespace kel::features
