// What inpainting prepares once for a mask. It lies in the caller's memory, which may start at any address.
#pragma once

#include "core/rows.h"
#include "kelcv/distance.h"

namespace kel::distance {

struct Neighbour {
  int32_t dx, dy;
  int32_t offset;  // in the planes
  float weight;    // by its distance
};

// By how much an image changes to the right and downwards at a pixel.
struct Gradient {
  int16_t x, y;
};

enum : uint8_t {
  kFar,     // a known pixel that no missing one needs
  kNear,    // a known pixel
  kMissing  // a pixel that the mask marks
};

}  // namespace kel::distance

struct __attribute__((packed)) KelInpaintState {
  KelSize image;
  int32_t channels;
  KelInpaintMethod method;

  KelRect box;    // the missing pixels and what is near enough to fill them
  int32_t reach;  // how many pixels the radius spans

  int32_t neighbourCount;
  kel::distance::Neighbour* neighbours;

  int32_t missingCount;
  uint64_t* order;  // the missing pixels: places in the planes in the lower half, sorted by the upper

  // One element for each pixel of the box, row after row without gaps.
  uint8_t* kinds;                      // kFar, kNear or kMissing
  float* distances;                    // to the known pixels
  uint8_t* pending;                    // not 0: not filled yet
  kel::distance::Gradient* gradients;  // of the known and filled pixels, for each channel
};
