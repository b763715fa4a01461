import { z } from "zod";
import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { ActionMetadata } from "../action-metadata.ts";
import { evaluateTierGate } from "../gates/evaluate-tier-gate.ts";
import { isOfferedToAgent } from "../is-offered-to-agent.ts";
import type { PreparedActionDefinition } from "../prepare-action-definition.ts";
import type { RegisteredActions } from "../registered-actions.ts";

interface ActionSchemas {
  readonly input: Readonly<Record<string, unknown>>;
  readonly output: Readonly<Record<string, unknown>>;
}

export type ActionCatalogEntry = ActionMetadata & { readonly schemas?: ActionSchemas };

export interface ActionCatalog {
  readonly actions: readonly ActionCatalogEntry[];
  readonly effectiveSurface: ActionSurface | null;
  readonly count: number;
}

export interface ActionCatalogRequest {
  readonly registry: Pick<RegisteredActions, "discover" | "getDefinition">;
  readonly effectiveSurface: ActionSurface;
  readonly ctx: Pick<ExecutionContext, "type" | "actorId" | "tier" | "trustLevel" | "capabilities">;
  readonly input: { readonly domain?: string; readonly includeSchemas?: boolean };
  onSchemaFailure(actionId: string, error: unknown): void;
}

const converted = new WeakMap<PreparedActionDefinition, ActionSchemas>();

/** What this caller could have done for it on this surface. */
export function buildActionCatalog(request: ActionCatalogRequest): ActionCatalog {
  const { registry, effectiveSurface, ctx, input } = request;
  const isLimited = ctx.capabilities.data.datastoreScope !== undefined;
  const isOffered =
    ctx.type === "agent" ? isOfferedToAgent(registry, { agentId: ctx.actorId, isLimited }) : () => true;
  const actions = registry
    .discover({ domain: input.domain, surfaces: [effectiveSurface] })
    .filter(({ agentExposable }) => agentExposable)
    .filter((action) => evaluateTierGate({ action, actor: ctx }).action === "allow")
    .filter(({ id }) => isOffered(id))
    .map((action) => (input.includeSchemas ? withSchemas(action, request) : action));
  return { actions, effectiveSurface, count: actions.length };
}

function withSchemas(
  action: ActionMetadata,
  { registry, onSchemaFailure }: ActionCatalogRequest,
): ActionCatalogEntry {
  const definition = registry.getDefinition(action.id);
  if (!definition) return action;
  try {
    return { ...action, schemas: toSchemas(definition) };
  } catch (error) {
    onSchemaFailure(action.id, error);
    return action;
  }
}

// Converting those of all actions takes a fifth of a second.
function toSchemas(definition: PreparedActionDefinition): ActionSchemas {
  let schemas = converted.get(definition);
  if (!schemas) {
    schemas = {
      input: z.toJSONSchema(definition.inputSchema, {
        io: "input",
        // Zod says so of lists that we don't change. Others take it to mean that nobody sends them.
        override: ({ jsonSchema }) => void delete jsonSchema.readOnly,
      }),
      output: z.toJSONSchema(definition.outputSchema, { io: "output" }),
    };
    converted.set(definition, schemas);
  }
  return schemas;
}
