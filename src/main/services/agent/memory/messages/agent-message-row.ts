import { type ZodType, z } from "zod";
import { MessageAttachmentSchema } from "../../../../../../shared/agent/message-attachment.ts";
import { MessageIRSchema } from "../../../../../../shared/agent/message-ir.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import {
  type CitationSidecar,
  CitationSidecarSchema,
} from "../../../vault-query/citations/citation-sidecar.ts";
import type { AgentMessage, MessageSurface } from "./agent-message.ts";

export interface AgentMessageRow {
  readonly id: string;
  readonly thread_id: string;
  readonly role: AgentMessage["role"];
  readonly content: string;
  readonly step_index: number;
  readonly token_count: number | null;
  readonly created_at: string;
  readonly execution_id: string | null;
  readonly ir: string | null;
  readonly prompt_projection: string | null;
  readonly attachments: string | null;
}

const AttachmentsSchema = z.array(MessageAttachmentSchema);

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.messages");

export function toAgentMessageRow(
  threadId: string,
  message: Omit<AgentMessage, "threadId">,
): AgentMessageRow {
  const { ir, promptProjection, attachments } = message;
  return {
    id: message.id,
    thread_id: threadId,
    role: message.role,
    content: JSON.stringify(message.content),
    step_index: message.stepIndex,
    token_count: message.tokenCount,
    created_at: message.createdAt,
    execution_id: message.executionId ?? null,
    ir: ir ? JSON.stringify(ir) : null,
    prompt_projection: promptProjection ? JSON.stringify(promptProjection) : null,
    attachments: attachments?.length ? JSON.stringify(attachments) : null,
  };
}

export function toAgentMessage(row: AgentMessageRow, surface: MessageSurface = "renderer"): AgentMessage {
  const ir = decodeSidecar(row, "ir", MessageIRSchema);
  const promptProjection = decodeSidecar(row, "prompt_projection", CitationSidecarSchema);
  const attachments = decodeSidecar(row, "attachments", AttachmentsSchema);
  return {
    id: row.id,
    threadId: row.thread_id,
    role: row.role,
    content: JSON.parse(row.content),
    stepIndex: row.step_index,
    tokenCount: row.token_count,
    createdAt: row.created_at,
    ...(row.execution_id && { executionId: row.execution_id }),
    ...(attachments && { attachments }),
    ...(ir && { ir }),
    ...(promptProjection && { promptProjection: reduceFor(surface, promptProjection) }),
  };
}

/** What was kept with a message must not keep the message from being read. */
function decodeSidecar<Sidecar>(
  row: AgentMessageRow,
  column: "ir" | "prompt_projection" | "attachments",
  schema: ZodType<Sidecar>,
): Sidecar | undefined {
  const json = row[column];
  if (json === null) return undefined;
  const giveUp = (kind: string) => {
    logger.warn("agent_messages sidecar decode failed; falling back to undefined", { kind, column });
    return undefined;
  };
  try {
    return schema.safeParse(JSON.parse(json)).data ?? giveUp("validation_failure");
  } catch {
    return giveUp("parse_failure");
  }
}

function reduceFor(surface: MessageSurface, sidecar: CitationSidecar): CitationSidecar {
  if (surface === "renderer") return sidecar;
  const { unvalidatedMentionCount: _forTheWindow, ...rest } = sidecar;
  return rest;
}
