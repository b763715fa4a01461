import { z } from "zod";

export const EntriesSchema = z
  .int()
  .describe("In how many entries they are, such as notes, mails or whole chats");

/** Blocks that have something in common. */
export const CountedBlocksSchema = z.array(
  z.object({ key: z.string(), count: z.int().describe("How many blocks"), entries: EntriesSchema }),
);
