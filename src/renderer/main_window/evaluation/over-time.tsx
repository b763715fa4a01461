import TemporalChart from "../charts/temporal-chart.tsx";
import { Section } from "../primitives/section.tsx";
import { useEvaluation } from "./evaluation-context.ts";

const FEWEST_BARS = 3;

interface OverTimeProps {
  /** What is counted: "Messages". */
  readonly label: string;
  /** Where the counts lie, by months or years. */
  readonly counts: string;
}

/** When the source grew. One or two bars would tell little: they are left out. */
export function OverTime({ label, counts }: OverTimeProps) {
  const growth = useEvaluation().found.growth(counts);
  if (growth.counts.length < FEWEST_BARS) return null;
  return (
    <Section title={`${label} over time`}>
      <TemporalChart
        label={`${label} over time`}
        points={growth.counts.map(({ time, count }) => ({ time, values: { count } }))}
        series={[{ key: "count", label }]}
        finest={growth.finest}
        className="h-40"
      />
    </Section>
  );
}
