import { z } from "zod";

const CountsSchema = z.union([
  z
    .object({ buckets: z.array(z.object({ key: z.union([z.string(), z.number()]), count: z.number() })) })
    .transform(({ buckets }) => Object.fromEntries(buckets.map(({ key, count }) => [key, count]))),
  z.object({ count: z.number() }),
]);
/** At once, and as it is kept. */
const ResultSchema = z.union([
  z.object({ summary: CountsSchema }).transform(({ summary }) => summary),
  z.object({ structuredContent: CountsSchema }).transform(({ structuredContent }) => structuredContent),
]);

/** What a tool has counted, such as `{"2020-01": 106}`. Undefined where it has looked for entries. */
export const readCounts = (result: unknown): Readonly<Record<string, number>> | undefined =>
  ResultSchema.safeParse(result).data;
