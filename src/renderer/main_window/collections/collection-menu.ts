/*
 * Builds the menu of a single collection in two groups, with deletion apart from the rest.
 * Describing and deleting only raise a question, which CollectionDialogs then shows, so nothing
 * changes on the click itself. Packing is exported separately, so that other places can offer the
 * same item.
 */
import { Pencil, Trash2 } from "lucide-react";
import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { askAboutEntriesOf } from "../ask/composer/ask-about.ts";
import { askToDo } from "../bridge/ask.ts";
import { exportThis } from "../exports/export-request.ts";
import { packThese } from "../packages/package-request.ts";
import type { MenuGroups, MenuItem } from "../primitives/menu.tsx";
import { askAboutCollection } from "./collection-question.ts";
import type { FilledCollection } from "./use-collections.ts";

/** What can be done with a collection from every list that shows it. */
export const collectionMenu = (vaultId: string, collection: ListedCollection): MenuGroups => [
  [
    askAboutEntriesOf(collection),
    {
      ...{ label: "Rename or describe", icon: Pencil },
      // The collection is passed along as it is listed now; the dialog fills its fields from it
      // and later compares against it.
      onSelect: () => askAboutCollection({ kind: "describe", collection }),
    },
    packCollection(vaultId, collection),
    { ...exportThis({ collection }), disabled: collection.itemCount === 0 },
  ],
  [
    {
      ...{ label: "Delete", icon: Trash2, danger: true },
      onSelect: () => askAboutCollection({ kind: "delete", collection }),
    },
  ],
];

/** With the entries that have vanished: the package tells of them. */
export function packCollection(vaultId: string, { _id, name, itemCount }: ListedCollection): MenuItem {
  // Handed over as a function, so building the menu reads nothing and the uids are those at the
  // time of the call.
  const readUids = async () => {
    const request = { vaultId, collectionId: _id };
    const { liveItems, tombstonedItems } = await askToDo<FilledCollection>(
      CollectionIpcChannel.READ,
      request,
    );
    // Live entries come first and the tombstoned ones after them, whatever places they had among
    // each other.
    return [...liveItems, ...tombstonedItems].map(({ blockSourceUid }) => blockSourceUid);
  };
  // Comes after the spread, so it decides over a disabled state set by packThese.
  return { ...packThese({ what: `“${name}”`, readUids }, name), disabled: itemCount === 0 };
}
