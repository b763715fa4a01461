/**
 * What `work` makes of each item, in the items' order. It is begun for up to `limit` items before they are asked for, and
 * must not fail: nobody may be waiting for it yet.
 */
export async function* mapAhead<Item, Result>(
  items: Iterable<Item>,
  limit: number,
  work: (item: Item) => Promise<Result>,
): AsyncGenerator<Result> {
  const underWay: Promise<Result>[] = [];
  for (const item of items) {
    underWay.push(work(item));
    if (underWay.length >= limit) yield underWay.shift()!;
  }
  yield* underWay;
}
