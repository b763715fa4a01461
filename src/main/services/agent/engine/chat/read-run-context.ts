import type {
  BlockContextSlotInput,
  DerivedSlotInput,
  RetrievalSlotInput,
} from "../../memory/context/receipt/slot-input.ts";
import type { MemoryBudget } from "../../memory/history/budget/context-budget.ts";
import type { HydratedHistory } from "../../memory/history/hydrated-history.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import { countContext } from "./count-context.ts";
import type { RunNeeds } from "./gather-run-needs.ts";
import { hydrateCollectionForReceipt } from "./hydrate-collection-for-receipt.ts";
import { hydrateRunHistory } from "./hydrate-run-history.ts";
import type { StartedChat } from "./started-chat.ts";

export interface RunContext {
  readonly history: HydratedHistory;
  readonly collection: BlockContextSlotInput | undefined;
  /** These are counted, and the model reads nothing of them. */
  readonly retrieval?: Partial<RetrievalSlotInput> | undefined;
  readonly derived?: Partial<DerivedSlotInput> | undefined;
}

/** What was said before, and what else there is to know about a question. */
export async function readRunContext(
  parts: ChatRunnerParts,
  { executionId, input, question, signal }: StartedChat,
  { model, scope, hasTool }: Pick<RunNeeds, "model" | "scope" | "hasTool">,
  memoryBudget: MemoryBudget,
): Promise<RunContext> {
  const { agentId, threadId, vaultId, prompt } = input;
  const { scopeParams: effectiveScopeParams, datastoreScope, scopeAuthority } = scope;
  const run = { executionId, agentId, threadId, vaultId, effectiveScopeParams };
  const [history, collection, counted] = await Promise.all([
    hydrateRunHistory({ threadId, question, memoryBudget, agentId, model, signal }, parts),
    // It has the room of what is only counted.
    hydrateCollectionForReceipt(
      { ...run, datastoreScope, collectionBudget: memoryBudget.retrievalBudget, hasTool },
      parts,
    ),
    countContext({ ...run, ...memoryBudget, scopeAuthority, prompt }, parts),
  ]);
  return { history, collection, ...counted };
}
