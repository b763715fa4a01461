import { countUp, type Tally } from "../ai-conversations/tally.ts";

type Bucket = readonly [upTo: number, label: string];

const TEXT_LENGTHS: readonly Bucket[] = [
  [0, "0"],
  [50, "1-50"],
  [140, "51-140"],
  [280, "141-280"],
  [Number.POSITIVE_INFINITY, "281+"],
];

const FAVORITE_COUNTS: readonly Bucket[] = [
  [0, "0"],
  [9, "1-9"],
  [99, "10-99"],
  [999, "100-999"],
  [Number.POSITIVE_INFINITY, "1000+"],
];

export const buildTextLengthBuckets = (lengths: readonly number[]): Tally => tally(lengths, TEXT_LENGTHS);

export const buildFavoriteCountBuckets = (counts: readonly number[]): Tally => tally(counts, FAVORITE_COUNTS);

function tally(values: readonly number[], buckets: readonly Bucket[]): Tally {
  const counts: Tally = {};
  for (const value of values) countUp(counts, buckets.find(([upTo]) => value <= upTo)?.[1]);
  return counts;
}
