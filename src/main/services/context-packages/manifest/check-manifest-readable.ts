import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import type { ContextPackageManifest } from "../../../../../shared/context-packages/package-manifest.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type ReadingScope, readsAll } from "../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";

/** Who reads a package. */
export interface PackageReader {
  readonly vaultId: string;
  readonly surface: ActionSurface | undefined;
  readonly reader: ReadingScope;
}

/** Tells why a package may not be read, if it may not. */
export function checkManifestReadable(
  manifest: ContextPackageManifest,
  packageId: string,
  { vaultId, surface }: PackageReader,
): string | undefined {
  if (manifest.packageId !== packageId || manifest.vaultId !== vaultId) {
    return "Context package manifest does not match its record.";
  }
  if (manifest.validation.status !== "valid") return "Context package manifest failed validation.";
  if (surface === "mcp" && !manifest.deliveryResults.some(({ mode }) => mode === "mcp-resource")) {
    return "Context package is not exposed through an MCP resource delivery.";
  }
  return undefined;
}

/** Whether the reader may see all that the package holds, as the vault is now. What was closed stays so once it is deleted. */
export function mayReadSources(
  vault: QueryConnection,
  reader: ReadingScope,
  { sourceInventory }: ContextPackageManifest,
): boolean {
  if (readsAll(reader)) return true;
  const hidden = findHiddenDatastores(vault.raw, reader);
  const datastores = vault.all<{ id: number }>("SELECT _id AS id FROM datastore");
  const open = new Set<unknown>(datastores.map(({ id }) => id).filter((id) => !hidden.has(id)));
  return sourceInventory
    .filter(({ status }) => status === "included")
    .every(({ datastoreId }) => open.has(datastoreId));
}
