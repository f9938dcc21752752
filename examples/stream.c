/* Sends a signal through a model block by block. The context remembers what the model needs of earlier blocks. */
#include <velt/velt.h>

#include <stdio.h>
#include <stdlib.h>

int main(int argc, char** argv) {
  const velt_graph_compile_options_t defaults = {NULL, 0};
  const velt_graph_t graph = VELTGraphCompileFromFile_v2(argc > 1 ? argv[1] : "smooth.qef", NULL, defaults);
  if (!graph.data) return 1; /* a message has told why */
  const velt_graph_context_t context = VELTGraphContextMakeStreaming(graph, "main", 0, NULL);

  float x[4], mean[4];
  velt_graph_argument_t arguments[] = {{mean, sizeof mean}, {NULL, 0}, {x, sizeof x}};    /* the state needs no data */
  int result = 0;
  for (int block = 0; block < 4 && result == 0; ++block) {
    for (int i = 0; i < 4; ++i) x[i] = block * 4 + i < 6 ? 0 : 3;
    result = VELTGraphContextExecute_v2(context, "main", 3, arguments, 0, NULL);
    if (result == 0) printf("%g %g %g %g -> %g %g %g %g\n", x[0], x[1], x[2], x[3], mean[0], mean[1], mean[2], mean[3]);
  }
  VELTGraphContextDestroy_v2(context);
  free((void*)graph.data);
  return result != 0;
}
