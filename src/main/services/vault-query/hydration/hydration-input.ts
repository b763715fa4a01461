import { z } from "zod";

export const HydrationInputSchema = z.object({
  vaultId: z.string().min(1).describe("The vault of the blocks"),
  ids: z.array(z.int().positive()).min(1).max(50).describe("The ids of the blocks"),
});
