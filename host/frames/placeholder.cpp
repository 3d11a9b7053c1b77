// Nothing here yet.
int main() {}
