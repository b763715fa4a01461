import type { ApprovalText } from "../../../../../../shared/actions/approval-payload.ts";
import { createSystemDatabaseAPI } from "../../../../database/create-system-database-api.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import { ImpossibleCallError } from "../../../../services/action-registry/impossible-call-error.ts";
import type { ImportStarter } from "../../orchestration/import-v2-subsystem.ts";
import { isInDatastoreScope, restrictsDatastores } from "../resolve/scope-compliance-gate.ts";
import {
  buildBlockReaderForVault,
  buildDatastoreReaderForVault,
  type Invoker,
} from "../resolve/vault-readers.ts";
import { readPromotableReference } from "./file-reference.ts";
import {
  type PromoteRequest,
  type PromoteResult,
  type RelatedDatastore,
  refusePromotion,
  runPromoteReference,
} from "./run-promote-reference.ts";

export async function handlePromoteReference(
  input: PromoteRequest,
  invoker: Invoker,
  imports: ImportStarter,
): Promise<PromoteResult> {
  const vaultId = invoker.ctx.environment.activeVaultId;
  if (!vaultId) return refusePromotion("NO_VAULT", "No active vault selected.");
  return runPromoteReference(input, {
    vaultId,
    readBlock: (blockId) => findBlock(vaultId, blockId, invoker),
    linkDatastore: (id, datastore) => linkDatastore(vaultId, id, datastore),
    startImport: (request) => imports.handleStartImport(request),
  });
}

/** What a person is asked before the promotion. */
export async function describePromotion(
  { blockId }: PromoteRequest,
  invoker: Invoker,
): Promise<ApprovalText> {
  const vaultId = invoker.ctx.environment.activeVaultId;
  const block = vaultId && (await findBlock(vaultId, blockId, invoker));
  const reference = block && readPromotableReference(blockId, block.metadata);
  if (!reference) throw new ImpossibleCallError("There is no such file to import");
  return {
    action: "Import a file",
    summary: "Make a source of its own from this file.",
    affects: reference.filename,
    inputSummary: [{ label: "File", value: reference.path }],
  };
}

async function findBlock(vaultId: string, blockId: string, invoker: Invoker) {
  const [block] = await buildBlockReaderForVault(vaultId).readBlocks(blockId);
  if (!block) return undefined;
  const { ctx } = invoker;
  const isOutOfScope =
    restrictsDatastores(ctx) && !isInDatastoreScope({ vaultId, datastoreKey: String(block.datastore) }, ctx);
  if (isOutOfScope) return undefined;
  const datastore = await buildDatastoreReaderForVault(vaultId, invoker).readDatastore(block.datastore);
  return datastore ? block : undefined;
}

// The rest of the metadata may have changed since it was read.
function linkDatastore(vaultId: string, id: number, datastore: RelatedDatastore): Promise<void> {
  return writeWithoutStalling(
    () => createSystemDatabaseAPI().vault(vaultId),
    (vault) =>
      void vault.run(
        `UPDATE block SET metadata = json_set(metadata, '$.relatedDatastore', json(?)), mtime = ? WHERE _id = ?`,
        JSON.stringify(datastore),
        Date.now(),
        id,
      ),
  );
}
