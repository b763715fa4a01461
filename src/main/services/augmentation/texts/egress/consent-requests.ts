/*
 * Declares what a consent request, the result of changing consent and the answer about its state
 * look like, as zod schemas from which the static types are inferred, so that both change
 * together.
 */
import { z } from "zod";

export const EgressConsentRequestSchema = z.object({
  /** The open vault where there is none. */
  vaultId: z.string().optional(),
  modelId: z.string().min(1),
  actionIds: z.array(z.string()).readonly(),
});
export type EgressConsentRequest = z.infer<typeof EgressConsentRequestSchema>;

export const EgressConsentResultSchema = z.object({
  success: z.boolean(),
  providerKind: z.string().optional(),
  error: z.string().optional(),
});
export type EgressConsentResult = z.infer<typeof EgressConsentResultSchema>;

export const EgressConsentStateSchema = z.object({
  granted: z.boolean(),
  providerKind: z.string().optional(),
});
export type EgressConsentState = z.infer<typeof EgressConsentStateSchema>;
