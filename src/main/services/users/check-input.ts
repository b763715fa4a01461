import type { ZodType } from "zod";

export class InvalidInputError extends Error {
  override readonly name = "InvalidInputError";
  readonly code = "INVALID_INPUT";
}

/** Gives what the schema makes of the input, or says in plain words what is wrong with it. */
export function checkInput<Output>(schema: ZodType<Output>, input: unknown): Output {
  const { data, error } = schema.safeParse(input);
  if (!error) return data as Output;
  throw new InvalidInputError(error.issues.map(({ message }) => message).join("; "), { cause: error });
}
