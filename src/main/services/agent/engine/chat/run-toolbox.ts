/*
 * Works out which tools a run gets and the context they act in. The agent's context is created
 * first; with it and an action registry, the tools are prepared from the registry's actions. A
 * failure on that way is logged and not passed on, and the tools are then prepared from a source
 * without actions. That happens in the agent's context if it was already created, otherwise in the
 * null context and with an agent that names no tools.
 */
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import type { ExecutionContextService } from "../../../../database/context/execution-context-service.ts";
import { NULL_EXECUTION_CONTEXT } from "../../../../database/context/null-execution-context.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ActionRegistry } from "../../../action-registry/action-registry.ts";
import type { ResolvedAgent } from "../../agents/resolved-agent.ts";
import type { ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { ToolSource } from "../../tools/bridge/create-action-registry-tools.ts";
import { prepareRunTools } from "../../tools/prepare-run-tools.ts";
import type { RunTools } from "../../tools/run-tools.ts";

export interface ToolboxParts {
  readonly actionRegistry?:
    | (ToolSource & Pick<ActionRegistry, "findRedactingAction" | "whenAllAreOffered">)
    | undefined;
  readonly contextService?:
    | Pick<ExecutionContextService, "getActiveUserContext" | "getAgentContext">
    | undefined;
}

export interface BridgedToolsRequest {
  readonly agent: ResolvedAgent;
  readonly runVaultId: string;
  readonly datastoreScope?: DatastoreScope | undefined;
  readonly runExecutionId: string;
  readonly model: Pick<ResolvedRunModel, "model" | "modelInfo" | "providerId">;
}

export interface RunToolbox {
  readonly tools: RunTools;
  /** Who acts. Absent where nobody is there for whom the agent could act. */
  readonly executionContext?: ExecutionContext;
}

/**
 * Lets prepareRunTools be called as usual where no action can be offered. A call rejects its
 * promise; it doesn't return an empty result.
 */
const NO_ACTIONS: ToolSource = {
  discover: () => [],
  getDefinition: () => undefined,
  invoke: () => Promise.reject(new Error("There are no actions")),
};
/**
 * Takes the agent's place where there is no context, so the tool ids of its configuration aren't
 * passed on.
 */
const NO_TOOLS = { tools: {}, searchableTools: {}, config: { toolIds: [], searchableToolIds: [] } };

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");

/** What the model of a run may call, and in whose name. Without the application's actions, a run still answers. */
export async function buildBridgedToolsForRun(
  { actionRegistry, contextService }: ToolboxParts,
  request: BridgedToolsRequest,
): Promise<RunToolbox> {
  const { agent, runExecutionId, model } = request;
  // What modelInfo says counts before providerId. With provider "openai" in modelInfo,
  // openaiResponsesModelActive is true whatever providerId is; without modelInfo, providerId
  // decides.
  const provider = model.modelInfo?.provider ?? model.providerId ?? "unknown";
  const run = {
    runExecutionId,
    provider,
    modelId: model.model.modelId,
    openaiResponsesModelActive: provider === "openai",
  };
  // Stands outside the try because its value after a failure decides which of the two fallbacks is
  // taken.
  let executionContext: ExecutionContext | undefined;
  try {
    executionContext = contextService && (await createAgentContext(contextService, request));
    if (executionContext && actionRegistry) {
      // A rejection here comes after the context was set, so the run keeps the agent's context and
      // loses only the actions.
      await actionRegistry.whenAllAreOffered();
      const tools = await prepareRunTools(actionRegistry, { ...run, agent, context: executionContext });
      return { tools, executionContext };
    }
  } catch (error) {
    const details = { agentId: agent.config.id, error: messageOf(error), bridgedToolCount: 0 };
    logger.warn("Failed to build bridged tools for run", details);
  }
  if (executionContext) {
    const tools = await prepareRunTools(NO_ACTIONS, { ...run, agent, context: executionContext });
    return { tools, executionContext };
  }
  return {
    tools: await prepareRunTools(NO_ACTIONS, { ...run, agent: NO_TOOLS, context: NULL_EXECUTION_CONTEXT }),
  };
}

async function createAgentContext(
  contextService: NonNullable<ToolboxParts["contextService"]>,
  { agent: { config }, runVaultId, datastoreScope }: BridgedToolsRequest,
): Promise<ExecutionContext> {
  // The agent's context needs the actorId of the active user, so that is read first. If this
  // fails, the run ends up in the null context.
  const { actorId } = await contextService.getActiveUserContext();
  const { id, name, trustLevel, autonomyMemory } = config;
  return contextService.getAgentContext(
    id,
    name,
    trustLevel,
    actorId,
    runVaultId,
    datastoreScope,
    autonomyMemory,
  );
}
