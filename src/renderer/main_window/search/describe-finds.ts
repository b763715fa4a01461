import type { FoundEntries } from "../../../../shared/data-grid/data-grid-requests.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import { nameEntries } from "../sources/datasource-kinds.ts";

/** Who finds more looks at the first of them. */
const TOLD_COUNT = 100;

/** "498 messages", "12 entries" of several kinds, and "More than 100 messages" where nobody has counted them all. */
export function describeFinds({ count, isAll, datasourceNames }: FoundEntries): string {
  const [one, many] = nameEntries(datasourceNames);
  if (isAll) return countOf(count, one, many);
  return count > TOLD_COUNT
    ? `More than ${formatCount(TOLD_COUNT)} ${many}`
    : `At least ${countOf(count, one, many)}`;
}
