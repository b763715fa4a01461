/*
 * Builds the execution context under which a program outside runs, together with a record of its
 * scope. The ids are checked first, then an acting agent is chosen from the effective scope and
 * its context is fetched. That context must already allow the vault; only then is a copy narrowed
 * to this vault and stripped of model providers, commands and network domains. The record returned
 * beside it carries the same user, vault and thread.
 */
import type { DatastoreScope } from "../../../database/context/datastore-scope.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { ExecutionContextService } from "../../../database/context/execution-context-service.ts";
import type { AgentTrustLevel } from "../../../database/context/execution-context-state.ts";
import { vaultRoot } from "../../../database/context/permission-templates.ts";
import { toProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { DEFAULT_SYSTEM_AGENT } from "../../agent/agents/default-system-agent.ts";
import type { ScopeAuthority } from "../../agent/memory/scope/build-scope-authority.ts";
import type { ScopeParams } from "../../agent/memory/scope/scope-params.ts";
import type { ExternalTurnRequest } from "../runtime/external-turn-request.ts";

/** Who asks a program outside, and what it may read for that. */
export interface ExternalRunScope {
  readonly userId: string;
  readonly vaultId: string;
  readonly threadId: string;
  readonly scopeLockHash: string;
  /**
   * Filled from the request's effectiveScopeParams, so it holds the scope after resolution and not
   * what was first asked for.
   */
  readonly scopeParams?: ScopeParams | undefined;
  readonly datastoreIds?: readonly string[] | undefined;
  readonly datastoreScope?: DatastoreScope | undefined;
  readonly scopeAuthority?: ScopeAuthority | undefined;
}

/**
 * Adds effectiveScopeParams to the scope's fields, because it both chooses the agent and becomes
 * the resulting scopeParams.
 */
type ScopedRequest = Pick<ExternalTurnRequest, "effectiveScopeParams" | keyof ExternalRunScope>;

interface ActingAgent {
  readonly id: string;
  readonly name: string;
  readonly trustLevel: AgentTrustLevel;
}

/** Lets a program act as the agent of its conversation, in one vault and without anything of its own. */
export class ExternalRunContextFactory {
  readonly #contexts: Pick<ExecutionContextService, "getAgentContext">;

  constructor(contexts: Pick<ExecutionContextService, "getAgentContext">) {
    this.#contexts = contexts;
  }

  async create(
    runId: string,
    request: ScopedRequest,
  ): Promise<{ readonly executionContext: ExecutionContext; readonly scope: ExternalRunScope }> {
    const { userId, vaultId, threadId, scopeLockHash, datastoreIds, datastoreScope, scopeAuthority } =
      request;
    // These three checks come before the context service is asked, so an incomplete request fails
    // without fetching anything.
    if (!vaultId) throw new Error("External agent runs require a vault scope");
    if (!threadId) throw new Error("External agent runs require a thread scope");
    if (!scopeLockHash) throw new Error("External agent runs require a thread scope-lock hash");

    const { id, name, trustLevel } = chooseAgent(request);
    const context = await this.#contexts.getAgentContext(
      id,
      name,
      trustLevel,
      userId,
      vaultId,
      datastoreScope,
    );
    // Has to look at the agent's context as fetched. After confine the list holds exactly this
    // vault, so the same check would pass for any vault.
    if (!context.capabilities.data.allowedVaults.includes(vaultId)) {
      throw new Error("External agent execution context could not resolve vault scope");
    }
    return {
      executionContext: confine(context, { runId, vaultId, threadId }),
      scope: {
        userId,
        vaultId,
        threadId,
        scopeLockHash,
        scopeParams: request.effectiveScopeParams,
        datastoreIds,
        datastoreScope,
        scopeAuthority,
      },
    };
  }
}

/** In whose place a program answers. */
export function chooseAgent({
  vaultId,
  effectiveScopeParams,
}: Pick<ScopedRequest, "vaultId" | "effectiveScopeParams">): ActingAgent {
  // A missing project becomes an empty text, which fails the digits test and selects the default
  // agent. With project "7" in vault-1 the id is "project:vault-1:7".
  const projectId = String(effectiveScopeParams?.projectId ?? "");
  if (!/^\d+$/.test(projectId)) return DEFAULT_SYSTEM_AGENT;
  return {
    id: toProjectAgentId(vaultId, Number(projectId)),
    name: "Project agent (external runtime)",
    trustLevel: "trusted",
  };
}

function confine(
  context: ExecutionContext,
  { runId, vaultId, threadId }: { runId: string; vaultId: string; threadId: string },
): ExecutionContext {
  // Taken from the full context, since the copy made next no longer knows the other vaults. In
  // that copy the inherited environment is spread first, so this run's KESTRUNE values win over
  // earlier ones of the same name.
  const hiddenRoots = context.vaults.filter(({ id }) => id !== vaultId).map(({ id }) => vaultRoot(id));
  // A copy of which nothing is saved: it lives no longer than the run.
  const confined = context.withEnvironment({
    vaults: context.vaults.filter(({ id }) => id === vaultId),
    activeVaultId: vaultId,
    env: {
      ...context.environment.env,
      KESTRUNE_SESSION_KIND: "external_agent",
      KESTRUNE_EXTERNAL_AGENT_RUN_ID: runId,
      KESTRUNE_EXTERNAL_AGENT_THREAD_ID: threadId,
      KESTRUNE_EXTERNAL_AGENT_VAULT_ID: vaultId,
    },
  });
  // Changes the copy and not the fetched context, so these limits belong to this run.
  confined.updateWithProducer(({ capabilities, runtime }) => {
    const { filesystem, data, llm, commands, network } = capabilities;
    filesystem.permissions.readable = filesystem.permissions.readable.filter(
      (path) => !hiddenRoots.includes(path),
    );
    // Overwrites just these three fields; whatever else the data capability holds stays as the
    // agent had it.
    Object.assign(data, { allowedVaults: [vaultId], canCreateVaults: false, canDeleteVaults: false });
    // The agent may be "trusted", yet none of its providers, commands or domains carry over to the
    // program.
    llm.providers = [];
    commands.allowedCommands = [];
    network.allowedDomains = [];
    // Appended, so processes already listed remain.
    runtime.activeProcesses.push(`external-agent:${runId}`);
  });
  return confined;
}
