/*
 * Lists the registry's actions as tools for outside AI programs and runs the calls that come back.
 * Both ways first wait until the registry has all its actions, so an early request doesn't see
 * half of them. A call then goes from the user's context through the check for hidden actions and
 * the registry's `invoke` to a rendered answer or an error text. Listing and calling have to agree
 * on two things: how an action id becomes a tool name, and when a single value is wrapped in
 * `parameters`.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionInvokeOptions, ActionRegistry } from "../../action-registry/action-registry.ts";
import { explainUndoneChange, tellUndoneChange } from "../../action-registry/explain-undone-change.ts";
import type { PreparedActionDefinition } from "../../action-registry/prepare-action-definition.ts";
import { toActionId, toProviderToolName } from "../../agent/tools/provider-tool-name.ts";
import { VaultIdNotStrippableError } from "../../agent/tools/vault-id-not-strippable-error.ts";
import type { HasTool } from "../../vault-query/reading/tell-part.ts";
import { escapeVaultTexts } from "../../vault-query/tool-results/escape-vault-texts.ts";
import { mapActionErrorToMcpResult } from "./map-action-error-to-mcp-result.ts";
import { type McpToolResult, toErrorResult } from "./mcp-tool-result.ts";
import { renderMcpToolResult } from "./render-mcp-tool-result.ts";
import { type McpInputSchema, takesSingleValue, toMcpInputSchema } from "./to-mcp-input-schema.ts";

export interface McpTool {
  readonly name: string;
  readonly description: string;
  readonly inputSchema: McpInputSchema;
}

export interface McpToolAdapterParts {
  readonly registry: Pick<
    ActionRegistry,
    "discover" | "getDefinition" | "get" | "invoke" | "whenAllAreOffered"
  >;
  /** The service may come later than the adapter. */
  readonly contextService: () => ActiveUserSource | undefined;
}

interface ActiveUserSource {
  getActiveUserContext(): Promise<ExecutionContext | undefined>;
}

export type McpCallOptions = Pick<
  ActionInvokeOptions,
  "callerName" | "abortSignal" | "answer" | "questionLimit"
> & {
  /** Where the caller may call less than is offered to all programs. */
  readonly hasTool?: HasTool;
};

type Arguments = Readonly<Record<string, unknown>>;

// Whatever a call says, it comes from outside.
const SURFACE = "mcp";
/**
 * How many milliseconds the list may be built before other work gets a turn.
 */
const TURN_MS = 8;

const logger = OTelLoggerFactory.getLogger("kestrune.mcp-bridge.mcp-tool-adapter");

/** Offers the application's actions to AI programs outside, and runs what they call through all gates. */
export class McpToolAdapter {
  readonly surface = SURFACE;
  readonly #registry: McpToolAdapterParts["registry"];
  readonly #getContextService: McpToolAdapterParts["contextService"];

  constructor({ registry, contextService }: McpToolAdapterParts) {
    this.#registry = registry;
    this.#getContextService = contextService;
  }

  /** Never fails: what makes no tool is left out. */
  async getMcpTools(): Promise<McpTool[]> {
    // Most programs ask once.
    await this.#registry.whenAllAreOffered();
    // An action needs both: to be offered on this surface and to be exposable to agents.
    const offered = this.#registry
      .discover({ surfaces: [SURFACE] })
      .filter(({ agentExposable }) => agentExposable);
    // Tool name to the id of the action that holds it. Two ids can end in the same name, and the
    // first one discovered keeps it.
    const owners = new Map<string, string>();
    const tools: McpTool[] = [];
    let turnEndsAt = performance.now() + TURN_MS;
    for (const { id: actionId } of offered) {
      const action = this.#registry.getDefinition(actionId);
      const tool = action && buildTool(action, owners);
      if (tool) {
        owners.set(tool.name, actionId);
        tools.push(tool);
      }
      // The time is checked after each action, so one slow schema can overrun the turn, but the
      // next one waits until pending work has run.
      if (performance.now() < turnEndsAt) continue;
      // The first list describes every action, which takes its time.
      await nextTurn();
      turnEndsAt = performance.now() + TURN_MS;
    }
    // An empty list looks to a program like an application without tools, so the log has to tell
    // that there were actions and none could be offered.
    if (offered.length > 0 && tools.length === 0) {
      const attributes = { discovered: offered.length, emitted: 0, surface: SURFACE };
      logger.warn("MCP adapter: produced zero tools from non-empty registry", attributes);
    }
    return tools;
  }

  /** Acts for the active user where no context is given. */
  async dispatch(
    name: string,
    input: Arguments,
    context?: ExecutionContext,
    { hasTool = this.#isOffered, ...options }: McpCallOptions = {},
  ): Promise<McpToolResult> {
    // The active user is looked up only if no context came along. A string instead of a context is
    // the finished explanation of why there is none.
    const caller = context ?? (await this.#findActiveUser(name));
    if (typeof caller === "string") return toErrorResult(caller);
    const actionId = toActionId(name);
    // It says what is hidden from programs, also of an action that the start still brings.
    await this.#registry.whenAllAreOffered();
    const action = this.#registry.getDefinition(actionId);
    // These are the words that an unknown tool gets too, so the answer doesn't reveal that the
    // action exists. An id without a definition passes here and is reported by `invoke`.
    if (action?.agentExposable === false) return toErrorResult(`Tool not found: ${name}`);
    // The surface stands after the caller's options, so nothing in them can replace it.
    const result = await this.#registry.invoke(actionId, readInput(action, input, caller), caller, {
      ...options,
      surface: SURFACE,
    });
    if (!result.success) return mapActionErrorToMcpResult(result.error, name, SURFACE);
    // An action can succeed and still report in its data that the change wasn't made, as with `ok:
    // false` and a reason. This must be checked before rendering, or the program would take it for
    // done.
    const undone = action && explainUndoneChange(action, result.data);
    if (undone !== undefined) return toErrorResult(escapeVaultTexts(tellUndoneChange(undone, result.data)));
    return renderMcpToolResult(result.data, action?.forModels, hasTool);
  }

  /**
   * Stands in where the caller brings no `hasTool`. It is an arrow function because it is passed
   * on by itself and still needs `this`. Each question asks the registry again, so actions
   * registered later count.
   */
  readonly #isOffered: HasTool = (actionId) =>
    this.#registry
      .discover({ surfaces: [SURFACE] })
      .some(({ id, agentExposable }) => agentExposable && id === actionId);

  /** Gives a text where there is nobody to act for. */
  async #findActiveUser(name: string): Promise<ExecutionContext | string> {
    const service = this.#getContextService();
    if (!service) {
      return `Tool '${name}' cannot be executed: execution context service not yet wired`;
    }
    // Failures become texts here, so that `dispatch` can answer with an error result instead of
    // rejecting.
    try {
      return (await service.getActiveUserContext()) ?? explainMissingUser(name);
    } catch (error) {
      const message = messageOf(error);
      logger.error("MCP dispatch: failed to resolve active user context", { actionId: name, error: message });
      // A missing user may also arrive as a thrown error. It gets the same advice as an undefined
      // context, since trying again won't help before a vault is active.
      if (/no active user found/i.test(message)) return explainMissingUser(name);
      return `Tool '${name}' temporarily unavailable: failed to resolve execution context (${message}). The condition may be transient — retry shortly, or check the application logs if it persists.`;
    }
  }
}

/**
 * Gives undefined, with a warning in the log, for an action that can't become a tool. The caller
 * enters the name in `owners` only after success, so an action that fails here doesn't block the
 * name for a later one.
 */
function buildTool(
  action: PreparedActionDefinition,
  owners: ReadonlyMap<string, string>,
): McpTool | undefined {
  const { id: actionId } = action;
  const name = toProviderToolName(actionId);
  if (!name) {
    logger.warn("MCP adapter: skipping action with invalid id", { actionId });
    return undefined;
  }
  const priorOwner = owners.get(name);
  if (priorOwner) {
    const attributes = { actionId, providerName: name, priorOwner };
    logger.warn("MCP adapter: skipping action due to name collision", attributes);
    return undefined;
  }
  // Converting the schema may throw. Caught here, it costs this one tool and not the whole list.
  try {
    return { name, description: describe(action), inputSchema: toMcpInputSchema(action) };
  } catch (error) {
    if (error instanceof VaultIdNotStrippableError) {
      logger.warn("MCP adapter: skipping action: vaultId could not be stripped from schema", { actionId });
    } else {
      const attributes = { actionId, error: messageOf(error) };
      logger.warn("MCP adapter: skipping action due to build failure", attributes);
    }
    return undefined;
  }
}

/** An AI program that knows of this takes neither the wait nor long work for a failure, and doesn't ask a second time. */
function describe({ description, hitl, requiresApproval }: PreparedActionDefinition): string {
  // Three cases: a required question or `requiresApproval: true` gives "is asked", another truthy
  // `requiresApproval` gives "may be asked", and anything else leaves the description as it is.
  const isAsked = hitl?.agent === "required" || requiresApproval === true;
  if (!isAsked && !requiresApproval) return description;
  // Takes off closing dots and spaces before a new dot is set: "Deletes a note. " becomes "Deletes
  // a note" and doesn't end in two dots.
  const sentence = description.replace(/[.\s]*$/, "");
  return `${sentence}. The user ${isAsked ? "is" : "may be"} asked first, and can refuse. If the call times out, it still waits for the user, or goes on: don't call again.`;
}

/**
 * Undoes what the listed schema did to the input: it unwraps a single value and puts back the
 * `vaultId` that programs aren't shown.
 */
function readInput(
  action: PreparedActionDefinition | undefined,
  input: Arguments,
  { environment }: ExecutionContext,
): unknown {
  if (!action) return input;
  if (takesSingleValue(action)) return input.parameters;
  // Only a missing or empty `vaultId` is filled in. One that the program sends stays, and is left
  // to `invoke`. The input is copied, not changed.
  return action.vaultScoped && !input.vaultId ? { ...input, vaultId: environment.activeVaultId } : input;
}

function explainMissingUser(name: string): string {
  return `Tool '${name}' cannot be executed: no active user context. Launch the app and activate a vault before invoking MCP tools.`;
}
