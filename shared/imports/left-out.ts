import { z } from "zod";

const Count = z.int().min(0).optional();

export const LeftOutSchema = z.object({
  /** Conversations, notes and the like. */
  entries: Count,
  files: Count,
  /** Files that are there, but without their text. */
  texts: Count,
  /** Files that could not be read to their end: nobody knows how much they hold. */
  parts: Count,
  /** Files whose kind has no text that could be read: searches know only their names. */
  names: Count,
});
/** What a source holds that the vault lacks. */
export type LeftOut = Readonly<z.infer<typeof LeftOutSchema>>;

const KINDS = LeftOutSchema.keyof().options;

/** Nothing where nothing is missing. */
export function addLeftOut(all: readonly (LeftOut | undefined)[]): LeftOut | undefined {
  const sums = KINDS.flatMap((kind) => {
    const sum = all.reduce((total, leftOut) => total + (leftOut?.[kind] ?? 0), 0);
    return sum > 0 ? [[kind, sum] as const] : [];
  });
  return sums.length > 0 ? Object.fromEntries(sums) : undefined;
}

/** From an event or a report. Older ones only count, and mean files. */
export const readLeftOut = (
  count: number | undefined,
  { entries, files, texts, parts, names }: LeftOut = {},
): LeftOut => addLeftOut([{ entries, files, texts, parts, names }]) ?? { files: count };

export const countLeftOut = (leftOut: LeftOut = {}): number =>
  KINDS.reduce((sum, kind) => sum + (leftOut[kind] ?? 0), 0);
