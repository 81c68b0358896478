/*
 * Result messages share one constant text; setup and teardown do nothing.
 */
#include "Basic/Result.h"

namespace JxTech
{

const char* JxResultGetMsgStr(JxResult)
{
    return g_szEMPTY_STRING;
}

JxResult InitializeResult()
{
    return resS_OK;
}

void FinalizeResult() {}

} // namespace JxTech
