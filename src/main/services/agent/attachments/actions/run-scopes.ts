import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import type { ActionInvocationContext } from "../../../action-registry/action-definition.ts";
import type { ScopeAuthority } from "../../memory/scope/build-scope-authority.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import type { NamedModel } from "../../runs/prepare-run-model.ts";

/** To which conversation a run belongs, who answers in it, and what it may read. */
export interface RunScope {
  readonly vaultId: string;
  readonly threadId: string;
  readonly projectId: string | null;
  readonly scopeAuthority: ScopeAuthority;
  readonly effectiveScopeParams?: ScopeParams | undefined;
  /** Absent for programs outside, which bring their own. */
  readonly model?: NamedModel;
}

/** Knows the runs that are going on, since the context of an agent names neither its conversation nor all of its scope. */
export class RunScopes {
  readonly #scopes = new Map<string, RunScope>();
  readonly #ofContexts = new WeakMap<ExecutionContext, RunScope>();

  /** Answers what to call when the run has ended. */
  begin(runExecutionId: string, scope: RunScope): () => void {
    this.#scopes.set(runExecutionId, scope);
    return () => this.#scopes.delete(runExecutionId);
  }

  /** For a run that is known by its own context alone. */
  bind(context: ExecutionContext, scope: RunScope): void {
    this.#ofContexts.set(context, scope);
  }

  find({
    runExecutionId,
    ctx,
  }: Pick<ActionInvocationContext, "runExecutionId" | "ctx">): RunScope | undefined {
    return runExecutionId === undefined ? this.#ofContexts.get(ctx) : this.#scopes.get(runExecutionId);
  }
}
