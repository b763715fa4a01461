/** Another program's database could not be opened, or did not answer a query. */
export class SqliteFetchError extends Error {
  override readonly name = "SqliteFetchError";
  readonly phase: "open" | "query";

  constructor(phase: SqliteFetchError["phase"], message: string, cause: unknown) {
    super(message, { cause });
    this.phase = phase;
  }
}
