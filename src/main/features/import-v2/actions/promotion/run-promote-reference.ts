import type { ImportAcknowledgment } from "../../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import { buildPromoteImportInput } from "./build-promote-import-input.ts";
import { readPromotableReference } from "./file-reference.ts";

export interface PromoteRequest {
  /** The number of a block, or the name that its importer gave it. */
  readonly blockId: string;
  readonly datasource?: string;
}

export type PromoteResult =
  | {
      readonly accepted: true;
      readonly importId: string;
      readonly message: string;
      readonly datastoreGuid: string;
      readonly uri: string;
      readonly datasource: string;
    }
  | {
      readonly accepted: false;
      /** Empty when no import was asked for. */
      readonly importId: string;
      readonly message: string;
      readonly errorCode: string;
    };

/** What a block remembers of the datastore that was made from its file. */
export interface RelatedDatastore {
  readonly datastoreGuid: string;
  readonly datasource: string;
  readonly uri: string;
  readonly importId: string;
}

export interface PromotionServices {
  readonly vaultId: string;
  readBlock(blockId: string): Promise<{ readonly id: number; readonly metadata: string | null } | undefined>;
  linkDatastore(blockRowId: number, datastore: RelatedDatastore): Promise<void>;
  startImport(input: ImportInput): Promise<ImportAcknowledgment>;
}

/** Imports the file that a block only refers to, into a datastore of its own. */
export async function runPromoteReference(
  { blockId, datasource: requestedDatasource }: PromoteRequest,
  { vaultId, readBlock, linkDatastore, startImport }: PromotionServices,
): Promise<PromoteResult> {
  const block = await readBlock(blockId);
  if (!block) {
    const message = "The referenced file could not be found. It may have been removed.";
    return refusePromotion("BLOCK_NOT_FOUND", message);
  }
  const reference = readPromotableReference(blockId, block.metadata);
  if (!reference) {
    return refusePromotion("NOT_PROMOTABLE", "This block is not a promotable file reference.");
  }
  const input = buildPromoteImportInput(reference, reference.promoteTarget, requestedDatasource);
  if ("reason" in input) return refusePromotion(input.errorCode, input.reason);

  const acknowledgment = await startImport({ ...input, vaultId });
  const { importId, message } = acknowledgment;
  if (!acknowledgment.accepted) {
    return { accepted: false, importId, message, errorCode: acknowledgment.errorCode ?? "IMPORT_REJECTED" };
  }
  // A new datastore gets the id of the import that makes it.
  const datastoreGuid = importId;
  const uri = `kestrune://vault/${encodeURIComponent(vaultId)}/datastore/guid/${datastoreGuid}`;
  const { datasourceName: datasource } = input;
  await linkDatastore(block.id, { datastoreGuid, datasource, uri, importId });
  return { accepted: true, importId, message, datastoreGuid, uri, datasource };
}

export function refusePromotion(errorCode: string, message: string): PromoteResult {
  return { accepted: false, importId: "", message, errorCode };
}
