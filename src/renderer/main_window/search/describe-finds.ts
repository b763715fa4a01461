import type { FoundEntries } from "../../../../shared/data-grid/data-grid-requests.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import { kindOf } from "../sources/datasource-kinds.ts";

/** Who finds more looks at the first of them. */
const TOLD_COUNT = 100;

/** "498 messages", "12 entries" of several kinds, and "More than 100 messages" where nobody has counted them all. */
export function describeFinds({ count, isAll, datasourceNames }: FoundEntries): string {
  const words = new Map(datasourceNames.map(kindOf).map(({ entry }) => [entry[1], entry]));
  const [one, many] = words.size === 1 ? [...words.values()][0]! : (["entry", "entries"] as const);
  if (isAll) return countOf(count, one, many);
  return count > TOLD_COUNT
    ? `More than ${formatCount(TOLD_COUNT)} ${many}`
    : `At least ${countOf(count, one, many)}`;
}
