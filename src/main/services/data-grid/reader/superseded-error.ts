import { SubSystemError } from "../../../interfaces/SubSystem/base/sub-system-error.ts";

/** Nobody waits for the answer any more: the same view has asked anew. */
export class SupersededError extends SubSystemError {
  readonly code = "SUPERSEDED";

  constructor() {
    super("A newer request replaced this one", "datagrid-query");
  }
}
