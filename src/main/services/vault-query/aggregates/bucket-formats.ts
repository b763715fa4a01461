/** How SQLite writes the time of each bucket, in UTC. */
export const BUCKET_FORMATS = {
  hour: "%Y-%m-%dT%H:00",
  day: "%Y-%m-%d",
  week: "%G-W%V",
  month: "%Y-%m",
  year: "%Y",
} as const;
export type BucketSize = keyof typeof BUCKET_FORMATS;
