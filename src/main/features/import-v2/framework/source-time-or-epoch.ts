/** A time that the source doesn't tell is the epoch, never the time of the import: it would change with each import. */
export function sourceTimeOrEpoch(value: Date | null | undefined): Date {
  return value && Number.isFinite(value.getTime()) ? value : new Date(0);
}
