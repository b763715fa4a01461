import type { Hit } from "./hits.ts";

interface Hits {
  readonly hits: readonly Hit[];
}

/**
 * Puts what was found by word and by meaning first, and behind it whatever else the pages of the search by word hold.
 * Further pages never change what stands above them.
 */
export function joinAnswers(joined: readonly Hit[], pages: readonly Hits[]): readonly Hits[] {
  // They know where the words stand.
  const byWord = new Map(pages[0]?.hits.map((hit) => [hit._id, hit]));
  const first = joined.flatMap((hit) => byWord.get(hit._id) ?? (hit.isClose ? hit : []));
  const ids = new Set(first.map(({ _id }) => _id));
  return [{ hits: first }, ...pages.map(({ hits }) => ({ hits: hits.filter(({ _id }) => !ids.has(_id)) }))];
}
