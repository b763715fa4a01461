import { z } from "zod";

export const MESSAGE_IR_VERSION = 1;

const TextNodeSchema = z.object({ kind: z.literal("text"), content: z.string() });

const BlockMentionSchema = z.object({
  kind: z.literal("inline"),
  entityType: z.literal("block"),
  /** In decimal digits, as written in the answer. */
  id: z.string(),
  snapshot: z.object({ title: z.string().optional() }),
  /** Whether the block was among the sources that the model had read. */
  validated: z.boolean(),
});

/** An answer of the assistant in pieces: its text as it stands, and the blocks that it points at. */
export const MessageIRSchema = z.object({
  version: z.literal(MESSAGE_IR_VERSION),
  nodes: z.array(z.discriminatedUnion("kind", [TextNodeSchema, BlockMentionSchema])),
});
export type MessageIR = z.output<typeof MessageIRSchema>;
