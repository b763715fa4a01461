import { decideSlotState } from "../../../agent/memory/scope/decide-slot-state.ts";
import type { AugmentedBlockResult } from "../augment-actions.ts";
import { buildHydrationReceipt, type HydrationReason, type HydrationReceipt } from "./hydration-receipt.ts";
import type { SourceBlock } from "./load-blocks-for-hydration.ts";
import type { WholeText } from "./read-whole-text.ts";
import type { HydrationScope } from "./resolve-hydration-scope-authority.ts";

export const MAX_SELECTED_BLOCKS = 50;
export const CONTENT_CHAR_BUDGET = 400_000;

export interface HydrationRequest extends HydrationScope {
  readonly actionId: string;
  readonly blockIds: readonly number[];
  readonly vaultId: string;
  /** Blocks of these datastores are not there for the caller, or are not to leave this computer. */
  readonly hiddenDatastoreIds: ReadonlySet<number>;
  /** What a person is told of these. For others, they aren't there. */
  readonly hiddenReason?: string | undefined;
  readonly maxSelectedBlocks?: number;
  readonly contentCharBudget?: number;
  readonly perBlockContentCharBudget?: number | undefined;
  readonly loadBlocks: (blockIds: readonly number[]) => ReadonlyMap<number, SourceBlock>;
  /** What is read of a block; its own content unless this says more. */
  readonly readText?: ((block: SourceBlock) => WholeText) | undefined;
}

export interface SelectedBlock extends SourceBlock {
  /** `content` is only its beginning. */
  readonly isTrimmed: boolean;
}

export interface HydratedBlocks {
  readonly selected: readonly SelectedBlock[];
  readonly skipped: readonly AugmentedBlockResult[];
  readonly receipt: HydrationReceipt;
}

interface Refusal {
  readonly cause: HydrationReason;
  readonly reason: string;
}

/** Decides which of the chosen blocks an action reads, and how much of each. The first ones have precedence. */
export function applyBlockHydrationPolicy(request: HydrationRequest): HydratedBlocks {
  const { blockIds, scopeAuthority, loadBlocks } = request;
  const selected: SelectedBlock[] = [];
  const skipped: AugmentedBlockResult[] = [];
  const reasons: HydrationReason[] = [];
  const isDenied = scopeAuthority.decision.status === "denied";
  const blocks = isDenied ? new Map<number, SourceBlock>() : loadBlocks([...new Set(blockIds)]);
  let budget = request.contentCharBudget ?? CONTENT_CHAR_BUDGET;
  for (const sourceBlockId of blockIds) {
    const block = blocks.get(sourceBlockId);
    const refusal = isDenied ? SCOPE_DENIED : refuse(request, block, selected.length, budget);
    if (refusal || !block) {
      const { cause, reason } = refusal ?? notFound(sourceBlockId);
      reasons.push(cause);
      skipped.push({ sourceBlockId, augmentationBlockId: 0, status: "skipped", reason });
      continue;
    }
    const { text, isCut } = request.readText?.(block) ?? { text: block.content, isCut: false };
    const content = text.slice(0, Math.min(budget, request.perBlockContentCharBudget ?? budget));
    const isTrimmed = isCut || content.length < text.length;
    reasons.push(...(isTrimmed ? (["content-trimmed"] as const) : []), "selected");
    selected.push({ ...block, content, isTrimmed });
    budget -= content.length;
  }
  const { actionId } = request;
  const skippedCount = skipped.length;
  const outcome = { actionId, blockIds, selected, skippedCount, reasons, scopeAuthority };
  return { selected, skipped, receipt: buildHydrationReceipt(outcome) };
}

const SCOPE_DENIED: Refusal = {
  cause: "scope-denied",
  reason: "Workflow context scope authority denied block hydration",
};

const notFound = (id: number): Refusal => ({
  cause: "not-found",
  reason: `Block ${id} not found in vault.db`,
});

function refuse(
  request: HydrationRequest,
  block: SourceBlock | undefined,
  selectedCount: number,
  budget: number,
): Refusal | undefined {
  const { maxSelectedBlocks = MAX_SELECTED_BLOCKS, contentCharBudget = CONTENT_CHAR_BUDGET } = request;
  if (selectedCount >= maxSelectedBlocks) {
    const reason = `Hydration policy selected the first ${maxSelectedBlocks} eligible blocks and omitted the rest`;
    return { cause: "max-blocks-exceeded", reason };
  }
  if (!block) return undefined;
  if (!isWithinScope(request, block)) {
    const reason = request.hiddenReason ?? notFound(block.id).reason;
    return { cause: "out-of-scope", reason };
  }
  if (budget > 0 || (block.content === "" && !request.readText)) return undefined;
  const reason = `Hydration policy omitted block after ${contentCharBudget} character budget was exhausted`;
  return { cause: "content-budget-exhausted", reason };
}

function isWithinScope(request: HydrationRequest, { datastoreId }: SourceBlock): boolean {
  const { scopeAuthority, effectiveScopeParams, vaultId, hiddenDatastoreIds } = request;
  if (hiddenDatastoreIds.has(datastoreId)) return false;
  const { status } = decideSlotState({
    sourceType: "block-context",
    authority: scopeAuthority,
    selectedCount: 1,
    effectiveVaultId: vaultId,
    owner: { vaultId, datastoreId },
    ...(effectiveScopeParams && { effectiveScopeParams }),
  });
  return status !== "denied";
}
