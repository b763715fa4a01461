export interface Success<Data> {
  readonly success: true;
  readonly data: Data;
  readonly error?: null;
}

export interface Failure<Problem = Error> {
  readonly success: false;
  readonly data: null;
  readonly error: Problem;
}

export type Result<Data, Problem = Error> = Success<Data> | Failure<Problem>;

// biome-ignore lint/suspicious/noExplicitAny: an error class may take whatever it needs.
type ErrorClass<Problem = unknown> = new (...details: any[]) => Problem;

export interface ErrorResponseHandler {
  readonly errorType: ErrorClass;
  readonly handler: (error: unknown) => Readonly<Record<string, unknown>>;
  /** Higher ones are asked first. */
  readonly priority?: number;
}

/**
 * Makes the function that turns a result into the response shown to a caller.
 * @uncalled For code that passes results on in the place of errors.
 */
export function createResultMapper(
  defaultMessage = "An unexpected error occurred",
  handlers: readonly ErrorResponseHandler[] = [],
): (result: Result<unknown, unknown>) => Record<string, unknown> {
  const byPriority = handlers.toSorted((one, other) => (other.priority ?? 0) - (one.priority ?? 0));
  return (result) => {
    if (result.success) return { data: result.data, status: "success", message: "Success" };
    const match = byPriority.find(({ errorType }) => result.error instanceof errorType);
    const response = match?.handler(result.error) ?? { message: defaultMessage, code: "UNKNOWN_ERROR" };
    return { ...response, data: null, status: "error" };
  };
}

/**
 * The first success; without one, a failure with the combined errors or else the last of them.
 * @uncalled As `createResultMapper`.
 */
export function firstSuccess<Data, Problem>(
  results: readonly Result<Data, Problem>[],
  combine?: (errors: Problem[]) => Problem,
): Result<Data, Problem> {
  const success = results.find((result) => result?.success === true);
  if (success) return success;
  const failures = results.filter((result) => result?.success === false);
  const last = failures.at(-1);
  if (!last) throw new Error("No results provided or invalid Result objects detected");
  return {
    success: false,
    data: null,
    error: combine ? combine(failures.map(({ error }) => error)) : last.error,
  };
}

/**
 * One error that tells about several, grouped by their type.
 * @uncalled As `createResultMapper`.
 */
export function aggregateErrors<Problem>(
  errors: readonly Error[],
  AggregateClass: ErrorClass<Problem>,
  message = "Multiple errors occurred",
): Problem {
  const groups = Map.groupBy(errors, (error) => error.name);
  return new AggregateClass(message, {
    timestamp: new Date().toISOString(),
    errorCount: errors.length,
    errorGroups: [...groups].map(([type, members]) => ({
      type,
      count: members.length,
      messages: members.map((error) => error.message),
    })),
    originalErrors: errors,
  });
}

export async function tryCatchResult<Data, Problem = Error>(
  operation: () => Promise<Data>,
  mapError?: (error: Error) => Problem,
): Promise<Result<Data, Problem | Error>> {
  try {
    return { success: true, data: await operation() };
  } catch (thrown) {
    const error = thrown instanceof Error ? thrown : new Error(String(thrown));
    return { success: false, data: null, error: mapError ? mapError(error) : withTimeOfFailure(error) };
  }
}

function withTimeOfFailure(error: Error & { context?: unknown }): Error {
  if (typeof error.context === "object" && error.context !== null) {
    error.context = { ...error.context, timestamp: new Date().toISOString() };
  }
  return error;
}
