/** Something that a diagnostic record goes without. */
export interface FailedQuery {
  readonly message: string;
  readonly error: string;
}

/** Answers what the query finds, or this value after noting down the failure. */
export function queryOr<Result>(
  fallback: Result,
  query: () => Result,
  onFailure: (error: unknown) => void = () => {},
): Result {
  try {
    return query();
  } catch (error) {
    onFailure(error);
    return fallback;
  }
}
