#include <gtest/gtest.h>

#include <cfloat>

int main(int argc, char **argv) {
#ifdef _WIN32
    // Windows programs compute with 53 bits; mingw's start-up code leaves the processor at 64.
    _controlfp(_PC_53, _MCW_PC);
#endif
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
