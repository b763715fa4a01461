/*
 * Schemas that check requests to start the bot or the gatekeeper or to validate a token, and the
 * answer to a bot start; the exported types are inferred from them.
 */
import { z } from "zod";

const TokenSchema = z.string().min(1);

/**
 * Unknown keys are refused here, whereas the plain objects below drop them.
 */
export const StartBotRequestSchema = z.strictObject({
  /** The stored one without it. */
  token: z.string().optional(),
  userInitiated: z.literal(true),
});
export type StartBotRequest = z.infer<typeof StartBotRequestSchema>;

export const StartBotResultSchema = z.object({
  accepted: z.boolean(),
  taskId: z.string(),
  message: z.string().optional(),
});
export type StartBotResult = z.infer<typeof StartBotResultSchema>;

export const ValidateTokenRequestSchema = z.object({ token: TokenSchema });

export const StartGatekeeperRequestSchema = z.object({ token: TokenSchema, userInitiated: z.literal(true) });
export type StartGatekeeperRequest = z.infer<typeof StartGatekeeperRequestSchema>;
