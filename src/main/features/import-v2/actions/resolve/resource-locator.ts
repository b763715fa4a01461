/*
 * Turns a request for a stored file into a location with the real folder of its datastore. It
 * reads the datastore's row first and then asks for the folder by guid. No active vault, no row or
 * no readable folder each give null.
 */
import type { ResourceLocation } from "./located-target.ts";
import {
  buildDatastoreReaderForVault,
  buildPackageFolderReaderForVault,
  type Invoker,
} from "./vault-readers.ts";

export interface ResourceRequest {
  readonly resourceUri: string;
  /** The row key of a datastore in the active vault. */
  readonly datastoreId: number;
}

/** Finds the folder of the datastore that a stored file belongs to. */
export class ResourceLocator {
  async locate(
    { resourceUri, datastoreId: id }: ResourceRequest,
    invoker: Invoker,
  ): Promise<ResourceLocation | null> {
    const { ctx } = invoker;
    const vaultId = ctx.environment.activeVaultId;
    if (!vaultId) return null;
    const datastore = await buildDatastoreReaderForVault(vaultId, invoker).readDatastore(id);
    if (!datastore) return null;
    const { guid, deletionInProgress } = datastore;
    const datastoreDir = await buildPackageFolderReaderForVault(vaultId, ctx).readDatastoreRoot(guid);
    if (!datastoreDir) return null;
    return {
      scheme: "res",
      uri: resourceUri,
      filename: resourceUri.replace(/^res:\/\//, ""),
      vaultId,
      datastoreId: guid,
      datastoreKey: String(id),
      datastoreDir,
      deletionInProgress,
      isDirectory: false,
    };
  }
}
