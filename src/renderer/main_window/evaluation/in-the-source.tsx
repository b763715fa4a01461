import { formatBytes } from "../../../../shared/format-bytes.ts";
import { formatCount } from "../formats/numbers.ts";
import { formatDuration } from "../formats/times.ts";
import { Section } from "../primitives/section.tsx";
import { useEvaluation } from "./evaluation-context.ts";
import { Facts } from "./facts.tsx";
import { Ranking } from "./ranking.tsx";

const FORMATS = {
  count: formatCount,
  bytes: formatBytes,
  seconds: (seconds: number) => formatDuration(seconds * 1000),
};

interface RankingOptions {
  /** What people call the things in the tally. */
  readonly names?: Readonly<Record<string, string>>;
  /** Where the number of all things lies, if the tally holds only the most frequent ones. */
  readonly of?: string;
}

export interface InTheSourceProps {
  /** The name of each, and where its number lies. */
  readonly facts?: readonly (readonly [name: string, path: string, format?: keyof typeof FORMATS])[];
  /** What is counted by name: the title of each, and where its tally lies. */
  readonly rankings?: readonly (readonly [title: string, path: string, options?: RankingOptions])[];
}

/** What the importer found besides the entries themselves. What there was none of is left out. */
export function InTheSource({ facts = [], rankings = [] }: InTheSourceProps) {
  const { found } = useEvaluation();
  const counted = facts.flatMap(([name, path, format = "count"]) => {
    const count = found.count(path);
    return count ? [[name, FORMATS[format](count)] as const] : [];
  });
  const filled = rankings.flatMap(([title, path, { names, of = "" } = {}]) => {
    const tally = found.tally(path);
    return tally.length > 0 ? [{ title, tally, names, total: found.count(of) }] : [];
  });
  if (counted.length + filled.length === 0) return null;
  return (
    <Section title="In the source">
      <div className="-mb-6 gap-12 *:pb-6 *:break-inside-avoid sm:columns-2">
        {counted.length > 0 && <Facts facts={counted} />}
        {filled.map((ranking) => (
          <Ranking key={ranking.title} {...ranking} />
        ))}
      </div>
    </Section>
  );
}
