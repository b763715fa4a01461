import type { ZodType } from "zod";

/** Gives what a window sent in the form that its handler expects, or says what is wrong with it. */
export function readRequest<Request>(schema: ZodType<Request>, payload: unknown): Request {
  const { data, error } = schema.safeParse(payload);
  if (!error) return data;
  const faults = error.issues.map(({ path, message }) => [...path, message].join(": "));
  throw new TypeError(`Invalid request: ${faults.join("; ")}`);
}
