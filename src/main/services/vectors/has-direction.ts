/** Whether a vector can be compared with others. Models give zeros, or no numbers at all, for what they can't read. */
export function hasDirection(vector: readonly number[]): boolean {
  let squares = 0;
  for (const value of vector) squares += value * value;
  return squares > 0 && Number.isFinite(squares);
}
