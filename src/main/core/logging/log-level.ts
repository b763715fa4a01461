import { NAMED_LOG_LEVELS, type NamedLogLevel } from "../../../../shared/logging/named-log-level.ts";

/** The severity that an OpenTelemetry record gives each level, from most to least severe. */
export const LOG_SEVERITIES = {
  error: { rank: 0, number: 17, text: "ERROR" },
  warn: { rank: 1, number: 13, text: "WARN" },
  info: { rank: 2, number: 9, text: "INFO" },
  verbose: { rank: 3, number: 5, text: "DEBUG" },
  debug: { rank: 4, number: 5, text: "DEBUG" },
  silly: { rank: 5, number: 1, text: "TRACE" },
} as const;

export type LogLevel = keyof typeof LOG_SEVERITIES;

export function severityOf(level: string): (typeof LOG_SEVERITIES)[LogLevel] {
  return Object.hasOwn(LOG_SEVERITIES, level) ? LOG_SEVERITIES[level as LogLevel] : LOG_SEVERITIES.info;
}

/** Whether something that listens at `threshold` takes a record of `level`. */
export function passesLevel(level: string, threshold: LogLevel): boolean {
  return severityOf(level).rank <= LOG_SEVERITIES[threshold].rank;
}

export function readLogLevelFromEnv(): NamedLogLevel {
  return findNamedLogLevel(process.env.KESTRUNE_LOG_LEVEL || process.env.LOG_LEVEL || "") ?? "info";
}

/** The level that a person wrote, in any letter case. */
export function findNamedLogLevel(text: string): NamedLogLevel | undefined {
  const wanted = text.toLowerCase();
  return NAMED_LOG_LEVELS.find((level) => level === wanted);
}
