/*
 * Checks in which order `joinAnswers` lays out finds, with hits that hold little more than an id,
 * compared page by page.
 */
import { expect, it } from "vitest";
import type { Hit } from "./hits.ts";
import { joinAnswers } from "./join-answers.ts";

const hit = (_id: number, more: Partial<Hit> = {}) => ({ _id, ...more }) as Hit;
const idsOf = (pages: ReturnType<typeof joinAnswers>) => pages.map(({ hits }) => hits.map(({ _id }) => _id));

it("puts the joined answer first, and lets no later page change it", () => {
  // Hit 7 is on no page but stays because it is close in meaning; 4 is neither, so it waits until
  // a later page brings it.
  const joined = [hit(7, { isClose: true }), hit(2), hit(4), hit(1)];
  const first = { hits: [hit(1, { isTitle: true }), hit(2), hit(3)] };
  const pages = joinAnswers(joined, [first]);
  expect(idsOf(pages)).toEqual([[7, 2, 1], [3]]);
  expect(pages[0]!.hits[2]).toBe(first.hits[0]);
  expect(idsOf(joinAnswers(joined, [first, { hits: [hit(4), hit(7)] }]))).toEqual([[7, 2, 1], [3], [4]]);
  // What holds the words in several passages comes at once.
  const unfilled = { ...first, next: { finds: "entries", offset: 0 } as const };
  // `next` marks the second page as part of the first answer, so 4 now takes its joined place.
  expect(idsOf(joinAnswers(joined, [unfilled, { hits: [hit(4), hit(5)] }]))).toEqual([
    [7, 2, 4, 1],
    [3],
    [5],
  ]);
});
