import { menuOf } from "../deeds/menu-of.ts";
import type { MenuGroups, MenuItem } from "../primitives/menu.tsx";
import type { AnyEntry, ChosenEntries } from "./chosen-entries.ts";

/** What can be done with several entries, wherever they were chosen. */
export const gatheringMenu = (entries: ChosenEntries): readonly MenuItem[] =>
  menuOf("entries", entries).flat();

/** What can be done with an entry or a part of one, wherever it is listed. */
export const entryMenu = (entry: AnyEntry | undefined): MenuGroups => (entry ? menuOf("entry", entry) : []);
