import type { CreateThreadRequest } from "../../../../../shared/agent/agent-requests.ts";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { chosenModelOf } from "../../../../../shared/agent/model-of-conversation.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../../shared/agent/stream-chat.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import { ImpossibleCallError } from "../../action-registry/impossible-call-error.ts";
import { thereIsNo } from "../../action-registry/there-is-no.ts";
import type { AgentActionHandlers } from "../actions/create-agent-actions.ts";
import { DEFAULT_AGENT_ID } from "../agents/agent-configuration.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { RunScopes } from "../attachments/actions/run-scopes.ts";
import { ChatEntry, type ChatEntryParts } from "../chat-entry/chat-entry.ts";
import { describeUser } from "../chat-entry/describe-user.ts";
import type { AgentEngine } from "../engine/agent-engine.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";
import { findAnswerer } from "../runs/find-answerer.ts";
import { chooseRunModel } from "../runs/prepare-run-model.ts";
import { resolveAgentForChatRun } from "../runs/resolve-agent-for-chat-run.ts";
import { nameRunModel } from "../runs/resolve-run-model.ts";
import { validateThreadVaultAuthority } from "../runs/validate-thread-vault-authority.ts";
import { narrowWorkflowScope } from "./narrow-workflow-scope.ts";
import { StartedModels } from "./started-models.ts";

export interface AssistantParts extends Pick<ChatEntryParts, "contextService"> {
  readonly engine: AgentEngine;
  readonly registry: AgentRegistry;
  readonly threads: ThreadManager;
  readonly runScopes: Pick<RunScopes, "find">;
}

/** What people, agents and other subsystems have the assistant do. */
export class Assistant implements AgentActionHandlers {
  readonly engine: AgentEngine;
  readonly #parts: AssistantParts;
  readonly #models: StartedModels;
  readonly #chatEntry: ChatEntry;

  constructor(parts: AssistantParts) {
    this.engine = parts.engine;
    this.#models = new StartedModels(parts);
    this.#parts = parts;
    this.#chatEntry = new ChatEntry(parts);
  }

  streamChat(request: StreamChatRequest): Promise<StreamChatResult> {
    return this.#chatEntry.streamChat(request);
  }

  createThread(request: CreateThreadRequest): Promise<AgentThreadSummary> {
    return this.engine.createThread({ ...request, vaultId: request.vaultId ?? "" });
  }

  async archiveThread(threadId: string): Promise<void> {
    await this.engine.updateThread({ threadId, status: "archived" });
  }

  async findThreadModel(threadId: string): Promise<string | undefined> {
    const thread = await this.#parts.threads.get(threadId);
    if (!thread?.metadata._model) return undefined;
    const { registry } = this.#parts;
    const wanted = { conversation: thread.metadata };
    const agent = await resolveAgentForChatRun(registry, thread.creatorAgentId || DEFAULT_AGENT_ID);
    if (!agent) return undefined;
    const { modelId, substitute } = findAnswerer(agent, wanted);
    if (substitute !== "here") return modelId;
    // Its server may have another one by now. Where it is off, the model is missed by its name.
    const found = await chooseRunModel(registry, agent, wanted).catch(() => undefined);
    return found ? nameRunModel(found) : modelId;
  }

  async findChosenModel(threadId: string): Promise<string | undefined> {
    return chosenModelOf((await this.#parts.threads.get(threadId))?.metadata ?? {});
  }

  keepThreadModel(threadId: string, model: string): Promise<AgentThreadSummary> {
    return this.engine.updateThread({ threadId, model });
  }

  /** False where there is nothing to cancel any more. */
  cancelExecution(executionId: string): Promise<boolean> {
    return this.engine.cancelExecution(executionId);
  }

  /** The conversation that goes on in a chat outside the application. */
  async findThreadBySessionKey(
    vaultId: string,
    agentId: string,
    sessionKey: string,
  ): Promise<string | undefined> {
    const threads = await this.#parts.threads.list(vaultId, { agentId, status: "active" });
    return threads.find(({ metadata }) => metadata.sessionKey === sessionKey)?.id;
  }

  readonly handleStreamChat: AgentActionHandlers["handleStreamChat"] = async (request, invocation) => {
    await this.#checkThread(request.threadId, invocation);
    const { ctx, surface } = invocation;
    const isOfAgent = actsForAnAgent(ctx.type, surface);
    const model = isOfAgent ? await this.#models.findForChat(request, invocation) : undefined;
    const named = model && { modelId: model.modelId, providerId: model.provider };
    return this.streamChat({ ...request, ...named, vaultId: vaultOf(invocation) });
  };

  readonly handleExecuteWorkflow: AgentActionHandlers["handleExecuteWorkflow"] = async (
    request,
    invocation,
  ) => {
    const { workflowId, input, threadId: namedThreadId, agentId, scopeParams } = request;
    // A model can name any conversation, but the result is for the one in which it works.
    const threadId = this.#parts.runScopes.find(invocation)?.threadId ?? namedThreadId;
    await this.#checkThread(threadId, invocation);
    const vaultId = vaultOf(invocation);
    const scope = narrowWorkflowScope(scopeParams, invocation, vaultId);
    const { provider, modelId } = await this.findWorkflowModel(request, invocation);
    const modelConfig = { provider, modelId };
    const executionId = await this.engine.submitWorkflow(
      { workflowId, input },
      {
        threadId,
        context: {
          vaultId,
          threadId,
          agentId,
          runExecutionId: invocation.runExecutionId,
          scopeParams: { ...scope, scopeParams: scope, allowedVaults: [vaultId], modelConfig },
        },
        contextMetadata: await describeUser(this.#parts),
      },
    );
    return { executionId };
  };

  readonly handleCancelExecution: AgentActionHandlers["handleCancelExecution"] = async (
    { executionId },
    invocation,
  ) => {
    const { ctx, surface } = invocation;
    const isOpenToCaller =
      !actsForAnAgent(ctx.type, surface) ||
      (await this.engine.isWantedIn(this.#parts.runScopes.find(invocation)?.threadId, executionId));
    return { success: isOpenToCaller && (await this.cancelExecution(executionId)) };
  };

  readonly handleClearMemory: AgentActionHandlers["handleClearMemory"] = async (request, invocation) => {
    await this.#checkThread(request.threadId, invocation);
    await this.engine.clearMemory({ ...request, vaultId: vaultOf(invocation) });
    const { scope, threadId } = request;
    return { success: true, ...(scope !== "all" && { threadId }) };
  };

  readonly handleCreateThread: AgentActionHandlers["handleCreateThread"] = (request, invocation) =>
    this.createThread({ ...request, vaultId: vaultOf(invocation) });

  readonly findChatModel: AgentActionHandlers["findChatModel"] = (...call) =>
    this.#models.findForChat(...call);

  readonly findWorkflowModel: AgentActionHandlers["findWorkflowModel"] = async (request, invocation) => {
    const { workflowId } = request;
    const ids = this.engine.getWorkflows().workflows.map(({ id }) => id);
    if (!ids.includes(workflowId)) {
      const { message } = thereIsNo("workflow", workflowId);
      throw new ImpossibleCallError(`${message} Those that exist: ${ids.join(", ")}.`);
    }
    return this.#models.findForWorkflow(request, invocation);
  };

  /** Nobody reaches a conversation of another vault than the one in which they work. */
  async #checkThread(threadId: string | undefined, actionContext: ActionInvocationContext): Promise<void> {
    const thread = threadId ? await this.#parts.threads.get(threadId) : null;
    if (thread) validateThreadVaultAuthority(thread, { actionContext });
  }
}

/** Who has none doesn't come as far as here. */
function vaultOf({ ctx }: ActionInvocationContext): string {
  return ctx.environment.activeVaultId!;
}
