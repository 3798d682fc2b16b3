// The open controller that all controller objects of one controller share, also those of older snapshots.
#pragma once

#include <memory>

// Closes the controller when the last controller object lets go of it.
class QorHandle {
public:
    explicit QorHandle(void* handle) : handle(handle) {}
    ~QorHandle();
    QorHandle(const QorHandle&) = delete;
    QorHandle& operator=(const QorHandle&) = delete;

    void* get() const { return handle; }

    // The write handle that paused the controller's input and output, else null. Nobody can open a paused controller, so the
    // handle stays until the controller has resumed.
    void* paused = nullptr;

private:
    void* const handle;
};
