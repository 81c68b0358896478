/*
 * Checks the linked list and the queue and stack. Pointers to elements must survive sorting,
 * swapping, splitting and merging, access by index must stay right when handles change the list,
 * and the nodes of erased elements must remain in the capacity.
 */
#include "Cap/CList.h"
#include "CCounted.h"
#include "Cap/CQueue.h"
#include "Cap/CStack.h"

#include <gtest/gtest.h>

using namespace JxTech;

TEST(CList, KeepsItsElementsWhereTheyAre)
{
    CList<int> lst = {3, 1, 2};
    int* const pOne = lst[1];
    lst.Sort();
    EXPECT_EQ(lst[0], pOne);
    lst.Swap(0, 2);
    EXPECT_EQ(lst[2], pOne);
    CList<int> lstOther;
    // The list is 3, 2, 1 by now; from index 1 on, 2 and 1 go to the other list.
    lst.Split(1, lstOther);
    EXPECT_EQ(lstOther[1], pOne);
    lst.Merge(0, lstOther);
    // Find takes an index and gives a handle: after the merge 1 stands at index 1.
    lst.MoveToFirst(lst.Find(1));
    EXPECT_EQ(lst[0], pOne);
}

TEST(CList, MovesElementsToItsEnds)
{
    CList<int> lst = {1, 2, 3};
    lst.MoveToLast(lst.Find(2));
    lst.MoveToFirst(lst.Find(0));
    lst.MoveToLast(lst.Find(3)); // None.
    EXPECT_EQ(lst, (CList<int>{1, 2, 3}));
    lst.MoveToLast(lst.Find(0));
    EXPECT_EQ(lst, (CList<int>{2, 3, 1}));
    lst.MoveToFirst(lst.Find(1));
    EXPECT_EQ(lst, (CList<int>{3, 2, 1}));
}

TEST(CList, FindsByIndexAfterChangesThroughHandles)
{
    CList<int> lst = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    // Reading by index first matters, as a position remembered from it would be wrong after the
    // erasure in front of it.
    EXPECT_EQ(*lst[5], 5);
    lst.Erase(lst.Find(2));
    EXPECT_EQ(*lst[5], 6);
    lst.Erase(lst.Find(5));
    EXPECT_EQ(*lst[5], 7);
    // A handle to nothing erases nothing: 10 elements less 2 are 8.
    lst.Erase(CList<int>::SPtr());
    EXPECT_EQ(lst.GetSize(), 8u);
}

TEST(CList, KeepsTheNodesOfErasedElementsForNewOnes)
{
    CList<int> lst = {1, 2, 3, 4, 5};
    lst.Erase(1, 100);
    EXPECT_EQ(lst.GetSize(), 1u);
    EXPECT_EQ(lst.GetCapacity(), 5u);

    CList<int> lstOther = {6, 7};
    // Two elements change lists, yet both capacities stay, 5 and 2.
    lst.Merge(1, lstOther);
    EXPECT_EQ(lst.GetCapacity(), 5u);
    EXPECT_EQ(lstOther.GetCapacity(), 2u);
    // Elements in use set the lower limit, here 3.
    lst.ReduceCapacity(0);
    EXPECT_EQ(lst.GetCapacity(), 3u);
}

TEST(CList, SortsEqualElementsInTheirOrder)
{
    CList<int> lst = {31, 12, 32, 11, 13, 21};
    // Only the tens are compared, so 12, 11 and 13 are equal and must keep that order.
    lst.Sort([](int nFirst, int nSecond) { return nFirst / 10 - nSecond / 10; });
    EXPECT_EQ(lst, (CList<int>{12, 11, 13, 21, 31, 32}));
}

TEST(CQueue, AnswersInTheOrderOfArrivalAndAStackInTheOpposite)
{
    CQueue<CString> queue;
    CStack<CString> stack;
    EXPECT_EQ(queue.Front(), nullptr);
    EXPECT_EQ(stack.Top(), nullptr);
    // Popping from an empty container does nothing.
    queue.Pop();
    stack.Pop();
    for (const char* psz : {"a", "b"})
    {
        queue.Push(psz);
        stack.Push(psz);
    }
    EXPECT_EQ(*queue.Front(), "a");
    EXPECT_EQ(*stack.Top(), "b");
    queue.Pop();
    stack.Pop();
    EXPECT_EQ(*queue.Front(), "b");
    EXPECT_EQ(*stack.Top(), "a");
}
