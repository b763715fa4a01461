/*
 * Makes the menu item that passes the chosen entries on as a "fill" question, which
 * CollectionDialogs answers with the fill dialog.
 */
import { ListPlus } from "lucide-react";
import type { MenuItem } from "../primitives/menu.tsx";
import type { ChosenEntries } from "../reading/chosen-entries.ts";
import { askAboutCollection } from "./collection-question.ts";

export const collectThese = (entries: ChosenEntries): MenuItem => ({
  label: "Add to a collection",
  icon: ListPlus,
  onSelect: () => askAboutCollection({ kind: "fill", entries }),
});
