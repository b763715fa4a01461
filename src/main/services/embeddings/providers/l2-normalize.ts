/** Length of a vector in space. */
export function l2Norm(vector: readonly number[]): number {
  return Math.sqrt(vector.reduce((sum, value) => sum + value * value, 0));
}

/** The vector that points the same way and has length 1. One of zeros points nowhere and stays as it is. */
export function l2Normalize(vector: readonly number[]): number[] {
  const norm = l2Norm(vector) || 1;
  return vector.map((value) => value / norm);
}
