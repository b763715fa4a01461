/** The members that have a value; null is one. */
export function withoutAbsent(record: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const present: Record<string, unknown> = {};
  for (const name in record) {
    if (record[name] !== undefined) present[name] = record[name];
  }
  return present;
}
