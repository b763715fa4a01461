import { countOf } from "../formats/numbers.ts";
import type { DatasourceKind } from "../sources/datasource-kinds.ts";
import type { ChosenBlock, ChosenEntries } from "./chosen-entries.ts";

/** So many entries that are selected in a list, for whatever is to be done with them. */
export const chooseSelected = (
  count: number,
  names: DatasourceKind["entry"],
  read: () => Promise<readonly ChosenBlock[]>,
): ChosenEntries => ({
  what: countOf(count, ...names),
  names,
  readBlockIds: async () => (await read()).map(({ _id }) => _id),
  readBlocks: read,
});
