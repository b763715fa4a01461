/*
 * Counts what a deletion would touch, without deleting anything. The guids of the datastores and
 * the id of the document select the derived texts; these texts and ids then make up the content
 * that packages are searched for. Old databases are looked up for the vault as a whole, whatever
 * the request names.
 */
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { isDatabase } from "../../../database/set-aside-database.ts";
import { listOldDatabases } from "../../../database/vault/migration-backup-files.ts";
import { openUserVault, type VaultDoors } from "../../../database/vault/open-user-vault.ts";
import { type DerivedText, findTexts } from "../../augmentation/texts/texts-of-source.ts";
import type { PreviewDeletionRequest, PreviewDeletionResponse } from "../datastore-requests.ts";
import { toPackagedContent } from "./to-packaged-content.ts";

/**
 * The ids arrive as one JSON text, so a single parameter holds the whole list: `[3,7]` selects
 * rows 3 and 7, `[]` none.
 */
const DATASTORES = "SELECT guid FROM datastore WHERE _id IN (SELECT value FROM json_each(?))";
const DOCUMENT = `
  SELECT _id AS id FROM block WHERE source_uid = ? AND datastore IN (SELECT value FROM json_each(?))`;
/** Somebody else has deleted it. */
const NO_DOCUMENT = 0;

/** Tells what goes with datastores or a document, and what stays all the same. */
export async function previewDeletion(
  { vaultId, datastoreIds, documentUid }: PreviewDeletionRequest,
  doors: VaultDoors,
): Promise<PreviewDeletionResponse> {
  const vault = await openUserVault(vaultId, doors);
  const ids = JSON.stringify(datastoreIds);
  const guids = vault
    .connect()
    .all<{ guid: string }>(DATASTORES, ids)
    .map(({ guid }) => guid);
  const findDocument = () => vault.connect().get<{ id: number }>(DOCUMENT, documentUid, ids)?.id;
  // Undefined stands for whole datastores. A document that is not found must therefore become 0,
  // or the preview would count all that its datastores hold.
  const documentId = documentUid === undefined ? undefined : (findDocument() ?? NO_DOCUMENT);
  const texts = await readInThread<DerivedText>(vault.connect(), ...findTexts({ guids, documentId }));
  const content = toPackagedContent(vault.connect(), { datastoreIds, documentId }, texts);
  // Without this service the answer is 0 packages, the same as when none holds the content.
  const packages = findService(ServiceTokens.ContextPackageSubsystem)?.getService();
  return {
    derivedTextCount: texts.length,
    packageCount: (await packages?.findWith(vault.id, [content]))?.length ?? 0,
    hasOldDatabase: listOldDatabases(vault.databasePath).some(isDatabase),
  };
}
