// Lets layers outside know on whose behalf a thread calls them.
#pragma once

// Whether this thread carries out calls that another one has queued.
inline thread_local bool isQueueThread = false;
