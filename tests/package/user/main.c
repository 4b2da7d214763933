/*
 * Prints the library's name and version, failing unless printf wrote something.
 */
#include <kelcv.h>
#include <stdio.h>

int main(void) {
  const KelLibVersion* version = kelcvGetLibVersion();
  return printf("%s %s\n", version->name, version->version) > 0 ? 0 : 1;
}
