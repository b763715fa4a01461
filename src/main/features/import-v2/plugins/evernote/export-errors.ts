import { ErrorCollector } from "./enex/error-collector.ts";
import type { ParseError } from "./enex/parse-error.ts";

const MAX_ERRORS = 10_000;

/** What is wrong with an export. A failure of the disk is kept apart: nothing that follows it can be trusted. */
export class ExportErrors extends ErrorCollector {
  #diskFailure: Error | undefined;

  constructor() {
    super(MAX_ERRORS);
  }

  override error(error: ParseError): void {
    if (error.cause instanceof Error && "syscall" in error.cause) this.#diskFailure ??= error.cause;
    super.error(error);
  }

  throwDiskFailure(): void {
    if (this.#diskFailure) throw this.#diskFailure;
  }
}

/** For the person who chose the file. */
export function describeDamage(fileName: string, errors: readonly ParseError[]): string {
  const { position, noteTitle } = errors[0]!;
  const places = errors.length === 1 ? "one place" : `${errors.length} places`;
  const line = position ? `, first at line ${position.start.line}` : "";
  const note = noteTitle ? ` in the note “${noteTitle}”` : "";
  return `“${fileName}” is damaged in ${places}${line}${note}. All that could be read was imported.`;
}
