#include "core/ByteWriter.h"
#include "movies/decode/ChannelOrder.h"

#include <gmock/gmock.h>

namespace {

constexpr int kLeft = 1, kRight = 2, kCentre = 3, kDiscrete = 0x10000;

std::vector<uint8_t> DescribeChannels(std::initializer_list<int> labels) {
    ByteWriter chan;
    chan.Zeros(12).BE32(uint32_t(labels.size()));
    for (const int label : labels) chan.BE32(uint32_t(label)).Zeros(16);
    return chan.Take();
}

TEST(ChannelOrder, DescriptionsOfTheChannelsBringThemInOrder) {
    const ChannelOrder order(DescribeChannels({kCentre, kLeft, kRight}), 3);
    EXPECT_EQ(order.GetLayout(), 7U);
    ASSERT_FALSE(order.IsSorted());
    const uint8_t samples[] = {5, 6, 1, 2, 3, 4, 15, 16, 11, 12, 13, 14, 99};
    const platform::Packet sorted = order.Sort(platform::Packet(samples), 2);
    EXPECT_THAT(sorted.Data(), testing::ElementsAre(1, 2, 3, 4, 5, 6, 11, 12, 13, 14, 15, 16, 99));
}

TEST(ChannelOrder, ChannelsWithoutASpeakerOfTheirOwnStayAsTheyAre) {
    for (const auto& labels :
         {DescribeChannels({kCentre, kLeft, kLeft}), DescribeChannels({kRight, kLeft}),
          DescribeChannels({kDiscrete, kDiscrete + 1, kDiscrete + 2}), std::vector<uint8_t>()}) {
        EXPECT_EQ(ChannelOrder(labels, 3).GetLayout(), 0U);
        EXPECT_TRUE(ChannelOrder(labels, 3).IsSorted());
    }
}

}  // namespace
