import type { SideEffectClass } from "../../../../shared/actions/action-capabilities.ts";
import type { ReplacingApprovalText } from "../../../../shared/actions/approval-payload.ts";
import type {
  ActionDataScopePolicy,
  ActionDefinition,
  ActionInvocationContext,
} from "./action-definition.ts";

/**
 * Whoever may read some sources only would read around that with an action that doesn't say how it keeps to them. It is
 * refused to them where that is `undefined`, and nobody offers it to them.
 */
interface ReadingAction {
  readonly dataScope: ActionDataScopePolicy | undefined;
}

/** Nobody can allow that a text goes which they can't read. */
interface ReplacingAction<Input> {
  buildApprovalPayload(
    input: Input,
    invocation: ActionInvocationContext,
  ): ReplacingApprovalText | Promise<ReplacingApprovalText>;
}

/**
 * Ties what an action takes and gives to its schemas, and its id to its domain, which has neither capitals nor hyphens. A
 * subsystem passes its actions to `offerActions`:
 *
 * ```ts
 * defineAction({
 *   ...MCP_WRITE_PRESET,
 *   id: "notes.archive",
 *   name: "Archive Note",
 *   description: "Put a note away",
 *   forPeople: { name: "Put a note away", purpose: "Move a note to the archive", deed: "Put away" },
 *   domain: "notes",
 *   inputSchema: z.object({ id: z.string() }),
 *   outputSchema: z.object({ success: z.boolean() }),
 *   hitl: { agent: "required" },
 *   buildApprovalPayload: async ({ id }) => ({ action: "Put away", affects: await notes.findTitle(id) }),
 *   vaultScoped: true,
 *   execute: async ({ id }, { ctx }) => notes.archive(await openUserVault(ctx.environment.activeVaultId), id),
 * });
 * ```
 *
 * Tests call it as `USER`, `AGENT` or `agentOf(…)` from `block-navigation/testing/start-vault-actions.ts`. What the registry
 * gets by `setHITLAdapter` answers for the person who is asked, such as with `{ status: "approved" }`.
 */
export function defineAction<
  Input,
  Output,
  Domain extends Lowercase<string>,
  IsVaultScoped extends boolean = false,
  Effect extends SideEffectClass = "read",
  ReplacesText extends boolean = false,
>(
  definition: ActionDefinition<Input, Output> & {
    readonly domain: Domain;
    readonly id: `${NoInfer<Domain>}.${string}`;
    readonly vaultScoped?: IsVaultScoped;
    readonly sideEffectClass?: Effect;
    readonly replacesText?: ReplacesText;
  } & ([IsVaultScoped, Effect] extends [true, "read"] ? ReadingAction : unknown) &
    ([ReplacesText] extends [true] ? ReplacingAction<NoInfer<Input>> : unknown),
): ActionDefinition {
  return definition as ActionDefinition;
}
