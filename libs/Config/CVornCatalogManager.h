#pragma once

#include "Cap/CSingleton.h"
#include "Config/SVornMsgInfo.h"
#include "Csb/VornStorage.h"

namespace JxTech
{

// The words of the system, which people read and translate: one catalog for each service, in the folder of its
// component. Any thread may ask. What is missing there is answered as its key or number.
class CVornCatalogManager : public CSingleton<CVornCatalogManager>
{
public:
    // pszName: an object, a column, or the service itself.
    CString GetConfigObjDisplayName(const char* pszComponent, const char* pszService, const char* pszName, EVornStorageEntity eEntity);

    // With the arguments in their places.
    CString GetMessageDisplayText(const char* pszComponent, const char* pszService, const SVornMsgInfo& rstMessage,
                                  EVornStorageEntity eEntity, CVornMsgArguments arguments = {});

    CString GetUiDisplayText(const char* pszComponent, const char* pszService, uint16_t uTextId, EVornStorageEntity eEntity);
};

// One line of syslog for the operator, in the words of the service's catalog: "200-Network: 110-Link eth1 is down".
void VornSendMessage(const char* pszComponent, EVornStorageEntity eEntity, uint16_t uService, const char* pszService,
                     const SVornMsgInfo& rstMessage, CVornMsgArguments arguments);

} // namespace JxTech
