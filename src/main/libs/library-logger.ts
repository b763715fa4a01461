import type { NamedLogger } from "../core/logging/named-logger.ts";

type LoggerSource = (name: string) => NamedLogger;

let source: LoggerSource = () => console;

/** The logger factory announces itself here, since it uses some of these helpers and so can't be imported. */
export function provideLibraryLoggers(loggers: LoggerSource): void {
  source = loggers;
}

/** Take it at the moment of use: before the logger factory is loaded it is the plain console. */
export function getLibraryLogger(name: string): NamedLogger {
  return source(name);
}
