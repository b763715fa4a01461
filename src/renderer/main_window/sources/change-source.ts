import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { ask, askToDo } from "../bridge/ask.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";

type Change = Partial<Pick<UiDatastore, "name" | "description" | "metadata">>;

export async function renameSource(vaultId: string, datastore: UiDatastore, newName: string): Promise<void> {
  const namesake = await ask<{ exists: boolean; existingDatastoreId?: number }>(
    DatastoreIpcChannel.CHECK_NAME_UNIQUENESS,
    { vaultId, name: newName },
  );
  if (namesake.exists && namesake.existingDatastoreId !== datastore._id) {
    throw new Error("Another source has this name. Choose a different one.");
  }
  await change(DatastoreIpcChannel.RENAME_DATASTORE, vaultId, datastore, { newName }, { name: newName });
}

export const describeSource = (vaultId: string, datastore: UiDatastore, description: string) =>
  change(DatastoreIpcChannel.UPDATE_DESCRIPTION, vaultId, datastore, { description }, { description });

/** Null brings back the icon of its kind. */
export const giveIcon = (vaultId: string, datastore: UiDatastore, icon: string | null) =>
  change(
    DatastoreIpcChannel.UPDATE_PROPERTY,
    vaultId,
    datastore,
    { updates: [{ key: "icon", value: icon }] },
    { metadata: { ...datastore.metadata, icon } },
  );

/** Every list shows the change at once, and reads the source again when it hears of it. */
async function change(
  channel: string,
  vaultId: string,
  { _id }: UiDatastore,
  request: object,
  shown: Change,
): Promise<void> {
  await askToDo(channel, { id: _id, vaultId, ...request });
  queryClient.setQueryData<readonly UiDatastore[]>(
    [QueryFamily.CONTENT, vaultId, "datastores"],
    (datastores) => datastores?.map((other) => (other._id === _id ? { ...other, ...shown } : other)),
  );
}
