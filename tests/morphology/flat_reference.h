// Dilation and erosion written down from their definition, one pixel and one member at a time.
#pragma once

#include <algorithm>
#include <limits>
#include <vector>

#include "support/border.h"

namespace kel::test {

struct Mask {
  KelSize size;
  std::vector<uint8_t> bytes;

  // Shapes: Full, Empty, Disk, Cross, Zigzag, or Some of the members.
  Mask(int width, int height, char shape) : size{width, height}, bytes(size_t(width * height)) {
    std::mt19937 random(uint32_t(width * 100 + height));
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        const int dx = 2 * x - (width - 1), dy = 2 * y - (height - 1);
        const bool isMember =
            shape == 'F' || (shape == 'S' && random() % 3 == 0) || (shape == 'C' && dx * dy == 0) ||
            (shape == 'Z' && (dy > 0) == (x % 2 != 0)) ||
            (shape == 'D' && dx * dx * height * height + dy * dy * width * width <= width * width * height * height);
        bytes[size_t(y * width + x)] = isMember ? uint8_t(1 + random() % 255) : 0;
      }
    }
  }
  bool isFull() const { return std::count(bytes.begin(), bytes.end(), 0) == 0; }
  bool copies() const { return bytes.size() == 1 || std::count(bytes.begin(), bytes.end(), 0) == int(bytes.size()); }
  KelSize reach() const { return {size.width / 2, size.height / 2}; }  // beyond each side that lies in memory
  int numberOfPixels() const { return size.width * size.height; }
};

// Which region of an image is filtered, and how it continues.
template <class T> struct Region {
  KelRect place;
  KelBorderKind border;
  const T* value;
};

// Floats tell in which order they are compared: of equal ones and next to a NaN, the later one is taken. Where the mask
// is a rectangle with odd sides, first each row is done from left to right; then the rows, beginning with the last one
// whose number, counted from the first that the piece reaches, is a multiple of the mask's height. The image is done in
// pieces: the rows at the top and the bottom that look beyond it, and those in between.
inline int firstRowTaken(int y, int width, int height, KelBorderKind border, const Mask& mask) {
  const int maskHeight = mask.size.height, reach = maskHeight / 2;
  int start = 0;
  if (mask.size.width < width && maskHeight < height) {
    if (!(border & 16) && y >= reach) start = reach;
    if (!(border & 32) && y >= height - reach) start = height - reach;
  }
  return (maskHeight - (y - start) % maskHeight) % maskHeight;
}

template <class T>
void plainMorph(bool dilates, const Image<T>& image, Region<T> region, const Mask& mask, Image<T>& out,
                bool turned = false) {
  const auto take = [&](T a, T b) { return (dilates ? a > b : a < b) ? a : b; };
  const int left = region.place.x, top = region.place.y, width = region.place.width, height = region.place.height;
  const T neutral = dilates ? std::numeric_limits<T>::lowest() : std::numeric_limits<T>::max();
  const T neutrals[] = {neutral, neutral, neutral, neutral};
  if ((region.border & 15) == kelBorderDefault) {
    region.border += kelBorderConst - kelBorderDefault;
    region.value = neutrals;
  }
  const bool isRectangle = mask.isFull() && mask.size.width % 2 && mask.size.height % 2;
  const int maskWidth = mask.size.width, maskHeight = mask.size.height;

  out.fill([&](int x, int y, int c) {
    if (mask.copies()) return image.get(left + x, top + y, c);
    const int first = isRectangle ? firstRowTaken(y, width, height, region.border, mask) : 0;
    T result = neutral;
    for (int j = 0; j < maskHeight; ++j) {
      T ofRow = neutral;
      for (int i = 0; i < maskWidth; ++i) {
        const int row = (first + j) % maskHeight, member = row * maskWidth + i;
        if (!mask.bytes[size_t(turned ? mask.numberOfPixels() - 1 - member : member)]) continue;
        const int dx = i - (turned ? maskWidth / 2 : (maskWidth - 1) / 2);
        const int dy = row - (turned ? maskHeight / 2 : (maskHeight - 1) / 2);
        const T pixel = borderedPixel(image, region.place, region.border, region.value, x + dx, y + dy, c);
        ofRow = isRectangle && i == 0 ? pixel : take(isRectangle ? ofRow : result, pixel);
        if (!isRectangle) result = ofRow;
      }
      if (isRectangle) result = j == 0 ? ofRow : take(result, ofRow);
    }
    return result;
  });
}

// Floats of few values, among them zeros of both signs, infinities and NaN; without those in some images, and if
// `isTame`. Otherwise all values there are.
template <class T> void fillForMorphology(Image<T>& image, uint32_t seed, bool isTame) {
  if constexpr (std::is_floating_point_v<T>) {
    // Half of the images have no NaN, and mostly zeros.
    const float values[] = {0.0f, -0.0f, 1, -1, INFINITY, -INFINITY, NAN, 2};
    std::mt19937 random(seed);
    const bool hasNaN = random() % 2, hasNone = isTame || random() % 4 == 0;
    image.fill([&](int, int, int) {
      if (hasNone) return float(int(random() % 1000) - 500);
      return hasNaN || random() % 50 == 0 ? values[random() % (hasNaN ? 8 : 6)] : values[random() % 2];
    });
  } else {
    image.randomize(seed);
  }
}

// The order in which the 3 x 3 square takes floats is free.
inline bool isFreeInOrder(const Mask& mask) { return mask.isFull() && mask.size.width == 3 && mask.size.height == 3; }

}  // namespace kel::test
