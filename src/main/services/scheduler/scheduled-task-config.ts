import { z } from "zod";

export const ScheduledTaskConfigSchema = z.object({
  id: z.string(),
  name: z.string(),
  cronExpression: z.string(),
  /** The zone in which the expression is meant: an IANA name, or "local" for the machine's own. */
  timezone: z.string().optional(),
  enabled: z.boolean(),
  /** What to do, in the form "domain.verb". */
  actionId: z.string(),
  /** Names the vault to work in as `vaultId`, or else it is the active one. The action is also told what started it. */
  actionInput: z.record(z.string(), z.unknown()),
  /** "import" and "export" hold back "maintenance" while they run; "system" does neither. */
  taskKind: z.string(),
});

export type ScheduledTaskConfig = z.infer<typeof ScheduledTaskConfigSchema>;

export const LOCAL_TIMEZONE = "local";
