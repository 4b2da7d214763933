// Markers grow over an image in the order in which neighbouring pixels resemble each other.
#include <algorithm>
#include <cstdlib>

#include "core/check.h"
#include "core/memory.h"
#include "core/scratch.h"
#include "kelcv/segmentation.h"
#include "segmentation/buffer_size.h"
#include "segmentation/watershed/level_queues.h"

namespace kel::segmentation {
namespace {

// Markers given as 255 act like the frame: such a pixel is neither flooded nor asked for a label,
// so growth stops there.
constexpr uint8_t kBarrier = 255;  // also a pixel that waits in a queue
constexpr uint8_t kSegmentBorder = 254;

// 254 lends too, so a border can grow on into unlabelled pixels just as a segment does.
bool lends(uint8_t label) { return label != 0 && label != kBarrier; }

// One formula serves one and three channels. The flood takes 4 bytes a pixel for the queue links,
// 1 for the label and 1 for each channel, so at most 8 of the 17.
int64_t gradientBytes(KelSize size) { return 17 * int64_t(size.width) * size.height + 115; }

template <int Channels> struct GradientFlood {
  const int neighbours, touching;  // how many lend a label, how many part segments
  const Neighbours around;
  const uint8_t* const colours;
  uint8_t* const labels;

  // The largest difference in a single channel. It lies between 0 and 255 and so can serve as a
  // queue level: (10, 20, 30) and (12, 15, 30) are 5 apart.
  int step(int32_t a, int32_t b) const {
    int most = 0;
    for (int c = 0; c < Channels; ++c)
      most = std::max(most, std::abs(colours[int64_t(a) * Channels + c] - colours[int64_t(b) * Channels + c]));
    return most;
  }

  // The smallest step from a neighbour with a label; 256 if none has one.
  int smallestStep(int32_t pixel) const {
    int smallest = 256;
    for (int i = 0; i < neighbours; ++i) {
      const int32_t next = pixel + around[i];
      if (lends(labels[next])) smallest = std::min(smallest, step(pixel, next));
    }
    return smallest;
  }

  // The label of the most similar neighbour: of several the last one, but a border only if there is nothing else.
  uint8_t nearestLabel(int32_t pixel) const {
    int smallest = 256;
    uint8_t nearest = 0;
    for (int i = 0; i < neighbours; ++i) {
      const int32_t next = pixel + around[i];
      if (!lends(labels[next])) continue;
      const int difference = step(pixel, next);
      // With label 3, a border and label 7 all at a difference of 5, in this order, 7 is kept. A
      // border that is strictly nearer still wins: label 3 at 5 and a border at 4 give the border.
      if (difference < smallest || (difference == smallest && labels[next] != kSegmentBorder)) {
        smallest = difference;
        nearest = labels[next];
      }
    }
    return nearest;
  }

  // With `touching` at 0 the loop does not run, and segments meet without a border. Waiting pixels
  // hold 255 and do not count, so of two that meet, the one taken later becomes border.
  bool touchesOther(int32_t pixel, uint8_t label) const {
    for (int i = 0; i < touching; ++i) {
      const uint8_t other = labels[pixel + around[i]];
      if (lends(other) && other != kSegmentBorder && other != label) return true;
    }
    return false;
  }

  // Did anything grow?
  bool run(KelSize size, LevelQueues& queues) const {
    bool grew = false;
    for (int32_t y = 1; y < size.height - 1; ++y) {
      for (int32_t pixel = y * size.width + 1; pixel < (y + 1) * size.width - 1; ++pixel) {
        if (labels[pixel] != 0) continue;
        const int level = smallestStep(pixel);
        // No neighbour lends a label yet. The pixel stays 0, and the flood queues it if it comes
        // past.
        if (level > 255) continue;
        queues.append(level, pixel);
        // Keeps the pixel from being queued twice, which would break the links, and the rest of
        // this scan from taking it for a labelled neighbour.
        labels[pixel] = kBarrier;
        grew = true;
      }
    }
    int level = 0;
    while (const int32_t pixel = queues.take(level)) {
      // The label is chosen only now, among all neighbours labelled in the meantime, so it need
      // not be that of the pixel that queued this one.
      const uint8_t label = nearestLabel(pixel);
      labels[pixel] = touchesOther(pixel, label) ? kSegmentBorder : label;
      for (int i = 0; i < neighbours; ++i) {
        const int32_t next = pixel + around[i];
        if (labels[next] != 0) continue;
        const int difference = step(pixel, next);
        queues.append(difference, next);
        // The queues are searched upwards only. If a pixel taken at level 9 queues one at 4, the
        // level has to fall back to 4, or that one would be passed over.
        level = std::min(level, difference);
        labels[next] = kBarrier;
      }
    }
    return grew;
  }
};

template <int Channels>
KelResult segmentGradient(Rows<const uint8_t> source, Rows<uint8_t> markers, KelSize size, KelNormKind norm,
                          KelSegmentFlags flags, void* buffer) {
  if (!buffer) return kelErrNullPtr;
  const int64_t values = int64_t(size.width) * Channels;
  if (const KelResult failed = checkImages(size, Sized{markers, size.width}, Sized{source, values})) return failed;
  if (norm != kelNormInf && norm != kelNormL1) return kelErrBadArg;
  if (size.width < 3 || size.height < 3) return kelOk;

  const int32_t width = size.width;
  const int64_t pixels = int64_t(width) * size.height;
  Scratch scratch(buffer);
  LevelQueues queues(scratch.take<int32_t>(pixels, 4));
  uint8_t* const labels = scratch.take<uint8_t>(pixels, 1);
  uint8_t* const colours = scratch.take<uint8_t>(pixels * Channels, 1);
  // Packed without gaps, so that one pixel number finds both the label and the colour.
  copyRows(source, Rows(colours, width * Channels), width * Channels, size.height);
  std::memset(labels, kBarrier, size_t(pixels));
  // The outermost pixels stay 255. So the neighbours of a flooded pixel lie within the image, and
  // place 0, which ends a queue, is never queued itself.
  copyRows(markers.from(1, 1), Rows(labels + width + 1, width), width - 2, size.height - 2);

  const int touching = flags & kelSegmentBorder8 ? 8 : flags & kelSegmentBorder4 ? 4 : 0;
  const GradientFlood<Channels> flood{norm == kelNormInf ? 8 : 4, touching, Neighbours(width), colours, labels};
  // The frame is copied as well: once anything has grown, the outermost markers come back as 255.
  // Otherwise the markers stay as they were.
  if (flood.run(size, queues)) copyRows({labels, width}, markers, width, size.height);
  return kelOk;
}

}  // namespace
}  // namespace kel::segmentation

using namespace kel::segmentation;

KelResult keliSegmentGradientGetBufferSize_8u_C1R(KelSize roiSize, int* pBufferSize) {
  return answerSize(roiSize, gradientBytes, pBufferSize);
}
KelResult keliSegmentGradientGetBufferSize_8u_C3R(KelSize roiSize, int* pBufferSize) {
  return answerSize(roiSize, gradientBytes, pBufferSize);
}
KelResult keliSegmentGradient_8u_C1IR(const uint8_t* pSrc, int srcStep, uint8_t* pMarker, int markerStep,
                                      KelSize roiSize, KelNormKind norm, KelSegmentFlags flags, uint8_t* pBuffer) {
  return segmentGradient<1>({pSrc, srcStep}, {pMarker, markerStep}, roiSize, norm, flags, pBuffer);
}
KelResult keliSegmentGradient_8u_C3IR(const uint8_t* pSrc, int srcStep, uint8_t* pMarker, int markerStep,
                                      KelSize roiSize, KelNormKind norm, KelSegmentFlags flags, uint8_t* pBuffer) {
  return segmentGradient<3>({pSrc, srcStep}, {pMarker, markerStep}, roiSize, norm, flags, pBuffer);
}
