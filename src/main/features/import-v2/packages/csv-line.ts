/** One record as the CSV library would write it, in a fraction of its time. */
export function toCsvLine(values: readonly (string | number | null | undefined)[]): string {
  return `${values.map(quoteIfNeeded).join(",")}\n`;
}

function quoteIfNeeded(value: string | number | null | undefined): string | number {
  if (typeof value !== "string") return value ?? "";
  return /[",\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value;
}
