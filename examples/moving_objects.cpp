#include <kelcv.h>
int main() { return kelcvGetLibVersion() ? 0 : 1; }
