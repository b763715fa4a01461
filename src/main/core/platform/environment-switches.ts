import type { NamedLogLevel } from "../../../../shared/logging/named-log-level.ts";
import { findNamedLogLevel } from "../logging/log-level.ts";

const YES: ReadonlySet<string> = new Set(["true", "1", "yes", "on"]);

/** Any text but a yes means no; only a variable that is unset or empty leaves the fallback. */
export function parseEnvBoolean(text: string | undefined, fallback: boolean): boolean {
  return text ? YES.has(text.toLowerCase()) : fallback;
}

export function parseLogLevel(text: string | undefined, fallback: NamedLogLevel): NamedLogLevel {
  if (!text) return fallback;
  const level = findNamedLogLevel(text);
  // Loggers get their level from here, so none can be used yet.
  if (!level) console.warn(`Invalid LOG_LEVEL: ${text}, using default: ${fallback}`);
  return level ?? fallback;
}
