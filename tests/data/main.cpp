// The main function of these tests. For each simulated phone, they run this program again as a child process.
#include <gtest/gtest.h>

#include "standins/phone/Phone.h"

int main(int count, char** arguments) {
    if (const auto code = Velmora::Demo::Phone::RunIfAsked(count, arguments)) return *code;
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
