import { RequestError } from "../bridge/request-error.ts";

/** Why something failed, and what the user can do now. */
export interface Explanation {
  readonly reason: string;
  readonly remedy?: string;
}

export function explainProblem(error: unknown): Explanation {
  if (error instanceof RequestError && error.message) return { reason: error.message };
  return { reason: error instanceof Error && error.message ? error.message : "Nobody knows why." };
}
