const GOAL_MS = 100;
const ROUNDS = 20;
const TITLE_WIDTH = 32;

/** Prints how long the work took the first time and in the median, and whether that is longer than it should be. */
export async function reportAgainstGoal(
  title: string,
  work: () => Promise<unknown>,
  goalMs = GOAL_MS,
): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const startedAt = performance.now();
    await work();
    times.push(performance.now() - startedAt);
  }
  const [first] = times;
  const median = times.toSorted((one, other) => one - other)[ROUNDS / 2]!;
  const columns = [first!, median].map((ms) => `${ms.toFixed(1)} ms`.padStart(12));
  console.log(`${title.padEnd(TITLE_WIDTH)}${columns.join("")}${median > goalMs ? "  beyond the goal" : ""}`);
}
