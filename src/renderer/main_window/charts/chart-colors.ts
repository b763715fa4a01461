/** The theme's chart colors, in the order in which a chart with several series takes them. */
export const CHART_COLORS = [
  "var(--chart-primary)",
  "var(--chart-secondary)",
  "var(--chart-accent)",
  "var(--chart-info)",
  "var(--chart-violet)",
  "var(--chart-purple)",
] as const;

/** A series beyond the palette's end begins it again. */
export const chartColor = (index: number): string => CHART_COLORS[index % CHART_COLORS.length]!;
