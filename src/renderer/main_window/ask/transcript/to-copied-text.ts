import type { CitedEntry } from "../../content/links/entry-mention.tsx";
import { CITATIONS, handlesIn } from "../markdown/citations.ts";

/** An answer for other programs: its sources are counted as in the window, and named at the end. */
export function toCopiedText(text: string, cited: ReadonlyMap<string, CitedEntry>): string {
  const known = [...cited].filter(([, { blockId }]) => blockId !== undefined);
  if (known.length === 0) return text;
  const numbers = new Map(known.map(([handle, { number }]) => [handle, number]));
  const counted = text.replace(CITATIONS, (citation) => {
    const found = handlesIn(citation).flatMap((handle) => numbers.get(handle) ?? []);
    return found.length > 0 ? `[${found.join(", ")}]` : citation;
  });
  const names = known.map(([, { number, title = "Entry" }]) => `[${number}] ${title}`);
  return `${counted}\n\n${names.join("\n")}`;
}
