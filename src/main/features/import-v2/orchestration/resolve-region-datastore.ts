/*
 * Takes the numeric id from the import's metadata or, failing that, looks it up by guid in the
 * vault. Each way to undefined logs its cause first, so the caller only has to test the result.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActiveImport } from "./active-import.ts";
import type { ImportVault } from "./import-vaults.ts";

/** The row of the datastore of which an import changes a part. Without it the import must not run. */
export function resolveDatastoreNumericIdForRegionReconcile(
  { importId, input }: Pick<ActiveImport, "importId" | "input">,
  vault: Pick<ImportVault, "connect">,
  logger: NamedLogger,
): number | undefined {
  const { metadata, datastoreId: guid } = input;
  // `Number.isFinite` converts nothing, so NaN or a string such as "7" is passed over and the guid
  // decides.
  if (Number.isFinite(metadata?.resolvedDatastoreNumericId)) return metadata?.resolvedDatastoreNumericId;
  if (!guid) {
    const message =
      "[DL1] Region reconcile has no datastoreId GUID; cannot resolve numeric id for the editor write lock";
    logger.warn(message, { importId });
    return undefined;
  }
  // Connecting is inside the try as well, so a vault that can't be opened gives undefined and not
  // an exception.
  try {
    const row = vault.connect().get<{ id: number }>("SELECT _id AS id FROM datastore WHERE guid = ?", guid);
    if (row) return row.id;
    const message = "[DL1] Region reconcile datastore GUID did not resolve to a numeric id";
    logger.warn(message, { importId, datastoreId: guid });
  } catch (error) {
    const message = "[DL1] Failed to resolve numeric datastore id for region reconcile";
    logger.error(message, { importId, error: messageOf(error) });
  }
  return undefined;
}
