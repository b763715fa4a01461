import { z } from "zod";

const placeInVault = { vaultId: z.string().optional(), datastoreGuid: z.string() };

/** What can be opened or shown: any file of the machine, a place in a datastore, or a stored attachment. */
export const ShellTargetSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("physical"), path: z.string() }),
  z.object({ type: z.literal("virtual"), ...placeInVault, resourcePath: z.string().optional() }),
  z.object({ type: z.literal("resource"), ...placeInVault, resourceUri: z.string() }),
]);

export type ShellTarget = z.infer<typeof ShellTargetSchema>;
export type ResourceTarget = Extract<ShellTarget, { type: "resource" }>;
