/* Compiles a model once and keeps the graph in a file. Every later start maps that file and runs it: nothing is read,
   parsed or copied, and processes that run the same graph share its memory. Delete the file when the model changes.
   For a model of your own, change the arguments in main(). */
#define _POSIX_C_SOURCE 200809L
#include <velt/velt.h>

#include <fcntl.h>
#include <stdio.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

static int compile(const char* model, const char* file) {
  velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetOutputPath(options, file);
  const velt_graph_t graph = VELTGraphCompileFromFile_v2(model, NULL, options);
  VELTGraphCompileOptionsDestroy(options);
  if (!graph.data) return 1;                     /* a message has told why, and no half a file is left */
  munmap((void*)graph.data, graph.size);
  return 0;
}

/* The mapped file must not change while a context uses it. To replace it, rename a new file, as the compiler does: `cp`
   would overwrite the graph in use. */
static velt_graph_t map(const char* file) {
  velt_graph_t graph = {NULL, 0};
  struct stat about;
  const int descriptor = open(file, O_RDONLY);
  if (descriptor < 0) return graph;
  if (fstat(descriptor, &about) == 0 && about.st_size > 0) {
    void* data = mmap(NULL, (size_t)about.st_size, PROT_READ, MAP_PRIVATE, descriptor, 0);
    if (data != MAP_FAILED) graph = (velt_graph_t){data, (size_t)about.st_size};
  }
  close(descriptor);
  return graph;
}

int main(int count, char** words) {
  const char *model = count > 1 ? words[1] : "xor.qef", *file = count > 2 ? words[2] : "xor.velt";
  if (access(file, R_OK) != 0 && compile(model, file) != 0) return 1;
  const velt_graph_t graph = map(file);
  const velt_graph_context_t context = VELTGraphContextMake(graph);      /* rejects an invalid graph */
  if (!context.data) return 1;

  float x[4][2] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}}, y[4][2];
  velt_graph_argument_t arguments[] = {{y, sizeof y}, {x, sizeof x}};
  const int result = VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, NULL);
  for (int i = 0; i < 4 && result == 0; ++i) printf("%g %g: %.2f equal, %.2f different\n", x[i][0], x[i][1], y[i][0], y[i][1]);
  VELTGraphContextDestroy_v2(context);
  munmap((void*)graph.data, graph.size);
  return result != 0;
}
