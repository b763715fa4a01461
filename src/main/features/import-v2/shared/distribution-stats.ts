export interface DistributionStats {
  min: number;
  max: number;
  median: number;
  avg: number;
  p90: number;
  p99: number;
}

/** Sums up a list of numbers for an import report. */
export function computeDistributionStats(values: readonly number[]): DistributionStats {
  // A typed array sorts by value, not by text.
  const sorted = Float64Array.from(values).sort();
  const at = (share: number) => sorted[Math.floor(sorted.length * share)] ?? 0;
  const sum = sorted.reduce((total, value) => total + value, 0);
  return {
    min: at(0),
    max: sorted.at(-1) ?? 0,
    median: at(0.5),
    avg: Math.round((sum / (sorted.length || 1)) * 100) / 100,
    p90: at(0.9),
    p99: at(0.99),
  };
}
