// Lets one step of reading or writing files fail, as a full or broken disk does.
#pragma once

// The step of that number from now on fails, once; 0: none. Tells whether the last one asked for has failed.
bool FailFileStep(int number);

void FillDisk(bool full);  // until it has room again, nothing can be written
void HoldDisk(bool held);  // until it goes on, whoever waits for it to keep a file stands still
