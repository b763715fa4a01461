import { ChartColumn } from "lucide-react";
import TemporalChart from "../charts/temporal-chart.tsx";
import { useEvaluation } from "./evaluation-context.ts";
import { SectionHeading } from "./section-heading.tsx";

const FEWEST_BARS = 3;

interface OverTimeProps {
  /** What is counted: "Messages". */
  readonly label: string;
  /** Where the counts lie, by months ("2024-03") or years. */
  readonly counts: string;
}

/** When the source grew. One or two bars would tell little: they are left out. */
export function OverTime({ label, counts }: OverTimeProps) {
  const { found } = useEvaluation();
  const tally = found.tally(counts);
  const points = tally.flatMap(([name, count]) => {
    const [, year, month = 1] = /^(\d{4})(?:-(\d\d))?$/.exec(name) ?? [];
    return year ? [{ time: new Date(Number(year), Number(month) - 1).getTime(), values: { count } }] : [];
  });
  if (points.length < FEWEST_BARS) return null;
  return (
    <section>
      <SectionHeading icon={ChartColumn}>{label} over time</SectionHeading>
      <TemporalChart
        label={`${label} over time`}
        points={points}
        series={[{ key: "count", label }]}
        finest={tally[0]![0].includes("-") ? "month" : "year"}
        className="h-40"
      />
    </section>
  );
}
