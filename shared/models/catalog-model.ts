import { z } from "zod";
import { MODEL_CAPABILITIES, MODEL_LIFECYCLES } from "./model-info.ts";

/** Through what a model is reached: our own clients, or an agent program of its maker. */
export const CATALOG_RUNTIMES = [
  "internal-cloud",
  "internal-local",
  "external-codex",
  "external-claude",
] as const;
export type CatalogRuntime = (typeof CATALOG_RUNTIMES)[number];

export const CatalogModelCapabilitiesSchema = z.strictObject({
  /** In tokens, as is `maxOutput`. */
  contextWindow: z.number(),
  maxOutput: z.number(),
  offers: z.array(z.enum(MODEL_CAPABILITIES)).readonly(),
  imageInput: z.boolean(),
  documentInput: z.boolean(),
});
export type CatalogModelCapabilities = z.output<typeof CatalogModelCapabilitiesSchema>;

/** A model that the user can pick, for a chat or any other work. */
export const CatalogModelSchema = z.strictObject({
  /** What `catalogKey` makes of the runtime and the provider's id. */
  key: z.string().min(1),
  runtime: z.enum(CATALOG_RUNTIMES),
  providerModelId: z.string().min(1),
  displayName: z.string(),
  capabilities: CatalogModelCapabilitiesSchema.optional(),
  /** "seed": a program that can't list its models is known to have it; "custom": the user has added it. */
  source: z.enum(["live", "seed", "custom"]),
  authenticated: z.boolean(),
  /** Whether it is on until the user decides otherwise. */
  recommended: z.boolean(),
  /** Absent for a current model. */
  lifecycle: z.enum(MODEL_LIFECYCLES).optional(),
  /** How a run reaches the model: "<provider>:<model>", or the id of an external program's instance. */
  executionTargetId: z.string().min(1),
});
export type CatalogModel = z.output<typeof CatalogModelSchema>;

/** Stored in the users' settings: its form must never change. */
export function catalogKey(runtime: CatalogRuntime, providerModelId: string): string {
  return `${runtime}:${providerModelId}`;
}
