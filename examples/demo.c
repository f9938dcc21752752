/* Compiles a model, runs it, and tells how long that took. */
#include <velt/velt.h>

#include <stdio.h>
#include <stdlib.h>
#include <time.h>

/* Only differences between two results are used. Counted from 1970, the time is about 1.7e15
   microseconds, where neighbouring doubles are 0.25 apart. */
static double microseconds(void) {
  struct timespec now;
  timespec_get(&now, TIME_UTC);
  return now.tv_sec * 1e6 + now.tv_nsec * 1e-3;
}

int main(int argc, char** argv) {
  const char* model = argc > 1 ? argv[1] : "xor.qef";
  const double begin = microseconds();
  velt_graph_compile_options_t defaults = {NULL, 0};
  velt_graph_t graph = VELTGraphCompileFromFile_v2(model, NULL, defaults);
  if (!graph.data) return 1; /* a message has told why */
  velt_graph_context_t context = VELTGraphContextMake(graph);
  /* The time to compile includes making the context. */
  const double compiled = microseconds();

  float x[4][2] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}}, y[4][2];
  /* The output precedes the input, and sizes are in bytes. */
  velt_graph_argument_t arguments[] = {{y, sizeof y}, {x, sizeof x}};
  const int runs = 10000;
  int result = 0;
  /* Stops at the first failure. The average below is printed only if the result is still 0, so it
     does divide by the number of runs that took place. */
  for (int i = 0; i < runs && result == 0; ++i)
    result = VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, NULL);
  const double done = microseconds();

  if (result == 0) {
    printf("%s\n  x     equal  different\n", model);
    for (int i = 0; i < 4; ++i) printf("  %g %g   %.2f   %.2f\n", x[i][0], x[i][1], y[i][0], y[i][1]);
    printf("compiled in %.0f us, executed in %.2f us\n", compiled - begin, (done - compiled) / runs);
  }
  VELTGraphContextDestroy_v2(context);
  free((void*)graph.data);
  return result != 0;
}
