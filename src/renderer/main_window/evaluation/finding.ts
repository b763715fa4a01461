import { formatCount } from "../formats/numbers.ts";

/** One sentence about an import. */
export interface Finding {
  readonly text: string;
  /** Something is missing or damaged. */
  readonly isFlaw: boolean;
}

/** For one and for several: "conversation" and "conversations", "is new" and "are new". */
export type Forms = readonly [one: string, many: string];

/** How a sentence goes on after its count. */
export const formFor = (count: number, [one, many]: Forms): string => (count === 1 ? one : many);

/** "3 pictures are missing." Nothing where there are none. */
export const describeFlaw = (count: number | undefined, forms: Forms): readonly Finding[] =>
  count ? [{ text: `${formatCount(count)} ${formFor(count, forms)}.`, isFlaw: true }] : [];
