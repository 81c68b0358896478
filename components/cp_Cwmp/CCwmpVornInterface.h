#pragma once

#include "Config/IVornConfigCtrl.h"
#include "Services/CVornService.h"

#include <optional>
#include <vector>

namespace JxTech
{

// The other services' settings and status, by their names. It writes with the batch user's rights.
//
// What cannot be read is empty, or 0. A service that has been asked is not stopped before it has answered.
class CCwmpVornInterface
{
public:
    explicit CCwmpVornInterface(const CVornService& rService) : m_rService(rService) {}

    static CVornConfigObjectId Scalar(const char* pszService, const char* pszName)
    {
        return {pszService, pszName, {}, {}};
    }
    static CVornConfigObjectId Cell(const char* pszService, const char* pszTable, const char* pszColumn,
                                    const char* pszKeyColumn, const CString& rstrKey)
    {
        return {pszService, pszTable, pszColumn, CString(pszKeyColumn) + '=' + rstrKey};
    }

    CString GetText(const CVornConfigObjectId& rObject);
    uint32_t GetNumber(const CVornConfigObjectId& rObject); // The low 32 bits.
    CString GetAllRows(const CVornConfigObjectId& rTable, const char* pszColumn,
                       const char* pszSeparator); // Without the empty cells.

    bool Set(const CVornConfigObjectId& rObject, const CString& rstrValue);
    bool Set(const CVornConfigObjectId& rObject, uint32_t uValue);
    bool RunCommand(const CVornConfigObjectId& rCommand, const CString& rstrArguments = {});

    static CString GetBatchUser();

    // False during a call: the stop is then acknowledged at its end.
    bool OnRelatedServiceAboutToStop(uint16_t uService);

private:
    template <typename TCall>
    bool Call(const CVornConfigObjectId& rObject, const CString& rstrUser, const TCall& call);
    std::optional<CMixValue> Read(const CVornConfigObjectId& rObject);
    bool Write(const CVornConfigObjectId& rObject, const CMixValue& rValue);

    const CVornService& m_rService;
    unsigned m_uCalls = 0;
    std::vector<uint16_t> m_vecWaitingToStop;
};

} // namespace JxTech
