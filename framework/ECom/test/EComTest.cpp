#include "ECom/CEComPtr.h"
#include "ECom/CEComUnknown.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

class IOne : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IOne"};
    virtual int One() = 0;
};

class ITwo : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ITwo"};
    virtual int Two() = 0;
};

constexpr SEComGuid CLSID_CThing{"CThing"};

class CThing : public CEComDelegatingUnknown, public IOne, public ITwo
{
public:
    explicit CThing(IEComUnknown* pOuter) : CEComDelegatingUnknown(pOuter) { ++ms_nAlive; }
    ~CThing() override { --ms_nAlive; }
    JX_ECOM_UNKNOWN

    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        return OfferIf<IOne, ITwo>(this, riid, ppInterface)
                   ? resS_OK
                   : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
    }
    JxResult InitializeInstance() override { return ms_resInitialize; }
    void UninitializeInstance(bool* pbDeleteThis) override
    {
        ++ms_nUninitialized;
        // What an object does that hands itself to others while it winds up.
        CEComPtr<IOne>::Share(this);
        CEComDelegatingUnknown::UninitializeInstance(pbDeleteThis);
    }
    int One() override { return 1; }
    int Two() override { return 2; }

    static inline int ms_nAlive = 0;
    static inline int ms_nUninitialized = 0;
    static inline JxResult ms_resInitialize = resS_OK;
};

class EComTest : public testing::Test
{
protected:
    void SetUp() override
    {
        CThing::ms_nUninitialized = 0;
        CThing::ms_resInitialize = resS_OK;
        InitializeECom();
        ASSERT_EQ(RegisterECom(CLSID_CThing, &CreateEComObject<CThing>), resS_OK);
    }
    void TearDown() override
    {
        EXPECT_EQ(CThing::ms_nAlive, 0);
        EXPECT_EQ(UnregisterECom(CLSID_CThing), resS_OK);
        FinalizeECom();
    }
};

TEST_F(EComTest, KnowsClassesByTheirNames)
{
    static const char szOtherCopy[] = "CThing";
    static constexpr SEComGuid CLSID_Shorter{"CThin"};
    const SEComGuid clsidCopy{szOtherCopy};
    EXPECT_EQ(RegisterECom(clsidCopy, &CreateEComObject<CThing>), resFE_DUPLICATE);
    EXPECT_EQ(UnregisterECom(CLSID_Shorter), resFE_INVALID_STATE);

    CEComPtr<IOne> one;
    EXPECT_EQ(one.CreateInstance(CLSID_Shorter), resFE_TAVIKFW_ECOM_CLASS_NOT_REGISTERED);
    EXPECT_FALSE(one);
    ASSERT_EQ(one.CreateInstance(clsidCopy), resS_OK);
    EXPECT_EQ(one->One(), 1);
}

TEST_F(EComTest, AnObjectLivesUntilItsLastReferenceGoes)
{
    CEComPtr<IOne> one;
    ASSERT_EQ(one.CreateInstance(CLSID_CThing), resS_OK);
    CEComPtr<ITwo> two;
    ASSERT_EQ(two.QueryFrom(one.Get()), resS_OK);
    EXPECT_EQ(two->Two(), 2);
    one.Reset();
    EXPECT_EQ(CThing::ms_nAlive, 1);
    two.Reset();
    EXPECT_EQ(CThing::ms_nAlive, 0);
    EXPECT_EQ(CThing::ms_nUninitialized, 1);
}

TEST_F(EComTest, AFailedStartEndsTheObject)
{
    CThing::ms_resInitialize = resFE_TIMEOUT;
    CEComPtr<IOne> one;
    EXPECT_EQ(one.CreateInstance(CLSID_CThing), resFE_TIMEOUT);
    EXPECT_FALSE(one);
    EXPECT_EQ(CThing::ms_nAlive, 0);
}

TEST_F(EComTest, AllInterfacesOfAnObjectAreOneIdentity)
{
    CEComPtr<IOne> one;
    CEComPtr<IOne> other;
    CEComPtr<ITwo> two;
    ASSERT_EQ(one.CreateInstance(CLSID_CThing), resS_OK);
    ASSERT_EQ(other.CreateInstance(CLSID_CThing), resS_OK);
    ASSERT_EQ(two.QueryFrom(one.Get()), resS_OK);
    EXPECT_TRUE(IsEqualECom(one.Get(), two.Get()));
    EXPECT_FALSE(IsEqualECom(other.Get(), two.Get()));
}

TEST_F(EComTest, AnInnerObjectPassesForItsOuterOne)
{
    CEComPtr<IOne> outer;
    ASSERT_EQ(outer.CreateInstance(CLSID_CThing), resS_OK);

    void* pNothing = &outer;
    EXPECT_EQ(CreateEComInstance(CLSID_CThing, outer.Get(), ITwo::ms_iid, &pNothing), resFE_TAVIKFW_ECOM_NO_INTERFACE);
    EXPECT_EQ(pNothing, nullptr);

    IEComUnknown* pHandle = nullptr;
    ASSERT_EQ(CreateEComInstance(CLSID_CThing, outer.Get(), &pHandle), resS_OK);
    EXPECT_EQ(CThing::ms_nAlive, 2);
    CEComPtr<ITwo> inner;
    ASSERT_EQ(inner.QueryFrom(pHandle), resS_OK);
    EXPECT_TRUE(IsEqualECom(inner.Get(), outer.Get()));

    // An interface of the part keeps the whole alive.
    outer.Reset();
    EXPECT_EQ(CThing::ms_nAlive, 2);
    ASSERT_EQ(outer.QueryFrom(inner.Get()), resS_OK);
    inner.Reset();
    ReleaseIf(pHandle);
    EXPECT_EQ(CThing::ms_nAlive, 1);
}

} // namespace
