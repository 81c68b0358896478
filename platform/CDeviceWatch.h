#pragma once

namespace JxTech
{

// Tells when a device has changed, by a descriptor that can then be read. One thread owns it.
//
// A plain file can always be read, so where one plays the device its next writer is waited for.
class CDeviceWatch
{
public:
    CDeviceWatch() = default;
    ~CDeviceWatch() { Close(); }
    CDeviceWatch(const CDeviceWatch&) = delete;
    CDeviceWatch& operator=(const CDeviceWatch&) = delete;

    // False with errno on failure.
    bool Open(const char* pszPath);
    void Close();
    int GetDescriptor() const { return m_nFd; } // -1 while closed.

    // Before each look at the device's state: the changes up to now are known.
    void Forget();

private:
    int m_nFd = -1;
    bool m_bPlainFile = false;
};

} // namespace JxTech
