import { Languages } from "lucide-react";
import { Store } from "../../bridge/store.ts";
import type { MenuItem } from "../../primitives/menu.tsx";
import { onceFocusReturned } from "../../primitives/once-focus-returned.ts";
import type { ChosenEntries } from "../chosen-entries.ts";

/** Of which entries a model is to write a summary or a translation, if of any. */
export const textRequest = new Store<ChosenEntries | null>(null);

export const writeAboutThese = (entries: ChosenEntries): MenuItem => ({
  label: "Sum up or translate",
  icon: Languages,
  onSelect: () => onceFocusReturned(() => textRequest.set(entries)),
});
