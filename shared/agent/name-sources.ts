import { CITATIONS, handlesIn } from "./citations.ts";
import type { CitedEntry } from "./list-cited-entries.ts";

/** An answer for places outside the window: its sources are counted as in there, and named at the end. */
export function nameSources(
  text: string,
  cited: ReadonlyMap<string, CitedEntry>,
  writeTitle: (title: string) => string = String,
): string {
  const known = [...cited].filter(([, { blockId }]) => blockId !== undefined);
  if (known.length === 0) return text;
  const numbers = new Map(known.map(([handle, { number }]) => [handle, number]));
  const counted = text.replace(CITATIONS, (citation) => {
    const found = handlesIn(citation).flatMap((handle) => numbers.get(handle) ?? []);
    return found.length > 0 ? `[${found.join(", ")}]` : citation;
  });
  const names = known.map(([, { number, title = "Entry" }]) => `[${number}] ${writeTitle(title)}`);
  return `${counted}\n\n${names.join("\n")}`;
}
