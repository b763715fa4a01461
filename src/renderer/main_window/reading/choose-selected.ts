import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { countOf } from "../formats/numbers.ts";
import type { Selection } from "../primitives/selection.ts";
import type { ChosenEntries } from "./chosen-entries.ts";

type Selected = Pick<UiBlock, "_id" | "sourceUid">;

/** What is selected in a list of entries, for whatever is to be done with it. */
export function chooseSelected<Row extends Selected>(selection: Selection<Row>): ChosenEntries {
  const read = selection.hold();
  return {
    what: countOf(selection.count, "entry", "entries"),
    readUids: async () => (await read()).map(({ sourceUid }) => sourceUid),
    readBlockIds: async () => (await read()).map(({ _id }) => _id),
  };
}
