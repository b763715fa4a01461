import type { LogAttributes } from "../../../core/logging/named-logger.ts";

/** What the stages and plugins of an import log through. */
export interface StageLogger {
  debug(message: string, attributes?: LogAttributes): void;
  info(message: string, attributes?: LogAttributes): void;
  warn(message: string, attributes?: LogAttributes): void;
  error(message: string, error?: unknown, attributes?: LogAttributes): void;
}
