/*
 * Writes down, as lines of text, what the configuration manager asks its owner and tells its
 * observers, and wraps the manager's calls so that tests stay short. Questions pass through Ask,
 * which logs them and lets m_answer decide; notices pass through Note, which just logs. Both
 * append to m_vecLog in order of arrival, so a test can compare a whole sequence. The fixture
 * registers its service as the generic observer only; to be asked as an owner, it has to be given
 * to a table or registered by the test.
 */
#pragma once

#include "CTestModel.h"
#include "Mix/Owners/CMixOwnerValidator.h"

#include <functional>
#include <string>
#include <vector>

namespace JxTech
{

inline std::string ToText(const CMixValue& rValue)
{
    CString strText;
    rValue.ConvertToString(&strText);
    return std::string(strText.View());
}

// Parts are joined by dots, so the numbers 1 and 2 read "1.2". The dot depends on the text so far,
// so none follows a first part whose text is empty.
inline std::string ToText(const CMixKey& rKey)
{
    std::string strText;
    for (const CMixValue& rValue : rKey)
    {
        strText += (strText.empty() ? "" : ".") + ToText(rValue);
    }
    return strText;
}

// A service, and an observer of everything: writes down what it is asked and told, in one list.
class CTestService : public CMixOwnerValidator, public IMixGenericObserver
{
public:
    // Leaves an empty log behind, so each call returns just the lines since the previous one.
    std::vector<std::string> TakeLog() { return std::exchange(m_vecLog, {}); }

    // Answers what is asked; by default everything is accepted.
    std::function<JxResult(const std::string& rstrQuestion)> m_answer;

    JxResult OnValidateCommand(SUnalignedUInt16 uCommand, const CMixValue&, void*) override
    {
        return Ask("check", uCommand);
    }
    void OnCommandValidated(SUnalignedUInt16 uCommand, const CMixValue&, void*) override { Note("ran", uCommand); }
    JxResult OnExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void*) override
    {
        // The arguments are joined by dots like the parts of a key, in the order they have in the
        // vector.
        return Ask("run", uCommand, ToText(rArguments.GetValueVector()));
    }
    JxResult OnValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew, void*,
                              bool bRegistering) override
    {
        // A change from 1 to 2 ends in "1>2". Registration uses the words "start" and "started"
        // instead of "check" and "apply", so a log tells the first value from later changes.
        return Ask(bRegistering ? "start" : "check", uScalar, ToText(rOld) + ">" + ToText(rNew));
    }
    void OnScalarModified(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew, void*,
                          bool bRegistering) override
    {
        Note(bRegistering ? "started" : "apply", uScalar, ToText(rOld) + ">" + ToText(rNew));
    }
    JxResult OnValidateColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                const CMixValue& rOld, CMixValue& rNew, void*, bool bRegistering) override
    {
        // Registration is accepted without asking m_answer and without a line, unlike for scalars;
        // otherwise each new row would add lines for its columnars. A change of row 3 from a to b
        // ends in "3:a>b".
        return bRegistering ? resS_OK : Ask("check", uColumnar, ToText(rKey) + ":" + ToText(rOld) + ">" + ToText(rNew));
    }
    void OnColumnarModified(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue&,
                            const CMixValue& rNew, void*, bool bRegistering) override
    {
        if (!bRegistering)
        {
            // The old value is left out here; the line of the preceding "check" has it.
            Note("apply", uColumnar, ToText(rKey) + ":" + ToText(rNew));
        }
    }
    JxResult OnValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool, void*) override
    {
        return Ask("insert", uTable, ToText(rKey));
    }
    void OnRowInserted(SUnalignedUInt16 uTable, const CMixKey& rKey, bool, void*) override
    {
        Note("inserted", uTable, ToText(rKey));
    }
    JxResult OnValidateAllRowsDeletion(SUnalignedUInt16 uTable, void*) override { return Ask("delete all", uTable); }
    void OnAllRowsDeleted(SUnalignedUInt16 uTable, void*) override { Note("deleted all", uTable); }
    JxResult OnValidateRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, void*) override
    {
        return Ask("delete", uTable, ToText(rKey));
    }
    void OnRowDeleted(SUnalignedUInt16 uTable, const CMixKey& rKey, void*) override
    {
        Note("deleted", uTable, ToText(rKey));
    }

    // The observer's side starts here. Its lines begin with "told", which keeps them apart from
    // the owner's "apply", "inserted" and "deleted" although one object plays both parts.
    void EvScalarModified(SUnalignedUInt16 uScalar) override { Note("told", uScalar); }
    void EvColumnarModified(SUnalignedUInt16, const CMixKey* pKey, SUnalignedUInt16 uColumnar) override
    {
        Note("told", uColumnar, ToText(*pKey));
    }
    void EvRowDeleted(SUnalignedUInt16 uTable, const CMixKey* pKey) override
    {
        Note("told deleted", uTable, ToText(*pKey));
    }
    void EvRowInserted(SUnalignedUInt16 uTable, const CMixKey* pKey) override
    {
        Note("told inserted", uTable, ToText(*pKey));
    }

private:
    // Members of this name hide the functions of the namespace, so calls inside the class choose
    // between these two, which pass the work on by qualified name.
    static std::string ToText(const CMixValue& rValue) { return JxTech::ToText(rValue); }
    static std::string ToText(const CVector<CMixValue>& rvecValues) { return JxTech::ToText(CMixKey(rvecValues)); }

    void Note(const char* pszWhat, SUnalignedUInt16 uObject, const std::string& rstrMore = "")
    {
        const std::string_view name =
            CMixManager::Instance()->GetMibInformation().GetObjectInformation(uObject).GetIdentifier();
        // Gives lines such as "told deleted List 1": the words, the object's identifier, and the
        // rest with a blank before it only if there is one.
        m_vecLog.push_back(std::string(pszWhat) + " " + std::string(name) + (rstrMore.empty() ? "" : " " + rstrMore));
    }
    JxResult Ask(const char* pszWhat, SUnalignedUInt16 uObject, const std::string& rstrMore = "")
    {
        // Logged before it is answered, so a refused question is in the list as well, and m_answer
        // can decide by the finished line.
        Note(pszWhat, uObject, rstrMore);
        // Without m_answer everything is accepted. The function gets a reference into the log, so
        // it must be done with its argument before it causes another line: a growing vector moves
        // its strings.
        return m_answer ? m_answer(m_vecLog.back()) : resS_OK;
    }

    std::vector<std::string> m_vecLog;
};

using CLog = std::vector<std::string>;

// A running manager with one such service.
class CMixServiceTest : public CMixTest
{
protected:
    void SetUp() override
    {
        // The base comes first because it initializes the model; the manager is started next, and
        // only then is the observer registered.
        CMixTest::SetUp();
        ASSERT_EQ(Manager().Initialize(nullptr), resS_OK);
        ASSERT_EQ(Manager().RegisterGenericObserver(&m_service), resS_OK);
    }

    // As a user does: with all checks, and telling the observers.
    JxResult Set(SUnalignedUInt16 uScalar, const CMixValue& rValue)
    {
        return Manager().SetScalar(uScalar, &rValue, true, true, true, false, nullptr);
    }
    JxResult Set(const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rValue)
    {
        return Manager().SetColumnar(0, &rKey, uColumnar, &rValue, true, true, true, false, nullptr);
    }
    JxResult Insert(SUnalignedUInt16 uTable, const CMixKey& rKey)
    {
        return Manager().InsertRow(uTable, &rKey, true, true, true, true, false, nullptr);
    }
    JxResult Delete(SUnalignedUInt16 uTable, const CMixKey& rKey)
    {
        return Manager().DeleteRow(uTable, &rKey, true, true, true, false, nullptr);
    }

    // The value as text, or the failure.
    std::string Get(SUnalignedUInt16 uScalar, bool bSymbolic = false)
    {
        CMixValue value;
        const JxResult res = Manager().GetScalar(uScalar, &value, true, true, false, nullptr, bSymbolic);
        // A failure is given as the decimal number of its result code, so a single comparison
        // covers both outcomes.
        return JxFailed(res) ? std::to_string(res) : ToText(value);
    }
    std::string Get(const CMixKey& rKey, SUnalignedUInt16 uColumnar, bool bSymbolic = false)
    {
        CMixValue value;
        const JxResult res = Manager().GetColumnar(0, &rKey, uColumnar, &value, true, true, false, nullptr, bSymbolic);
        return JxFailed(res) ? std::to_string(res) : ToText(value);
    }
    // The keys of all rows, "1 2 3".
    std::string Walk(SUnalignedUInt16 uTable)
    {
        std::string strKeys;
        CMixKey key;
        bool bEnd = false;
        JxResult res = Manager().GetFirstRow(uTable, &key, &bEnd, false, nullptr, true);
        // The key serves as position and result at once: GetNextRow starts from the row just noted
        // and replaces the key. The end is tested before the key is used, so a walk that ends at
        // once gives "". A failure on the way discards the keys collected so far.
        while (JxSucceeded(res) && !bEnd)
        {
            strKeys += (strKeys.empty() ? "" : " ") + ToText(key);
            res = Manager().GetNextRow(uTable, &key, &bEnd, false, nullptr, true);
        }
        return JxFailed(res) ? std::to_string(res) : strKeys;
    }

    // Destroyed with the fixture, after TearDown has finalized the model, so the registered
    // pointer stays valid as long as the manager may call it.
    CTestService m_service;
};

// For tables with one unsigned index, such as List.
inline CMixKey Key(uint32_t uIndex)
{
    return MakeKey({MakeUInt32(uIndex)});
}

} // namespace JxTech
