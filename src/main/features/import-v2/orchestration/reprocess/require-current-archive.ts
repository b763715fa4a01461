import { hasOutgrownArchive } from "../../packages/owed-package.ts";
import type { ImportVault } from "../import-vaults.ts";
import { findNewestArchivedEvent } from "./find-newest-archived-event.ts";
import { parseEventSequenceFromPackagePath } from "./resolve-reprocess-source.ts";

/**
 * Fails when a datastore holds more than the archive of this event. To import it again would delete what an update has
 * brought while the archive was copied, or before it was interrupted.
 */
export function requireCurrentArchive(
  vault: ImportVault,
  datastore: { readonly id: number; readonly guid: string },
  eventSequence: number,
): void {
  const connection = vault.connect();
  const { eventPackagePath = "" } = findNewestArchivedEvent(connection, datastore.guid) ?? {};
  if (parseEventSequenceFromPackagePath(eventPackagePath) !== eventSequence) {
    throw new Error("The datastore has changed since its archive was copied. Please try again.");
  }
  if (!hasOutgrownArchive(connection, datastore.id)) return;
  throw new Error("The archive lacks what an interrupted import has brought. Update the datastore first.");
}
