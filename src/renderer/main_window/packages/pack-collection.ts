import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { ask } from "../bridge/ask.ts";
import { activeVaultId } from "../queries/vaults.ts";
import { packEntries } from "./package-request.ts";

/** With the entries that have vanished: the package tells of them. */
export function packCollection({ _id: collectionId, name }: ListedCollection): void {
  const readUids = async () => {
    const { liveItems, tombstonedItems } = await ask(CollectionIpcChannel.READ, {
      vaultId: activeVaultId(),
      collectionId,
    });
    return [...liveItems, ...tombstonedItems].map(({ blockSourceUid }) => blockSourceUid);
  };
  packEntries({ what: `“${name}”`, readUids }, name);
}
