// Dilation by rectangles, disks and two members far apart.
#include <memory>
#include <vector>

#include "support.h"

namespace kel::bench {
namespace {

// Outputs can be const too, because row() and data() of a const frame still give writable pixels.
const Frame<uint8_t> bytes, bytesOut;
const Frame<uint16_t> words, wordsOut;
const Frame<float> floats, floatsOut;
// Their rows lie multiples of 4096 bytes apart, where they share places in the cache.
const Frame<uint8_t> pagedBytes(4096, 506), pagedBytesOut(4096, 506);
// 2048 floats make rows of 8192 bytes. 2048 * 1012 pixels are as many as 4096 * 506, and close to
// 1920 * 1080, so the times can be compared.
const Frame<float> pagedFloats(2048, 1012), pagedFloatsOut(2048, 1012);

// Corners has just two members, the first and the last of the mask, so the distance between them
// grows with the mask while the work of the plain loop does not.
enum class Shape { Rectangle, Disk, Corners };

// A mask with its record and work buffer.
struct Mask {
  KelSize size;
  std::vector<uint8_t> members, spec, buffer;

  template <class T>
  Mask(KelSize size, Shape shape, const Frame<T>& frame) : size(size), members(size_t(size.width * size.height)) {
    for (int y = 0; y < size.height; ++y) {
      for (int x = 0; x < size.width; ++x) {
        // Doubled distances from the centre stay whole for even sizes as well: a width of 4 gives
        // -3, -1, 1, 3 and a width of 7 gives -6 to 6. The disk limit is doubled likewise, so for
        // 7 it is 36: (-6, 0) is inside and (-6, -6) is not.
        const int dx = 2 * x - size.width + 1, dy = 2 * y - size.height + 1;
        const bool isInDisk = dx * dx + dy * dy <= (size.width - 1) * (size.width - 1);
        members[size_t(y * size.width + x)] = shape == Shape::Rectangle || (shape == Shape::Disk && isInDisk);
      }
    }
    // Corners gets its two members here, as the loop left it empty. The other shapes are
    // symmetric, so their last member already equals the first and nothing changes.
    members.front() = members.back() = members.front() || shape == Shape::Corners;
    // Sizes depend on the pixel type, which is told apart by its bytes; the three functions share
    // a signature, so one pointer can hold whichever is chosen.
    const auto getSize = sizeof(T) == 1   ? keliMorphologyBorderGetSize_8u_C1R
                         : sizeof(T) == 2 ? keliMorphologyBorderGetSize_16u_C1R
                                          : keliMorphologyBorderGetSize_32f_C1R;
    int specSize, bufferSize;
    getSize(frame.size(), size, &specSize, &bufferSize);
    spec.resize(size_t(specSize));
    buffer.resize(size_t(bufferSize));
    // The 8u initialiser serves all pixel types here. It has to follow both resizes, since it is
    // given pointers into the two vectors.
    keliMorphologyBorderInit_8u_C1R(frame.size(), members.data(), size, record(), buffer.data());
  }
  // Points into spec, so it holds until that vector is resized or destroyed.
  KelMorphSpec* record() { return reinterpret_cast<KelMorphSpec*>(spec.data()); }
};

// One maximum for each member; the compiler works on whole vectors.
template <class T> void plainDilate(const Mask& mask, const Frame<T>& from, const Frame<T>& to) {
  // An even mask reaches one pixel further right and down than left and up: for 100 that is 49
  // before and 50 after. In a row of 1920, x then runs from 49 to 1869 and the window stays
  // inside.
  const int left = (mask.size.width - 1) / 2, top = (mask.size.height - 1) / 2;
  const int end = from.width - mask.size.width / 2, bottom = mask.size.height / 2;
  for (int y = top; y < from.height - bottom; ++y) {
    // Promises that the output does not overlap the input, so that whole vectors can be written
    // without checks. The two frames must therefore differ.
    T* __restrict const out = to.row(y);
    // The maxima build up in the output itself, so the row must be reset first. 0 is the lowest
    // value of the unsigned types.
    std::fill_n(out, from.width, T(0));
    for (int j = 0; j < mask.size.height; ++j) {
      for (int i = 0; i < mask.size.width; ++i) {
        if (!mask.members[size_t(j * mask.size.width + i)]) continue;
        // Shifted so that in[x] is the pixel which this member sees from x: with a 3x3 mask, i = 0
        // gives the left neighbour and i = 2 the right one.
        const T* const in = from.row(y + j - top) + i - left;
        for (int x = left; x < end; ++x) out[x] = in[x] > out[x] ? in[x] : out[x];
      }
    }
  }
}

template <class T>
Group dilation(const std::string& name, KelSize size, Shape shape, const Frame<T>& from, const Frame<T>& to) {
  // Shared, so that the closures use one mask and keep it alive after this function returns.
  const auto mask = std::make_shared<Mask>(size, shape, from);
  return Group(name)
      .add("kelcv",
           [=, &from, &to] {
             // Generic because the library functions differ in their pointer types. The choice
             // below must be made by if constexpr, as a call for another pixel type would not
             // compile.
             const auto run = [&](auto dilate) {
               dilate(from.data(), from.step, to.data(), to.step, from.size(), kelBorderReplicate, 0, mask->record(),
                      mask->buffer.data());
             };
             if constexpr (sizeof(T) == 1)
               run(keliDilateBorder_8u_C1R);
             else if constexpr (sizeof(T) == 2)
               run(keliDilateBorder_16u_C1R);
             else
               run(keliDilateBorder_32f_C1R);
           })
      .add("plain loop", [=, &from, &to] { plainDilate(*mask, from, to); })
      .add("copy", [&from, &to] { copy(from, to); });
}

// Building this table prepares every mask. The frames must be defined above it, since objects of
// one file are initialised in order and the masks ask the frames for their size.
const Group groups[] = {
    dilation("dilate 3x3 8u", {3, 3}, Shape::Rectangle, bytes, bytesOut),
    dilation("dilate 15x15 8u", {15, 15}, Shape::Rectangle, bytes, bytesOut),
    dilation("dilate 61x61 8u", {61, 61}, Shape::Rectangle, bytes, bytesOut),
    dilation("dilate 61x61 8u, steps of 4096 bytes", {61, 61}, Shape::Rectangle, pagedBytes, pagedBytesOut),
    dilation("dilate 7x7 disk 8u", {7, 7}, Shape::Disk, bytes, bytesOut),
    dilation("dilate 15x15 disk 8u", {15, 15}, Shape::Disk, bytes, bytesOut),
    dilation("dilate 63x63 disk 8u", {63, 63}, Shape::Disk, bytes, bytesOut),
    dilation("dilate 65x65 disk 8u", {65, 65}, Shape::Disk, bytes, bytesOut),
    dilation("dilate 129x129 disk 8u", {129, 129}, Shape::Disk, bytes, bytesOut),
    dilation("dilate 3x3 corners 8u", {3, 3}, Shape::Corners, bytes, bytesOut),
    dilation("dilate 513x513 corners 8u", {513, 513}, Shape::Corners, bytes, bytesOut),
    dilation("dilate 129x129 disk 16u", {129, 129}, Shape::Disk, words, wordsOut),
    dilation("dilate 3x3 32f", {3, 3}, Shape::Rectangle, floats, floatsOut),
    dilation("dilate 15x15 32f", {15, 15}, Shape::Rectangle, floats, floatsOut),
    dilation("dilate 61x61 32f", {61, 61}, Shape::Rectangle, floats, floatsOut),
    dilation("dilate 61x61 32f, steps of 8192 bytes", {61, 61}, Shape::Rectangle, pagedFloats, pagedFloatsOut),
    dilation("dilate 100x100 32f", {100, 100}, Shape::Rectangle, floats, floatsOut),
    dilation("dilate 129x1 32f", {129, 1}, Shape::Rectangle, floats, floatsOut),
    dilation("dilate 129x129 32f", {129, 129}, Shape::Rectangle, floats, floatsOut),
    dilation("dilate 7x7 disk 32f", {7, 7}, Shape::Disk, floats, floatsOut),
    dilation("dilate 31x31 disk 32f", {31, 31}, Shape::Disk, floats, floatsOut),
};

}  // namespace
}  // namespace kel::bench
