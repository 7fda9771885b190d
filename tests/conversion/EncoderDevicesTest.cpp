#include "conversion/EncoderDevices.h"

#include <gtest/gtest.h>

TEST(EncoderDevices, AreCountedByModelAndPort) {
    const EncoderUSBModel models[] = {{{2, 0x1111, 1}, false, false},
                                      {{2, 0x1111, 2}, true, false},
                                      {{1, 0x1111, 3}, false, false},
                                      {{2, 0x1111, 4}, false, true}};
    const EncoderDeviceCounts counts = CountEncoderDevices(
        {{0x1111, 1, 480}, {0x1111, 2, 12}, {0x1111, 2}, {0x1111, 3, 480}, {0x1111, 4, 12}, {0x2222, 1, 480}},
        models);
    EXPECT_EQ(counts.encoders, 3);
    EXPECT_EQ(counts.needingFirmware, 2);
    EXPECT_EQ(counts.onSlowPorts, 2) << "an unknown speed counts as slow";
    EXPECT_EQ(counts.inFirmwareMode, 1);
}
