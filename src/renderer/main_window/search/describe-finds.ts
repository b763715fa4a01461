import type { FoundEntries } from "../../../../shared/data-grid/data-grid-requests.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import type { DatasourceKind } from "../sources/datasource-kinds.ts";

/** Who finds more looks at the first of them. */
const TOLD_COUNT = 100;

/** "498 messages", and "More than 100 messages" where nobody has counted them all. */
export function describeFinds(
  { count, isAll }: Pick<FoundEntries, "count" | "isAll">,
  [one, many]: DatasourceKind["entry"],
): string {
  if (isAll) return countOf(count, one, many);
  return count > TOLD_COUNT
    ? `More than ${formatCount(TOLD_COUNT)} ${many}`
    : `At least ${countOf(count, one, many)}`;
}
