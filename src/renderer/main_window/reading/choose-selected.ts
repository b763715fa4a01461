import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { countOf } from "../formats/numbers.ts";
import type { DatasourceKind } from "../sources/datasource-kinds.ts";
import type { ChosenEntries } from "./chosen-entries.ts";

type Selected = Pick<UiBlock, "_id" | "sourceUid">;

/** So many entries that are selected in a list, for whatever is to be done with them. */
export const chooseSelected = (
  count: number,
  names: DatasourceKind["entry"],
  read: () => Promise<readonly Selected[]>,
): ChosenEntries => ({
  what: countOf(count, ...names),
  names,
  readUids: async () => (await read()).map(({ sourceUid }) => sourceUid),
  readBlockIds: async () => (await read()).map(({ _id }) => _id),
});
