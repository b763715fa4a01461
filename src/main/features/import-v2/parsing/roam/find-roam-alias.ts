import { bracketFinder, parenFinder } from "./balanced-pairs.ts";
import { forwardSearch } from "./find-syntax.ts";

/** Other words for a page or a block, which lead there. */
export interface RoamAliasMatch {
  readonly match: string;
  readonly displayText: string;
  /** The name of the page, or the id of the block. */
  readonly target: string;
  readonly targetType: "page" | "block";
  readonly start: number;
  readonly end: number;
}

/** @uncalled For a single link. Whoever looks for all of them keeps a finder. */
export const findRoamAlias = (text: string, from: number): RoamAliasMatch | undefined =>
  aliasFinder(text)(from);

/** Finds "[words]([[page]])" and "[words](((block)))", for places in ascending order. */
export function aliasFinder(text: string): (from: number) => RoamAliasMatch | undefined {
  const findLabelEnd = forwardSearch(text, /\]/g);
  const targets = [
    { targetType: "page", opening: "([[", findPair: bracketFinder(text) },
    { targetType: "block", opening: "(((", findPair: parenFinder(text) },
  ] as const;
  return (from) => {
    let start = text.indexOf("[", from);
    while (start >= 0) {
      if (text[start + 1] === "[") {
        start = text.indexOf("[", start + 2);
        continue;
      }
      const labelEnd = findLabelEnd(start + 1);
      if (labelEnd === text.length) return undefined;
      const target = targets.find(({ opening }) => text.startsWith(opening, labelEnd + 1));
      const pair = target?.findPair(labelEnd + 2);
      if (target && pair && text[pair.end] === ")") {
        const end = pair.end + 1;
        const displayText = text.slice(start + 1, labelEnd);
        const { targetType } = target;
        return { match: text.slice(start, end), displayText, target: pair.content, targetType, start, end };
      }
      start = text.indexOf("[", start + 1);
    }
    return undefined;
  };
}
