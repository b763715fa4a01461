import { z } from "zod";
import { MessageAttachmentSchema } from "../../../../../../shared/agent/message-attachment.ts";
import { MessageIRSchema } from "../../../../../../shared/agent/message-ir.ts";
import { CitationSidecarSchema } from "../../../vault-query/citations/citation-sidecar.ts";

/** What somebody said in a conversation. */
export const AgentMessageSchema = z.object({
  id: z.string().min(1),
  threadId: z.string(),
  role: z.enum(["user", "assistant", "system"]),
  /** Plain text, or a list of typed items. */
  content: z.unknown(),
  /** For an answer, the last step of its run: -1 for a run without steps. */
  stepIndex: z.int().min(-1),
  /** Null where nobody has counted. */
  tokenCount: z.number().nullable(),
  /** ISO-8601 text. With the id, it orders a conversation: an answer is at least a millisecond later than its question. */
  createdAt: z.iso.datetime({ precision: 3 }),
  /** Of an answer, whose parts are kept under it, and of its question. */
  executionId: z.string().optional(),
  /** What went with a question. */
  attachments: z.array(MessageAttachmentSchema).optional(),
  ir: MessageIRSchema.optional(),
  /** The sources that an answer cites. */
  promptProjection: CitationSidecarSchema.optional(),
});
export type AgentMessage = z.output<typeof AgentMessageSchema>;

/** Who reads the message: the window gets all that is kept with it. */
export type MessageSurface = "renderer" | "external";
