/*
 * Publishes the receipt of an assembled context as an event, together with the ids of the run it
 * belongs to. An error thrown while publishing is logged as a warning and goes no further, so the
 * caller carries on as if it had worked.
 */
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ExternalRuntimeEventRefs } from "../runtime/external-runtime-event.ts";
import type { ExternalContextAssemblyReceipt } from "../turns/build-context-assembly-receipt.ts";

export type AssemblyRefs = Pick<ExternalRuntimeEventRefs, "runId" | "executionId" | "threadId" | "vaultId">;

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.external-agent");

/** Never holds up the turn. */
export function publishContextAssemblyReceipt(
  receipt: ExternalContextAssemblyReceipt,
  { runId, executionId, threadId, vaultId }: AssemblyRefs,
  publish: (type: ExternalAgentEventType, data: object) => void,
): void {
  // The four ids are picked one by one, so other fields on the object passed in don't get into the
  // event.
  const refs = { runId, executionId, threadId, vaultId };
  try {
    publish(ExternalAgentEventType.CONTEXT_ASSEMBLY, { ...receipt, refs });
  } catch (error) {
    const details = { threadId, vaultId, error: messageOf(error) };
    logger.warn("External runtime context-assembly receipt publish failed", details);
  }
}
