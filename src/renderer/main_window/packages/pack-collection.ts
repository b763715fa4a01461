import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { askToDo } from "../bridge/ask.ts";
import type { FilledCollection } from "../collections/use-collections.ts";
import { activeVaultId } from "../queries/vaults.ts";
import { packEntries } from "./package-request.ts";

/** With the entries that have vanished: the package tells of them. */
export function packCollection({ _id: collectionId, name }: ListedCollection): void {
  const readUids = async () => {
    const request = { vaultId: activeVaultId(), collectionId };
    const { liveItems, tombstonedItems } = await askToDo<FilledCollection>(
      CollectionIpcChannel.READ,
      request,
    );
    return [...liveItems, ...tombstonedItems].map(({ blockSourceUid }) => blockSourceUid);
  };
  packEntries({ what: `“${name}”`, readUids }, name);
}
