// A library for the loader's test.
extern "C" [[gnu::visibility("default")]] int Answer() {
    return 42;
}
