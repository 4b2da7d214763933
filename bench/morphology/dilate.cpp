// Dilation by squares and disks.
#include <memory>
#include <vector>

#include "support.h"

namespace kel::bench {
namespace {

const Frame<uint8_t> bytes, bytesOut;
const Frame<float> floats, floatsOut;

// A mask with its record and work buffer.
struct Mask {
  std::vector<uint8_t> members, spec, buffer;
  int side;

  template <class T> Mask(int side, bool round, const Frame<T>& frame) : members(size_t(side * side)), side(side) {
    for (int y = 0; y < side; ++y) {
      for (int x = 0; x < side; ++x) {
        const int dx = 2 * x - side + 1, dy = 2 * y - side + 1;
        members[size_t(y * side + x)] = !round || dx * dx + dy * dy <= (side - 1) * (side - 1);
      }
    }
    const auto getSize = sizeof(T) == 1 ? keliMorphologyBorderGetSize_8u_C1R : keliMorphologyBorderGetSize_32f_C1R;
    int specSize, bufferSize;
    getSize(frame.size(), {side, side}, &specSize, &bufferSize);
    spec.resize(size_t(specSize));
    buffer.resize(size_t(bufferSize));
    keliMorphologyBorderInit_8u_C1R(frame.size(), members.data(), {side, side}, record(), buffer.data());
  }
  KelMorphSpec* record() { return reinterpret_cast<KelMorphSpec*>(spec.data()); }
};

// One maximum for each member; the compiler works on whole vectors.
template <class T> void plainDilate(const Mask& mask, const Frame<T>& from, const Frame<T>& to) {
  const int reach = mask.side / 2, width = from.width;
  for (int y = reach; y < from.height - reach; ++y) {
    T* __restrict const out = to.row(y);
    std::fill_n(out, from.width, T(0));
    for (int j = 0; j < mask.side; ++j) {
      for (int i = 0; i < mask.side; ++i) {
        if (!mask.members[size_t(j * mask.side + i)]) continue;
        const T* const in = from.row(y + j - reach) + i - reach;
        for (int x = reach; x < width - reach; ++x) out[x] = in[x] > out[x] ? in[x] : out[x];
      }
    }
  }
}

template <class T>
Group dilation(const std::string& name, int side, bool round, const Frame<T>& from, const Frame<T>& to) {
  const auto mask = std::make_shared<Mask>(side, round, from);
  return Group(name)
      .add("kelcv",
           [=, &from, &to] {
             if constexpr (sizeof(T) == 1)
               keliDilateBorder_8u_C1R(from.data(), from.step, to.data(), to.step, from.size(), kelBorderReplicate, 0,
                                       mask->record(), mask->buffer.data());
             else
               keliDilateBorder_32f_C1R(from.data(), from.step, to.data(), to.step, from.size(), kelBorderReplicate, 0,
                                        mask->record(), mask->buffer.data());
           })
      .add("plain loop", [=, &from, &to] { plainDilate(*mask, from, to); })
      .add("copy", [&from, &to] { copy(from, to); });
}

const Group groups[] = {
    dilation("dilate 3x3 8u", 3, false, bytes, bytesOut),
    dilation("dilate 15x15 8u", 15, false, bytes, bytesOut),
    dilation("dilate 61x61 8u", 61, false, bytes, bytesOut),
    dilation("dilate 7x7 disk 8u", 7, true, bytes, bytesOut),
    dilation("dilate 15x15 disk 8u", 15, true, bytes, bytesOut),
    dilation("dilate 3x3 32f", 3, false, floats, floatsOut),
    dilation("dilate 15x15 32f", 15, false, floats, floatsOut),
};

}  // namespace
}  // namespace kel::bench
