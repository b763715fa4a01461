/**
 * How much each of several things may take so that all together take no more than the budget: small ones stay whole, and the
 * others share what is left. Nothing where all have room.
 */
export function findMostForEach(sizes: readonly number[], budget: number): number | undefined {
  let left = budget;
  for (const [index, size] of sizes.toSorted((one, other) => one - other).entries()) {
    const share = left / (sizes.length - index);
    if (size > share) return share;
    left -= size;
  }
  return undefined;
}
