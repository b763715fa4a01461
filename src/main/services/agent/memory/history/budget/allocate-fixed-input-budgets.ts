import type { BudgetAllocation, RunNeeds } from "./context-budget.ts";
import { toTokenCount } from "./to-token-count.ts";

const SYSTEM_PROMPT_FLOOR_TOKENS = 1000;
const CURRENT_USER_MESSAGE_FLOOR_TOKENS = 50;
const TOOL_CATALOG_FLOOR_TOKENS = 1000;

export interface FixedInputBudgets
  extends Pick<BudgetAllocation, "systemPromptBudget" | "currentUserMessageBudget" | "toolCatalogBudget"> {
  /** Whether something got less than it needs. */
  readonly inputReservePressure: boolean;
}

/** For what a request can't do without, the most important first. */
export function allocateFixedInputBudgets(inputBudget: number, runNeeds: RunNeeds = {}): FixedInputBudgets {
  const toolCatalogTokens = toTokenCount(runNeeds.toolCatalogTokens);
  const wanted = [
    Math.max(SYSTEM_PROMPT_FLOOR_TOKENS, toTokenCount(runNeeds.systemPromptTokens) ?? 0),
    Math.max(CURRENT_USER_MESSAGE_FLOOR_TOKENS, toTokenCount(runNeeds.currentUserMessageTokens) ?? 0),
    toolCatalogTokens === undefined ? 0 : Math.max(TOOL_CATALOG_FLOOR_TOKENS, toolCatalogTokens),
  ];
  let left = inputBudget;
  const [systemPromptBudget = 0, currentUserMessageBudget = 0, toolCatalogBudget = 0] = wanted.map(
    (tokens) => {
      const granted = Math.min(tokens, left);
      left -= granted;
      return granted;
    },
  );
  const inputReservePressure = inputBudget - left < wanted.reduce((sum, tokens) => sum + tokens, 0);
  return { systemPromptBudget, currentUserMessageBudget, toolCatalogBudget, inputReservePressure };
}
