import { format } from "winston";

const TIMER_CLASSES: ReadonlySet<string> = new Set(["Timeout", "TimersList", "Immediate"]);
const TIMER_MEMBERS: ReadonlySet<string> = new Set(["_idlePrev", "_idleNext", "_timer", "_handle"]);

/** Several lines of JSON per record. */
export const jsonRecords = format.printf(({ timestamp, level, message, ...fields }) =>
  serialize({ timestamp, level, message, ...fields }),
);

/** A readable line, followed by the record's fields. */
export const textRecords = format.printf(({ timestamp, level, message, ...fields }) => {
  const header = `[${timestamp}] ${level.toUpperCase()}: ${message}`;
  return Object.keys(fields).length > 0 ? `${header}\n${serialize(fields)}` : header;
});

function serialize(value: unknown): string {
  try {
    return JSON.stringify(value, loggable, 2);
  } catch (error) {
    return `[Serialization Error: ${error instanceof Error && error.message ? error.message : "Unknown"}]`;
  }
}

function loggable(name: string, value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (TIMER_MEMBERS.has(name) || TIMER_CLASSES.has(value.constructor?.name)) {
    return "[Circular/Timer Reference]";
  }
  // JSON alone would write an error as an empty record.
  return value instanceof Error ? { ...value, message: value.message, stack: value.stack } : value;
}
