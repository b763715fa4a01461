/*
 * Stores messages in the temporary database under the index of their import file, and keeps just
 * the severity of each in two arrays, whose lengths give the running counts.
 */
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ErrorSeverity, ParseError } from "./enex/parse-error.ts";

interface Message {
  readonly severity: ErrorSeverity;
}

/** Writes down what is wrong with the notes of an export. Only the kinds of it stay in memory. */
export class ValidationLog {
  readonly errors: Message[] = [];
  readonly warnings: Message[] = [];
  readonly #tempDb: PluginContext["tempDb"];
  readonly #importFileIndex: number;

  constructor(tempDb: PluginContext["tempDb"], importFileIndex: number) {
    this.#tempDb = tempDb;
    this.#importFileIndex = importFileIndex;
  }

  async add(messages: readonly ParseError[], title = ""): Promise<void> {
    // Infos are dropped, and a message without a title of its own takes the one given.
    const entries = messages.flatMap(({ severity, noteTitle = title, message, code }) =>
      severity === "info"
        ? []
        : [{ importFileIndex: this.#importFileIndex, severity, noteTitle, message, code }],
    );
    await this.#tempDb.insertValidationEntries(entries);
    // Comes after the insert, so a failed write counts nothing. Whatever is no warning counts as
    // an error, fatal ones too.
    for (const { severity } of entries)
      (severity === "warning" ? this.warnings : this.errors).push({ severity });
  }
}
