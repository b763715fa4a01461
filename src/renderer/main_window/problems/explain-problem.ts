import { DATASTORE_OPERATION_IN_PROGRESS_ERROR_CODE } from "../../../../shared/channels/datastore.ts";
import { RequestError } from "../bridge/request-error.ts";

/** Why something failed, and what the user can do now. */
export interface Explanation {
  readonly reason: string;
  readonly remedy?: string;
}

/** For codes whose own message doesn't help people. */
const BY_CODE: Readonly<Record<string, Explanation>> = {
  [DATASTORE_OPERATION_IN_PROGRESS_ERROR_CODE]: {
    reason: "An import or a deletion is still working on it.",
    remedy: "Wait until that is done, or stop it under Imports, then try again.",
  },
};

export function explainProblem(error: unknown): Explanation {
  if (error instanceof RequestError) {
    const explanation = Object.hasOwn(BY_CODE, error.code) ? BY_CODE[error.code] : undefined;
    if (explanation) return explanation;
  }
  return { reason: error instanceof Error && error.message ? error.message : "Nobody knows why." };
}

/** The same in one line, for a toast. */
export function explainBriefly(error: unknown): string {
  const { reason, remedy } = explainProblem(error);
  return remedy ? `${reason} ${remedy}` : reason;
}
