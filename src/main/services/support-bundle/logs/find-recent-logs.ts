import { readdir } from "node:fs/promises";
import { localDate } from "../../../core/logging/local-date.ts";

/** The days that log files of this many last days are named after, today first. */
export function getRecentDateStrings(days: number): string[] {
  return Array.from({ length: days }, (_, daysBack) => {
    const date = new Date();
    date.setDate(date.getDate() - daysBack);
    return localDate(date);
  });
}

export async function findRecentLogs(folder: string, dates: readonly string[]): Promise<string[]> {
  const names = await readdir(folder).catch((error) => {
    throw new Error(`Logs directory does not exist: ${folder}`, { cause: error });
  });
  return names.filter((name) => /\.(?:log|ndjson)$/.test(name) && dates.some((date) => name.includes(date)));
}
