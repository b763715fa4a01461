import { existsSync } from "node:fs";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { DatastoreFindings } from "../evaluation/datastore-telemetry.ts";
import { datastoreFolder, type ImportVault } from "./import-vaults.ts";

/** Ends what a crash has left half done in a datastore's folder, so that no import builds on it. */
export async function openDatastore(vault: ImportVault, guid: string): Promise<void> {
  const folder = datastoreFolder(vault, guid);
  if (!existsSync(folder)) return;
  await findService(ServiceTokens.DatastoreSubsystem)?.ensureResourceIndexForDatastore(folder, guid);
}

/** What the opening has found. The next import that asks is not told of the same interruption again. */
export function takeDatastoreFindings(guid: string): DatastoreFindings | undefined {
  const datastores = findService(ServiceTokens.DatastoreSubsystem);
  return (
    datastores && {
      reconciliationOutcome: datastores.consumeReconciliationOutcome(guid),
      indexRebuildState: datastores.getIndexRebuildState(guid),
    }
  );
}
