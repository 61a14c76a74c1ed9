// Linked into every test. Keeps shared libraries loaded, so that LeakSanitizer can symbolise leaks in drivers and match
// them against the suppressions in leaks.txt.
extern "C" int dlclose(void*) noexcept { return 0; }
