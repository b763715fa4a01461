/*
 * Stores a text that an action has handed back as a block derived from its source block.
 * Preparation settles the vault, the action's descriptor and the source block, and is exported so
 * that it can run without the write; promoteText goes through it again before it builds its
 * record. Whether the source is closed is tested twice, first while preparing and then inside the
 * write. The invalidation is published last, once the block is written.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { ImpossibleCallError } from "../../action-registry/impossible-call-error.ts";
import { thereIsNo } from "../../action-registry/there-is-no.ts";
import { type ReadingScope, readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { findBlocksWithin, findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { type AugmentationDescriptor, findAugmentationDescriptor } from "./augment-actions.ts";
import { loadBlocksForHydration, type SourceBlock } from "./hydration/load-blocks-for-hydration.ts";
import { isSourceClosed } from "./is-source-closed.ts";
import type { PromoteInput, PromoteOutput } from "./promote-records.ts";
import { KEPT_FROM_AI } from "./text-keeper.ts";
import type { TextServices } from "./text-services.ts";
import { writeAugmentationBlocks } from "./write-augmentation-blocks.ts";

interface Promotion {
  readonly vaultId: string;
  readonly reader: ReadingScope;
  readonly connect: () => QueryConnection;
  readonly source: SourceBlock;
  readonly descriptor: AugmentationDescriptor;
}

/** Refuses what can't be kept, before anybody is asked. */
export async function preparePromotion(
  { sourceBlockId, actionId }: PromoteInput,
  invocation: ActionInvocationContext,
  { openVault }: Pick<TextServices, "openVault">,
): Promise<Promotion> {
  const vaultId = invocation.ctx.environment.activeVaultId;
  if (!vaultId) throw new ImpossibleCallError("No vault is open.");
  const descriptor = findAugmentationDescriptor(actionId);
  if (!descriptor) throw thereIsNo("action", actionId);
  const connect = await openVault(vaultId);
  const reader = readingScopeOf(invocation, vaultId);
  // A missing, hidden or closed source ends the call here, before there is a record to write.
  return { vaultId, reader, connect, source: findSource(connect(), sourceBlockId, reader), descriptor };
}

/** Keeps a text that was only handed back as one derived from its block. */
export async function promoteText(
  input: PromoteInput,
  invocation: ActionInvocationContext,
  services: Pick<TextServices, "openVault" | "publishBlocksInvalidation">,
): Promise<PromoteOutput> {
  const { vaultId, reader, connect, source, descriptor } = await preparePromotion(
    input,
    invocation,
    services,
  );
  const { sourceBlockId, actionId, outputText } = input;
  const { entitySubtype, entityVariant } = descriptor;
  // The input doesn't say which model wrote the text, so the descriptor's entityVariant is given
  // as the model, and the provenance "promoted" tells how the text came in.
  const record = {
    source,
    content: outputText,
    entitySubtype,
    entityVariant,
    augmentationMetadata: {
      source_block_id: sourceBlockId,
      source_uid: source.sourceUid,
      action_id: actionId,
      produced_at: new Date().toISOString(),
      invocation_id: invocation.executionId,
    },
    entityProperties: { action_id: actionId, model: entityVariant, provenance: "promoted" },
  };
  const [written] = await writeWithoutStalling(connect, (vault) => {
    // The user may have closed it while somebody else wrote to the vault.
    requireOpen(vault, source, reader);
    return writeAugmentationBlocks(vault, [record]);
  });
  // A throw inside the write skips this, so nothing is announced that wasn't stored.
  services.publishBlocksInvalidation(vaultId);
  const { augmentationBlockId: producedBlockId, status } = written!;
  return { producedBlockId, status, sourceBlockId, actionId };
}

function findSource(vault: QueryConnection, id: number, reader: ReadingScope): SourceBlock {
  // A hidden block is treated as if it weren't found: both cases reach the same thereIsNo error,
  // so the answer doesn't give away that the block exists.
  const isHidden = findBlocksWithin(vault.raw, findHiddenDatastores(vault.raw, reader), [id]).has(id);
  const source = isHidden ? undefined : loadBlocksForHydration(vault, [id]).get(id);
  if (!source) throw thereIsNo("block", id);
  requireOpen(vault, source, reader);
  return source;
}

/** AI could read what is kept of it. */
function requireOpen(vault: QueryConnection, source: SourceBlock, { isForAi }: ReadingScope): void {
  if (!isSourceClosed(vault, source)) return;
  // To AI a closed block looks like a missing one, while a person is told the reason.
  throw isForAi ? thereIsNo("block", source.id) : new ImpossibleCallError(KEPT_FROM_AI);
}
