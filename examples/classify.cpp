// Builds a program without a text, compiles it and runs it: two features decide between three classes.
#include <velt/qef/builder.h>
#include <velt/qef/text.h>
#include <velt/velt.hpp>

#include <cstdio>
#include <cstdlib>

using enum QEF::IRDataType;

std::unique_ptr<QEF::IRProgram> make_classifier() {
  const auto context = QEF::QEFContext::Make();
  velt::RegisterOpsets(*context);
  // One row of weights per class: the scores are x0, x1 and 0.5 - x0 - x1. The point (2, 1) scores
  // 2, 1 and -2.5, so the first class wins; (0, 0) scores 0, 0 and 0.5, so the third does.
  constexpr float weight[] = {1, 0, 0, 1, -1, -1}, bias[] = {0, 0, 0.5f};

  QEF::ProgramBuilder program(context);
  // The number of rows stays unknown here, and main() sets it before it runs the program.
  program.BeginFunction("main", {{"x", program.TensorType(Fp32, {QEF::shape::unknown, 2})}}, "tza18");
  program.Add({"score"}, "linear",
              {{"x", "x"},
               {"weight", program.Constant<float>({3, 2}, weight)},
               {"bias", program.Constant<float>({3}, bias)}});
  program.Add({"y"}, "softmax", {{"x", "score"}, {"axis", program.Constant(-1)}});
  program.EndFunction({"y"});
  return program.Finish();
}

int main() {
  const auto program = make_classifier();
  std::fputs(QEF::Text::PrintProgram(*program).c_str(), stdout);

  const velt_graph_t graph = velt::GraphCompile(*program, "main", {});
  const velt_graph_context_t context = VELTGraphContextMake(graph);
  float x[4][2] = {{2, 1}, {1, 2}, {-1, -1}, {0, 0}}, y[4][3];
  uint64_t sizes[] = {4, 2};
  // The output comes first, here and in the arguments. Its shape is left empty, and only that of
  // the input is given.
  velt_graph_shape_t shapes[] = {{0, nullptr}, {2, sizes}};
  velt_graph_argument_t arguments[] = {{y, sizeof y}, {x, sizeof x}};
  // Success is any result from 0 up for the first call, but exactly 0 for the second.
  const bool good = VELTGraphContextSetDynamicShapes_v2(context, "main", 2, shapes) >= 0 &&
                    VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, nullptr) == 0;
  for (int i = 0; good && i < 4; ++i)
    std::printf("%4.0f %4.0f   %.2f %.2f %.2f\n", x[i][0], x[i][1], y[i][0], y[i][1], y[i][2]);
  VELTGraphContextDestroy_v2(context);
  std::free(const_cast<void*>(graph.data));
  return good ? 0 : 1;
}
