/**
 * Writes an amount with its noun: 1200 and "block" give "1,200 blocks".
 */
const NUMBERS = new Intl.NumberFormat("en-US");

export function countOf(amount: number, singular: string): string {
  return `${NUMBERS.format(amount)} ${singular}${amount === 1 ? "" : "s"}`;
}
