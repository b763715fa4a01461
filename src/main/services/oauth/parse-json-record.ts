import type { ZodType } from "zod";

/** Parses JSON that holds tokens. Errors are logged, so none repeats a part of the text. */
export function parseJsonRecord<Result>(text: string, schema: ZodType<Result>): Result {
  const { data, error } = schema.safeParse(parseJson(text));
  if (!error) return data;
  const places = error.issues.map(({ path }) => path.join(".") || "the top");
  throw new TypeError(`The JSON text is not as expected at ${places.join(", ")}`);
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new SyntaxError("The text is not valid JSON");
  }
}
