import { z } from "zod";

/** For descriptions of tools: models mean entries where they speak of how many there are. */
export const WHAT_ENTRIES_ARE = "Mails, notes and whole chats are entries; a chat's messages are blocks";

export const EntriesSchema = z.int().describe("In how many entries");

/** Blocks that have something in common. */
export const CountedBlocksSchema = z.array(
  z.object({ key: z.string(), count: z.int().describe("How many blocks"), entries: EntriesSchema }),
);
