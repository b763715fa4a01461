import type {
  SourceAccounting,
  SourceInventoryItem,
} from "../../../../shared/context-packages/source-inventory.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { listNames } from "../formats/list-names.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import { MOST_PASSAGES } from "./gather-passages.ts";

interface Contents {
  readonly sourceAccounting: SourceAccounting;
  readonly leftOut: readonly Pick<SourceInventoryItem, "reason" | "datastoreId">[];
}

/** What a package would lack of what was chosen, and why: a sentence for each reason. */
export function describeLeftOut(
  { sourceAccounting, leftOut }: Contents,
  datastores: readonly Pick<UiDatastore, "_id" | "name">[],
): readonly string[] {
  const { denied, missing, tombstoned, included } = sourceAccounting;
  const gone = missing + tombstoned;
  const beyond = included - MOST_PASSAGES;
  const deniedIds = new Set(leftOut.map(({ reason, datastoreId }) => reason === CLOSED && datastoreId));
  const closed = datastores.filter(({ _id }) => deniedIds.has(_id)).map(({ name }) => name);
  return [
    ...(denied > 0
      ? [`${countOf(denied, "passage")} from ${listNames(closed)}: closed to the assistant and other AIs`]
      : []),
    ...(gone > 0 ? [`${countOf(gone, "entry", "entries")}: not in your vault any more`] : []),
    ...(beyond > 0
      ? [`${countOf(beyond, "text")} at the end: a package holds ${formatCount(MOST_PASSAGES)} passages`]
      : []),
  ];
}

const CLOSED = "outside-effective-authority";
