#include "kelcv/types.h"

// The build passes KELCV_MAJOR, KELCV_MINOR, KELCV_PATCH and KELCV_BUILD, the last as eight
// hexadecimal digits without a prefix, so that number and text cannot differ.
#define TEXT(x) #x
#define TEXT_OF(x) TEXT(x)
#define HEXADECIMAL(digits) 0x##digits
#define NUMBER_OF(digits) HEXADECIMAL(digits)

static constexpr KelLibVersion version = {
    KELCV_MAJOR,
    KELCV_MINOR,
    KELCV_PATCH,
    NUMBER_OF(KELCV_BUILD),
    {'q', '3', 0, 0},
    "kelCV SSE4.2 (q3)",
    TEXT_OF(KELCV_MAJOR) "." TEXT_OF(KELCV_MINOR) "." TEXT_OF(KELCV_PATCH) " (r0x" TEXT_OF(KELCV_BUILD) ")",
    __DATE__,
};

const KelLibVersion* kelcvGetLibVersion(void) { return &version; }
