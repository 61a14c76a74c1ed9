// The only filter that doesn't count in steps: for pictures of floats.
void main() { result = pixel0(pixelPlace() + source) * constants1[1] + constants1[2]; }
