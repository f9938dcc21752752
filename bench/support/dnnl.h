// What Debian's kernel library for deep learning takes for the same work. It chooses its own layouts: tensors are
// brought into them beforehand.
#pragma once

#ifdef VELT_BENCH_DNNL
#include <dnnl.hpp>
#include <omp.h>

#include <unordered_map>

namespace velt::bench {

inline dnnl::engine& dnnl_engine() {
  static dnnl::engine engine(dnnl::engine::kind::cpu, 0);
  return engine;
}
inline dnnl::stream& dnnl_stream() {
  static dnnl::stream stream(dnnl_engine());
  return stream;
}
inline void run_dnnl(const dnnl::primitive& work, const std::unordered_map<int, dnnl::memory>& operands) {
  work.execute(dnnl_stream(), operands);
  dnnl_stream().wait();
}

}  // namespace velt::bench
#endif
