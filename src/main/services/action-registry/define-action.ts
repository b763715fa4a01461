import type { ActionDefinition } from "./action-definition.ts";

/**
 * Ties what an action takes and gives to its schemas, and its id to its domain, which has no capitals. A subsystem passes its actions to `offerActions`:
 *
 * ```ts
 * defineAction({
 *   ...MCP_WRITE_PRESET,
 *   id: "notes.archive",
 *   name: "Archive Note",
 *   description: "Put a note away",
 *   domain: "notes",
 *   inputSchema: z.object({ id: z.string() }),
 *   outputSchema: z.object({ success: z.boolean() }),
 *   hitl: { agent: "required" },
 *   vaultScoped: true,
 *   execute: async ({ id }, { ctx }) => notes.archive(await openUserVault(ctx.environment.activeVaultId), id),
 * });
 * ```
 */
export function defineAction<Input, Output, Domain extends Lowercase<string>>(
  definition: ActionDefinition<Input, Output> & {
    readonly domain: Domain;
    readonly id: `${NoInfer<Domain>}.${string}`;
  },
): ActionDefinition {
  return definition as ActionDefinition;
}
