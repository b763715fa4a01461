import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { findAugmentationDescriptor } from "./augment-actions.ts";
import { loadBlocksForHydration, type SourceBlock } from "./hydration/load-blocks-for-hydration.ts";
import { isSourceClosed } from "./is-source-closed.ts";
import type { PromoteInput, PromoteOutput } from "./promote-records.ts";
import type { TextServices } from "./text-services.ts";
import { writeAugmentationBlocks } from "./write-augmentation-blocks.ts";

/** Keeps a text that was only handed back as one derived from its block. */
export async function promoteText(
  { sourceBlockId, actionId, outputText }: PromoteInput,
  invocation: ActionInvocationContext,
  { openVault, publishBlocksInvalidation }: TextServices,
): Promise<PromoteOutput> {
  const vaultId = invocation.ctx.environment.activeVaultId;
  if (!vaultId) throw refusal("no active vault database is bound");
  const connect = await openVault(vaultId);
  const source = loadBlocksForHydration(connect(), [sourceBlockId]).get(sourceBlockId);
  if (!source) throw refusal(`source block ${sourceBlockId} not found in the active vault`);
  checkScope(source, invocation, vaultId, connect());
  const descriptor = findAugmentationDescriptor(actionId);
  if (!descriptor) throw refusal(`unknown augmentation action '${actionId}'`);
  const { entitySubtype, entityVariant } = descriptor;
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
    checkScope(source, invocation, vaultId, vault);
    return writeAugmentationBlocks(vault, [record]);
  });
  publishBlocksInvalidation(vaultId);
  const { augmentationBlockId: producedBlockId, status } = written!;
  return { producedBlockId, status, sourceBlockId, actionId };
}

function checkScope(
  source: SourceBlock,
  invocation: ActionInvocationContext,
  vaultId: string,
  vault: QueryConnection,
): void {
  const { id, datastoreId } = source;
  if (findHiddenDatastores(vault.raw, readingScopeOf(invocation, vaultId)).has(datastoreId)) {
    throw refusal(`source block ${id} is outside the caller's datastore scope`);
  }
  if (isSourceClosed(vault, source)) {
    throw refusal(`source block ${id} is kept away from AI, which could read what is kept of it`);
  }
}

const refusal = (reason: string): Error => new Error(`augment.promote: ${reason}`);
