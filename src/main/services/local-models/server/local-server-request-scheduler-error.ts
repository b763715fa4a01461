import type { LocalServerFailureReason, LocalServerRequestIdentity } from "./local-server-request.ts";

/** A request that was refused, or ended before its answer did. */
export class LocalServerRequestSchedulerError extends Error {
  override readonly name = "LocalServerRequestSchedulerError";
  readonly requestId: string;
  readonly terminalReason: LocalServerFailureReason;
  readonly priority: LocalServerRequestIdentity["priority"];
  readonly kind: string;
  readonly modelId: string | undefined;

  constructor(
    { requestId, priority, kind, modelId }: LocalServerRequestIdentity,
    terminalReason: LocalServerFailureReason,
    message = `Local server request ${requestId} ended with ${terminalReason}`,
  ) {
    super(message);
    this.requestId = requestId;
    this.terminalReason = terminalReason;
    this.priority = priority;
    this.kind = kind;
    this.modelId = modelId;
  }
}
