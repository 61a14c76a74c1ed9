// Simulates a failing, full or stalled disk by intercepting file operations.
#pragma once

// Makes the `number`th file operation from now fail, once; 0 means none. Returns whether the failure requested by the
// previous call has occurred.
bool FailFileOperation(int number);

void FillDisk(bool full);      // while full, every write to a file fails
void StallDisk(bool stalled);  // while stalled, fsync blocks
