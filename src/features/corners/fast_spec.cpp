/*
 * Checks the corner detector's settings, keeps them in a record that the caller owns, and lays out
 * the circle they refer to. keliFastNGetSize and keliFastNInit put the settings through the same
 * checks, so what one refuses for them the other refuses too. keliFastNInit must fill a record
 * before readFastSpec can copy the spec out of it.
 */
#include "features/corners/fast_spec.h"

#include <cstring>

#include "core/numbers.h"
#include "core/rows.h"

namespace kel::features {
namespace {

// keliFastNInit writes this into the spec, and readFastSpec refuses a record in which it doesn't
// find it.
constexpr uint32_t kIdentity = 0x4B617390;

KelResult checkPixelType(KelDataKind dataType, int channels) {
  if (dataType != kelType8u) return kelErrDataType;
  return channels != 1 ? kelErrChannels : kelOk;
}

KelResult check(const FastSpec& spec) {
  if (const KelResult failed = checkPixelType(spec.dataType, spec.channels)) return failed;
  if (const KelResult failed = checkFastOptions(spec.options, spec.bins)) return failed;
  return checkFastCircle(spec.radius, spec.arc);
}

}  // namespace

// A quarter is drawn, the others are the same, turned.
FastCircle::FastCircle(int radius) {
  struct Quarter {
    int length;
    int8_t left[13], below[13];
  };
  // The index is the radius, and a length of 0 marks a radius without a circle, such as 4 or 6.
  // Radius 3 has 4 pixels in a quarter, so 16 in all; radius 9 has 13, which makes the 52 of
  // kMostPixels.
  static constexpr Quarter quarters[] = {
      {0, {}, {}},
      {2, {0, 1}, {1, 1}},
      {3, {0, 1, 2}, {2, 2, 1}},
      {4, {0, 1, 2, 3}, {3, 3, 2, 1}},
      {0, {}, {}},
      {7, {0, 1, 2, 3, 4, 5, 5}, {5, 5, 5, 4, 3, 2, 1}},
      {0, {}, {}},
      {10, {0, 1, 2, 3, 4, 5, 6, 6, 7, 7}, {7, 7, 7, 6, 6, 5, 4, 3, 2, 1}},
      {0, {}, {}},
      {13, {0, 1, 2, 3, 4, 5, 6, 7, 8, 8, 9, 9, 9}, {9, 9, 9, 9, 8, 8, 7, 6, 5, 4, 3, 2, 1}},
  };
  if (radius < 0 || radius > 9) return;
  const Quarter& q = quarters[radius];
  length = 4 * q.length;
  for (int i = 0; i < q.length; ++i) pixel[i] = {-q.left[i], q.below[i]};
  // Each pixel is the one a quarter before it, turned, so the loop must run upwards. For radius 3,
  // pixel 0 at (0, 3) gives pixel 4 at (-3, 0), then 8 at (0, -3) and 12 at (3, 0).
  for (int i = q.length; i < length; ++i) pixel[i] = {-pixel[i - q.length].y, pixel[i - q.length].x};
}

KelResult checkFastOptions(int options, int bins) {
  constexpr int known = kelFastNOrientation | kelFastNNms | kelFastNCorners | kelFastNScore;
  if ((options & ~known) || !(options & kelFastNCorners)) return kelErrBadArg;
  // Suppression compares scores, so it is accepted only together with them.
  if ((options & kelFastNNms) && !(options & kelFastNScore)) return kelErrBadArg;
  // The number of bins matters only with orientation; otherwise any value passes.
  return (options & kelFastNOrientation) && (bins < 1 || bins > 64) ? kelErrOutOfRange : kelOk;
}

KelResult checkFastCircle(int radius, int arc) {
  const int length = FastCircle(radius).length;
  if (length == 0) return kelErrBadArg;
  // An arc must be longer than half the circle, 9 to 16 of 16 pixels. The detector rules out
  // centres by opposite pairs, and a shorter arc could miss both pixels of a pair.
  return arc <= length / 2 || arc > length ? kelErrOutOfRange : kelOk;
}

// The first byte of a record tells how far from there the spec lies.
KelResult readFastSpec(const KelFastNSpec* record, FastSpec& spec) {
  const auto* const bytes = reinterpret_cast<const uint8_t*>(record);
  if (*bytes < 1 || *bytes > 8) return kelErrContextMismatch;
  // Copied bytewise, because a record that was moved may hold its spec at an address that is not
  // aligned.
  std::memcpy(&spec, bytes + *bytes, sizeof spec);
  return spec.identity == kIdentity ? checkPixelType(spec.dataType, spec.channels) : kelErrContextMismatch;
}

}  // namespace kel::features

using namespace kel;
using namespace kel::features;

KelResult keliFastNGetSize(KelSize srcSize, int circleRadius, int N, int orientationBins, KelFastNOption option,
                           KelDataKind dataType, int nChannel, int* pSpecSize) {
  if (!pSpecSize) return kelErrNullPtr;
  if (isEmpty(srcSize)) return kelErrSize;
  // The identity and the threshold stay 0, since check() looks at neither.
  const FastSpec spec{0, dataType, nChannel, srcSize, circleRadius, N, orientationBins, option, 0};
  if (const KelResult failed = check(spec)) return failed;
  // Callers allocate by this number, so it is fixed.
  *pSpecSize = 8 * FastCircle(circleRadius).length + 68;
  return kelOk;
}

KelResult keliFastNInit(KelSize srcSize, int circleRadius, int N, int orientationBins, KelFastNOption option,
                        float threshold, KelDataKind dataType, int nChannel, KelFastNSpec* pSpec) {
  if (!pSpec) return kelErrNullPtr;
  if (isEmpty(srcSize)) return kelErrSize;
  if (threshold < 0) return kelErrThreshold;
  const FastSpec spec{
      kIdentity, dataType, nChannel, srcSize, circleRadius, N, orientationBins, option, integerThreshold(threshold)};
  if (const KelResult failed = check(spec)) return failed;

  // The distance to the next multiple of 8 is 1 to 8 and never 0, so the spec can't overwrite this
  // byte: an address that leaves 3 gives 5, an aligned one 8.
  auto* const bytes = reinterpret_cast<uint8_t*>(pSpec);
  *bytes = uint8_t(8 - reinterpret_cast<uintptr_t>(bytes) % 8);
  std::memcpy(bytes + *bytes, &spec, sizeof spec);
  return kelOk;
}
