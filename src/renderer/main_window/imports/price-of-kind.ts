import { useQuery } from "@tanstack/react-query";
import { countOf } from "../formats/numbers.ts";
import { sortOut } from "./look-into-export.ts";
import { isWholePath } from "./recognise-export.ts";

/** "Markdown (139 files stay out)". */
export function nameWithPrice(kind: string, leftOutCount = 0): string {
  return leftOutCount === 0 ? kind : `${kind} (${tellLeftOut(leftOutCount)})`;
}

/** "139 files stay out". */
export const tellLeftOut = (count: number): string =>
  `${countOf(count, "file")} ${count === 1 ? "stays" : "stay"} out`;

/** By the kinds that could read something of what was chosen, how many of its files each leaves out. */
export function usePrices(paths: readonly string[]): ReadonlyMap<string, number> {
  const { data } = useQuery({
    queryKey: ["prices-of-kinds", ...paths],
    queryFn: () => sortOut(paths),
    enabled: paths.length > 0 && paths.every(isWholePath),
    staleTime: 0,
  });
  return new Map(data?.possibleKinds.map(({ kind, leftOutCount }) => [kind, leftOutCount]));
}
