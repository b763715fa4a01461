import type { ScopeParams } from "../../scope/scope-params.ts";

/** Only the run of a project's assistant has a project in its scope. */
export interface ProjectRun {
  readonly scopeParams?: ScopeParams | undefined;
  readonly vaultId?: string | undefined;
}
