/*
 * Changes the name, description or icon of a source. Each function waits for its request and only
 * then lays the same change over the cached list. If the request fails, the error goes to the
 * caller and the list stays as it was.
 */
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { ask } from "../bridge/ask.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";

/**
 * What can be laid over a cached source without reading it again.
 */
type Change = Partial<Pick<UiDatastore, "name" | "description" | "metadata">>;

export async function renameSource(vaultId: string, datastore: UiDatastore, newName: string): Promise<void> {
  const namesake = await ask(DatastoreIpcChannel.CHECK_NAME_UNIQUENESS, { vaultId, name: newName });
  // A namesake that is this very source is no conflict, so saving its present name goes through.
  if (namesake.exists && namesake.existingDatastoreId !== datastore._id) {
    throw new Error("Another source has this name. Choose a different one.");
  }
  await ask(DatastoreIpcChannel.RENAME_DATASTORE, { id: datastore._id, vaultId, newName });
  show(vaultId, datastore, { name: newName });
}

export async function describeSource(vaultId: string, datastore: UiDatastore, description: string) {
  await ask(DatastoreIpcChannel.UPDATE_DESCRIPTION, { id: datastore._id, vaultId, description });
  show(vaultId, datastore, { description });
}

/** Null brings back the icon of its kind. */
export async function giveIcon(vaultId: string, datastore: UiDatastore, icon: string | null) {
  const updates = [{ key: "icon", value: icon }];
  await ask(DatastoreIpcChannel.UPDATE_PROPERTY, { id: datastore._id, vaultId, updates });
  // The request names just one key, but the cached metadata is replaced as a whole, so its other
  // properties are copied along.
  show(vaultId, datastore, { metadata: { ...datastore.metadata, icon } });
}

/** Every list shows the change at once, and reads the source again when it hears of it. */
function show(vaultId: string, { _id }: UiDatastore, change: Change): void {
  // If the list was never read, there is nothing to change, and nothing is written.
  queryClient.setQueryData<readonly UiDatastore[]>(
    [QueryFamily.CONTENT, vaultId, "datastores"],
    (datastores) => datastores?.map((other) => (other._id === _id ? { ...other, ...change } : other)),
  );
}
