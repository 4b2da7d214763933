// A function as an argument, whatever its type: what takes one is compiled once, not for each function.
#pragma once

namespace kel::filters {

template <class Signature> class FunctionReference;
template <class Result, class... Arguments> class FunctionReference<Result(Arguments...)> {
 public:
  template <class F>
  FunctionReference(const F& f)
      : function_(&f), call_([](const void* function, Arguments... arguments) -> Result {
          return (*static_cast<const F*>(function))(arguments...);
        }) {}
  Result operator()(Arguments... arguments) const { return call_(function_, arguments...); }

 private:
  const void* function_;
  Result (*call_)(const void*, Arguments...);
};

}  // namespace kel::filters
