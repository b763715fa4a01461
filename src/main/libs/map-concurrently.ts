/**
 * What `work` makes of each item, in the items' order, with at most `limit` of them under way at once. After a failure
 * no further item is begun, and it is told when those under way have ended.
 */
export async function mapConcurrently<Item, Result>(
  items: readonly Item[],
  limit: number,
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = new Array(items.length);
  // Unlike the list's own iterator, a generator ends for all lanes as soon as one of them fails.
  const waiting = (function* () {
    yield* items.entries();
  })();
  const lanes = Array.from({ length: Math.min(limit, items.length) }, async () => {
    for (const [index, item] of waiting) results[index] = await work(item);
  });
  await Promise.all(lanes).finally(() => Promise.allSettled(lanes));
  return results;
}
