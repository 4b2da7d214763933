// Finds what moves in a noisy scene. The frames are drawn in memory. The library learns the background from them and
// marks what is not part of it, removes specks, and finds each object. The last frame is written as a picture, with a
// box around everything that moves.
#include <kelcv.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <random>
#include <vector>

constexpr int width = 640, height = 480, frames = 200;
using Picture = std::vector<uint8_t>;  // blue, green, red

// A striped wall under a flickering lamp, and two balls that cross it.
Picture draw(int time) {
  static std::mt19937 random(1);
  static std::normal_distribution<float> noise(0, 4);
  Picture picture(width * height * 3);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const bool ball =
          std::hypot(x - time * 3 % width, y - 150) < 30 || std::hypot(x - 450, y - time * 2 % height) < 20;
      for (int c = 0; c < 3; ++c) {
        const float wall = 90 + 30 * std::sin(x * 0.05f + c) + y * 0.1f, light = 3 * std::sin(time * 0.7f);
        picture[(y * width + x) * 3 + c] = uint8_t((ball ? 220 - 60 * c : wall) + light + noise(random));
      }
    }
  }
  return picture;
}

// A bitmap file, rows from the top.
void save(const char* name, const Picture& picture) {
  const int32_t header[] = {54 + width * height * 3, 0, 54, 40, width, -height, 1 | 24 << 16, 0, 0, 0, 0, 0, 0};
  FILE* file = std::fopen(name, "wb");
  if (!file) return;
  std::fwrite("BM", 1, 2, file);
  std::fwrite(header, 1, sizeof header, file);
  std::fwrite(picture.data(), 1, picture.size(), file);
  std::fclose(file);
  std::printf("wrote %s\n", name);
}

int main(int count, char** arguments) {
  const KelSize size{width, height};
  KelFGMMModel model{};
  model.historyFrames = 400;  // slower than anything here crosses its own width
  model.gaussInUse = 4;       // colours that a pixel of the background may have by turns
  model.varianceInit = 50, model.varianceMin = 10, model.varianceMax = 200;
  model.matchDistance = 9, model.backgroundDistance = 16;
  model.backgroundWeight = 0.9f;
  model.decayPrior = 0.05f;
  int bytes, openingBytes, workBytes, fillBytes;
  keliFGMMGetBufferSize_8u_C3R(size, model.gaussInUse, &bytes);
  std::vector<uint8_t> modelMemory(bytes);
  auto* state = reinterpret_cast<KelFGMMState*>(modelMemory.data());
  keliFGMMInit_8u_C3R(size, model.gaussInUse, &model, state);

  // An opening removes all marks that do not hold a square of 5 x 5.
  const std::vector<uint8_t> square(5 * 5, 1);
  keliMorphAdvGetSize_8u_C1R(size, {5, 5}, &openingBytes, &workBytes);
  keliFloodFillGetSize(size, &fillBytes);
  std::vector<uint8_t> openingMemory(openingBytes), work(std::max(workBytes, fillBytes));
  auto* opening = reinterpret_cast<KelMorphAdvSpec*>(openingMemory.data());
  keliMorphAdvInit_8u_C1R(size, square.data(), {5, 5}, opening, work.data());

  Picture picture;
  std::vector<uint8_t> marks(width * height);
  std::vector<KelRect> boxes;
  std::chrono::duration<double> busy{};
  for (int time = 0; time < frames; ++time) {
    picture = draw(time);
    const auto start = std::chrono::steady_clock::now();
    keliFGMMForeground_8u_C3R(picture.data(), width * 3, marks.data(), width, size, state, &model, -1);
    keliMorphOpenBorder_8u_C1R(marks.data(), width, marks.data(), width, size, kelBorderReplicate, 0, opening,
                               work.data());
    boxes.clear();
    for (auto mark = marks.begin(); (mark = std::find(mark, marks.end(), 255)) != marks.end();) {
      const int place = int(mark - marks.begin());
      KelFillRegion object;  // filled with another value, so that it is not found again
      keliFloodFill_8Con_8u_C1IR(marks.data(), width, size, {place % width, place / width}, 1, &object, work.data());
      boxes.push_back(object.rect);
    }
    busy += std::chrono::steady_clock::now() - start;
  }
  std::printf("%zu objects; %.0f frames of %d x %d pixels a second\n", boxes.size(), frames / busy.count(), width,
              height);

  for (const KelRect& box : boxes) {
    for (int y = box.y; y < box.y + box.height; ++y) {
      for (int x = box.x; x < box.x + box.width; ++x) {
        const bool inside = x > box.x && x < box.x + box.width - 1 && y > box.y && y < box.y + box.height - 1;
        if (!inside) std::fill_n(&picture[(y * width + x) * 3], 3, 255);
      }
    }
  }
  save(count > 1 ? arguments[1] : "moving.bmp", picture);
}
