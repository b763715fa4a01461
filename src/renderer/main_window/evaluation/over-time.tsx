import { ChartColumn } from "lucide-react";
import TemporalChart from "../charts/temporal-chart.tsx";
import { useEvaluation } from "./evaluation-context.ts";
import { SectionHeading } from "./section-heading.tsx";

const FEWEST_MONTHS = 3;

interface OverTimeProps {
  /** What is counted: "Messages". */
  readonly label: string;
  /** Where the counts by month lie, as "2024-03". */
  readonly months: string;
}

/** When the source grew. Little is told by one or two bars: they are left out. */
export function OverTime({ label, months }: OverTimeProps) {
  const { found } = useEvaluation();
  const points = found.tally(months).flatMap(([month, count]) => {
    const [, year, number] = /^(\d{4})-(\d\d)$/.exec(month) ?? [];
    return year ? [{ time: new Date(Number(year), Number(number) - 1).getTime(), values: { count } }] : [];
  });
  if (points.length < FEWEST_MONTHS) return null;
  return (
    <section>
      <SectionHeading icon={ChartColumn}>{label} over time</SectionHeading>
      <TemporalChart
        label={`${label} by month`}
        points={points}
        series={[{ key: "count", label }]}
        finest="month"
        className="h-40"
      />
    </section>
  );
}
