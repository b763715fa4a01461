import { z } from "zod";
import { ACTION_SURFACES, type ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition } from "../action-definition.ts";
import { defineAction } from "../define-action.ts";
import { DeclaredFieldsSchema } from "../prepare-action-definition.ts";
import { type ActionCatalog, type ActionCatalogRequest, buildActionCatalog } from "./build-action-catalog.ts";

const DESCRIPTION = [
  "List the agent-callable actions you (the caller) can invoke.",
  "Returns governance metadata for each action: id, domain, description, side-effect",
  "class, surfaces, tier, HITL policy, and scope policy. Results are limited to the",
  "actions available on your own surface and tier — you will not see internal-only",
  "or higher-tier actions. JSON schemas are omitted unless you pass includeSchemas:true.",
].join("\n");

const InputSchema = z.object({
  domain: z.string().min(1).optional().describe("Restrict to actions whose domain equals this value."),
  surface: z
    .enum(ACTION_SURFACES)
    .optional()
    .describe(
      "Restrict to a single surface. The effective surface is intersected with your own surface; you cannot list actions for a surface you do not occupy.",
    ),
  includeSchemas: z
    .boolean()
    .default(false)
    .describe(
      "When true, attach JSON schema (input/output) for each action. Defaults to false to keep the catalog compact.",
    ),
});

const JsonSchema = z.record(z.string(), z.unknown());

const EntrySchema = DeclaredFieldsSchema.omit({ retryPolicy: true })
  .required({
    surfaces: true,
    agentExposable: true,
    tier: true,
    sideEffectClass: true,
    trustLevel: true,
    timeoutMs: true,
    concurrencyPolicy: true,
    isCompensation: true,
  })
  .extend({
    requiresApproval: z.boolean(),
    compensation: z.string().nullable(),
    schemas: z.object({ input: JsonSchema, output: JsonSchema }).optional(),
  });

const OutputSchema: z.ZodType<ActionCatalog> = z.object({
  actions: z.array(EntrySchema),
  effectiveSurface: z.enum(ACTION_SURFACES).nullable(),
  count: z.int(),
});

/** Tells callers what they can have done. */
export function createActionListAction(registry: ActionCatalogRequest["registry"]): ActionDefinition {
  return defineAction({
    id: "action.list",
    name: "List Available Actions",
    description: DESCRIPTION,
    forPeople: { name: "See which tools there are", purpose: "List what it can do in Kestrune" },
    domain: "action",
    isQuery: true,
    inputSchema: InputSchema,
    outputSchema: OutputSchema,
    sideEffectClass: "read",
    trustLevel: "sandboxed",
    tier: ["free"],
    surfaces: ["in-app", "mcp", "cli"],
    vaultScoped: false,
    idempotent: true,
    longRunning: false,
    tags: ["action", "registry", "introspection", "meta", "read"],
    async execute(input, { ctx, surface, logger }) {
      const effectiveSurface = effectiveSurfaceOf(surface, input.surface);
      if (!effectiveSurface) return { actions: [], effectiveSurface: null, count: 0 };
      const onSchemaFailure = (actionId: string, error: unknown) =>
        logger.warn("action.list: schema serialization failed; omitting schemas for entry", {
          actionId,
          error: messageOf(error),
        });
      return buildActionCatalog({ registry, effectiveSurface, ctx, input, onSchemaFailure });
    },
  });
}

/** Nobody learns what is offered elsewhere. */
function effectiveSurfaceOf(
  own: ActionSurface = "in-app",
  requested: ActionSurface = own,
): ActionSurface | undefined {
  return requested === own ? own : undefined;
}
