#pragma once

#include <parallel_hashmap/phmap.h>

#include <vector>

#include "engine/symbolic/expression.hpp"

namespace zelk {

/// Computes `step(node, lhs, rhs)` from the results of a node's operands, for all nodes from the leaves to the root,
/// and returns the root's. The right operand comes before the left one. A part that stands in several places is
/// computed once: written out, what fifty times `e = e * e` makes would have more than 10^15 terms.
template <typename Result, typename Step>
Result fold(const Expr& root, Step&& step) {
  struct Visit {
    const Expr* node;
    bool is_shared;
    bool has_operands_done = false;
  };
  std::vector<Visit> open{{&root, false}};
  std::vector<Result> results;  // of nodes whose parent is still open
  phmap::flat_hash_map<const Expr*, Result> shared;

  const auto enter = [&](const ExprPtr* operand) {
    if (operand) open.push_back({operand->get(), operand->use_count() > 1});
  };
  const auto take = [&](const ExprPtr* operand) {
    if (!operand) return Result{};
    Result result = std::move(results.back());
    results.pop_back();
    return result;
  };

  while (!open.empty()) {
    const Visit visit = open.back();
    const auto [lhs, rhs] = visit.node->operands();
    if (visit.has_operands_done) {
      open.pop_back();
      const Result left = take(lhs);
      const Result right = take(rhs);
      results.push_back(step(*visit.node, left, right));
      if (visit.is_shared) shared.emplace(visit.node, results.back());
    } else if (const auto known = visit.is_shared ? shared.find(visit.node) : shared.end(); known != shared.end()) {
      open.pop_back();
      results.push_back(known->second);
    } else {
      open.back().has_operands_done = true;
      enter(lhs);
      enter(rhs);
    }
  }
  return std::move(results.back());
}

}  // namespace zelk
