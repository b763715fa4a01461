import { useId } from "react";
import { countOf, formatCount } from "../formats/numbers.ts";
import type { Tally } from "./source-analysis.ts";

const SHOWN = 5;

/** Of things that their source didn't name. */
const WITHOUT_NAME: Readonly<Record<string, string>> = { "": "Without", unknown: "Unknown" };

interface RankingProps {
  readonly title: string;
  /** Holds something. */
  readonly tally: Tally;
  readonly names?: Readonly<Record<string, string>> | undefined;
  /** How many things there are, where the tally doesn't hold all. */
  readonly total?: number | undefined;
}

/** What was met most often, with bars to compare. */
export function Ranking({ title, tally, names = WITHOUT_NAME, total = tally.length }: RankingProps) {
  const id = useId();
  const most = tally[0]![1];
  // The line that counts the others can as well hold the only one.
  const shown = tally.length === SHOWN + 1 ? tally : tally.slice(0, SHOWN);
  const left = total - shown.length;
  return (
    <div className="min-w-0">
      <h3 id={id} className="mb-2 text-text-secondary">
        {title}
      </h3>
      <ol aria-labelledby={id} className="flex flex-col gap-1">
        {shown.map(([key, count]) => {
          const name = Object.hasOwn(names, key) ? names[key] : key;
          return (
            <li key={key} className="relative flex justify-between gap-4 px-2 py-1">
              <div
                aria-hidden
                className="absolute inset-y-0 left-0 rounded bg-accent-primary/12 dark:bg-accent-primary/20"
                style={{ width: `${(count / most) * 100}%` }}
              />
              <span className="relative truncate" title={name}>
                {name}
              </span>
              <span className="relative tabular-nums">{formatCount(count)}</span>
            </li>
          );
        })}
      </ol>
      {left > 0 && <p className="mt-1.5 px-2 text-text-tertiary">And {countOf(left, "other")}</p>}
    </div>
  );
}
