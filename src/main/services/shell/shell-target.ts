import { z } from "zod";

const placeInVault = { vaultId: z.string().optional(), datastoreGuid: z.string() };
const known = { name: z.string().optional().describe("What people call the file") };

/** What can be opened or shown: any file of the machine, a place in a datastore, or a stored attachment. */
export const ShellTargetSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("physical"), path: z.string(), ...known }),
  z.object({ type: z.literal("virtual"), ...placeInVault, resourcePath: z.string().optional(), ...known }),
  z.object({ type: z.literal("resource"), ...placeInVault, resourceUri: z.string(), ...known }),
]);

export type ShellTarget = z.infer<typeof ShellTargetSchema>;
export type ResourceTarget = Extract<ShellTarget, { type: "resource" }>;
