import type { StreamChatRequest } from "../../../../../shared/agent/stream-chat.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { DEFAULT_AGENT_ID } from "../agents/agent-configuration.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import { sharesDefaultModel } from "../agents/is-model-built-in.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";
import type { RunScopes } from "../attachments/actions/run-scopes.ts";
import type { AgentThread } from "../memory/threads/agent-thread.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";
import { chooseRunModel, type WantedModel } from "../runs/prepare-run-model.ts";
import { resolveAgentForChatRun } from "../runs/resolve-agent-for-chat-run.ts";
import type { ResolvedRunModel } from "../runs/resolve-run-model.ts";

export interface StartedModelParts {
  readonly registry: AgentRegistry;
  readonly threads: Pick<ThreadManager, "get">;
  readonly runScopes: Pick<RunScopes, "find">;
}

/** Who works on what an agent has begun. */
export interface StartedModel {
  readonly modelId: string;
  readonly provider: string;
  readonly displayName: string;
  readonly local: boolean;
}

/**
 * What an agent begins works with the model that answers the agent, so that texts go nowhere else unasked. For programs
 * outside, which bring their own models, it is the default agent's.
 */
export class StartedModels {
  readonly #parts: StartedModelParts;
  /** By their requests: until somebody has allowed one, other models may have been chosen. */
  readonly #found = new WeakMap<object, Promise<StartedModel>>();

  constructor(parts: StartedModelParts) {
    this.#parts = parts;
  }

  findForWorkflow(request: object, invocation: ActionInvocationContext): Promise<StartedModel> {
    return this.#findOnce(request, async () => {
      const agent = await this.#findAgent(DEFAULT_AGENT_ID);
      return chooseRunModel(this.#parts.registry, agent, this.#parts.runScopes.find(invocation)?.model);
    });
  }

  findForChat(request: StreamChatRequest, invocation: ActionInvocationContext): Promise<StartedModel> {
    return this.#findOnce(request, async () => {
      const { registry, threads } = this.#parts;
      const thread = request.threadId ? await threads.get(request.threadId) : null;
      const agent = await this.#findAgent(thread?.creatorAgentId || request.agentId || DEFAULT_AGENT_ID);
      const wanted = readWish(request, thread);
      return chooseRunModel(registry, agent, wanted ?? this.#inherit(agent, invocation));
    });
  }

  /** Another agent for which a model was chosen answers with that one. */
  #inherit({ config }: ResolvedAgent, invocation: ActionInvocationContext): WantedModel | undefined {
    const isCaller = config.id === invocation.ctx.actorId;
    return isCaller || sharesDefaultModel(config) ? this.#parts.runScopes.find(invocation)?.model : undefined;
  }

  async #findAgent(agentId: string): Promise<ResolvedAgent> {
    const agent = await resolveAgentForChatRun(this.#parts.registry, agentId);
    if (!agent) throw new Error(`Agent not found: ${agentId}`);
    return agent;
  }

  #findOnce(request: object, find: () => Promise<ResolvedRunModel>): Promise<StartedModel> {
    const known = this.#found.get(request);
    if (known) return known;
    const finding = find().then(describe);
    this.#found.set(request, finding);
    return finding;
  }
}

/** Only a person chooses another model for a conversation that has one. */
function readWish(
  { modelId, providerId }: StreamChatRequest,
  thread: AgentThread | null,
): WantedModel | undefined {
  if (thread?.metadata._model) return { conversation: thread.metadata };
  return modelId || providerId ? { modelId: modelId || undefined, providerId } : undefined;
}

function describe({ model: { modelId }, modelInfo, providerId }: ResolvedRunModel): StartedModel {
  if (!modelInfo) throw new Error(`Model ${modelId} is not configured`);
  const { displayName, local, provider } = modelInfo;
  return { modelId, provider: providerId ?? provider, displayName, local };
}
