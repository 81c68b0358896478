/*
 * Gives a test an empty document to build in and a way to see an element as text. SetUp
 * initializes ECom, then the writer and document modules, and then creates the document; TearDown
 * undoes this in reverse.
 */
#pragma once

#include "Cap/CBlob.h"
#include "ECom/CEComPtr.h"
#include "Xml/CXmlDocument.h"
#include "Xml/CXmlGenericWriter.h"

#include <gtest/gtest.h>
#include <string>

// A document to build a tree in.
class XmlTreeTest : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(JxTech::InitializeECom(), JxTech::resS_OK);
        ASSERT_EQ(JxTech::InitializeCXmlGenericWriter(), JxTech::resS_OK);
        ASSERT_EQ(JxTech::InitializeCXmlDocument(), JxTech::resS_OK);
        ASSERT_EQ(m_pDocument.CreateInstance(JxTech::CLSID_CXmlDocument), JxTech::resS_OK);
    }
    void TearDown() override
    {
        // Released by hand, because the member's own destructor runs after TearDown, when the
        // modules are already finalized.
        m_pDocument.Reset();
        JxTech::FinalizeCXmlDocument();
        JxTech::FinalizeCXmlGenericWriter();
        JxTech::FinalizeECom();
    }

    // The element on one line, without declaration.
    static std::string Text(const JxTech::CXmlElement& rElement)
    {
        std::string strText;
        JxTech::CEComPtr<JxTech::IXmlGenericWriter> pWriter;
        EXPECT_EQ(pWriter.CreateInstance(JxTech::CLSID_CXmlWriter), JxTech::resS_OK);
        const auto output = [&](std::string_view text) {
            strText += text;
            return JxTech::resS_OK;
        };
        EXPECT_EQ(pWriter->StartDocument(output, "UTF-8", JxTech::eEOL_NONE, 0), JxTech::resS_OK);
        EXPECT_EQ(rElement.Serialize(*pWriter), JxTech::resS_OK);
        // The writer refuses to end a document with an open element, so success also shows that
        // Serialize closed what it opened.
        EXPECT_EQ(pWriter->EndDocument(), JxTech::resS_OK);
        return strText;
    }
    std::string Text() const { return Text(*m_pDocument->GetRootElement()); }

    JxTech::CEComPtr<JxTech::IXmlDocument> m_pDocument;
};
