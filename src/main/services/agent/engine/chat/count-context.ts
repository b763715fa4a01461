/*
 * Asks for the retrieval and the derived counts of a question side by side and returns both for
 * the receipt. Each has its own time limit and its own fallback, so a slow or failing one doesn't
 * cost the other its result. Without a memoryRetrieval, retrieval is undefined rather than a
 * fallback.
 */
import { hydrateDerivedSlot } from "../../memory/context/derived/hydrate-derived-slot.ts";
import type { ContextAssemblyInput } from "../../memory/context/receipt/build-context-assembly-receipt.ts";
import { hydrateRetrievalSlot } from "../../memory/context/retrieval/hydrate-retrieval-slot.ts";
import type { MemoryBudget } from "../../memory/history/budget/context-budget.ts";
import { settleWithin } from "../../memory/history/settle-within.ts";
import type { ScopeAuthority } from "../../memory/scope/build-scope-authority.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";

interface CountedRun extends Pick<MemoryBudget, "retrievalBudget" | "derivedBudget"> {
  readonly executionId: string;
  readonly agentId: string;
  readonly threadId: string;
  readonly vaultId: string;
  readonly prompt: string;
  readonly effectiveScopeParams: ScopeParams;
  readonly scopeAuthority: ScopeAuthority;
}

const LONGEST_DELAY_MS = 100;
/**
 * Stands for a count that has failed as well as for one that is late.
 */
const TOO_SLOW = { reason: "backend-error" } as const;

/** Counts for the run's receipt what the vault holds about a question. No answer waits for it for long. */
export async function countContext(
  run: CountedRun,
  { memoryRetrieval, derivedContextProvider }: ChatRunnerParts,
): Promise<Pick<ContextAssemblyInput, "retrieval" | "derived">> {
  // Both limits run at the same time, so two slow counts hold up the run for about 100 ms, not
  // 200.
  const [retrieval, derived] = await Promise.all([
    memoryRetrieval && countInTime(hydrateRetrievalSlot({ ...run, memoryRetrieval })),
    countInTime(hydrateDerivedSlot({ ...run, derivedProvider: derivedContextProvider })),
  ]);
  return { retrieval, derived };
}

function countInTime<Slot>(counting: Promise<Slot>): Promise<Slot | typeof TOO_SLOW> {
  return settleWithin(counting, LONGEST_DELAY_MS, "There is much to count").catch(() => TOO_SLOW);
}
