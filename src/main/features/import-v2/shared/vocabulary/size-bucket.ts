const BUCKETS = [
  { upTo: 0, label: "0" },
  { upTo: 10, label: "1-10" },
  { upTo: 50, label: "11-50" },
  { upTo: 100, label: "51-100" },
  { upTo: 500, label: "101-500" },
  { upTo: 1000, label: "501-1000" },
] as const;

/** The range that a count falls into, for distributions in import reports. */
export function getSizeBucket(count: number): string {
  return BUCKETS.find(({ upTo }) => count <= upTo)?.label ?? "1001+";
}
