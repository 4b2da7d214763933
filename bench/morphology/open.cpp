// Opening and its relatives, beside what they are made of.
#include <vector>

#include "support.h"

using namespace kel::bench;

// The third frame carries the eroded image from the first step to the second when opening is done
// by hand.
static const Frame<uint8_t> source, target, between;

// Holds two records for the same 5x5 square, one for erosion and dilation and one for the compound
// calls, with a single work buffer for both. The closures point back to this object, so it must
// live as long as they do.
static struct Compounds {
  std::vector<uint8_t> members = std::vector<uint8_t>(25, 1), mask, masks, buffer;

  KelMorphSpec* spec() { return reinterpret_cast<KelMorphSpec*>(mask.data()); }
  KelMorphAdvSpec* specs() { return reinterpret_cast<KelMorphAdvSpec*>(masks.data()); }

  Compounds() {
    const KelSize size = source.size(), square{5, 5};
    int specSize, bufferSize;
    keliMorphologyBorderGetSize_8u_C1R(size, square, &specSize, &bufferSize);
    // Both size queries write to the same two variables, so this size has to be used before the
    // next query replaces it.
    mask.resize(size_t(specSize));
    keliMorphAdvGetSize_8u_C1R(size, square, &specSize, &bufferSize);
    masks.resize(size_t(specSize));
    buffer.resize(size_t(bufferSize));
    keliMorphologyBorderInit_8u_C1R(size, members.data(), square, spec(), buffer.data());
    keliMorphAdvInit_8u_C1R(size, members.data(), square, specs(), buffer.data());

    // Wraps a library function into a closure with nothing left to pass; the size is copied
    // because it is local to the constructor.
    const auto run = [=, this](auto operation) {
      return [=, this] {
        operation(source.data(), source.step, target.data(), target.step, size, kelBorderReplicate, 0, specs(),
                  buffer.data());
      };
    };
    Group("open 5x5 8u")
        .add("kelcv", run(keliMorphOpenBorder_8u_C1R))
        .add("top-hat", run(keliMorphTophatBorder_8u_C1R))
        .add("gradient", run(keliMorphGradientBorder_8u_C1R))
        .add("erode, then dilate",
             [=, this] {
               // The order defines an opening: eroding first removes bright spots smaller than the
               // square, and dilating afterwards restores the extent of what is left.
               keliErodeBorder_8u_C1R(source.data(), source.step, between.data(), between.step, size,
                                      kelBorderReplicate, 0, spec(), buffer.data());
               keliDilateBorder_8u_C1R(between.data(), between.step, target.data(), target.step, size,
                                       kelBorderReplicate, 0, spec(), buffer.data());
             })
        .add("copy", [] { copy(source, target); });
  }
} compounds;
