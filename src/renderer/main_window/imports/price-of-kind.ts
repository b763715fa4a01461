import { countOf } from "../formats/numbers.ts";

/** "Markdown (139 files stay out)". */
export function nameWithPrice(kind: string, leftOutCount = 0): string {
  if (leftOutCount === 0) return kind;
  return `${kind} (${countOf(leftOutCount, "file")} ${leftOutCount === 1 ? "stays" : "stay"} out)`;
}
