import type { AttachmentRef } from "../../../../../../shared/agent/attachment-ref.ts";
import type { ModelFileCapabilities } from "../../../../../../shared/models/model-info.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { HasTool } from "../../../vault-query/reading/tell-part.ts";
import type { TurnAttachmentResolution } from "../../attachments/resolution/turn-attachment-input.ts";
import type { ScopeAuthority } from "../../memory/scope/build-scope-authority.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";

export interface LiveAttachmentRequest {
  readonly executionId: string;
  readonly agentId: string;
  readonly threadId: string;
  readonly vaultId: string;
  readonly projectId?: string | null | undefined;
  readonly attachmentRefs: readonly AttachmentRef[];
  readonly scopeAuthority: ScopeAuthority;
  readonly effectiveScopeParams: ScopeParams;
  readonly modelFileCapabilities?: ModelFileCapabilities | undefined;
  readonly hasTool: HasTool;
}

const ACTOR_ID = "interactive-user";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");

/** What the user has attached to a message, for the model to read. A message that can't have it is not answered. */
export async function prepareLiveAttachmentContextForRun(
  request: LiveAttachmentRequest,
  { openAttachmentServices }: Pick<ChatRunnerParts, "openAttachmentServices">,
): Promise<TurnAttachmentResolution | undefined> {
  const { executionId, agentId, projectId, modelFileCapabilities, ...turn } = request;
  const { threadId, attachmentRefs, vaultId } = turn;
  if (attachmentRefs.length === 0) return undefined;
  if (!vaultId) throw new Error("Agent attachments require an active vault");
  const services = await openAttachmentServices?.();
  if (!services) throw new Error("Agent attachment services are not available");
  const { resolveTurnAttachments } = await import("../../attachments/resolution/resolve-turn-attachments.ts");
  const resolution = await resolveTurnAttachments({
    ...turn,
    ...services,
    actorId: ACTOR_ID,
    turnId: executionId,
    projectId: projectId ?? null,
    modelFileCapabilities: modelFileCapabilities ?? null,
  });
  const { sourceInventoryItem, errors } = resolution;
  logger.info("Prepared live chat attachments", {
    executionId,
    agentId,
    threadId,
    attachmentRefCount: attachmentRefs.length,
    selectedAttachmentCount: sourceInventoryItem?.selectedCount ?? 0,
    omittedAttachmentCount: sourceInventoryItem?.omittedCount ?? 0,
    attachmentErrorCount: errors.length,
  });
  return resolution;
}
