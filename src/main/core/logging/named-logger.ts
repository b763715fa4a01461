export type LogAttributes = Record<string, unknown>;

/** What every module logs through, in the main thread and in workers alike. */
export interface NamedLogger {
  debug(message: string, attributes?: LogAttributes): void;
  info(message: string, attributes?: LogAttributes): void;
  warn(message: string, attributes?: LogAttributes): void;
  error(message: string, attributes?: LogAttributes): void;
}
