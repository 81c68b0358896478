#include "SipCore/CCoreObject.h"

namespace JxTech
{

void CCoreObject::UninitializeInstance(bool* pbDeleteThis)
{
    const JxResult res = PostToCore([this] {
        // What was still on the stack may have taken another reference, which then ends the object as this one would.
        if (GetReferenceCount() > 1)
        {
            NonDelegatingReleaseIfRef();
        }
        else
        {
            delete this;
        }
    });
    *pbDeleteThis = JxFailed(res);
}

} // namespace JxTech
