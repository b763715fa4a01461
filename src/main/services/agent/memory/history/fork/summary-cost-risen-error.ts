import { SUMMARY_COST_RISEN } from "../../../../../../../shared/agent/agent-threads.ts";
import { SubSystemError } from "../../../../../interfaces/SubSystem/base/sub-system-error.ts";

/** More was said since the user has agreed to a price. */
export class SummaryCostRisenError extends SubSystemError {
  readonly code = SUMMARY_COST_RISEN;

  constructor() {
    super("The summary costs more than it did when you agreed to it", "AgentSubSystem");
  }
}
