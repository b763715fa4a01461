/** What an event does to the operation of its correlation. */
export type OperationStep =
  | { readonly kind: "count" }
  | { readonly kind: "start"; readonly operationType: string }
  | { readonly kind: "end"; readonly status: string };

const COUNTED_TYPES =
  /\.stage\.|\.progress$|^import\.job-snapshot$|^agent\.(?:step|model|tool|context|stream|budget|policy|hitl|cost-preview|mcp|receipt|attachment)\.|^agent\.external\.(?:(?:attachment|runtime|session|tool|approval)\.|warning|error)|^local-utility\./;
const LIFECYCLE_TYPE = /^(.+)\.(started|completed|failed|cancelled)$/;

export function operationStepOf(domainType: string): OperationStep | undefined {
  // The only word of a chat that was stopped in mid-answer.
  if (domainType === "agent.stream.aborted") return { kind: "end", status: "cancelled" };
  if (COUNTED_TYPES.test(domainType)) return { kind: "count" };
  const [, operationType, status] = LIFECYCLE_TYPE.exec(domainType) ?? [];
  if (!operationType || !status) return undefined;
  return status === "started" ? { kind: "start", operationType } : { kind: "end", status };
}

/** Whether somebody may be waiting to read it: these are written at once. */
export function isLifecycleType(domainType: string): boolean {
  return LIFECYCLE_TYPE.test(domainType) || domainType === "agent.stream.aborted";
}
