#pragma once

#include "Cap/CMap.h"
#include "Cap/CSingleton.h"
#include "Config/SVornMsgInfo.h"
#include "Csb/VornStorage.h"

namespace JxTech
{

// The words of the system, which people read and translate: one catalog for each service, in the folder of its
// component, "/vorn/persistent/Components/CP_Bni/bin/Bni.cat". The configuration's own messages stand in
// "/vorn/persistent/Libraries/Csb/bin/Csb.cat". Any thread may ask. What is missing is answered as its key or number.
//
//     [Names]                             The service, its objects and their columns.
//     NetworkInterfaces = Networks
//     [Messages]                          By the key of the SVornMsgInfo. %s, %d and %u stand for its arguments.
//     LinkDown = Link %s of %s is down
//     [Texts]                             By number.
//     50030 = Deletes all networks. # This belongs to the text.
//
// A line that begins with # is a comment; \n is a line break.
class CVornCatalogManager : public CSingleton<CVornCatalogManager>
{
public:
    // pszName: an object, a column, or the service itself.
    CString GetConfigObjDisplayName(const char* pszComponent, const char* pszService, const char* pszName,
                                    EVornStorageEntity eEntity);

    // With the arguments in their places.
    CString GetMessageDisplayText(const char* pszComponent, const char* pszService, const SVornMsgInfo& rstMessage,
                                  EVornStorageEntity eEntity, CVornMsgArguments arguments = {});

    CString GetUiDisplayText(const char* pszComponent, const char* pszService, uint16_t uTextId,
                             EVornStorageEntity eEntity);

private:
    using CCatalog = CMap<CString, CString>; // By "[Section]key".

    // False when it is not there.
    bool Find(const char* pszComponent, const char* pszService, EVornStorageEntity eEntity, const CString& rstrKey,
              CString& rstrText);

    CMutex m_mutex;
    CMap<CString, CCatalog> m_mapCatalogs; // By path, each read once.
};

// One line of syslog for the operator, in the words of the service's catalog: "200-Network: 110-Link eth1 is down".
void VornSendMessage(const char* pszComponent, EVornStorageEntity eEntity, uint16_t uService, const char* pszService,
                     const SVornMsgInfo& rstMessage, CVornMsgArguments arguments);

} // namespace JxTech
