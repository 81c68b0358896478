/*
 * Tests how a document reads XML text into its tree and writes it back. The fixture registers a
 * small parser component built on expat; Parse of the document reaches it through the class id,
 * and the component passes expat's callbacks on to the IXmlParserMgr that it was given. The tests
 * then compare the serialized tree with the expected text, and go on to size limits, very large
 * documents and an allocator that runs dry.
 */
#include "XmlTreeFixture.h"

#include <expat.h>
#include <vector>

using namespace JxTech;

namespace
{

// Stands in for the parser component, with expat's own reading of namespaces.
class CParserComponent : public CEComDelegatingUnknown, public IXmlParser
{
public:
    explicit CParserComponent(IEComUnknown* pOuter) : CEComDelegatingUnknown(pOuter) {}
    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        return OfferIf<IXmlParser>(this, riid, ppInterface)
                   ? resS_OK
                   : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
    }

    JxResult Parse(IXmlParserMgr* pMgr, std::string_view text) override
    {
        m_pMgr = pMgr;
        // Expat joins the namespace URI and the local name with this bar; a name without a
        // namespace comes without one.
        const XML_Parser pParser = XML_ParserCreateNS(nullptr, '|');
        XML_SetUserData(pParser, this);
        XML_SetStartNamespaceDeclHandler(pParser, [](void* p, const char* pszPrefix, const char* pszUri) {
            // Expat reports the declarations of an element before its start, so they are gathered
            // here until Start hands them on.
            static_cast<CParserComponent*>(p)->m_vecDeclarations.push_back({pszPrefix, pszUri});
        });
        XML_SetElementHandler(pParser, &Start,
                              [](void* p, const char*) { static_cast<CParserComponent*>(p)->m_pMgr->EvEndElement(); });
        XML_SetCharacterDataHandler(pParser, [](void* p, const char* pc, int nLength) {
            static_cast<CParserComponent*>(p)->m_pMgr->EvCharacterData({pc, static_cast<size_t>(nLength)});
        });
        const bool bParsed = XML_Parse(pParser, text.data(), static_cast<int>(text.size()), XML_TRUE) == XML_STATUS_OK;
        XML_ParserFree(pParser);
        return bParsed ? resS_OK : resFE_FAIL;
    }

private:
    // Splits a name in place: "u|x" becomes two texts in one buffer, "u" and "x", because the bar
    // is overwritten with a null. Without a bar, Uri() is null and Name() is the whole text.
    struct SName
    {
        explicit SName(const char* psz) : m_str(psz), m_uBar(m_str.find('|'))
        {
            if (m_uBar != std::string::npos)
            {
                m_str[m_uBar] = '\0';
            }
        }
        const char* Uri() const { return m_uBar == std::string::npos ? nullptr : m_str.c_str(); }
        const char* Name() const { return m_str.c_str() + (m_uBar == std::string::npos ? 0 : m_uBar + 1); }
        // Must stay ahead of m_uBar, whose initializer searches it.
        std::string m_str;
        size_t m_uBar;
    };

    static void Start(void* p, const char* pszName, const char** ppszAttributes)
    {
        auto& rThis = *static_cast<CParserComponent*>(p);
        // All names are stored before a pointer into them is taken: a growing vector moves its
        // strings, and short ones keep their characters inside the object.
        std::vector<SName> vecNames;
        for (const char** ppsz = ppszAttributes; *ppsz != nullptr; ppsz += 2)
        {
            vecNames.emplace_back(*ppsz);
        }
        std::vector<IXmlParserMgr::SAttribute> vecAttributes;
        for (size_t u = 0; u < vecNames.size(); ++u)
        {
            // Expat lists names and values in turn, so the value of attribute u stands at 2 * u +
            // 1.
            vecAttributes.push_back({vecNames[u].Uri(), vecNames[u].Name(), ppszAttributes[2 * u + 1]});
        }
        const SName name(pszName);
        rThis.m_pMgr->EvStartElement(name.Uri(), name.Name(), vecAttributes, rThis.m_vecDeclarations);
        // Without this the next element would receive these declarations again.
        rThis.m_vecDeclarations.clear();
    }

    IXmlParserMgr* m_pMgr = nullptr;
    std::vector<IXmlParserMgr::SDeclaration> m_vecDeclarations;
};

class CXmlDocumentTest : public XmlTreeTest
{
protected:
    void SetUp() override
    {
        XmlTreeTest::SetUp();
        ASSERT_EQ(RegisterECom(CLSID_CXmlParser, &CreateEComObject<CParserComponent>), resS_OK);
    }
    void TearDown() override
    {
        // Registration outlives the fixture object, and ParsingNeedsAParserComponent relies on
        // finding no component.
        UnregisterECom(CLSID_CXmlParser);
        XmlTreeTest::TearDown();
    }
};

TEST_F(XmlTreeTest, ParsingNeedsAParserComponent)
{
    EXPECT_EQ(m_pDocument->Parse("<a/>"), resFE_FAIL);
    EXPECT_EQ(m_pDocument->GetRootElement(), nullptr);
    CBlob blob;
    EXPECT_EQ(m_pDocument->Serialize(blob), resFE_FAIL);
}

TEST_F(CXmlDocumentTest, ReadsATextIntoATree)
{
    struct SCase
    {
        const char* pszText;
        const char* pszTree;
    };
    // The first four trees show what becomes of text: line feeds and spaces at its ends go while
    // an inner space or a tab stays, and of text and child elements in one parent the later kind
    // wins. Declarations may come out in another order than they were read.
    constexpr SCase astCASES[] = {
        {"<a x='1' x2='&lt;'>\n\t<b> t t\r\n</b>\n\t<c/>\n</a>", "<a x=\"1\" x2=\"&#60;\"><b>t t</b><c/></a>"},
        {"<a><b/>text</a>", "<a>text</a>"},
        {"<a>x<b/></a>", "<a><b/></a>"},
        {"<a>\n \t\n</a>", "<a>\t</a>"},
        {"<p:a xmlns:q='v' xmlns:p='u' q:x='1' xml:lang='de'><b/></p:a>",
         "<p:a xmlns:p=\"u\" xmlns:q=\"v\" q:x=\"1\" xml:lang=\"de\"><b/></p:a>"},
        {"<a xmlns='u'><b/><b xmlns=''/></a>", "<a xmlns=\"u\"><b/><b xmlns=\"\"/></a>"},
        // The prefix p means something else inside, so q has to stand for u there.
        {"<p:a xmlns:p='u' xmlns:q='u'><q:b xmlns:p='v' p:x='1'/></p:a>",
         "<q:a xmlns:q=\"u\" xmlns:p=\"u\"><q:b xmlns:p=\"v\" p:x=\"1\"/></q:a>"},
    };
    for (const SCase& rstCase : astCASES)
    {
        ASSERT_EQ(m_pDocument->Parse(rstCase.pszText), resS_OK) << rstCase.pszText;
        // A document that has a root refuses to parse again, and the comparison below shows that
        // the refusal leaves the tree intact.
        EXPECT_EQ(m_pDocument->Parse(rstCase.pszText), resFE_FAIL);
        EXPECT_EQ(Text(), rstCase.pszTree);
        m_pDocument->ReleaseRootElement();
    }
}

TEST_F(CXmlDocumentTest, TellsWhenTextIsLostAndReportsOneChange)
{
    struct CChanges : IXmlDocumentChangeMgr
    {
        void EvDocumentChanged(IXmlDocument&) override { ++m_nChanges; }
        int m_nChanges = 0;
    } changes;
    m_pDocument->SetChangeMgr(&changes);
    // 65535 bytes is the longest value that is taken; with one more, the parse below fails.
    EXPECT_EQ(m_pDocument->Parse("<a><b x='1'>" + std::string(65535, 'x') + "</b></a>"), resS_OK);
    // Two elements, an attribute and a value make one change, reported for the parse as a whole.
    EXPECT_EQ(changes.m_nChanges, 1);
    m_pDocument->ReleaseRootElement();
    EXPECT_EQ(m_pDocument->Parse("<a><b x='1'>" + std::string(65536, 'x') + "</b></a>"), resFE_FAIL);
    EXPECT_EQ(changes.m_nChanges, 1);
}

TEST_F(CXmlDocumentTest, LongAndDeepDocumentsNeedNoDeepStack)
{
    // Each of the three texts grows in one direction: depth, children, attributes. Code that
    // recursed per level or per sibling would need 100000 stack frames.
    constexpr int nCOUNT = 100000;
    std::string strDeep;
    std::string strLong = "<a>";
    std::string strAttributes = "<a";
    for (int n = 0; n < nCOUNT; ++n)
    {
        strDeep += "<a>";
        strLong += "<b/>";
        strAttributes += " a" + std::to_string(n) + "=\"\"";
    }
    for (int n = 0; n < nCOUNT; ++n)
    {
        strDeep += "</a>";
    }
    strLong += "</a>";
    strAttributes += "/>";
    // The innermost element is empty and is written in the short form. With a count of 2 the text
    // is "<a><a></a></a>", and the 7 characters from offset 3 become "<a/>".
    strDeep.replace(3 * (nCOUNT - 1), 7, "<a/>");

    for (const std::string* pstrText : {&strDeep, &strLong, &strAttributes})
    {
        ASSERT_EQ(m_pDocument->Parse(*pstrText), resS_OK);
        // EXPECT_TRUE rather than EXPECT_EQ, which would print both huge texts on failure.
        EXPECT_TRUE(Text() == *pstrText);

        CEComPtr<IXmlDocument> pOther;
        ASSERT_EQ(pOther.CreateInstance(CLSID_CXmlDocument), resS_OK);
        CXmlElement* const pCopy = pOther->CreateRootElement(nullptr, nullptr, "copy");
        ASSERT_EQ(pCopy->Copy(*m_pDocument->GetRootElement(), eNSDECLARE_FORCE, eNSDECLPOS_NEW_ELEMENT), resS_OK);
        // The source goes before the copy is read, so the copy has to stand on its own.
        m_pDocument->ReleaseRootElement();
        EXPECT_TRUE(Text(*pCopy) == *pstrText);
    }
}

// Gives only so many blocks and counts what is out.
class CScarceAllocator : public CSubAllocator
{
public:
    void* Allocate(size_t uCount, size_t uBlockSize, void** ppLast) override
    {
        // With m_nLeft at 2, two calls succeed and all later ones fail, as the count goes on below
        // zero.
        void* const p = m_nLeft-- > 0 ? CSubAllocator::Allocate(uCount, uBlockSize, ppLast) : nullptr;
        m_nOut += p != nullptr;
        return p;
    }
    void Free(void* p, size_t uSize) override
    {
        m_nOut -= p != nullptr;
        CSubAllocator::Free(p, uSize);
    }

    int m_nLeft = 0;
    int m_nOut = 0;
};

TEST_F(CXmlDocumentTest, WorksInItsAllocatorAndFailsCleanlyWhenThatIsEmpty)
{
    CScarceAllocator allocator;
    ASSERT_EQ(m_pDocument->SetAllocator(&allocator), resS_OK);
    EXPECT_EQ(m_pDocument->SetAllocator(&allocator), resFE_FAIL);

    static const char szShared[] = "shared";
    CVector<const char*> vecpszDictionary{"a", szShared};
    EXPECT_EQ(m_pDocument->SetDictionary(nullptr), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(m_pDocument->SetDictionary(&vecpszDictionary), resS_OK);
    EXPECT_EQ(m_pDocument->SetDictionary(&vecpszDictionary), resFE_INVALID_STATE);

    int nBlocks = 0;
    // Parses with 0, 1, 2 and so on blocks until it succeeds, so that the allocations take turns
    // at being the one that fails.
    for (JxResult res = resFE_FAIL; JxFailed(res); ++nBlocks)
    {
        ASSERT_LT(nBlocks, 100);
        allocator.m_nLeft = nBlocks;
        res = m_pDocument->Parse("<a xmlns:p='shared'><p:b x='1' p:y='2'>v</p:b><shared/></a>");
        if (JxSucceeded(res))
        {
            // Compares addresses, not texts: the name has to be the dictionary's own string and
            // not a copy.
            EXPECT_EQ(m_pDocument->GetRootElement()->GetChildElement(1)->GetName(), szShared);
            EXPECT_EQ(Text(), "<a xmlns:p=\"shared\"><p:b x=\"1\" p:y=\"2\">v</p:b><shared/></a>");
        }
        m_pDocument->ReleaseRootElement();
        // Holds after failed and successful parses alike, so a half-built tree must give back its
        // blocks too.
        EXPECT_EQ(allocator.m_nOut, 0);
    }
    // Had the document bypassed the allocator, the first round would have succeeded and left 1
    // here.
    EXPECT_GT(nBlocks, 5);
}

} // namespace
