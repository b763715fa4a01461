import type { ContextPackageManifest } from "../../../../shared/context-packages/package-manifest.ts";
import {
  FILE_NOT_READ,
  type SourceAccounting,
  type SourceInventoryItem,
  type SourceWarning,
} from "../../../../shared/context-packages/source-inventory.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { listNames } from "../formats/list-names.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import { PACKAGE_BUDGET } from "./package-budget.ts";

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
  const beyond = included - PACKAGE_BUDGET.maxSources;
  const count = beyond > MOST_COUNTED ? `Over ${formatCount(MOST_COUNTED)}` : formatCount(beyond);
  const deniedIds = new Set(leftOut.map(({ reason, datastoreId }) => reason === CLOSED && datastoreId));
  const closed = datastores.filter(({ _id }) => deniedIds.has(_id)).map(({ name }) => name);
  return [
    ...(denied > 0
      ? [`${countOf(denied, "passage")} from ${listNames(closed)}: closed to the assistant and other AIs`]
      : []),
    ...(gone > 0 ? [`${countOf(gone, "entry", "entries")}: not in your vault any more`] : []),
    ...(beyond > 0
      ? [`${count} more at the end: a package holds ${formatCount(PACKAGE_BUDGET.maxSources)} passages`]
      : []),
  ];
}

/** What `lossiness` and the warnings say of a passage of which only the beginning has room. */
const CUT_OFF = /^Source (\S+) content was truncated\.$/;

/** Of which passages a package lacks the end, where their titles are known, and how many these are. */
export function describeCutOff(
  losses: readonly string[],
  citations?: ContextPackageManifest["citationMap"],
): readonly string[] {
  const handles = losses.flatMap((loss) => CUT_OFF.exec(loss)?.[1] ?? []);
  if (handles.length === 0) return [];
  const titles = new Set(handles.flatMap((handle) => citations?.[handle]?.title ?? []));
  const passages = countOf(handles.length, "long passage");
  return [`The end of ${passages}${titles.size > 0 ? `: ${listNames([...titles])}` : ""}`];
}

/** Of text files in imported folders, the vault has only the names. */
export function describeUnread(warnings: readonly SourceWarning[]): readonly string[] {
  const count = warnings.filter(({ code }) => code === FILE_NOT_READ).length;
  return count > 0 ? [`The text of ${countOf(count, "file")} that could not be read`] : [];
}

/** Nobody lists all that a project covers, only enough to tell that there is more. */
const MOST_COUNTED = 9_000;

const CLOSED = "outside-effective-authority";
