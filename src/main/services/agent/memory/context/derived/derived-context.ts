import type { ScopeParams } from "../../scope/scope-params.ts";

export interface DerivedContextRequest {
  readonly vaultId: string;
  readonly agentId: string;
  readonly threadId: string;
  readonly query: string;
  readonly scopeParams: ScopeParams;
}

export interface ActiveProject {
  readonly id: string;
  readonly name: string;
  readonly summary: string;
  /** ISO-8601 text. */
  readonly lastActivity: string;
}

/** A short picture of what the user is occupied with. */
export interface DerivedContext {
  /** The one that was edited last comes first. */
  readonly activeProjects: readonly ActiveProject[];
  readonly relevantPeople: readonly string[];
  readonly recentActivity: readonly string[];
  /** Each preference, with what is known of it. */
  readonly userPreferences: { readonly domainPreferences: Readonly<Record<string, unknown>> };
  readonly operationalState: {
    readonly currentTask: string | null;
    readonly pendingCommitments: readonly string[];
    readonly activeConstraints: readonly string[];
  };
}

export interface IDerivedContextProvider {
  getRelevantContext(request: DerivedContextRequest): Promise<DerivedContext>;
  /** For providers that keep what they have found. */
  refresh(request: DerivedContextRequest): Promise<void>;
}
