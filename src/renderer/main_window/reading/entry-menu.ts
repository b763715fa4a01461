import { Link, Sparkles } from "lucide-react";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { askAboutThese } from "../ask/composer/ask-about.ts";
import { collectThese } from "../collections/collect-these.ts";
import { exportThis } from "../exports/export-request.ts";
import { packThese } from "../packages/package-request.ts";
import type { MenuGroups, MenuItem } from "../primitives/menu.tsx";
import { nearThis } from "../search/near-this.ts";
import { type ChosenEntries, chooseOne } from "./chosen-entries.ts";
import { copyLink } from "./document/copy-part.ts";
import { suggestFor } from "./suggestions/suggestion-request.ts";
import { writeAboutThese } from "./written-texts/text-request.ts";

/** What can be done with entries, one or many, wherever they were chosen. */
export const gatheringMenu = (entries: ChosenEntries): readonly MenuItem[] => [
  askAboutThese(entries),
  writeAboutThese(entries),
  collectThese(entries),
  packThese(entries),
  exportThis({ entries }),
];

/** What can be done with an entry or a part of one, wherever it is listed. */
export const entryMenu = (
  block: Pick<UiBlock, "_id" | "sourceUid" | "rootId" | "datastoreId"> | undefined,
): MenuGroups =>
  block
    ? [
        [
          nearThis(block._id),
          { label: "Suggest a title and labels", icon: Sparkles, onSelect: () => suggestFor([block]) },
          {
            ...{ label: "Copy link", icon: Link },
            onSelect: () => copyLink(block.datastoreId, block.rootId ?? block._id, block._id),
          },
        ],
        gatheringMenu(chooseOne(block)),
      ]
    : [];
