/** A flag that a database keeps as 1 or 0. */
export function toBoolean(value: unknown): boolean {
  return value === true || Number(value) === 1;
}
