/*
 * Checks an approval card at run time before its question is stored. Only action is required. Keys
 * that aren't named are stripped, but a wrong value, such as the riskLevel "critical", fails the
 * whole card, and the manager then asks without it.
 */
import { z } from "zod";
import type { ApprovalPayload } from "../../../../../shared/actions/approval-payload.ts";
import { limitSerializedSize } from "./limit-serialized-size.ts";

/**
 * One labelled text. The size limit below applies to the whole inputSummary list, not to a single
 * fact.
 */
const FactSchema = z.object({ label: z.string(), value: z.string(), isCut: z.boolean().optional() });

/** The card on which people decide. What it does not name never reaches the window. */
export const HITLApprovalPayloadSchema: z.ZodType<ApprovalPayload> = z.object({
  action: z.string(),
  goes: FactSchema.optional(),
  summary: z.string().optional(),
  description: z.string().optional(),
  affects: z.string().optional(),
  riskLevel: z.enum(["low", "medium", "high"]).optional(),
  reversibility: z.enum(["reversible", "auto-revert-attempt", "irreversible"]).optional(),
  impact: z.string().optional(),
  inputSummary: z
    .array(FactSchema)
    .superRefine(limitSerializedSize("ApprovalPayload.inputSummary"))
    .readonly()
    .optional(),
  actor: z.object({ id: z.string(), type: z.enum(["user", "agent", "plugin", "app"]) }).optional(),
  actionDomain: z.string().optional(),
  sideEffectClass: z.enum(["read", "write", "destructive"]).optional(),
  hasCompensation: z.boolean().optional(),
  compensationActionId: z.string().optional(),
});
