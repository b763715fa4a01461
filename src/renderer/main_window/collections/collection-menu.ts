import { Pencil, Trash2 } from "lucide-react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import type { MenuGroups } from "../primitives/menu.tsx";
import { askAboutCollection } from "./collection-question.ts";

/** What can be done with a collection from every list that shows it. */
export const collectionMenu = (collection: ListedCollection): MenuGroups => [
  [
    {
      ...{ label: "Rename or describe", icon: Pencil },
      onSelect: () => askAboutCollection({ kind: "describe", collection }),
    },
  ],
  [
    {
      ...{ label: "Delete", icon: Trash2, danger: true },
      onSelect: () => askAboutCollection({ kind: "delete", collection }),
    },
  ],
];
