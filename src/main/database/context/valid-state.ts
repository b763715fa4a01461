import { freeze } from "immer";
import { z } from "zod";
import { type ExecutionContextState, ExecutionContextStateSchema } from "./execution-context-state.ts";

/**
 * A checked copy of the candidate; otherwise an error "<failure>: <reasons>". It is frozen, so that nobody who
 * reads a part of it can change it past the checks.
 */
export function validState(candidate: unknown, failure: string): ExecutionContextState {
  const result = ExecutionContextStateSchema.safeParse(candidate);
  if (!result.success) throw new Error(`${failure}: ${z.prettifyError(result.error)}`);
  return freeze(result.data, true);
}
