#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// A configuration object by its names, without the service's prefix: {"Bni", "NetworkInterfaces", "Address",
// "InterfaceName=Uplink"}.
struct CVornConfigObjectId
{
    CString m_strService;
    CString m_strObject; // Scalar, table or command.
    CString m_strColumn; // Empty: the table itself.
    CString m_strKey;    // Of the row: "Column=value", several with blanks between them.
};

// Deletes the rows of a table, as its column or argument.
inline constexpr char szMIX_PRIMITIVE_DELETEALLROWS[] = "DeleteAllRows";

// One line of an exported configuration: a command with its arguments, the value of an object, or a comment.
class CVornConfigCommandId
{
public:
    enum class EKind
    {
        eCOMMAND,
        eASSIGNMENT,
        eTEXT
    };

    // A command of the service, or a primitive on one of its tables. AddParam gives the arguments.
    static CVornConfigCommandId Command(const CString& rstrService, const CString& rstrObject,
                                        const CString& rstrPrimitive = {});
    static CVornConfigCommandId Assignment(const CVornConfigObjectId& rObject, const CString& rstrValue);
    static CVornConfigCommandId Text(const CString& rstrLine); // Stands as it is.

    // Appends "Name=value", quoted where the value needs it.
    void AddParam(const CString& rstrName, const CString& rstrValue);
    void AddParam(const CString& rstrName, uint32_t uValue);

    EKind GetKind() const { return m_eKind; }
    const CVornConfigObjectId& GetObject() const { return m_object; } // The primitive is its column.
    const CString& GetText() const { return m_strText; }              // Arguments, value or line.

private:
    EKind m_eKind = EKind::eTEXT;
    CVornConfigObjectId m_object;
    CString m_strText;
};

} // namespace JxTech
