// Linked into every test: libraries stay loaded, so that the leak check can name what leaked in a driver, and the list
// of known ones applies.
extern "C" int dlclose(void*) noexcept { return 0; }
