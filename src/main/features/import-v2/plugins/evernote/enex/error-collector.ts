/*
 * Keeps errors, warnings and infos in three lists, in the order they came, and counts them on
 * request. Only errors have a limit, and those beyond it are dropped without a sign. The getters
 * return new arrays, so a result that was handed out stays as it is after `clear` or further
 * messages.
 */
import type { ParseError } from "./parse-error.ts";

const DEFAULT_MAX_ERRORS = 100;

/** Gathers what a parser finds. Of a wholly broken file only the first errors are kept. */
export class ErrorCollector {
  readonly #maxErrors: number;
  #errors: ParseError[] = [];
  #warnings: ParseError[] = [];
  #infos: ParseError[] = [];

  constructor(maxErrors = DEFAULT_MAX_ERRORS) {
    this.#maxErrors = maxErrors;
  }

  error(error: ParseError): void {
    // With the default limit, 150 errors leave the first 100, and the counts below say 100 too.
    if (this.#errors.length < this.#maxErrors) this.#errors.push(error);
  }

  warning(warning: ParseError): void {
    this.#warnings.push(warning);
  }

  info(info: ParseError): void {
    this.#infos.push(info);
  }

  getErrors(): ParseError[] {
    return [...this.#errors];
  }

  getWarnings(): ParseError[] {
    return [...this.#warnings];
  }

  getInfos(): ParseError[] {
    return [...this.#infos];
  }

  getAllMessages(): ParseError[] {
    // Sorted by kind, not by time.
    return [...this.#errors, ...this.#warnings, ...this.#infos];
  }

  hasFatalErrors(): boolean {
    return this.#errors.some(({ severity }) => severity === "fatal");
  }

  hasErrors(): boolean {
    return this.#errors.length > 0;
  }

  /**
   * The totals and the severity counts look at single kinds, but `byCategory` and `byCode` cover
   * infos too. Two E001 and one I004 give `totalErrors` 2 and three messages in `byCode`.
   * `recoveredCount` overlaps with the counts by severity.
   */
  getSummary() {
    const messages = this.getAllMessages();
    return {
      totalErrors: this.#errors.length,
      totalWarnings: this.#warnings.length,
      fatalCount: this.#errors.filter(({ severity }) => severity === "fatal").length,
      recoverableCount: this.#errors.filter(({ severity }) => severity === "error").length,
      recoveredCount: this.#errors.filter(({ recovered }) => recovered).length,
      byCategory: countBy(messages, ({ category }) => category),
      byCode: countBy(messages, ({ code }) => code),
    };
  }

  clear(): void {
    this.#errors = [];
    this.#warnings = [];
    this.#infos = [];
  }
}

function countBy(messages: readonly ParseError[], keyOf: (message: ParseError) => string) {
  const counts: Record<string, number> = {};
  for (const message of messages) {
    const key = keyOf(message);
    counts[key] = (counts[key] ?? 0) + 1;
  }
  return counts;
}

/** One that several parsers may share. Without a `clear` it keeps what all of them find. */
export type SharedErrorCollector = Omit<ErrorCollector, "clear"> & Partial<Pick<ErrorCollector, "clear">>;
