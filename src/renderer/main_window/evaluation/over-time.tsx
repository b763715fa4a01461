import { ChartColumn } from "lucide-react";
import TemporalChart from "../charts/temporal-chart.tsx";
import { useEvaluation } from "./evaluation-context.ts";
import { SectionHeading } from "./section-heading.tsx";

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
    <section>
      <SectionHeading icon={ChartColumn}>{label} over time</SectionHeading>
      <TemporalChart
        label={`${label} over time`}
        points={growth.counts.map(({ time, count }) => ({ time, values: { count } }))}
        series={[{ key: "count", label }]}
        finest={growth.finest}
        className="h-40"
      />
    </section>
  );
}
