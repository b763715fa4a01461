/*
 * Completes a token budget of which some parts may be missing: a value that the caller gives wins
 * over a derived one, and the input total has to be known before the remainder can be worked out.
 */
import type { BudgetAllocation, MemoryBudget } from "../../history/budget/context-budget.ts";

/** The whole of a budget of which perhaps only the part for the memory is known. */
export function normalizeBudgetAllocation(
  budget: MemoryBudget & Partial<BudgetAllocation>,
): BudgetAllocation {
  const { totalBudget, outputReserve = 0 } = budget;
  // With a total of 1000 and a reserve of 200, the input gets 800. A reserve above the total gives
  // 0, not a negative budget.
  const inputBudget = budget.inputBudget ?? Math.max(0, totalBudget - outputReserve);
  const sections = {
    systemPromptBudget: budget.systemPromptBudget,
    currentUserMessageBudget: budget.currentUserMessageBudget ?? 0,
    toolCatalogBudget: budget.toolCatalogBudget ?? 0,
    toolResultBudget: budget.toolResultBudget,
    historyBudget: budget.historyBudget,
    retrievalBudget: budget.retrievalBudget,
    derivedBudget: budget.derivedBudget,
  };
  const allocated = Object.values(sections).reduce((sum, tokens) => sum + tokens, 0);
  // Sections that add up to 900 in an input of 800 leave 0 here, so an overdrawn budget does not
  // show as a negative remainder.
  const unallocatedBudget = budget.unallocatedBudget ?? Math.max(0, inputBudget - allocated);
  return { totalBudget, inputBudget, outputReserve, ...sections, unallocatedBudget };
}
