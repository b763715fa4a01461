export type Random = <Value>(values: readonly Value[]) => Value;

/** Picks values at random, and the same ones in every run. */
export function randomFrom(seed: number): Random {
  let state = seed;
  return (values) => {
    state = (state * 48_271) % 2_147_483_647;
    return values[Math.floor((state / 2_147_483_647) * values.length)]!;
  };
}

/** The numbers from 0, so many of them. */
export function upTo(count: number): number[] {
  return Array.from({ length: count }, (_, index) => index);
}
