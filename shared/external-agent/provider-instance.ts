import { z } from "zod";
import { ModelFileCapabilitiesSchema } from "../models/model-file-capabilities.ts";

const Text = z.string().min(1);
const IdSchema = Text.refine((id) => !id.includes(":"), 'Provider instance id must not contain ":".');

export const ProviderKindSchema = z.enum(["codex", "claude"]);
/** Whose program it is. */
export type ProviderKind = z.infer<typeof ProviderKindSchema>;

/** An assistant's program on this computer, as the user has set it up. */
export const ProviderInstanceSchema = z.object({
  id: IdSchema,
  providerKind: ProviderKindSchema,
  displayName: Text.max(120),
  /** Whether it may answer. Its state can be looked up all the same. */
  enabled: z.boolean(),
  /** A path, or only the program's name. */
  executablePath: Text.optional(),
  /** Where the program keeps its settings and sign-in. */
  runtimeHomePath: Text.optional(),
  workingDirectory: Text.optional(),
  model: Text.optional(),
  /** Whether answers are paid by the user's subscription or by a key. */
  billingPreference: z.enum(["subscription", "api_billed"]),
  /** Goes over the program's other environment variables. */
  environmentOverlay: z.record(z.string(), z.string()),
  /** Names in the secret store. */
  secretRefs: z.array(Text),
  fileCapabilities: ModelFileCapabilitiesSchema.optional(),
  experimental: z.boolean(),
  /** Milliseconds since the epoch, as below. */
  createdAt: z.int().nonnegative(),
  updatedAt: z.int().nonnegative(),
});
export type ProviderInstance = Readonly<z.output<typeof ProviderInstanceSchema>>;

/** To set up a program, or to change all of one that is set up. */
export const ProviderInstanceInputSchema = ProviderInstanceSchema.omit({
  createdAt: true,
  updatedAt: true,
}).extend({
  id: IdSchema.optional(),
  enabled: z.boolean().default(true),
  billingPreference: ProviderInstanceSchema.shape.billingPreference.default("subscription"),
  environmentOverlay: ProviderInstanceSchema.shape.environmentOverlay.default({}),
  secretRefs: ProviderInstanceSchema.shape.secretRefs.default([]),
  experimental: z.boolean().default(true),
});
export type ProviderInstanceInput = Readonly<z.output<typeof ProviderInstanceInputSchema>>;
