#pragma once

#include "Cap/CMarshaler.h"
#include "Cap/CString.h"

namespace JxTech
{

// Reads one message of another program from a pipe, and not a byte more: "name(-12, 7u8, 1.5, "text", {0aff})" and a
// line feed. Its values go to the marshaler in order:
//
//   -12, 12s8 ... 12s64, 12u8 ... 12u64, 12u    int32_t, or the integer that the suffix names
//   1.5  .5  1.5e-3                             double
//   "say ""a"""                                 CString
//   {0aff}                                      CBlob
//
// A # outside a text begins a comment. False for everything else, and for the end of the pipe: nothing has gone to the
// marshaler then, and the next message is read as if nothing had happened.
bool mpParse(int nDescriptor, CString& rstrName, CMarshaler& rValues);

} // namespace JxTech
