/*
 * Tests the editing of an element tree: values and children, attributes, namespace declarations,
 * the order of children, and copies within and between documents. Most tests run a table of steps,
 * serialize the tree after each one and compare it with the expected text. CEvents is registered
 * both as the document's manager and as its change manager and collects their calls in one string,
 * so several tests can also check which events a step caused and in what order.
 */
#include "XmlTreeFixture.h"

#include <functional>

using namespace JxTech;

namespace
{

// Writes down the events of a document.
class CEvents : public IXmlDocumentMgr, public IXmlDocumentChangeMgr
{
public:
    void EvElementCreated(IXmlDocument&, CXmlElement& r) override { Add("created ", r.GetName()); }
    void EvElementDeleted(IXmlDocument&, CXmlElement& r, CXmlElement& rParent, unsigned uIndex) override
    {
        // The parts are joined without separators: "deleted cr3" is element c, removed from parent
        // r at index 3.
        Add("deleted ", r.GetName(), rParent.GetName(), std::to_string(uIndex).c_str());
    }
    void EvElementCopied(IXmlDocument&, CXmlElement& r) override { Add("copied ", r.GetName()); }
    void EvElementRenamed(IXmlDocument&, CXmlElement& r) override { Add("renamed ", r.GetName()); }
    // Unlike its neighbours this one records the value and not the name, so that the new text
    // itself is checked.
    void EvElementValueChanged(IXmlDocument&, CXmlElement& r) override { Add("value ", r.GetValue()); }
    void EvAttributeAppended(IXmlDocument&, CXmlElement&, const SNamespace*, const char* pszName,
                             const char* pszValue) override
    {
        Add("appended ", pszName, pszValue);
    }
    void EvAttributeDeleted(IXmlDocument&, CXmlElement&, const SNamespace*, const char* pszName) override
    {
        Add("dropped ", pszName);
    }
    void EvAttributeUpdated(IXmlDocument&, CXmlElement&, const SNamespace*, const char* pszName,
                            const char* pszValue) override
    {
        Add("updated ", pszName, pszValue);
    }
    void EvNamespaceDeclared(IXmlDocument&, CXmlElement& r, const SNamespace& rst) override
    {
        Add("declared ", r.GetName(), rst.m_pszUri.get());
    }
    void EvNamespaceUpdated(IXmlDocument&, CXmlElement&, const SNamespace& rst) override
    {
        Add("moved ", rst.m_pszUri.get());
    }
    void EvNamespaceDeleted(IXmlDocument&, CXmlElement&, const SNamespace& rst) override
    {
        Add("undeclared ", rst.m_pszUri.get());
    }
    // Ends a change. A step that reported two changes would show two semicolons, and a refused
    // step has to leave the string empty.
    void EvDocumentChanged(IXmlDocument&) override { m_strEvents += ";"; }

    // Also empties the string, so that the next comparison sees only what happened since.
    std::string Take() { return std::exchange(m_strEvents, {}); }

private:
    void Add(const char* pszWhat, const char* pszFirst, const char* pszSecond = "", const char* pszThird = "")
    {
        m_strEvents.append(pszWhat).append(pszFirst).append(pszSecond).append(pszThird);
    }
    std::string m_strEvents;
};

class CXmlElementTest : public XmlTreeTest
{
protected:
    void SetUp() override
    {
        XmlTreeTest::SetUp();
        // Created before the managers are set, so its creation does not show up in the events of a
        // test.
        m_pRoot = m_pDocument->CreateRootElement("u", "p", "r");
        m_pDocument->SetDocumentMgr(&m_events);
        m_pDocument->SetChangeMgr(&m_events);
    }
    CXmlElement* Child(const char* pszName, const char* pszValue = nullptr)
    {
        // The final false keeps the creation out of the events; KeepsItsAttributesInOrder relies
        // on this when it expects nothing but the event of its first step.
        return m_pRoot->PrivateCreateElement(nullptr, pszName, pszValue, eCREATE_LAST_CHILD, false);
    }

    CXmlElement* m_pRoot = nullptr;
    CEvents m_events;
};

// Each step works on the tree that the former ones left.
TEST_F(CXmlElementTest, IsEditedAndTellsItsManagers)
{
    CXmlElement* const r = m_pRoot;
    struct SCase
    {
        std::function<bool()> step;
        const char* pszTree;
        const char* pszEvents;
    };
    const auto in = [&](const char* pszName, ECreatePosition ePosition) {
        // Looks up the first child anew on every call. Once "1" has become the first sibling, "2"
        // is placed next to "1" and "0" before it.
        return r->GetChildElement(0)->PrivateCreateElement(nullptr, pszName, nullptr, ePosition) != nullptr;
    };
    // An element holds either a value or children: creating c drops the value "v", and setting a
    // value at the end drops the children. Steps with an empty event text are refusals: a sibling
    // for the root, a namespace that is not declared, deleting the root. The last two steps pass a
    // pointer into text that the call itself replaces, first the value of a child that goes away,
    // then the tail of the element's own value, "inner" + 2 being "ner". The new value must
    // therefore be copied before the old content is released.
    const SCase astCASES[] = {
        {[&] { return r->PrivateSetValue("v") == resS_OK; }, "v", "value v;"},
        {[&] { return r->PrivateCreateElement("u", "c", nullptr, eCREATE_LAST_CHILD) != nullptr; }, "<p:c/>",
         "created c;"},
        {[&] { return in("1", eCREATE_FIRST_SIBLING); }, "<1/><p:c/>", "created 1;"},
        {[&] { return in("2", eCREATE_NEXT_SIBLING); }, "<1/><2/><p:c/>", "created 2;"},
        {[&] { return in("3", eCREATE_LAST_SIBLING); }, "<1/><2/><p:c/><3/>", "created 3;"},
        {[&] { return in("0", eCREATE_PREVIOUS_SIBLING); }, "<0/><1/><2/><p:c/><3/>", "created 0;"},
        {[&] { return r->PrivateCreateElement(nullptr, "x", nullptr, eCREATE_NEXT_SIBLING) == nullptr; },
         "<0/><1/><2/><p:c/><3/>", ""},
        {[&] { return r->PrivateCreateElement("w", "x", nullptr, eCREATE_LAST_CHILD) == nullptr; },
         "<0/><1/><2/><p:c/><3/>", ""},
        {[&] { return r->FindChildElement("u", "c", 0)->Delete() == resS_OK; }, "<0/><1/><2/><3/>", "deleted cr3;"},
        {[&] { return r->GetChildElement(0)->Delete() == resS_OK; }, "<1/><2/><3/>", "deleted 0r0;"},
        {[&] { return r->GetChildElement(2)->Delete() == resS_OK; }, "<1/><2/>", "deleted 3r2;"},
        {[&] { return r->Delete() == resFE_NOT_PERMITTED; }, "<1/><2/>", ""},
        {[&] { return r->GetChildElement(1)->PrivateSetName("b") == resS_OK; }, "<1/><b/>", "renamed b;"},
        {[&] { return r->GetChildElement(1)->PrivateSetValue("inner") == resS_OK; }, "<1/><b>inner</b>",
         "value inner;"},
        {[&] { return r->PrivateSetValue(r->GetChildElement(1)->GetValue()) == resS_OK; }, "inner", "value inner;"},
        {[&] { return r->PrivateSetValue(r->GetValue() + 2) == resS_OK; }, "ner", "value ner;"},
    };
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_TRUE(rstCase.step());
        // The table holds just the content of the root. A mismatch ends the test, since the later
        // steps build on this tree.
        ASSERT_EQ(Text(), std::string("<p:r xmlns:p=\"u\">") + rstCase.pszTree + "</p:r>");
        ASSERT_EQ(m_events.Take(), rstCase.pszEvents);
    }
}

TEST_F(CXmlElementTest, KeepsItsAttributesInOrder)
{
    CXmlElement* const c = Child("c");
    // Declares d without a prefix, as the default namespace.
    ASSERT_EQ(c->PrivateDeclareNamespace("d", nullptr, eNSDECLARE_FORCE, eNSDECLPOS_CURRENT, false), resS_OK);
    struct SCase
    {
        std::function<JxResult()> step;
        const char* pszAttributes;
        const char* pszEvents;
        JxResult res = resS_OK;
    };
    // The third step fails because a default namespace does not apply to attributes, so d has no
    // prefix that "a" could carry. PrivateAppendAttribute does not look for an attribute of the
    // same name, which is how a second "a" arises; SetAttribute and DeleteAttribute by name then
    // act on the first one. Indices begin at 0, so 3 is past the end of three attributes, and 2 is
    // past the end of the two that are left after the deletion.
    const SCase astCASES[] = {
        {[&] { return c->SetAttribute(nullptr, "a", "1"); }, " a=\"1\"", "appended a1;"},
        {[&] { return c->PrivateAppendAttribute("u", "a", "2"); }, " a=\"1\" p:a=\"2\"", "appended a2;"},
        {[&] { return c->PrivateAppendAttribute("d", "a", "2"); }, " a=\"1\" p:a=\"2\"", "", resFE_INVALID_ARGUMENT},
        {[&] { return c->PrivateAppendAttribute(nullptr, "a", "3"); }, " a=\"1\" p:a=\"2\" a=\"3\"", "appended a3;"},
        {[&] { return c->SetAttribute(nullptr, "a", "long"); }, " a=\"long\" p:a=\"2\" a=\"3\"", "updated along;"},
        {[&] { return c->UpdateAttribute(1, "5"); }, " a=\"long\" p:a=\"5\" a=\"3\"", "updated a5;"},
        {[&] { return c->UpdateAttribute(3, "5"); }, " a=\"long\" p:a=\"5\" a=\"3\"", "", resFE_INVALID_ARGUMENT},
        {[&] { return c->UpdateAttribute("u", "b", "5"); }, " a=\"long\" p:a=\"5\" a=\"3\"", "",
         resFE_INVALID_ARGUMENT},
        {[&] { return c->DeleteAttribute(nullptr, "a"); }, " p:a=\"5\" a=\"3\"", "dropped a;"},
        {[&] { return c->DeleteAttribute(2); }, " p:a=\"5\" a=\"3\"", "", resFE_FAIL},
    };
    for (const SCase& rstCase : astCASES)
    {
        // The result is checked apart from the text, as refused steps must leave both attributes
        // and events as they were.
        EXPECT_EQ(rstCase.step(), rstCase.res);
        ASSERT_EQ(Text(*c), std::string("<c xmlns=\"d\"") + rstCase.pszAttributes + "/>");
        ASSERT_EQ(m_events.Take(), rstCase.pszEvents);
    }
    const char* pszUri = nullptr;
    const char* pszName = nullptr;
    const char* pszValue = nullptr;
    // Positions begin at 1, unlike the indices above, and one past the end stands for the last
    // attribute: of two attributes, 7 gives the second, "3".
    for (const auto& [uPosition, pszExpected] : {std::pair{1u, "5"}, {2, "3"}, {7, "3"}})
    {
        EXPECT_EQ(c->GetAttributeAtPosition(uPosition, &pszUri, &pszName, &pszValue), resS_OK);
        EXPECT_STREQ(pszValue, pszExpected);
    }
    EXPECT_EQ(c->GetAttributeAtPosition(0, &pszUri, &pszName, &pszValue), resFE_FAIL);
    // The root has no attributes, so there is no last one to fall back on.
    EXPECT_EQ(c->GetParentElement()->GetAttributeAtPosition(1, &pszUri, &pszName, &pszValue), resFE_FAIL);

    EXPECT_EQ(c->GetAttribute("u", "A", &pszValue), resFE_FAIL);
    m_pDocument->SetCaseSensitive(false);
    // Without case sensitivity both the namespace URI and the name match regardless of case, so U
    // and A find the attribute a of u.
    EXPECT_EQ(c->GetAttribute("U", "A", &pszValue), resS_OK);
    EXPECT_STREQ(pszValue, "5");
}

// The tree is <p:r xmlns:p="u"><c xmlns:p="v"><d/></c></p:r>; every case begins with it anew.
TEST_F(CXmlElementTest, DeclaresNamespacesAsAsked)
{
    struct SCase
    {
        const char* pszUri;
        const char* pszPrefix;
        ENsDeclarationBehavior eBehavior;
        ENsDeclarationPosition ePosition;
        const char* pszTree;
        JxResult res = resS_OK;
    };
    constexpr const char* pszUNCHANGED = "<p:r xmlns:p=\"u\"><c xmlns:p=\"v\"><d/></c></p:r>";
    // In the first case v is already in reach as p, so nothing is added although q was asked for.
    // In the second the root has p in use, hence the made-up p1. CHECK_PREFIX fails when the
    // prefix stands for another URI at that place and adds nothing when it stands for the same
    // one; an empty prefix asks for a default declaration. The XML namespace is bound to its
    // prefix by the standard and needs no declaration. The last three are refused for their
    // arguments, among them FORCE combined with the root position.
    const SCase astCASES[] = {
        {"v", "q", eNSDECLARE_OPTIMIZE, eNSDECLPOS_CURRENT, pszUNCHANGED},
        // u is declared further up, but its prefix is taken in between.
        {"u", "p", eNSDECLARE_OPTIMIZE, eNSDECLPOS_ROOT,
         "<p:r xmlns:p=\"u\" xmlns:p1=\"u\"><c xmlns:p=\"v\"><d/></c></p:r>"},
        {"w", "q", eNSDECLARE_OPTIMIZE, eNSDECLPOS_PARENT,
         "<p:r xmlns:p=\"u\"><c xmlns:p=\"v\" xmlns:q=\"w\"><d/></c></p:r>"},
        {"w", "p", eNSDECLARE_FORCE, eNSDECLPOS_CURRENT,
         "<p:r xmlns:p=\"u\"><c xmlns:p=\"v\"><d xmlns:p=\"w\"/></c></p:r>"},
        {"w", "p", eNSDECLARE_CHECK_PREFIX, eNSDECLPOS_CURRENT, pszUNCHANGED, resFE_FAIL},
        {"v", "p", eNSDECLARE_CHECK_PREFIX, eNSDECLPOS_CURRENT, pszUNCHANGED},
        {"w", "", eNSDECLARE_CHECK_PREFIX, eNSDECLPOS_CURRENT,
         "<p:r xmlns:p=\"u\"><c xmlns:p=\"v\"><d xmlns=\"w\"/></c></p:r>"},
        {"http://www.w3.org/XML/1998/namespace", "x", eNSDECLARE_OPTIMIZE, eNSDECLPOS_CURRENT, pszUNCHANGED},
        {"w", "q", eNSDECLARE_FORCE, eNSDECLPOS_ROOT, pszUNCHANGED, resFE_INVALID_ARGUMENT},
        {"w", "q", eNSDECLARE_OPTIMIZE, eNSDECLPOS_NEW_ELEMENT, pszUNCHANGED, resFE_INVALID_ARGUMENT},
        {nullptr, "q", eNSDECLARE_OPTIMIZE, eNSDECLPOS_CURRENT, pszUNCHANGED, resFE_INVALID_ARGUMENT},
    };
    for (const SCase& rstCase : astCASES)
    {
        m_pDocument->ReleaseRootElement();
        // Child works on m_pRoot, which has to follow the new root.
        m_pRoot = m_pDocument->CreateRootElement("u", "p", "r");
        CXmlElement* const c = Child("c");
        // Hides the root's p, so that u can no longer be reached from d by that prefix.
        ASSERT_EQ(c->PrivateDeclareNamespace("v", "p", eNSDECLARE_FORCE, eNSDECLPOS_CURRENT), resS_OK);
        CXmlElement* const d = c->PrivateCreateElement(nullptr, "d", nullptr, eCREATE_LAST_CHILD);
        // d lies two levels below the root, so the current element, its parent and the root are
        // three different places for a declaration.
        EXPECT_EQ(d->PrivateDeclareNamespace(rstCase.pszUri, rstCase.pszPrefix, rstCase.eBehavior, rstCase.ePosition),
                  rstCase.res);
        EXPECT_EQ(Text(), rstCase.pszTree);
    }
}

TEST_F(CXmlElementTest, KeepsDeclarationsThatAreInUse)
{
    CXmlElement* const c = Child("c");
    c->PrivateAppendAttribute("u", "a", "1", false);
    // Both the name of the root and the attribute of c use u through p at this point.
    EXPECT_EQ(m_pRoot->DeleteNamespaceDeclaration("p"), resFE_FAIL);
    m_pRoot->PrivateDeclareNamespace("w", "q", eNSDECLARE_FORCE, eNSDECLPOS_CURRENT, false);
    EXPECT_EQ(m_pRoot->PrivateSetNamespace("w", false), resS_OK);
    // The root has moved to w, but the attribute of its child still needs p.
    EXPECT_EQ(m_pRoot->DeleteNamespaceDeclaration("p"), resFE_FAIL);
    c->DeleteAttribute(0);
    // Discards the event of the deleted attribute, so that the comparison below begins with the
    // declaration.
    m_events.Take();
    EXPECT_EQ(m_pRoot->DeleteNamespaceDeclaration("p"), resS_OK);
    // A prefix cannot stand for an empty URI, and p in the next line is no longer declared.
    EXPECT_EQ(m_pRoot->UpdateNamespaceUri("q", ""), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(m_pRoot->UpdateNamespaceUri("p", "z"), resFE_INVALID_ARGUMENT);
    // The root's own name is in this namespace and follows it to z, as the final text shows.
    EXPECT_EQ(m_pRoot->UpdateNamespaceUri("q", "z"), resS_OK);
    EXPECT_EQ(m_events.Take(), "undeclared u;moved z;");
    EXPECT_EQ(Text(), "<q:r xmlns:q=\"z\"><c/></q:r>");
}

TEST_F(CXmlElementTest, PlacesChildrenInTheirOrder)
{
    // The entry of nulls is the place for children that the list does not name. Created as c, x,
    // b, a, b, y, the children end up as a, b, b, x, y, c: x and y stand between b and c, in the
    // order of their creation.
    static constexpr SIdentificationInfo astORDER[] = {{"u", "a"}, {"u", "b"}, {nullptr, nullptr}, {"u", "c"}};
    const std::span<const SIdentificationInfo> withoutOthers(astORDER, 2);
    const auto create = [&](const char* pszName, std::span<const SIdentificationInfo> order) {
        return m_pRoot->CreateChildElement("u", "p", pszName, nullptr, order, eNSDECLARE_OPTIMIZE, eNSDECLPOS_NONE);
    };
    for (const char* pszName : {"c", "x", "b", "a", "b", "y"})
    {
        EXPECT_NE(create(pszName, astORDER), nullptr);
    }
    EXPECT_EQ(Text(), "<p:r xmlns:p=\"u\"><p:a/><p:b/><p:b/><p:x/><p:y/><p:c/></p:r>");
    // This list has just a and b and no entry for others, so z has no place and is not created.
    // With g_astANY_ORDER it goes to the end.
    EXPECT_EQ(create("z", withoutOthers), nullptr);
    EXPECT_NE(create("z", g_astANY_ORDER), nullptr);
    // Finds the first b and sets its value instead of adding a third one. The b of w in the next
    // call matches neither by namespace nor by list entry, so it is created among the others,
    // after y and before c. Its prefix p already means u on the root, which leads to p1.
    EXPECT_NE(m_pRoot->SetChildElement("u", "p", "b", "1", astORDER, eNSDECLARE_OPTIMIZE, eNSDECLPOS_NONE), nullptr);
    EXPECT_NE(m_pRoot->SetChildElement("w", "p", "b", "2", astORDER, eNSDECLARE_OPTIMIZE, eNSDECLPOS_CURRENT), nullptr);
    EXPECT_EQ(Text(),
              "<p:r xmlns:p=\"u\" xmlns:p1=\"w\"><p:a/><p:b>1</p:b><p:b/><p:x/><p:y/><p1:b>2</p1:b><p:c/><p:z/></p:r>");
}

TEST_F(CXmlElementTest, IsCopiedWithAllThatItNeeds)
{
    // The attribute's namespace is declared outside the source, that of d by default within it.
    CXmlElement* const c = Child("c");
    c->PrivateAppendAttribute("u", "a", "1", false);
    CXmlElement* const d =
        c->PrivateCreateElement("v", nullptr, "d", "t", eCREATE_LAST_CHILD, eNSDECLARE_FORCE, eNSDECLPOS_NONE, false);
    ASSERT_NE(d, nullptr);
    // Written by itself, c shows the prefix p without a declaration, since that one stands on the
    // root. A copy has to bring it along.
    ASSERT_EQ(Text(*c), "<c p:a=\"1\"><d xmlns=\"v\">t</d></c>");

    struct SCase
    {
        ENsDeclarationBehavior eBehavior;
        ENsDeclarationPosition ePosition;
        const char* pszTree;
    };
    // In the target p means w, so the attribute's namespace u needs a declaration under another
    // prefix, p1, and the attribute is rewritten to match. The declaration of v lies within the
    // source and is copied with d. Both behaviours have to give the same tree.
    constexpr SCase astCASES[] = {
        {eNSDECLARE_FORCE, eNSDECLPOS_NEW_ELEMENT,
         "<p:s xmlns:p=\"w\" xmlns:p1=\"u\"><c p1:a=\"1\"><d xmlns=\"v\">t</d></c></p:s>"},
        {eNSDECLARE_OPTIMIZE, eNSDECLPOS_NEW_ELEMENT,
         "<p:s xmlns:p=\"w\" xmlns:p1=\"u\"><c p1:a=\"1\"><d xmlns=\"v\">t</d></c></p:s>"},
    };
    for (const SCase& rstCase : astCASES)
    {
        // A new document for each case, so that no declaration of the former one is left to be
        // reused.
        CEComPtr<IXmlDocument> pOther;
        ASSERT_EQ(pOther.CreateInstance(CLSID_CXmlDocument), resS_OK);
        CXmlElement* const s = pOther->CreateRootElement("w", "p", "s");
        ASSERT_NE(s->CreateElement(*c, eCREATE_LAST_CHILD, rstCase.eBehavior, rstCase.ePosition), nullptr);
        EXPECT_EQ(Text(*s), rstCase.pszTree);
    }

    m_events.Take();
    // Copy turns the existing element into its source: name, value "old" and declarations are
    // replaced, while its place in the tree stays. This is reported as one event, which already
    // carries the new name d.
    EXPECT_EQ(Child("e", "old")->Copy(*d, eNSDECLARE_FORCE, eNSDECLPOS_NEW_ELEMENT), resS_OK);
    EXPECT_EQ(m_events.Take(), "copied d;");
    EXPECT_EQ(Text(), "<p:r xmlns:p=\"u\"><c p:a=\"1\"><d xmlns=\"v\">t</d></c><d xmlns=\"v\">t</d></p:r>");

    // A copy that would have to hold itself, or to be read while it is written.
    EXPECT_EQ(d->CreateElement(*c, eCREATE_LAST_CHILD, eNSDECLARE_FORCE, eNSDECLPOS_NEW_ELEMENT), nullptr);
    EXPECT_EQ(c->CreateChildElement(*m_pRoot, g_astANY_ORDER, eNSDECLARE_FORCE, eNSDECLPOS_NEW_ELEMENT), nullptr);
    // The sources are the element itself, its child, which would be deleted with the old content
    // while being read, and its parent, which contains the target.
    for (CXmlElement* const pSource : {c, d, m_pRoot})
    {
        EXPECT_EQ(c->Copy(*pSource, eNSDECLARE_FORCE, eNSDECLPOS_NEW_ELEMENT), resFE_FAIL);
    }
    // The same text as before the refused copies, so none of them may begin to change the tree
    // before it finds out that it cannot go on.
    EXPECT_EQ(Text(), "<p:r xmlns:p=\"u\"><c p:a=\"1\"><d xmlns=\"v\">t</d></c><d xmlns=\"v\">t</d></p:r>");
}

} // namespace
