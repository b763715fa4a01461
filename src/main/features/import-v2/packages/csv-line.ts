type CsvValue = string | number | null | undefined;

/** One record as the CSV library would write it, in a fraction of its time. */
export function toCsvLine(values: readonly CsvValue[]): string {
  let line = "";
  let separator = "";
  for (const value of values) {
    line += separator + quoteIfNeeded(value);
    separator = ",";
  }
  return `${line}\n`;
}

function quoteIfNeeded(value: CsvValue): string | number {
  if (!value || typeof value === "number") return value ?? "";
  return /[",\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value;
}
