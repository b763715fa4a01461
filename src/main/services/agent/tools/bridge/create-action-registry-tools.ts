/*
 * Turns the registry's actions into the tools handed to a model, keyed by names made for
 * providers. Actions pass a chain of checks, and one that fails a check is skipped, so that a
 * single unusable action leaves the others in place. The tools share one caller, to which their
 * execute functions hand the arguments, so their calls carry the same context and run.
 */
import { jsonSchema, type Tool } from "ai";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ActionRegistry } from "../../../action-registry/action-registry.ts";
import type { PreparedActionDefinition } from "../../../action-registry/prepare-action-definition.ts";
import type { HasTool } from "../../../vault-query/reading/tell-part.ts";
import { describeToolInput } from "../describe-tool-input.ts";
import { toProviderToolName } from "../provider-tool-name.ts";
import { VaultIdNotStrippableError } from "../vault-id-not-strippable-error.ts";
import { BridgedToolCaller } from "./bridged-tool-caller.ts";
import { toModelOutput } from "./render-tool-result.ts";

export type ToolSource = Pick<ActionRegistry, "discover" | "getDefinition" | "invoke">;

export interface BridgeOptions {
  /** The run to which the calls belong. */
  readonly runExecutionId?: string | undefined;
  readonly actionIdFilter?: ((actionId: string) => boolean) | undefined;
  /** Where the run has still fewer tools than pass the filter. */
  readonly hasTool?: HasTool;
}

const logger = OTelLoggerFactory.getLogger("kestrune.agent.tools.action-registry-bridge");

/** The application's actions as tools for the model of one run. What makes no tool is left out. */
export function createActionRegistryTools(
  registry: ToolSource,
  context: ExecutionContext,
  { runExecutionId, actionIdFilter = () => true, hasTool = actionIdFilter }: BridgeOptions = {},
): Record<string, Tool> {
  const { actorId, type: actorType } = context;
  // When hasTool is not given, the filter answers for it, so an action that passes the filter
  // counts as present even if it made no tool.
  const caller = new BridgedToolCaller(registry, context, { runExecutionId, hasTool });
  const tools: Record<string, Tool> = {};
  // Maps a provider name to the action that took it. Should two ids come out as the same name, the
  // first one built keeps it.
  const owners = new Map<string, string>();
  const discovered = registry.discover({ surfaces: ["in-app"] }).filter(({ id }) => actionIdFilter(id));
  for (const { id: actionId, agentExposable } of discovered) {
    const action = agentExposable ? registry.getDefinition(actionId) : undefined;
    if (!action) continue;
    const providerName = toProviderToolName(actionId);
    if (!providerName) {
      logger.warn("Skipping action with provider-invalid id", { actionId });
      continue;
    }
    const priorOwner = owners.get(providerName);
    if (priorOwner) {
      const attributes = { actionId, providerName, priorOwner };
      logger.warn("Skipping action due to provider-name collision", attributes);
      continue;
    }
    const tool = buildTool(action, caller, actorId);
    if (!tool) continue;
    // Claimed after the build, so an action that could not be built leaves its name free for a
    // later one.
    owners.set(providerName, actionId);
    tools[providerName] = tool;
  }
  const count = owners.size;
  // An empty registry, or a filter that passes nothing, is no cause for a warning.
  if (count === 0 && discovered.length > 0) {
    const attributes = { discovered: discovered.length, emitted: 0, actorId };
    logger.warn("Bridge produced zero tools from non-empty registry", attributes);
  }
  logger.debug("Built bridged tools", { actorId, actorType, count });
  return tools;
}

function buildTool(
  action: PreparedActionDefinition,
  caller: BridgedToolCaller,
  actorId: string,
): Tool | undefined {
  const { id: actionId, description } = action;
  // Describing the input can throw, and that costs just this one tool.
  try {
    return {
      description,
      // The action checks what comes in, and answers what is wrong with it.
      inputSchema: jsonSchema(describeToolInput(action)),
      execute: (args, { toolCallId, abortSignal }) => caller.call(action, args, { toolCallId, abortSignal }),
      toModelOutput: ({ output }) => toModelOutput(action, output),
    };
  } catch (error) {
    // A schema from which the vault id cannot be taken would ask the model to name a vault, so the
    // action is left out instead of offered as it is.
    if (error instanceof VaultIdNotStrippableError) {
      logger.warn("Skipping action: vaultId could not be stripped from schema", { actionId, actorId });
    } else {
      const attributes = { actionId, actorId, error: messageOf(error) };
      logger.warn("Skipping action due to bridge build failure", attributes);
    }
    return undefined;
  }
}
