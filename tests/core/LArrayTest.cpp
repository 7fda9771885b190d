#include "core/LArray.h"

#include <gtest/gtest.h>

#include <numeric>

namespace {

std::vector<int> Contents(const TArray<int>& array) {
    std::vector<int> items;
    for (int32_t i = 1, item; array.Get(i, item); ++i) items.push_back(item);
    return items;
}

int CompareInts(const void* a, const void* b, size_t) {
    return *static_cast<const int*>(a) - *static_cast<const int*>(b);
}

}  // namespace

TEST(LArray, ChangesAtTheEdges) {
    TArray<int> array;
    const int items[] = {1, 2, 3};
    EXPECT_EQ(array.InsertItems(3, 99, items), 1);
    EXPECT_EQ(array.InsertItems(1, -5, &items[2]), 1);
    EXPECT_EQ(array.InsertItems(1, LArray::kLastIndex, &items[0]), 5);
    EXPECT_EQ(Contents(array), (std::vector<int>{3, 1, 2, 3, 1}));
    array.MoveItem(1, 4);
    array.MoveItem(LArray::kLastIndex, 2);
    array.MoveItem(0, 2);
    EXPECT_EQ(Contents(array), (std::vector<int>{1, 1, 2, 3, 3}));
    EXPECT_EQ(array.IndexOf(2), 3);
    EXPECT_EQ(array.IndexOf(7), 0);
    array.Lock();
    array.RemoveItems(1, 1);
    EXPECT_EQ(array.Add(5), 0);
    array.Unlock();
    array.RemoveItems(1, 6);
    array.RemoveItems(9, 4);
    EXPECT_EQ(Contents(array), (std::vector<int>{1, 1, 2}));
    int untouched = 42;
    EXPECT_FALSE(array.Get(4, untouched) || array.Get(0, untouched));
    EXPECT_EQ(untouched, 42);
}

TEST(LArray, KeepsItselfSorted) {
    TArray<int> array(CompareInts, true);
    const int items[] = {5, -1, 300, 5, 7};
    EXPECT_EQ(array.InsertItems(5, 1, items), 1);
    array.MoveItem(1, 3);
    EXPECT_EQ(Contents(array), (std::vector<int>{-1, 5, 5, 7, 300}));
    EXPECT_EQ(array.IndexOf(5), 2);
    EXPECT_EQ(array.IndexOf(6), 0);
}

TEST(LArray, CursorsStayValidAcrossChanges) {
    auto array = std::make_unique<TArray<int>>();
    for (int i = 1; i <= 5; ++i) array->Add(i);
    LArray::Cursor cursor(*array);
    int item = 0;
    EXPECT_TRUE(cursor.Next(&item) && cursor.Next(&item));
    array->InsertItems(1, 1, &item);
    array->RemoveItems(1, 3);  // the current one
    EXPECT_TRUE(cursor.Next(&item));
    EXPECT_EQ(item, 3);
    EXPECT_TRUE(cursor.Previous(&item));
    EXPECT_EQ(item, 1);
    array.reset();
    EXPECT_FALSE(cursor.Next(&item));
}
